/*
 * Takes a run request from its first check to its final event. `start` lets `prepare` refuse or
 * register it, records the prompt, awaits `runLoop` and hands the outcome to `finish`, which
 * stores the result and reports the end. A registered run sits in one map by run id while its
 * session carries a `running` flag; `register` sets both and `finish` clears both. `cancel` and
 * `queue` reach a working run through that map and only signal its abort controller or change its
 * queue; the loop reacts.
 */
import type { EngineOutput } from '../../../shared/messages/engine-outputs.ts';
import type { PageRequest, RunRequest } from '../../../shared/messages/page-requests.ts';
import type { DoneReason, RunEvent } from '../../../shared/messages/run-events.ts';
import { visionRefusalText } from '../../../shared/images.ts';
import { type EngineSettings, pickModel } from '../../models/engine-settings.ts';
import type { ContentBlock, ModelInfo, ModelMessage } from '../../models/types.ts';
import type { RunSubtype } from '../sessions/records.ts';
import { inUseText, messageOf, openCapText, type Sessions } from '../sessions/sessions.ts';
import type { SessionState } from '../sessions/state.ts';
import { isoNow } from '../sessions/store.ts';
import { type LoopDeps, type LoopOutcome, runLoop } from './loop.ts';
import type { RunState } from './run-state.ts';

const yoloLoweredText =
  '조직의 관리자 설정이 yolo mode를 막아 이 세션을 default mode로 바꿨습니다 (permissions.disableBypassPermissionsMode)';
const titleLimit = 80;

const subtypes: { [reason in DoneReason]: RunSubtype } = {
  success: 'success',
  interrupted: 'cancelled',
  max_turns: 'error_max_turns',
  error: 'error',
};

export type RunsDeps = {
  sessions: Sessions;
  post: (output: EngineOutput) => void;
  settings: (folder: string | null) => { settings: EngineSettings; problems: string[] };
  systemPrompt: (session: SessionState) => string;
  appVersion: string;
  modelFetch: typeof fetch | undefined;
  sleep: (ms: number, signal: AbortSignal) => Promise<void>;
};

/** A run that was turned down before it began. */
class RunRefused extends Error {}

/** Every run in progress: one for a session at a time. */
export class Runs {
  private readonly deps: RunsDeps;
  private readonly loopDeps: LoopDeps;
  private readonly runs = new Map<string, RunState>();

  constructor(deps: RunsDeps) {
    this.deps = deps;
    this.loopDeps = {
      appVersion: deps.appVersion,
      modelFetch: deps.modelFetch,
      sleep: deps.sleep,
      emit: this.emit,
      push: (run, message) => this.push(run.session, message),
      takeQueued: run => this.takeQueued(run),
    };
  }

  /**
   * True from `register` until `finish` removes the run, so an aborted run still counts while it
   * winds down.
   */
  get any(): boolean {
    return this.runs.size > 0;
  }

  /**
   * An arrow field, because the constructor hands it to the loop detached from its object and it
   * must still find `this`.
   */
  emit = (runId: string, event: RunEvent): void => {
    this.deps.post({ type: 'run.event', runId, event });
  };

  cancel(runId: string): void {
    this.runs.get(runId)?.abort.abort();
  }

  cancelAll(): void {
    for (const run of this.runs.values()) run.abort.abort();
  }

  /** Answers a run request with events that always end in exactly one `done`. */
  async start(request: RunRequest): Promise<void> {
    let run: RunState;
    try {
      run = this.prepare(request);
    } catch (error) {
      // A refused run was never registered, so `finish` is skipped: no result is recorded, and the
      // prompts queued with it go back before `done`.
      const queued = request.queued ?? [];
      if (queued.length > 0) this.emit(request.runId, { kind: 'queue_returned', items: queued });
      this.emit(request.runId, { kind: 'done', reason: 'error', error: messageOf(error) });
      return;
    }
    let outcome: LoopOutcome;
    try {
      // Inside the try, so a prompt that cannot be stored still ends in `finish`, with 0 turns.
      this.recordPrompt(run, request);
      outcome = await runLoop(this.loopDeps, run, run.model);
    } catch (error) {
      outcome = { reason: 'error', error: messageOf(error), turns: run.turn };
    }
    this.finish(run, request, outcome);
  }

