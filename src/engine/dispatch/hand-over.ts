import { messageOf } from '../../shared/errors.ts';
import type { RunPart } from '../runs/parts.ts';
import type { TakenRequests } from './taken-requests.ts';

export type HandOverDeps = {
  taken: TakenRequests;
  /** Gives it to the session's run, or to the page, which starts one. */
  deliver(sessionId: string, prompt: string): Promise<void>;
  /** A run goes on there: it takes what it was given in its own time. */
  running(sessionId: string): boolean;
  /** The session does nothing by itself. */
  off(sessionId: string): boolean;
  /** The server of the session's model can be reached. */
  reachable(sessionId: string): Promise<boolean>;
  /** Hears why a session could not be given a prompt. */
  report(sessionId: string, why: string): void;
  againMs?: number;
};

/** For a page that could start no run just then, or that another one has taken the place of. */
const againMs = 30_000;
/** A little longer than the page tries to send again what no service has read. */
const pageTriesMs = 660_000;

/** Gives sessions what they have taken over, until a model has read it. */
export class HandOver {
  private readonly deps: HandOverDeps;
  /** Sessions whose run has reached no service, and until when the page may send it again. */
  private readonly unsent = new Map<string, number>();
  /** Prompts that are being handed over: a long session takes a while to read, and two of one would both be done. */
  private readonly onTheWay = new Set<string>();
  private timer: NodeJS.Timeout | null = null;
  /** The program ends: what waits is kept for its next start, and begins nothing any more. */
  ending = false;

  constructor(deps: HandOverDeps) {
    this.deps = deps;
  }

  readonly part: RunPart = {
    join: run => {
      const { id } = run.session.meta;
      const { taken } = this.deps;
      const begun = taken.of(id).filter(({ state }) => state === 'begun');
      return {
        modelCalled: ({ answer }) => {
          if (!('error' in answer)) this.read(id);
        },
        afterResult: () => {
          if (!run.unsent) return run.turn > 0 ? this.read(id) : undefined;
          // The page sends the run again, and with it all that has come into the conversation.
          taken.step(id, { type: 'unsent' }, ({ id }) => begun.every(each => each.id !== id));
          this.unsent.set(id, Date.now() + pageTriesMs);
        },
        // The page leaves here what has waited in a run that the user has stopped for good.
        afterDone: ({ reason }) => {
          if (reason === 'interrupted' && !run.sendsNow) this.again(id);
        },
      };
    },
  };

  private read(sessionId: string): void {
    this.deps.taken.step(sessionId, { type: 'read' });
    if (this.unsent.delete(sessionId)) this.again(sessionId);
  }

  /** The session is open again, or free for what it has not done. */
  again(sessionId: string): void {
    for (const { prompt } of this.deps.taken.unread(sessionId)) this.deliver(sessionId, prompt);
  }

  /** What has reached no service is handed over again once there is one. False when there is nothing of that kind. */
  sendsNoMore(sessionId: string): boolean {
    const isUnsent = this.unsent.has(sessionId);
    if (isUnsent) this.unsent.set(sessionId, 0);
    return isUnsent;
  }

  /** Nobody sends again what has reached no service. */
  startAnew(sessionId: string): void {
    this.unsent.delete(sessionId);
    this.deps.taken.step(sessionId, { type: 'again' });
  }

  deliver(sessionId: string, prompt: string): void {
    if (this.ending) return;
    this.timer ??= setInterval(() => this.lookAgain(), this.deps.againMs ?? againMs).unref();
    const key = `${sessionId} ${prompt}`;
    if (this.deps.off(sessionId) || this.onTheWay.has(key)) return;
    this.onTheWay.add(key);
    // A session that cannot be read now gets it when it opens next.
    this.deliverNow(sessionId, prompt)
      .catch(error => this.deps.report(sessionId, messageOf(error)))
      .finally(() => this.onTheWay.delete(key));
  }

  private lookAgain(): void {
    const { taken, running } = this.deps;
    const left = this.ending ? [] : taken.sessions.filter(id => taken.unread(id).length > 0);
    if (left.length === 0 && this.timer) {
      clearInterval(this.timer);
      this.timer = null;
    }
    for (const id of left) if (!running(id)) this.again(id);
  }

  private async deliverNow(sessionId: string, prompt: string): Promise<void> {
    const until = this.unsent.get(sessionId);
    if (until !== undefined) {
      if (Date.now() < until || !(await this.deps.reachable(sessionId))) return;
      this.startAnew(sessionId);
    }
    await this.deps.deliver(sessionId, prompt);
  }
}
