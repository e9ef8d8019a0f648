import type { PlainRecord } from '../../../shared/checks.ts';
import type { PlatformKind } from '../../../shared/paths.ts';
import { RemoteConnection } from './connection.ts';
import { dialHost, type OpenedSocket } from './dial.ts';
import { capEventBody, remoteEventBody } from './event-bodies.ts';
import { readRemoteHost } from './host-file.ts';
import {
  type DeviceCommand,
  parseDeviceCommand,
  type RemoteFrameType,
  type RemoteSessionInfo,
  type RemoteState,
} from './protocol.ts';

export type RemoteLinkDeps = {
  /** Where the host tells how it can be reached. */
  dir: string;
  platform: PlatformKind;
  onState(state: RemoteState): void;
  onCommand(command: DeviceCommand): void;
  /** The host has the session's history: what is open there comes next. */
  onCaughtUp(sessionId: string): void;
  queueLimit?: number;
  retryMs?: number;
  retryMinMs?: number;
};

/** Event bodies as JSON, oldest first. */
type History = () => Promise<string[]>;
type Known = { info: RemoteSessionInfo; history: History };
type Frame = { type: RemoteFrameType; body: string; passing?: boolean };

/** Mirrors open sessions to the host of the paired phones, and hears what they want. */
export class RemoteLink {
  private readonly deps: Required<RemoteLinkDeps>;
  private enabled = false;
  private readonly sessions = new Map<string, Known>();
  /** The sessions that the phones can see, each with what has to wait until its history is sent. */
  private readonly live = new Map<string, Frame[] | null>();
  private histories: Promise<void> = Promise.resolve();
  private attempt: AbortController | null = null;
  private connection: RemoteConnection | null = null;
  private timer: NodeJS.Timeout | undefined;
  private nextWait = 0;
  private lastState = JSON.stringify(this.state);

  constructor(deps: RemoteLinkDeps) {
    this.deps = { queueLimit: 4_096, retryMs: 2_000, retryMinMs: 100, ...deps };
  }

  get state(): RemoteState {
    if (!this.enabled) return { kind: 'off' };
    return this.connection ? { kind: 'connected', sessions: this.live.size } : { kind: 'noHost' };
  }

  setEnabled(on: boolean): void {
    if (on === this.enabled) return;
    this.enabled = on;
    if (on) {
      this.report();
      void this.dial();
    } else {
      this.connection?.end();
      this.drop();
    }
  }

  /** Also for one that is known already: the host forgets what it had of it. */
  register(info: RemoteSessionInfo, history: History): void {
    this.sessions.set(info.sid, { info, history });
    this.announce(info.sid);
  }

  update(info: RemoteSessionInfo): void {
    const known = this.sessions.get(info.sid);
    if (!known) return;
    known.info = info;
    if (this.live.has(info.sid)) this.connection?.send('update', info.sid, JSON.stringify(info));
  }

  unregister(sessionId: string): void {
    this.sessions.delete(sessionId);
    this.live.delete(sessionId);
    this.takeBack(sessionId);
    this.report();
  }

  event(sessionId: string, record: PlainRecord): void {
    const body = this.live.has(sessionId) && remoteEventBody(record);
    if (body) this.pass(sessionId, { type: 'event', body: capEventBody(body) });
  }

  /** Part of an answer that comes whole, as an event, when it is finished. */
  delta(sessionId: string, kind: 'text' | 'thinking', text: string): void {
    if (text) this.send(sessionId, 'delta', { kind, text }, true);
  }

  toolOutput(sessionId: string, callId: string, text: string): void {
    if (text) this.send(sessionId, 'delta', { kind: 'tool_output', tool_use_id: callId, text });
  }

  notice(sessionId: string, text: string): void {
    this.send(sessionId, 'event', { type: 'notice', text, timestamp: new Date().toISOString() });
  }

  send(sessionId: string, type: RemoteFrameType, body: PlainRecord, passing = false): void {
    if (this.live.has(sessionId)) this.pass(sessionId, { type, body: JSON.stringify(body), passing });
  }

