import { setTimeout as sleep } from 'node:timers/promises';
import { messageOf } from '../../shared/errors.ts';
import type { EngineOutput } from '../../shared/messages/engine-outputs.ts';
import type { Unasked, WaitingPrompt } from '../../shared/messages/fields.ts';
import type { PageRequest, RunRequest } from '../../shared/messages/page-requests.ts';
import type { RunEvent } from '../../shared/messages/run-events.ts';
import { managedPolicyTexts } from '../../shared/settings/managed-policy.ts';
import { promptBlockedText, promptRefusal } from '../hooks/run-parts.ts';
import { faultBehind } from '../link/faults.ts';
import { warmModel } from '../models/call.ts';
import { addTokens } from '../models/usage.ts';
import type { PermissionChecker } from '../permissions/checker.ts';
import { push, pushInSteps } from '../sessions/push.ts';
import type { SessionState } from '../sessions/state.ts';
import { newRecordId } from '../sessions/store.ts';
import { makeWay, withdraw } from '../sessions/withdraw.ts';
import type { FireHook } from './fire.ts';
import { type LoopDeps, type LoopOutcome, runLoop, standingRequest } from './loop.ts';
import { doneEvent, recordResult } from './run-end.ts';
import { type AheadOf, prepareRun, programRunAhead, type RunStartDeps, recordPrompt } from './run-start.ts';
import type { RunState } from './run-state.ts';

export type RunsDeps = RunStartDeps & {
  post: (output: EngineOutput) => void;
  loop: Omit<LoopDeps, 'emit' | 'push' | 'pushResults' | 'takeQueued' | 'fireHook'> & { fireHook: FireHook };
  /** Fails when a permission rule cannot be read. */
  checker: (run: RunState) => PermissionChecker;
  /** A run of the session was turned down before it began. */
  refused: (sessionId: string, why: string) => void;
  /** The run's waiting approvals are answered with no. */
  dropApprovals: (runId: string) => void;
  detectWindow: (modelId: string, force: boolean) => void;
};

/** Every run in progress: one for a session at a time. */
export class Runs {
  private readonly deps: RunsDeps;
  private readonly loopDeps: LoopDeps;
  private readonly runs = new Map<string, RunState>();
  private readonly unfinished = new Set<Promise<unknown>>();
  /** Whether hooks let go in what waits in runs: they hear of each prompt once. */
  private readonly free = new WeakMap<WaitingPrompt, Promise<boolean>>();

  constructor(deps: RunsDeps) {
    this.deps = deps;
    this.loopDeps = {
      ...deps.loop,
      emit: this.emit,
      push: (run, message) => push(run.session, message),
      pushResults: (run, message) => pushInSteps(run.session, message),
      takeQueued: run => this.takeQueued(run),
    };
  }

  /** A run that the page knows of is going. */
  get any(): boolean {
    return [...this.runs.values()].some(({ listener }) => listener === null);
  }

  /** A run of the session is going, and the page does not know of its end yet. */
  goingIn(sessionId: string): boolean {
    return this.runIn(sessionId) !== undefined;
  }

  emit = (runId: string, event: RunEvent): void => {
    const listener = this.runs.get(runId)?.listener;
    if (listener) listener(event);
    else this.deps.post({ type: 'run.event', runId, event });
    if (event.kind === 'queue') this.runs.get(runId)?.wake();
  };

  /** Says something in a session. What it comes of may have outlived its run: the page hears no more of that one. */
  say = (sessionId: string, text: string): void => {
    const run = this.seenIn(sessionId);
    if (run) this.emit(run.id, { kind: 'notice', text });
    else this.deps.post({ type: 'session.notice', sessionId, text });
  };

  /** Hears what went wrong where work has to go on all the same. */
  get report(): (problem: unknown) => void {
    return this.deps.report;
  }

  /** Takes the id of a run, or of a session for whatever runs there. */
  cancel(id: string): void {
    for (const run of this.runs.values()) {
      if (run.id === id || run.session.meta.id === id) run.abort.abort();
    }
  }

  cancelAll(): void {
    for (const run of this.runs.values()) run.abort.abort();
  }

