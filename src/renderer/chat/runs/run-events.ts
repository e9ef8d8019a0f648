/*
 * Turns the events of runs into changes of their session's state and transcript. Each event is
 * matched to a session by its run id, passes through `apply`, which first notes whether the
 * opening prompt has been taken up, and then reaches the handler of its kind. The handlers share
 * `state.sent`, where messages move between the lists `begins`, `queued`, `unheard`, `joined` and
 * `refused`; at the end of a run those lists tell what was read and what goes back. An engine that
 * stops is treated as a `done` event for each open run, so that both endings take the same path.
 */
import { visionRefusalText } from '../../../shared/images.ts';
import type { WaitingPrompt } from '../../../shared/messages/fields.ts';
import type { DoneReason, RunEvent, RunEventKind, WebOffer } from '../../../shared/messages/run-events.ts';
import { dispatchEnvelopeText } from '../../../shared/text/request-fence.ts';
import { announce } from '../../dom/announce.ts';
import { catchFocus } from '../../dom/focus.ts';
import { goalPromptNotice } from '../../goals/goal-texts.ts';
import { imageAttachTexts } from '../../images/texts.ts';
import type { OutputHandlers } from '../../outputs.ts';
import type { SessionChoices } from '../choices.ts';
import type { Drafts } from '../input/drafts.ts';
import { modelGoneText } from '../models.ts';
import { stoppedText } from '../obstacle.ts';
import { type ChatSessionState, isTyped, newMessage } from '../session-state.ts';
import type { ChatBase } from '../sessions.ts';
import { compactionNote, imageRow, resultRow, runEndText, taskResultsNote } from '../transcript/rows.ts';
import type { Approvals } from './approvals.ts';
import type { ChatRuns } from './runs.ts';

export type RunEventsPage = ChatBase & {
  choices: SessionChoices;
  drafts: Drafts;
  runs: ChatRuns;
  approvals: Approvals;
  /** The agent has made something of the session that can be looked at. */
  offered(sessionId: string, folder: string, offer: WebOffer): void;
};

const recalledText = '대기 중인 메시지를 고치는 중입니다. Enter로 다시 쌓고, 입력을 비우면 버립니다.';

/**
 * Mapped over the event kinds, so that a new kind without a handler fails the type check.
 */
type Handlers = {
  [K in RunEventKind]: (
    state: ChatSessionState,
    event: Extract<RunEvent, { kind: K }>,
    page: RunEventsPage,
  ) => void;
};

