import type { RunRequest } from '../../../shared/messages/page-requests.ts';
import type { RunEvent } from '../../../shared/messages/run-events.ts';
import { catalogText, type TextKey } from '../../../shared/texts/catalogue.ts';
import { goalPromptNotice } from '../../goals/goal-texts.ts';
import type { OutputHandlers } from '../../outputs.ts';
import type { SessionChoices } from '../choices.ts';
import type { Drafts } from '../input/drafts.ts';
import { newId } from '../new-id.ts';
import {
  type ChatSessionState,
  isTyped,
  newMessage,
  type SentMessage,
  stopByHand,
} from '../session-state.ts';
import type { ChatBase } from '../sessions.ts';
import { lineRow } from '../transcript/rows.ts';
import { ResendQueue, type ResendRecord } from './resend-queue.ts';

export type ResendsPage = ChatBase & {
  choices: Pick<SessionChoices, 'isGone' | 'serviceOf'>;
  drafts: Drafts;
  /** Says something in a session, and again when the user comes back to it. */
  tell(sessionId: string, text: string, className: string): void;
  /** A run can begin in the session now. */
  ready(state: ChatSessionState): boolean;
  /** Starts the run of a prompt that stands in the transcript already. */
  again(state: ChatSessionState, request: RunRequest): void;
};

type InFlight = {
  record: ResendRecord;
  again: boolean;
  /** What waits again when it is stopped, until the model answers: then that was read, too. */
  before: ResendRecord | null;
};
type Done = Extract<RunEvent, { kind: 'done' }>;

const askMs = 3_000;
const backToInput = '입력창으로 되돌렸습니다.';
const cutOffText = '여기까지 한 일은 대화에 있습니다. 연결된 뒤 이어서 하라고 보내면 계속합니다.';

/** The connection was lost, and nobody knows whether the service has the prompt. */
export const mayBeRead = ({ reason, unsent, errorKind }: Done): boolean =>
  reason === 'error' && !unsent && (errorKind === 'connection' || errorKind === 'timeout');

const text = (key: Extract<TextKey, `desktop.win.send.${string}`>, n?: number) =>
  catalogText(key, n === undefined ? undefined : { n });

/**
 * Sends a prompt once more when the connection was lost before any service had read it. One that may have been read is
 * never sent again by itself.
 */
export class Resends {
  readonly outputs: OutputHandlers<'model.reached' | 'remote.stop'> = {
    'remote.stop': ({ sessionId }) => {
      const state = this.page.sessions.byId(sessionId);
      if (!state?.runId) return this.stopped(sessionId);
      stopByHand(state);
      this.page.request({ type: 'run.cancel', runId: state.runId });
    },
    'model.reached': ({ model }) => {
      for (const record of this.queue.all) if (this.modelOf(record) === model) this.send(record);
    },
  };
  private readonly page: ResendsPage;
  private readonly queue = new ResendQueue();
  /** By the runs they were sent with. */
  private readonly inFlight = new Map<string, InFlight>();
  /** Takes away the line that says what waits, by session. */
  private readonly promises = new Map<string, () => void>();

  constructor(page: ResendsPage) {
    this.page = page;
    page.sessions.keepers.push(id => this.waitsIn(id));
    window.setInterval(() => this.ask(), askMs);
    // Nothing is sent any more. The texts are in their boxes when the application is there again.
    page.facts.engine.follow(state => {
      if (state === 'stopped') for (const sessionId of [...this.promises.keys()]) this.promise(sessionId);
    });
    page.facts.goal.follow(goal => {
      const { openId } = page.sessions;
      if (openId && goal?.view.record === null && this.isForGoal(openId)) this.left(openId);
    });
  }

  private isForGoal(sessionId: string): boolean {
    return this.queue.all.some(
      ({ sessionId: id, text: prompt }) => id === sessionId && goalPromptNotice(prompt),
    );
  }

  waitsIn(sessionId: string): boolean {
    return this.queue.countOf(sessionId) > 0;
  }

  /** What the empty prompt box says while prompts of the shown session wait for the connection. */
  get hint(): string | null {
    const count = this.queue.countOf(this.page.sessions.shown.sessionId);
    return count > 0 ? text('desktop.win.send.queued', count) : null;
  }

