import { parseRecord, recordsIn } from '../../../shared/loose-json.ts';
import { type OrchestratorRequest, parseOrchRequest } from './requests.ts';

export type OrchCall = (tool: string, input: object, signal: AbortSignal) => Promise<string>;

const inboxLimit = 50;

/** Requests as they come: told by the stream while that is up, else asked for now and then. */
export class OrchPushQueue {
  private readonly call: OrchCall;
  private readonly periodMs: number;
  private waiting: OrchestratorRequest[] = [];
  /** Not to be done now; offered again at the next tick. */
  private held: OrchestratorRequest[] = [];
  private up = false;
  private due = false;
  /** The last look has not shown all there is: another one follows, also while the stream is up. */
  private isPartial = false;
  private tick: number;
  private wake = () => {};

  constructor(call: OrchCall, periodMs: number) {
    this.call = call;
    this.periodMs = periodMs;
    this.tick = Date.now() + periodMs;
  }

  add(request: OrchestratorRequest): void {
    this.waiting.push(request);
    this.wake();
  }

  /** What came while it was away is asked for once. */
  setUp(up: boolean): void {
    if (up && !this.up) {
      this.due = true;
      this.wake();
    }
    this.up = up;
  }

  requeue(requests: readonly OrchestratorRequest[]): void {
    this.held.push(...requests);
  }

  /** Until there is something to look at. It fails when the signal says that nobody waits any more. */
  async wait(signal: AbortSignal): Promise<void> {
    while (this.waiting.length === 0 && !this.due) {
      signal.throwIfAborted();
      const left = this.tick - Date.now();
      if (left > 0) {
        await this.sleep(left, signal);
        continue;
      }
      this.tick = Date.now() + this.periodMs;
      this.waiting.push(...this.held.splice(0));
      this.due = !this.up || this.isPartial;
    }
  }

  async inbox(signal: AbortSignal): Promise<OrchestratorRequest[]> {
    const taken = this.waiting.splice(0);
    if (!this.due) return taken;
    this.due = false;
    this.isPartial = true;
    try {
      const answer = parseRecord(await this.call('orch_inbox', { limit: inboxLimit }, signal));
      if (!answer) throw new Error('unexpected orch_inbox answer');
      const listed = recordsIn(answer, 'requests').map(parseOrchRequest);
      this.isPartial = listed.length >= inboxLimit;
      return [...taken, ...listed];
    } catch (error) {
      this.requeue(taken);
      throw error;
    }
  }

  private sleep(ms: number, signal: AbortSignal): Promise<void> {
    return new Promise(resolve => {
      const done = () => {
        clearTimeout(timer);
        signal.removeEventListener('abort', done);
        this.wake = () => {};
        resolve();
      };
      const timer = setTimeout(done, ms);
      timer.unref();
      signal.addEventListener('abort', done);
      this.wake = done;
    });
  }
}