const handlers: Handlers = {
  // A session without a chosen model keeps it that way: only a choice that differs from the run's
  // model is replaced and reported.
  session: (state, { sessionId, model }, page) => {
    // The one that the user sees as chosen may have gone before the session was opened.
    if (model && state.model && state.model !== model) {
      state.transcript.notice(modelGoneText(state.model, model));
      state.model = model;
      chosen(state, page);
    }
    named(state, sessionId, page);
  },
  mode: (state, { mode, text }, page) => {
    state.mode = mode;
    state.transcript.notice(text);
    chosen(state, page);
  },

  text: ({ transcript }, { delta }) => transcript.streamAnswer(delta),
  thinking: ({ transcript }, { delta }) => transcript.streamThinking(delta),
  assistant_end: ({ transcript }) => transcript.endAnswer(),

  tool_start: ({ transcript }, event) => void transcript.startTool(event),
  tool_running: ({ transcript }, { id }) => transcript.toolRunning(id),
  tool_output: ({ transcript }, { id, lines }) => transcript.toolOutput(id, lines),
  tool_end: ({ transcript }, event) => transcript.finishTool(event.id, event),
  auto: ({ transcript }, event) => transcript.auto(event),
  images: ({ transcript }, { images }) => transcript.append(imageRow(images, true)),
  web: ({ sessionId, cwd }, { url, label, file }, page) => {
    if (sessionId) page.offered(sessionId, cwd, { url, label, file });
  },

  approval: (state, event, page) => page.approvals.open(state, event),
  approval_closed: (state, { requestId, remote }, page) =>
    page.approvals.close(state, requestId, remote, true),

  usage: (
    state,
    { input, output, cacheRead, reported, contextTokens, contextWindow, turn, maxTurns, compact },
    page,
  ) => {
    const tokens = { input, output, cacheRead };
    state.stat = { ...tokens, reported, contextTokens, contextWindow, turn, maxTurns, compact };
    page.sessions.changed(state);
  },
  compact: ({ transcript }, { stage }) => transcript.notice(compactionNote(stage)),
  notice: ({ transcript }, { text, awaits }) => {
    // Once the service answers it is not true any more.
    if (awaits === 'service') transcript.await(text, true);
    else transcript.notice(text);
    if (awaits === 'tasks') transcript.await('백그라운드 작업을 기다리는 중');
  },
  lsp: ({ transcript }, { text, warning }) =>
    transcript.notice(text, warning ? 'notice lsp-warning' : 'notice lsp'),
  lsp_sent: () => {},
  goal_turn: ({ transcript }, { text }) => transcript.notice(goalPromptNotice(text) ?? text, 'notice goal'),
  task_notification: ({ transcript }, { ids }) => transcript.notice(taskResultsNote(ids), 'notice task'),

  // The event brings the whole queue, so the list is replaced, not added to. A message whose id
  // appears in it has reached the engine and leaves `unheard`; otherwise `engineStopped` would
  // count it twice.
  queue: (state, { items }, page) => {
    const { sent } = state;
    sent.queued = items.map(newMessage);
    sent.unheard = sent.unheard.filter(({ id }) => !items.some(item => item.id === id));
    if (items.some(isTyped)) endRecall(state);
    page.sessions.changed(state);
  },
  queued_prompt: (state, { id, text }) => {
    const { sent, transcript } = state;
    // The run had asked nobody yet, and goes on with it.
    if (id !== undefined && id === state.sendsNow && state.stopped === 'toSend') state.stopped = null;
    // Copied to `joined` before the next line drops it from `queued`: with a and b waiting, the id
    // of a leaves a in `joined` and b in `queued`. The other way round the message would be lost.
    sent.joined.push(...sent.queued.filter(message => message.id === id));
    sent.queued = sent.queued.filter(message => message.id !== id);
    transcript.user(dispatchEnvelopeText(text));
  },
  queue_taken: (state, { items }, { drafts }) => {
    if (items.length === 0) return;
    // The earlier line goes first, so that only one such notice stands however often messages are
    // recalled. The class `recalled` in the next line is what `endRecall` looks for.
    endRecall(state);
    state.transcript.notice(recalledText, 'notice recalled');
    drafts.giveBack(state.sessionId!, items.map(newMessage));
  },
  // Comes while the run is still known; after its end the same event goes to `returnedLate` of
  // `RunEvents` instead. Messages are looked up by id to keep the page's own objects, and the
  // filter below relies on that, since `includes` compares by identity.
  queue_returned: ({ sent }, { items }) => {
    // As the page knows them: the engine has only their words.
    sent.refused = items.map(item => sent.queued.find(({ id }) => id === item.id) ?? newMessage(item));
    sent.queued = sent.queued.filter(message => !sent.refused.includes(message));
  },

  // Only kept here: `endRun` draws it, once the reason for the end is known.
  result: (state, event) => {
    state.lastResult = event;
  },
  done: endRun,
};

/**
 * What may come of a run before its prompt stands in the record; hooks can take their time there, and a language server
 * may still be busy with earlier edits.
 */
const beforeRecord: RunEventKind[] = [
  ...(['session', 'mode', 'notice', 'lsp', 'result', 'done'] as const),
  ...(['queue', 'queue_taken', 'queue_returned'] as const),
];

/**
 * Signs that the model has begun to answer, after which the prompt counts as read.
 */
const answers: RunEventKind[] = ['text', 'thinking', 'tool_start'];

/** Applies what comes of runs to their sessions, shown or not. */
export class RunEvents {
  readonly outputs: OutputHandlers<'run.event'>;
  private readonly page: RunEventsPage;

  constructor(page: RunEventsPage) {
    this.page = page;
    this.outputs = {
      'run.event': ({ runId, event }) => {
        const state = page.sessions.byRun(runId);
        if (state) this.apply(state, event);
        else if (event.kind === 'queue_returned') this.returnedLate(runId, event.items);
      },
    };
  }

  /** Nobody answers any more: all runs are over, and what waited in them goes back to the user. */
  engineStopped(): void {
    for (const state of this.page.sessions.all) {
      // Closed without an answer, and also in sessions that have no run. `close` deletes from the
      // map being walked, which a Map iterator allows.
      for (const requestId of state.approvals.keys()) this.page.approvals.close(state, requestId);
      if (!state.runId) continue;
      const { sent } = state;
      // What the engine never confirmed is put behind what it did, so that the run's end deals
      // with both.
      sent.queued = [...sent.queued, ...sent.unheard];
      // With `begins` still filled, nothing showed that the prompt was taken up, so the end is
      // marked as a refusal and `endRun` takes its rows out of the transcript.
      const refused = sent.begins.length > 0 ? { refused: true as const } : {};
      this.apply(state, { kind: 'done', reason: 'error', error: stoppedText, ...refused });
    }
  }