  /** Resolves when every run has written down its end, or the time is over. */
  async ended(waitMs: number): Promise<void> {
    await Promise.race([Promise.allSettled(this.unfinished), sleep(waitMs, undefined, { ref: false })]);
  }

  /** Starts the program of a command-line model for the prompt that is about to come, if it still is by then. */
  async warm(next: AheadOf, isWanted: () => boolean): Promise<void> {
    const run = await programRunAhead(this.deps, next);
    if (!run || !isWanted() || this.goingIn(next.sessionId)) return;
    run.checker = this.deps.checker(run);
    warmModel(run.model, { ...standingRequest(run), messages: [] });
  }

  /** Answers a run request with events that always end in exactly one `done`. */
  async start(request: RunRequest): Promise<void> {
    const work = this.work(request);
    this.unfinished.add(work);
    await work.finally(() => this.unfinished.delete(work));
  }

  private async work(request: RunRequest): Promise<void> {
    let run: RunState;
    try {
      run = this.register(request);
    } catch (error) {
      if (faultBehind(error)) this.deps.report(error);
      const { queued: items = [] } = request;
      if (items.length > 0) this.emit(request.runId, { kind: 'queue_returned', items });
      const why = messageOf(error);
      const refused = { kind: 'done', reason: 'error', error: why, refused: true } as const;
      this.emit(request.runId, refused);
      if (request.sessionId !== null) this.deps.refused(request.sessionId, why);
      return;
    }
    await this.finish(run, await this.carry(run, request));
  }

  /** Takes a run from its prompt to its last answer. Every failure is an outcome. */
  private async carry(run: RunState, request: RunRequest): Promise<LoopOutcome> {
    // The prompt of a resend is already the last message.
    let recorded = request.resendOf !== undefined;
    try {
      await run.parts.beforePrompt(request);
      if (!recorded) {
        await recordPrompt(run, request);
        recorded = true;
        this.deps.sessions.saveMeta(run.session);
      }
      run.checker ??= this.deps.checker(run);
      await run.parts.afterPrompt(request);
      return await runLoop(this.loopDeps, run, run.model);
    } catch (error) {
      run.parts.noteFault(error);
      const reason = run.abort.signal.aborted ? 'interrupted' : 'error';
      // Such as a compaction that was stopped.
      if (recorded && reason === 'interrupted') return { reason, error: null, turns: run.turn };
      const failed = { reason, error: messageOf(error), turns: run.turn } as const;
      return recorded ? failed : { ...failed, refused: true };
    }
  }

  /** Works through a prompt in a run that no page shows. It never fails. */
  async workUnseen(run: RunState, prompt: string): Promise<LoopOutcome> {
    const { id, session } = run;
    this.runs.set(id, run);
    const request: RunRequest = { type: 'run.start', runId: id, sessionId: session.meta.id, cwd: '', prompt };
    const work = this.carry(run, request);
    this.unfinished.add(work);
    const outcome = await work;
    recordResult(run, outcome);
    this.unfinished.delete(work);
    this.runs.delete(id);
    return outcome;
  }

  /** Prompts that reached no model are back with the user. */
  withdraw(sessionId: string, ids: string[]): void {
    const session = this.deps.sessions.inMemory(sessionId);
    const run = this.runIn(sessionId);
    run?.withdrawn.push(...ids);
    if (!session || run) return;
    withdraw(session, ids);
    this.deps.sessions.saveMeta(session);
    this.deps.sessions.sendList();
  }

  queue(request: PageRequest<'run.queue'>): void {
    const { runId } = request;
    const run = this.runs.get(runId);
    if (!run) {
      if (request.op === 'take') this.emit(runId, { kind: 'queue_taken', items: [] });
      else if (request.text.trim() !== '')
        this.emit(runId, { kind: 'queue_returned', items: [promptOf(request)] });
      return;
    }
    switch (request.op) {
      case 'add':
        run.queue.push(promptOf(request));
        break;
      case 'take':
        this.emit(runId, { kind: 'queue_taken', items: takeWritten(run) });
        break;
      case 'now': {
        const texts = [...takeWritten(run), request].map(({ text }) => text.trim()).filter(Boolean);
        if (texts.length > 0) run.queue.unshift({ ...promptOf(request), text: texts.join('\n\n') });
        // Before the first prompt has reached anybody there is nothing to stop: this one goes in right behind it.
        if (run.checker === null) break;
        run.sendsNow = true;
        run.abort.abort();
        break;
      }
      default:
        request satisfies never;
    }
    this.tellQueue(run);
  }

