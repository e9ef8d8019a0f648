export type ReconnectPhase = 'connecting' | 'reconnecting' | 'connected' | null;

/** Time and chance, so that a test can drive the loop. */
export type ReconnectEnvironment<Timer> = {
  setTimer: (callback: () => void, delayMs: number) => Timer;
  clearTimer: (timer: Timer) => void;
  /** A number in [0, 1). */
  random: () => number;
};

const backoffSteps = [1_000, 2_000, 4_000, 8_000, 16_000, 30_000];
const maxDelayMs = 30_000;

/** The wait before the n-th retry, varied by a fifth so that many clients do not come back at once. */
export function backoffDelay(attempt: number, random: number): number {
  if (attempt <= 0) return 0;
  const step = backoffSteps[Math.min(attempt, backoffSteps.length) - 1]!;
  const chance = Math.min(Math.max(random, 0), 0.999999999);
  return Math.min(Math.round(step * (0.8 + 0.4 * chance)), maxDelayMs);
}

/**
 * Tries to connect until it succeeds or is stopped. `connect` gives "ok", "stop" (give up quietly) or anything
 * else for a failure, as does throwing. There is never more than one attempt or one timer.
 */
export class ReconnectController<Timer> {
  private readonly environment: ReconnectEnvironment<Timer>;
  private readonly connect: () => Promise<unknown>;
  private readonly report: (phase: ReconnectPhase) => void;
  private running = false;
  private inFlight = false;
  private attempt = 0;
  private timer: { handle: Timer } | null = null;
  /** Raised by `stop`, so that an attempt still under way then has no say any more. */
  private generation = 0;

  constructor(
    environment: ReconnectEnvironment<Timer>,
    connect: () => Promise<unknown>,
    report: (phase: ReconnectPhase) => void = () => {},
  ) {
    this.environment = environment;
    this.connect = connect;
    this.report = report;
  }

  get active(): boolean {
    return this.running;
  }

  start() {
    if (this.running) return;
    this.running = true;
    this.attempt = 0;
    this.report('connecting');
    void this.tryNow();
  }

  /** Tries at once instead of waiting for the timer. It never starts the loop. */
  kick() {
    void this.tryNow();
  }

  stop() {
    const wasRunning = this.running;
    this.generation += 1;
    this.cancelTimer();
    this.running = false;
    this.inFlight = false;
    if (wasRunning) this.report(null);
  }

  cancelTimer() {
    if (this.timer !== null) this.environment.clearTimer(this.timer.handle);
    this.timer = null;
  }

  async tryNow(): Promise<void> {
    if (!this.running || this.inFlight) return;
    this.cancelTimer();
    this.inFlight = true;
    const { generation } = this;
    const outcome = await this.outcome();
    if (generation !== this.generation) return;

    this.inFlight = false;
    if (outcome === 'ok' || outcome === 'stop') {
      this.running = false;
      this.attempt = 0;
      this.report(outcome === 'ok' ? 'connected' : null);
      return;
    }
    this.attempt += 1;
    const delay = backoffDelay(this.attempt, this.environment.random());
    const retry = () => {
      this.timer = null;
      void this.tryNow();
    };
    // Before the report, whose listener may stop the loop.
    this.timer = { handle: this.environment.setTimer(retry, delay) };
    this.report('reconnecting');
  }

  private async outcome(): Promise<unknown> {
    try {
      return await this.connect();
    } catch {
      return 'failed';
    }
  }
}