  private apply(state: ChatSessionState, event: RunEvent): void {
    // The first event outside `beforeRecord` shows that the opening prompt was taken up.
    // `splice(0)` empties `begins`, so later events move nothing. This runs before the handler: if
    // that first event is a `queued_prompt`, the opening message still stands ahead of it in
    // `joined`.
    if (!beforeRecord.includes(event.kind)) state.sent.joined.unshift(...state.sent.begins.splice(0));
    if (state.runId && answers.includes(event.kind)) this.page.runs.resends.answered(state.runId);
    // An event of a kind that has no handler at run time is passed over without an error.
    const handler = handlers[event.kind] as Handlers[RunEventKind] | undefined;
    (handler as ((state: ChatSessionState, event: RunEvent, page: RunEventsPage) => void) | undefined)?.(
      state,
      event,
      this.page,
    );
  }

  /** The run had ended when its session was given these prompts. */
  private returnedLate(runId: string, items: WaitingPrompt[]): void {
    const { sessions, runs, drafts } = this.page;
    const sessionId = sessions.ofEnded(runId);
    const state = sessionId ? sessions.byId(sessionId) : undefined;
    const messages = items.map(newMessage);
    // An open session gets all messages. For one that is no longer open only the typed ones are
    // kept, as drafts; if the run is unknown too, nothing happens.
    if (state) runs.returnedLate(state, messages);
    else if (sessionId) drafts.giveBack(sessionId, messages.filter(isTyped));
  }
}

/** Nothing of what waited in the run is being rewritten any more. */
function endRecall({ transcript }: ChatSessionState): void {
  transcript.remove([...transcript.list.querySelectorAll<HTMLElement>('.recalled')]);
}

/** The run has another model or mode than the user had chosen. */
function chosen(state: ChatSessionState, { sessions, choices }: RunEventsPage): void {
  if (state === sessions.shown) choices.showChosen(state);
  sessions.changed(state);
}

function named(
  state: ChatSessionState,
  sessionId: string,
  { request, facts, sessions }: RunEventsPage,
): void {
  // Its first prompt has just given the session a title.
  if (!facts.sessions.value?.find(({ id }) => id === sessionId)?.title) request({ type: 'sessions.list' });
  // Only the shown session takes over the id; for one out of sight the list request above is all
  // that happens.
  if (state !== sessions.shown || state.sessionId === sessionId) return;
  state.sessionId = sessionId;
  sessions.tellShown();
}

/** Briefly: what the error says stands in the conversation. */
const endedBadly = (reason: DoneReason) =>
  reason === 'error' ? '오류로 멈췄습니다' : runEndText(reason, null);

function endRun(
  state: ChatSessionState,
  event: Extract<RunEvent, { kind: 'done' }>,
  page: RunEventsPage,
): void {
  const { reason, error } = event;
  // Read before the resets below, because `runId` and `lastResult` are still needed further down.
  const { transcript, lastResult, sent, runId } = state;
  const noImages = error === visionRefusalText;
  state.runId = null;
  state.runStart = null;
  state.lastResult = null;
  endRecall(state);
  transcript.setRunning(false);
  // `begins` is empty as soon as the run has shown any progress, so a late error is no refusal. An
  // unsent prompt is none either, whatever the error says.
  const isRefused = sent.begins.length > 0 && (event.refused || noImages) && !event.unsent;
  const refusal = isRefused ? (noImages ? imageAttachTexts.refused : runEndText(reason, error)) : null;
  // One of three endings: a refused prompt leaves the transcript, a result gets its row, and an
  // end without a result gets a notice unless it was a success.
  if (refusal) transcript.remove(sent.begins.flatMap(({ rows }) => rows));
  else if (lastResult) transcript.append(resultRow(reason, lastResult, error));
  else if (reason !== 'success') {
    transcript.notice(runEndText(reason, error), reason === 'error' ? 'error' : 'notice');
  }
  const { runs, sessions, choices } = page;
  announce(`${sessions.nameOf(state)}: ${reason === 'success' ? '답이 끝났습니다' : endedBadly(reason)}`);
  // Called after `runId`, `runStart` and `lastResult` are cleared; resetting them later would wipe
  // out the state of a run begun in here. The ended run is therefore passed by the id saved above.
  runs.ended(state, runId!, event, refusal);
  sessions.ended(state, runId!);
  if (state === sessions.shown) choices.runEnded();
  sessions.changed(state);
  if (state === sessions.shown) catchFocus();
}