  queue(request: PageRequest<'run.queue'>): void {
    const { runId } = request;
    const run = this.runs.get(runId);
    if (!run) {
      // The run may have ended in the meantime: a take gets an empty answer, and any other
      // non-blank text goes back to the sender instead of being lost.
      if (request.op === 'take') this.emit(runId, { kind: 'queue_taken', items: [] });
      else if (request.text.trim() !== '') this.emit(runId, { kind: 'queue_returned', items: [request.text] });
      return;
    }
    if (request.op === 'add') run.queue.push(request.text);
    else if (request.op === 'take') this.emit(runId, { kind: 'queue_taken', items: run.queue.splice(0) });
    else {
      // Any other `op` folds the waiting texts into one prompt and aborts: a queue of `a` and a
      // blank, plus `b`, becomes `a` and `b` with an empty line between. The loop checks for the
      // abort before it takes queued prompts, so the joined text stays for `finish` to report.
      const texts = [...run.queue, request.text].map(text => text.trim()).filter(Boolean);
      run.queue = texts.length > 0 ? [texts.join('\n\n')] : [];
      run.abort.abort();
    }
    this.emit(runId, { kind: 'queue', items: [...run.queue] });
  }

  /**
   * Everything that can refuse a run. There is no wait in here: between the question whether the session
   * runs and the mark that it does, nothing else may happen.
   */
  private prepare(request: RunRequest): RunState {
    const { sessions } = this.deps;
    const known = request.sessionId === null ? null : sessions.inMemory(request.sessionId);
    const { settings } = this.deps.settings(known?.meta.cwd ?? request.cwd);
    const picked = pickModel(settings, request.model ?? known?.meta.model);
    // Refused before `createIn`, so a missing model leaves no new session behind.
    if (!picked) throw new RunRefused('no model available: sign in to get models');

    const opened =
      request.sessionId === null
        ? sessions.createIn(request.cwd, picked.id, request.mode ?? settings.permissionMode)
        : sessions.load(request.sessionId);
    const { id } = opened.meta;
    // A second request for a busy session stops here, before anything in the session is changed.
    if (opened.running) throw new RunRefused('this session is already running');
    this.takeUnsent(opened, request);
    if (sessions.shells.has(id)) throw new RunRefused('셸 명령이 끝난 뒤 보내세요');
    // A hidden run does not take the focus, so its session must already be open; for the others
    // `focus` decides, and any answer but `true` refuses the run.
    const focused = request.hidden ? sessions.openIds.has(id) : sessions.focus(id);
    if (focused !== true) throw new RunRefused(focused === 'cap' ? openCapText : inUseText);

    // Opening may have read the session again.
    const session = sessions.load(id);
    // The session as just loaded may name another model than the one looked up above, so it is
    // picked again; `picked` serves if that finds none.
    const model = request.model ? picked : (pickModel(settings, session.meta.model) ?? picked);
    // Only an explicit false refuses images; a model that says nothing about vision passes. The
    // check precedes `updateSession`, so a refusal leaves model and mode as they were.
    if (request.images?.length && model.vision === false) throw new RunRefused(visionRefusalText);
    const lowered = this.updateSession(session, model, request, settings);
    const run = this.register(request, session, model, settings);
    this.emit(run.id, {
      kind: 'session',
      sessionId: id,
      cwd: session.meta.cwd,
      model: model.id,
      mode: session.meta.permission_mode,
    });
    if (lowered) this.emit(run.id, { kind: 'mode', mode: 'default', text: yoloLoweredText });
    return run;
  }

  /** A resend is accepted only while nothing came after the prompt that was never sent. */
  private takeUnsent(session: SessionState, { resendOf, prompt }: RunRequest) {
    const { unsent } = session;
    // Cleared whatever the request is: one record serves one attempt, and a new prompt gives up
    // the old one.
    session.unsent = null;
    if (resendOf === undefined) return;
    // For example, a first prompt that fails unsent leaves 1 message and a stored length of 1; the
    // resend passes while the session still holds 1 message and the prompt text is the same.
    const waits =
      unsent?.id === resendOf && unsent.length === session.messages.length && unsent.prompt === prompt;
    if (!waits) throw new RunRefused('resend refused: nothing waits for this request');
  }

  /** True when the mode that was asked for is barred and became the default mode. */
  private updateSession(
    { meta }: SessionState,
    model: ModelInfo,
    { mode }: RunRequest,
    settings: EngineSettings,
  ): boolean {
    meta.model = model.id;
    if (mode) meta.permission_mode = mode;
    // Tested on the resulting mode, so a session saved with the barred mode is lowered even when
    // the request names none.
    const barred = meta.permission_mode === 'bypassPermissions' && settings.bypassDisabled;
    if (barred) meta.permission_mode = 'default';
    return barred;
  }

  private register(
    request: RunRequest,
    session: SessionState,
    model: ModelInfo,
    settings: EngineSettings,
  ): RunState {
    // The queue is copied because it is changed in place later. `started` is a monotonic reading
    // for the duration, not a time of day.
    const run: RunState = {
      id: request.runId,
      started: performance.now(),
      session,
      abort: new AbortController(),
      usage: { input: 0, output: 0 },
      cost: 0,
      reported: 0,
      lastCallTokens: 0,
      turn: 0,
      model,
      settings,
      queue: [...(request.queued ?? [])],
      startContext: '',
      tools: [],
      system: this.deps.systemPrompt(session),
      maxTurns: settings.maxTurns ?? null,
      unsent: false,
    };
    this.runs.set(run.id, run);
    session.running = true;
    return run;
  }