  private pass(sessionId: string, frame: Frame): void {
    const held = this.live.get(sessionId);
    if (!held) this.connection?.send(frame.type, sessionId, frame.body);
    // Open questions are told when the history is there.
    else if (frame.type.startsWith('approval.')) return;
    else if (held.length < this.deps.queueLimit) held.push(frame);
    else this.connection?.miss(sessionId);
  }

  private announce(sid: string): void {
    const { connection } = this;
    const known = this.sessions.get(sid);
    if (!connection || !known) return;
    this.live.delete(sid);
    // What does not fit now comes when there is room again.
    if (this.takeBack(sid) && connection.send('register', sid, JSON.stringify(known.info))) {
      const held: Frame[] = [];
      this.live.set(sid, held);
      // One after the other: together they would not fit.
      this.histories = this.histories.then(() => this.sendHistory(sid, known, held));
    }
    this.report();
  }

  /** False when the host could not be told to forget the session. */
  private takeBack(sid: string): boolean {
    const { connection } = this;
    return !connection?.registered.has(sid) || connection.send('unregister', sid, '{}');
  }

  private async sendHistory(sid: string, { history }: Known, held: Frame[]): Promise<void> {
    if (this.live.get(sid) !== held) return;
    await this.connection?.idle();
    const bodies = await history().catch(() => []);
    const { connection } = this;
    if (!connection || this.live.get(sid) !== held) return;
    this.live.set(sid, null);
    for (const body of bodies) connection.send('event', sid, body);
    // While it was read the session went on, and some of that stands in the history already.
    const sent = new Set(bodies);
    const last = held.findLastIndex(({ body }) => sent.has(body));
    for (const [at, { type, body, passing }] of held.entries()) {
      if (!sent.has(body) && !(passing && at < last)) connection.send(type, sid, body);
    }
    this.deps.onCaughtUp(sid);
  }

  private async dial(): Promise<void> {
    if (!this.enabled || this.connection || this.attempt) return;
    const attempt = new AbortController();
    this.attempt = attempt;
    const host = readRemoteHost(this.deps.dir, this.deps.platform);
    const opened = host && (await dialHost(host, attempt.signal));
    if (this.attempt !== attempt) {
      opened?.socket.destroy();
      return;
    }
    this.attempt = null;
    if (opened) this.connect(opened);
    else this.retryLater(0);
  }

  private connect(opened: OpenedSocket): void {
    const connection = new RemoteConnection(opened, this.deps.queueLimit, {
      text: text => {
        const command = parseDeviceCommand(text);
        if (command && this.live.has(command.sid)) this.deps.onCommand(command);
      },
      lost: () => {
        if (this.connection !== connection) return;
        this.drop();
        this.retryLater(performance.now() - connection.since);
      },
      drained: missed => {
        if (this.connection !== connection) return;
        for (const sid of this.sessions.keys()) if (missed.includes(sid)) this.announce(sid);
        for (const sid of missed) if (!this.sessions.has(sid)) this.takeBack(sid);
      },
    });
    this.connection = connection;
    this.report();
    for (const sid of this.sessions.keys()) this.announce(sid);
  }

  private drop(): void {
    this.attempt?.abort();
    this.attempt = null;
    this.connection = null;
    this.live.clear();
    clearTimeout(this.timer);
    this.report();
  }

  /** Sooner again only after a connection that was worth something. */
  private retryLater(stayedMs: number): void {
    const { retryMs, retryMinMs } = this.deps;
    if (this.nextWait === 0 || stayedMs > retryMs) this.nextWait = retryMinMs;
    clearTimeout(this.timer);
    this.timer = setTimeout(() => void this.dial(), this.nextWait).unref();
    this.nextWait = Math.min(2 * this.nextWait, retryMs);
  }

  private report(): void {
    const { state } = this;
    const text = JSON.stringify(state);
    if (text === this.lastState) return;
    this.lastState = text;
    this.deps.onState(state);
  }
}
