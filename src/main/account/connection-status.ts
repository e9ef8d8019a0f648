/*
 * Reduces the phases of many named sources to the one that the page should show, delayed so that
 * short troubles stay unseen. Each `set` or `setOffline` recomputes the worst phase, and `update`
 * then reports it, starts a timer or does nothing. The owner has to call `dispose` at the end, or
 * a pending timer may still report.
 */
import type { ConnectionPhase } from '../../shared/messages/account.ts';

const ranks = { connected: 0, connecting: 1, reconnecting: 2, offline: 3 };
const showDelay = 2_000;
const hideDelay = 1_000;

export type Timers<Timer> = {
  setTimer(callback: () => void, delayMs: number): Timer;
  clearTimer(timer: Timer): void;
};

/**
 * Folds all connections of the application into one phase for the page. A problem is shown only when it lasts, and
 * its end stays visible for a moment.
 */
export class ConnectionStatusAggregator<Timer> {
  private readonly timers: Timers<Timer>;
  private readonly onChange: (phase: ConnectionPhase | null) => void;
  /**
   * Holds troubled sources only; a connected one is removed, so an empty map means that all is
   * well.
   */
  private readonly sources = new Map<string, Exclude<ConnectionPhase, 'offline'>>();
  private offline = false;
  private shown: ConnectionPhase | null = null;
  /**
   * The handle is wrapped in an object so that null alone means no timer, whatever values `Timer`
   * has.
   */
  private showTimer: { handle: Timer } | null = null;
  private hideTimer: { handle: Timer } | null = null;

  constructor(timers: Timers<Timer>, onChange: (phase: ConnectionPhase | null) => void) {
    this.timers = timers;
    this.onChange = onChange;
  }

  current(): ConnectionPhase | null {
    return this.shown;
  }

  set(source: string, phase: Exclude<ConnectionPhase, 'offline'> | null): void {
    if (phase === null || phase === 'connected') this.sources.delete(source);
    else this.sources.set(source, phase);
    this.update();
  }

  setOffline(offline: boolean): void {
    this.offline = offline;
    this.update();
  }

  dispose(): void {
    this.clearShow();
    this.clearHide();
  }

  private raw(): ConnectionPhase {
    const worst = [...this.sources.values()].reduce<ConnectionPhase>(
      (one, other) => (ranks[other] > ranks[one] ? other : one),
      'connected',
    );
    // Being offline matters only while some source is in trouble; with none the result stays
    // 'connected'.
    return worst !== 'connected' && this.offline ? 'offline' : worst;
  }

  private emit(phase: ConnectionPhase | null): void {
    if (phase === this.shown) return;
    this.shown = phase;
    this.onChange(phase);
  }

  private update(): void {
    const phase = this.raw();
    if (phase === 'connected') {
      this.clearShow();
      // Null means that no trouble was ever visible, so there is no end to announce. 'connected'
      // means that the hide timer already runs, and it keeps its original time.
      if (this.shown === null || this.shown === 'connected') return;
      this.emit('connected');
      this.clearHide();
      const hide = () => {
        this.hideTimer = null;
        this.emit(null);
      };
      this.hideTimer = { handle: this.timers.setTimer(hide, hideDelay) };
      return;
    }
    this.clearHide();
    // Once something is visible, changes pass without delay, also when trouble returns within the
    // second of 'connected'.
    if (this.shown !== null) {
      this.emit(phase);
      return;
    }
    const show = () => {
      this.showTimer = null;
      // Computed again, because the phase may have changed during the two seconds.
      const now = this.raw();
      if (now !== 'connected') this.emit(now);
    };
    // `??=` keeps a running timer, so the delay counts from the start of the trouble and further
    // changes do not prolong it.
    this.showTimer ??= { handle: this.timers.setTimer(show, showDelay) };
  }

  private clearShow(): void {
    if (this.showTimer) this.timers.clearTimer(this.showTimer.handle);
    this.showTimer = null;
  }

  private clearHide(): void {
    if (this.hideTimer) this.timers.clearTimer(this.hideTimer.handle);
    this.hideTimer = null;
  }
}