  /** What no service has read, as far as anybody knows. */
  get all(): ResendRecord[] {
    return [...this.queue.all, ...[...this.inFlight.values()].map(({ record }) => record)];
  }

  /** Takes note of a run that is about to start. Its prompt takes the place of those that wait in its session. */
  started({ sessionId, model }: ChatSessionState, { runId, id, prompt, unasked }: RunRequest): void {
    const before = this.queue.take(sessionId!);
    if (before) this.log('superseded', [before]);
    this.promise(sessionId!);
    const { ids = [], typed = [], byPhone = [] } = before ?? {};
    const record = {
      last: id!,
      // A phone does not get it back: it stays in the conversation.
      ids: unasked === 'phone' ? ids : [...ids, id!],
      sessionId: sessionId!,
      ...{ model, service: this.page.choices.serviceOf(model) },
      text: prompt,
      typed,
      byPhone: unasked === 'phone' ? [...byPhone, newMessage({ id: id!, text: prompt, unasked })] : byPhone,
      origin: unasked ?? null,
      goal: before !== null && (before.goal === true || goalPromptNotice(before.text) !== null),
      queuedAt: Date.now(),
    };
    this.inFlight.set(runId, { record, again: false, before });
  }

  /** The model answers in this run. */
  answered(runId: string): void {
    const sent = this.inFlight.get(runId);
    if (sent) sent.before = null;
  }

  /** Asks for each session that waits whether the server of its model is there again. */
  ask(): void {
    this.expire();
    if (this.page.facts.engine.value !== 'ready') return;
    const models = new Set(this.queue.all.map(record => this.modelOf(record)));
    for (const model of models) this.page.request({ type: 'model.reach', model });
  }

  /** Another account must not send what was written under this one. */
  clear(): void {
    this.giveUp('cleared', this.queue.all, 'desktop.win.send.dropped');
  }

  /** The user has chosen another model for a session: what he has written for the one before is his to send again. */
  modelChosen(sessionId: string): void {
    const waiting = this.queue.all.find(record => record.sessionId === sessionId);
    if (waiting && waiting.model !== this.modelOf(waiting)) this.stopped(sessionId);
  }

  /** What was written for a model that is gone goes to no other one by itself. */
  offered(): void {
    for (const { sessionId, model, service } of this.queue.all)
      if (this.page.choices.isGone(model, service)) this.stopped(sessionId);
  }

  /** A loop of the session has ended; these go on. */
  dropRound(sessionId: string, prompts: readonly string[]): void {
    const round = this.queue.all.find(record => record.sessionId === sessionId);
    if (round?.origin === 'loop' && round.typed.length === 0 && !prompts.includes(round.text))
      this.left(sessionId);
  }

  /** Nothing is sent there by itself any more. A phone's words stay in the conversation. `redrawn`: see `Drafts.tell`. */
  left(sessionId: string, redrawn = false): void {
    const record = this.queue.take(sessionId);
    if (record) this.giveUp('cleared', [{ ...record, byPhone: [] }], 'desktop.win.send.dropped', redrawn);
  }

  /** Nothing of it may go out with his next message, also what he has written on a phone. */
  stopped(sessionId: string): void {
    const record = this.queue.take(sessionId);
    if (record) this.giveUp('cleared', [record], 'desktop.win.send.dropped');
  }

  /** Decides what becomes of a run's prompt. */
  ended(state: ChatSessionState, runId: string, done: Done, taken: readonly SentMessage[]): void {
    const sent = this.inFlight.get(runId);
    if (!sent) return;
    const { again, before } = sent;
    const record = {
      ...sent.record,
      last: taken.at(-1)?.id ?? sent.record.last,
      ids: [...new Set([...sent.record.ids, ...taken.map(({ id }) => id)])],
      typed: [...sent.record.typed, ...taken.filter(isTyped)],
    };
    sent.record = record;
    // Nobody can say what became of it: the next window finds it in the conversation, or gives it back.
    if (this.page.facts.engine.value === 'stopped') return;
    this.inFlight.delete(runId);
    const left = done.unsent ? record : before;
    if (done.reason === 'interrupted' && left) this.waitAgain(left);
    // Now its goal can begin as well, as was promised.
    if (done.reason === 'success' && record.goal) {
      this.page.request({ type: 'goal.resume', sessionId: record.sessionId });
    }
    if (done.reason !== 'error') return;
    if (done.unsent) this.wait(record, again);
    else if (done.refused && before && !again) this.waitAgain(before);
    else if (mayBeRead(done)) {
      // Later its prompt was read, and only the work was cut off.
      const isRead = state.stat.turn > 1;
      this.page.tell(record.sessionId, isRead ? cutOffText : text('desktop.win.send.uncertain'), 'error');
    }
    // Later it was read, and what went wrong is no matter of sending.
    else if (again && before) this.giveUp('failed', [record], 'desktop.win.send.resendFailed');
    this.page.sessions.changed();
  }