  private tellQueue({ id, queue }: RunState): void {
    this.emit(id, { kind: 'queue', items: [...queue] });
  }

  /** Lets a prompt wait in the run of a session; false when none goes on there. The same prompt waits only once. */
  join(sessionId: string, text: string, unasked: Unasked): boolean {
    const run = this.seenIn(sessionId);
    if (!run) return false;
    if (!run.queue.some(prompt => prompt.text === text)) {
      run.queue.push({ id: newRecordId(), text, unasked });
      this.tellQueue(run);
    }
    return true;
  }

  /** Takes what others have written out of the run of a session, as far as it is meant and still waits there. */
  withhold(sessionId: string, isMeant: (text: string) => boolean): void {
    const run = this.seenIn(sessionId);
    const isOut = (prompt: WaitingPrompt) => !isWrittenByUser(prompt) && isMeant(prompt.text);
    if (!run?.queue.some(isOut)) return;
    run.queue = run.queue.filter(prompt => !isOut(prompt));
    this.tellQueue(run);
  }

  /** A run of the session has begun, and its prompt does not stand in the conversation yet. */
  beginsIn(sessionId: string): boolean {
    return this.seenIn(sessionId)?.checker === null;
  }

  /** The run that goes on in a session gets no answer from its service now. */
  waitsIn(sessionId: string): boolean {
    const run = this.seenIn(sessionId);
    return run !== undefined && this.deps.loop.patience.isWaiting(run);
  }

  /** Something has come that a run of the session may be waiting for. */
  wake(sessionId: string): void {
    for (const run of this.runs.values()) if (run.session.meta.id === sessionId) run.wake();
  }

  /** The run of a session that the page knows of. */
  private seenIn(sessionId: string): RunState | undefined {
    return [...this.runs.values()].find(
      ({ session, listener }) => session.meta.id === sessionId && listener === null,
    );
  }

  /**
   * Auto mode has switched itself off by what a subagent did: its session leaves that mode, also when the subagent has
   * outlived the run.
   */
  leaveAuto(sessionId: string, text: string): void {
    const { sessions, post } = this.deps;
    if (sessions.modeOf(sessionId) !== 'auto') return;
    const run = this.seenIn(sessionId);
    if (!run) {
      sessions.update(sessionId, undefined, 'default');
      post({ type: 'session.mode', sessionId, mode: 'default', text });
      return;
    }
    run.session.meta.permission_mode = 'default';
    if (run.checker) run.checker.mode = 'default';
    sessions.saveMeta(run.session);
    this.emit(run.id, { kind: 'mode', mode: 'default', text });
  }

  private runIn(sessionId: string): RunState | undefined {
    return [...this.runs.values()].find(({ session }) => session.meta.id === sessionId);
  }

  /** What waits in the run of a session. */
  queueOf(sessionId: string): readonly string[] {
    return this.runIn(sessionId)?.queue.map(({ text }) => text) ?? [];
  }

  private register(request: RunRequest): RunState {
    const { run, lowered } = prepareRun(this.deps, request);
    const { meta } = run.session;
    this.runs.set(run.id, run);
    run.session.auto.unread = () => this.unreadIn(run);
    this.emit(run.id, {
      kind: 'session',
      sessionId: meta.id,
      cwd: meta.cwd,
      model: run.model.id,
      mode: meta.permission_mode,
    });
    if (lowered) this.emit(run.id, { kind: 'mode', mode: 'default', text: managedPolicyTexts.yoloLowered });
    return run;
  }