  private recordPrompt({ session }: RunState, request: RunRequest) {
    // The prompt of a resend is already the last message.
    if (request.resendOf !== undefined) return;
    const { meta, store } = session;
    store.append(meta.id, {
      type: 'system/init',
      session_id: meta.id,
      model: meta.model,
      cwd: meta.cwd,
      permission_mode: meta.permission_mode,
    });
    const images = (request.images ?? []).map(
      ({ mediaType, data }): ContentBlock => ({ type: 'image', media_type: mediaType, data }),
    );
    const attachments = (request.attachments ?? []).map((text): ContentBlock => ({ type: 'text', text }));
    this.push(session, {
      role: 'user',
      content: [{ type: 'text', text: request.prompt }, ...images, ...attachments],
    });
    // A title already set stays. Otherwise the prompt supplies it, with line breaks and runs of
    // spaces turned into one space before the cut at 80.
    meta.title ??= request.prompt.replace(/\s+/g, ' ').trim().slice(0, titleLimit);
    store.writeMeta(meta);
  }

  private push(session: SessionState, message: ModelMessage) {
    session.messages.push(message);
    session.store.append(session.meta.id, { type: message.role, blocks: message.content });
  }

  private takeQueued(run: RunState) {
    if (run.queue.length === 0) return;
    // `splice(0)` empties the queue in the same step as it reads it, so no prompt is taken twice.
    // Blank texts are dropped without an event of their own.
    for (const text of run.queue.splice(0)) {
      if (text.trim() === '') continue;
      this.push(run.session, { role: 'user', content: [{ type: 'text', text }] });
      this.emit(run.id, { kind: 'queued_prompt', text });
    }
    this.emit(run.id, { kind: 'queue', items: [] });
  }

  /** The order matters to whoever reads along: record, result, what is still queued, done. */
  private finish(run: RunState, request: RunRequest, outcome: LoopOutcome) {
    const { session, usage } = run;
    session.running = false;
    // An open session keeps its lock after the run; otherwise nothing holds the session any longer
    // and the lock is given back.
    if (!this.deps.sessions.openIds.has(session.meta.id)) this.deps.sessions.deps.locks.release(session.meta.id);
    session.total.input += usage.input;
    session.total.output += usage.output;
    session.total.reported += run.reported;
    // From here on a late `cancel` does nothing, and a late text sent to `queue` is returned.
    this.runs.delete(run.id);
    this.recordResult(run, outcome);

    const unsent = outcome.reason === 'error' && run.unsent && request.requestId !== undefined;
    if (unsent) {
      session.unsent = { id: request.requestId!, length: session.messages.length, prompt: request.prompt };
    }
    // The page hears the error kind in these cases alone; others, such as `rate_limited`, go only
    // into the stored result.
    const tellKind = unsent || outcome.errorKind === 'connection' || outcome.errorKind === 'timeout';
    this.emit(run.id, { kind: 'result', turns: outcome.turns, ...usage });
    if (run.queue.length > 0) this.emit(run.id, { kind: 'queue', items: run.queue });
    this.emit(run.id, {
      kind: 'done',
      reason: outcome.reason,
      error: outcome.error,
      ...(unsent ? { unsent } : {}),
      ...(outcome.reason === 'error' && tellKind && outcome.errorKind ? { errorKind: outcome.errorKind } : {}),
    });
    this.deps.sessions.sendList();
  }

  private recordResult(run: RunState, outcome: LoopOutcome) {
    const { session } = run;
    // One time serves both the record and `updated_at`, so the two agree.
    const now = new Date();
    try {
      session.store.append(
        session.meta.id,
        {
          type: 'result',
          result: {
            subtype: subtypes[outcome.reason],
            num_turns: outcome.turns,
            usage: {
              input_tokens: run.usage.input,
              output_tokens: run.usage.output,
              ...(run.reported > 0 ? { cost_usd: run.reported } : {}),
            },
            ...(outcome.error ? { error_message: outcome.error } : {}),
            ...(outcome.errorKind && outcome.reason !== 'success' ? { error_kind: outcome.errorKind } : {}),
            ...(outcome.stopReason ? { stop_reason: outcome.stopReason } : {}),
            ...(run.lastCallTokens > 0 ? { last_call_tokens: run.lastCallTokens } : {}),
            duration_ms: Math.max(0, Math.round(performance.now() - run.started)),
          },
        },
        now,
      );
    } catch {
      // The answer is on the page; a full disk must not take the end of the run away too.
    }
    session.meta.updated_at = isoNow(now);
    this.deps.sessions.saveMeta(session);
  }
}