  private wait(record: ResendRecord, again: boolean): void {
    const loop = this.queue.inTheWayOf(record);
    if (loop) this.left(loop.sessionId);
    if (!this.waitAgain(record)) return;
    this.log(again ? 'requeue' : 'queued', [record]);
    const { sessionId, origin } = record;
    if (origin !== 'phone' || again) return;
    const words = text('desktop.win.send.queued', this.queue.countOf(sessionId));
    this.page.request({ type: 'remote.notice', sessionId, text: words });
  }

  /** False when it goes back, since too many sessions wait. */
  private waitAgain(record: ResendRecord): boolean {
    const waits = this.queue.add(record);
    if (waits) this.promise(record.sessionId);
    else this.giveUp('full', [record], 'desktop.win.send.full');
    return waits;
  }

  /** Says in the conversation what waits there now, and nothing once nothing does. */
  promise(sessionId: string): void {
    this.promises.get(sessionId)?.();
    this.promises.delete(sessionId);
    const count = this.queue.countOf(sessionId);
    const transcript = this.page.sessions.byId(sessionId)?.transcript;
    if (count === 0 || !transcript || this.page.facts.engine.value === 'stopped') return;
    const row = lineRow('msg notice', text('desktop.win.send.queued', count));
    transcript.append(row);
    this.promises.set(sessionId, () => transcript.remove([row]));
  }

  /** With the model and the mode that the session has now. */
  private send(record: ResendRecord): void {
    const { sessions, ready, again } = this.page;
    const { last, sessionId, text: prompt } = record;
    const state = sessions.byId(sessionId);
    if (!state || !ready(state)) return;
    this.queue.take(sessionId);
    this.promise(sessionId);
    this.log('resend', [record]);
    const runId = newId();
    this.inFlight.set(runId, { record, again: true, before: record });
    const { cwd, model, mode } = state;
    again(state, {
      type: 'run.start',
      ...{ runId, sessionId, cwd, prompt, mode, resendOf: last },
      ...(model ? { model } : {}),
      ...(record.service ? { service: record.service } : {}),
      ...(state === sessions.shown ? {} : { hidden: true }),
    });
  }

  private modelOf({ sessionId }: ResendRecord): string | null {
    return this.page.sessions.byId(sessionId)?.model || null;
  }

  private expire(): void {
    const expired = this.queue.expire(Date.now());
    if (expired.length > 0) this.giveUp('expired', expired, 'desktop.win.send.expired');
  }

  /** What the user has written goes back to the prompt boxes of its sessions. */
  private giveUp(
    event: string,
    records: readonly ResendRecord[],
    why: Extract<TextKey, `desktop.win.send.${string}`>,
    redrawn = false,
  ): void {
    if (records.length === 0) return;
    const { sessions, drafts } = this.page;
    this.log(event, records);
    for (const { sessionId, byPhone = [], origin, ...record } of records) {
      const typed = [...byPhone, ...record.typed];
      const ids = [...byPhone.map(({ id }) => id), ...record.ids];
      this.queue.take(sessionId);
      drafts.withdraw(sessionId, ids);
      this.promise(sessionId);
      const said = text(why, Math.max(typed.length, 1));
      // What another session has asked for is given to this one again.
      if (typed.length > 0 || origin !== 'other')
        drafts.tell(sessionId, typed.length > 0 ? `${said} ${backToInput}` : said, 'error', redrawn);
      drafts.giveBack(sessionId, typed);
      const state = sessions.byId(sessionId);
      if (state) sessions.ended(state);
    }
    sessions.changed();
  }

  private log(event: string, records: readonly ResendRecord[]): void {
    const ids = records.map(({ last }) => last).join(',');
    console.info(`send-queue ${event} count=${records.length}${ids ? ` ids=${ids}` : ''}`);
  }
}