  private async takeQueued(run: RunState): Promise<void> {
    if (run.queue.length === 0) return;
    for (const prompt of [...run.queue]) {
      // It waits on while hooks look at it: until they have answered, the user may take it back, or stop the run.
      const isFree = run.queue.includes(prompt) && (await this.isFree(run, prompt));
      if (run.abort.signal.aborted) break;
      if (!isFree || !run.queue.includes(prompt)) continue;
      run.queue = run.queue.filter(other => other !== prompt);
      const { id, text, unasked } = prompt;
      if (text.trim() === '') continue;
      run.hints?.newRun();
      makeWay(run.session, text, unasked);
      push(run.session, { role: 'user', content: [{ type: 'text', text }], id });
      if (isWrittenByUser(prompt)) run.typed.push(id);
      run.session.auto.notePrompt(id, text, unasked);
      this.emit(run.id, { kind: 'queued_prompt', id, text });
      await this.deps.loop.fireHook(run, 'Notification', { message: 'queued prompt injected' });
    }
    this.tellQueue(run);
  }

  /** Models may read a prompt that waits. One that hooks refuse goes back at once. */
  private isFree(run: RunState, prompt: WaitingPrompt): Promise<boolean> {
    const ask = async () => {
      const isBlank = prompt.text.trim() === '';
      const refusal = isBlank ? null : await promptRefusal(this.deps.loop.fireHook, run, prompt.text);
      if (refusal !== null && !run.abort.signal.aborted) this.refuseQueued(run, prompt, refusal);
      return refusal === null;
    };
    const answer = this.free.get(prompt) ?? ask();
    this.free.set(prompt, answer);
    return answer;
  }

  private refuseQueued(run: RunState, prompt: WaitingPrompt, why: string): void {
    if (!run.queue.includes(prompt)) return;
    run.queue = run.queue.filter(other => other !== prompt);
    run.parts.tell('promptBlocked', prompt.text, why);
    this.emit(run.id, { kind: 'notice', text: promptBlockedText(why) });
    // What others have written has no box to go back to.
    if (isWrittenByUser(prompt)) this.emit(run.id, { kind: 'queue_taken', items: [prompt] });
    this.tellQueue(run);
  }

  /** What the user has written that still waits, for the judge of auto mode. */
  private async unreadIn(run: RunState): Promise<string[]> {
    for (;;) {
      const typed = run.queue.filter(isWrittenByUser);
      const free = await Promise.all(typed.map(prompt => this.isFree(run, prompt)));
      const left = run.queue.filter(isWrittenByUser);
      // What has come meanwhile may forbid what is judged.
      if (left.every(prompt => typed.includes(prompt)))
        return left.filter(prompt => free[typed.indexOf(prompt)]).map(({ text }) => text);
    }
  }

  /** The order matters to whoever reads along: record, parts, result, what is still queued, done. */
  private async finish(run: RunState, outcome: LoopOutcome): Promise<void> {
    const { session, usage } = run;
    addTokens(session.total, usage);
    session.total.reported += run.reported;
    this.deps.dropApprovals(run.id);
    this.deps.detectWindow(run.model.id, true);
    await run.parts.end('beforeResult', outcome);
    recordResult(run, outcome);
    const done = doneEvent(run, outcome);
    await run.parts.end('afterResult', outcome);
    // Not before: the run still writes, and a prompt that was queued meanwhile goes back with the others.
    session.waited = run.queue.map(({ id }) => id);
    this.release(session);
    this.runs.delete(run.id);
    if (run.withdrawn.length > 0) this.withdraw(session.meta.id, run.withdrawn);
    this.emit(run.id, { kind: 'result', turns: outcome.turns, input: usage.input, output: usage.output });
    if (run.queue.length > 0) this.tellQueue(run);
    this.emit(run.id, done);
    void run.parts.end('afterDone', outcome);
    this.deps.sessions.sendList();
  }

  private release(session: SessionState) {
    session.running = false;
    session.auto.unread = async () => [];
    this.deps.sessions.unlock(session.meta.id);
  }
}

const promptOf = ({ id, text, unasked }: WaitingPrompt): WaitingPrompt => ({ id, text, unasked });

/** Also on a phone. */
const isWrittenByUser = ({ unasked }: WaitingPrompt) => unasked === null || unasked === 'phone';

/** What others have written is neither edited by the user nor sent as a part of his message. */
function takeWritten(run: RunState): WaitingPrompt[] {
  const written = run.queue.filter(isWrittenByUser);
  run.queue = run.queue.filter(prompt => !isWrittenByUser(prompt));
  return written;
}
