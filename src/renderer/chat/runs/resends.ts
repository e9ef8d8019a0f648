import type { RunRequest } from '../../../shared/messages/page-requests.ts';
import type { RunEvent } from '../../../shared/messages/run-events.ts';
import { catalogText, type TextKey } from '../../../shared/texts/catalogue.ts';
import type { Drafts } from '../input/drafts.ts';
import { newId } from '../new-id.ts';
import type { ChatSessionState } from '../session-state.ts';
import type { ChatSessions } from '../sessions.ts';
import { ResendQueue, type ResendRecord } from './resend-queue.ts';

export type ResendsPage = {
  sessions: ChatSessions;
  drafts: Drafts;
  /** Nothing stands in the way of a run in the shown session. */
  ready(): boolean;
  /** Starts the run of a prompt that stands in the transcript already. */
  again(state: ChatSessionState, request: RunRequest): void;
};

type InFlight = { record: ResendRecord; again: boolean };
type Done = Extract<RunEvent, { kind: 'done' }>;

const checkMs = 15_000;

const text = (key: Extract<TextKey, `desktop.win.send.${string}`>, n?: number) =>
  catalogText(key, n === undefined ? undefined : { n });

/**
 * Sends a prompt once more when the connection was lost before any service had read it. One that may have been read is
 * never sent again by itself.
 */
export class Resends {
  private readonly page: ResendsPage;
  private readonly queue = new ResendQueue();
  /** By the runs they were sent with. */
  private readonly inFlight = new Map<string, InFlight>();
  private recoveredAt = 0;

  constructor(page: ResendsPage) {
    this.page = page;
    window.setInterval(() => this.expire(), checkMs);
  }

  /** What the empty prompt box says while prompts of the shown session wait for the connection. */
  get hint(): string | null {
    return this.waiting > 0 ? text('desktop.win.send.queued', this.waiting) : null;
  }

  private get waiting(): number {
    return this.queue.countOf(this.page.sessions.shown.sessionId);
  }

  /** Takes note of a run that is about to start. Its prompt takes the place of those that wait in its session. */
  started({ sessionId, model, mode }: ChatSessionState, { runId, requestId, prompt }: RunRequest): void {
    const superseded = this.queue.clear(sessionId);
    if (superseded.length > 0) this.log('superseded', superseded);
    const queuedAt = Date.now();
    this.inFlight.set(runId, {
      record: {
        requestId: requestId!,
        sessionId: sessionId!,
        text: prompt,
        model: model || null,
        mode,
        queuedAt,
      },
      again: false,
    });
  }

  /** The connection is back. */
  recovered(): void {
    this.recoveredAt = Date.now();
    this.sendFirst();
  }

  /** A session is shown again. What it has waited for may have come meanwhile. */
  shown(): void {
    if (this.waiting > 0 && this.recoveredAt > 0) this.sendFirst();
  }

  /** Another account must not send what was written under this one. */
  clear(): void {
    const removed = this.queue.clear();
    if (removed.length === 0) return;
    this.log('cleared', removed);
    this.page.sessions.shown.transcript.notice(text('desktop.win.send.dropped', removed.length));
    this.page.sessions.changed();
  }

  /** Decides what becomes of a run's prompt. */
  ended(state: ChatSessionState, runId: string, done: Done): void {
    const sent = this.inFlight.get(runId);
    this.inFlight.delete(runId);
    if (!sent) return;
    const { record, again } = sent;
    if (done.reason === 'error' && done.unsent) {
      this.wait(state, record, again);
      return;
    }
    if (again) this.queue.settle(record.requestId);
    const isLost = done.errorKind === 'connection' || done.errorKind === 'timeout';
    if (done.reason === 'error' && isLost)
      state.transcript.notice(text('desktop.win.send.uncertain'), 'error');
    else if (done.reason === 'error' && again) {
      state.transcript.notice(text('desktop.win.send.resendFailed'), 'error');
    }
    this.page.sessions.changed();
    if (again && done.reason === 'success') queueMicrotask(() => this.sendFirst());
  }

  private wait(state: ChatSessionState, record: ResendRecord, again: boolean): void {
    if (again) {
      this.queue.unsent(record.requestId);
      this.log('requeue', [record]);
    } else {
      const taken = this.queue.enqueue(record);
      this.log('queued', [record]);
      if (taken === 'full') state.transcript.notice(text('desktop.win.send.full'), 'error');
    }
    const count = this.queue.countOf(record.sessionId);
    if (count > 0) state.transcript.notice(text('desktop.win.send.queued', count));
    this.page.sessions.changed();
  }

  private sendFirst(): void {
    this.expire();
    const state = this.page.sessions.shown;
    if (!this.page.ready()) return;
    const record = this.queue.take(state.sessionId);
    if (!record) return;
    this.log('resend', [record]);
    const { requestId, sessionId, text: prompt, model, mode } = record;
    const runId = newId();
    this.inFlight.set(runId, { record, again: true });
    this.page.again(state, {
      type: 'run.start',
      ...{ runId, sessionId, cwd: state.cwd, prompt, mode, requestId },
      ...(model ? { model } : {}),
      resendOf: requestId,
    });
  }

  private expire(): void {
    const expired = this.queue.expire(Date.now());
    if (expired.length === 0) return;
    this.log('expired', expired);
    for (const id of new Set(expired.map(({ sessionId }) => sessionId))) {
      const n = expired.filter(({ sessionId }) => sessionId === id).length;
      this.page.drafts.tell(id, text('desktop.win.send.expired', n));
    }
    this.page.sessions.changed();
  }

  private log(event: string, records: readonly ResendRecord[]): void {
    const ids = records.map(({ requestId }) => requestId).join(',');
    console.info(`send-queue ${event} count=${records.length}${ids ? ` ids=${ids}` : ''}`);
  }
}
