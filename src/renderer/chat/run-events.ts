/*
 * Applies the events of a run to the session they belong to. applyRunEvent looks up the kind in a
 * table whose handlers change the session state, write to its transcript and call RunPage for what
 * lies around them. The state carries data from one event to later ones: a result waits there
 * until the run ends, and the card of an open approval is held by request id until it is answered
 * or closed. Where a handler changes the state, it does so before it tells the page of the change,
 * so the page can read the new values.
 */
import { visionRefusalText } from '../../shared/images.ts';
import type { ApprovalAnswer } from '../../shared/messages/fields.ts';
import type { RunEvent, RunEventKind, WebOffer } from '../../shared/messages/run-events.ts';
import { dispatchEnvelopeText } from '../../shared/text/request-fence.ts';
import { goalPromptNotice } from '../goals/goal-texts.ts';
import { imageAttachTexts } from '../images/texts.ts';
import { modelGoneText } from './models.ts';
import type { ChatSessionState } from './session-state.ts';
import { approvalCard, closeApproval } from './transcript/approval-card.ts';
import { inSight } from './transcript/place.ts';
import { imageRow, resultRow, runEndText, taskResultsNote } from './transcript/rows.ts';

/** What a run event asks of the page around the transcript. */
export type RunPage = {
  shows(state: ChatSessionState): boolean;
  statusChanged(state: ChatSessionState): void;
  queueChanged(state: ChatSessionState): void;
  /** An approval was opened or closed. */
  approvalsChanged(state: ChatSessionState): void;
  answerApproval(requestId: string, answer: ApprovalAnswer): void;
  /** The prompts the user asked back to change them. */
  recall(state: ChatSessionState, items: string[]): void;
  sessionNamed(state: ChatSessionState, sessionId: string): void;
  /** Asks for the user's eyes on an approval card, unless something else has them. */
  focusApproval(card: HTMLElement): void;
  /** The user answered the card he was in. */
  leaveApproval(): void;
  /** There is something to look at in the browser pane. */
  offered(state: ChatSessionState, offer: WebOffer): void;
  /**
   * Called when `state.runId` is already null, hence the id as an argument.
   */
  ended(state: ChatSessionState, runId: string, done: Extract<RunEvent, { kind: 'done' }>): void;
};

/**
 * Mapped over every kind, so a kind added to RunEventKind does not compile until it has a handler
 * here, and each handler gets its event already narrowed.
 */
type Handlers = {
  [K in RunEventKind]: (
    state: ChatSessionState,
    event: Extract<RunEvent, { kind: K }>,
    page: RunPage,
  ) => void;
};

const handlers: Handlers = {
  session: (state, { sessionId, model }, page) => {
    // The one that the user sees as chosen may have gone before the session was opened.
    if (model && state.model && state.model !== model) {
      // Written before the assignment below, which overwrites the old name that the notice needs.
      state.transcript.notice(modelGoneText(state.model, model));
      state.model = model;
      page.statusChanged(state);
    }
    page.sessionNamed(state, sessionId);
  },
  mode: (state, { mode, text }, page) => {
    state.mode = mode;
    state.transcript.notice(text);
    page.statusChanged(state);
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
  web: (state, offer, page) => page.offered(state, offer),

  approval: openApproval,
  approval_closed: forgetApproval,

  usage: (
    state,
    { input, output, reported, contextTokens, contextWindow, turn, maxTurns, compact },
    page,
  ) => {
    state.stat = { input, output, reported, contextTokens, contextWindow, turn, maxTurns, compact };
    page.statusChanged(state);
  },
  compact: ({ transcript }, { stage }) =>
    transcript.notice(stage === 1 ? '오래된 도구 결과를 비워 대화를 줄였습니다' : '대화를 요약해 줄였습니다'),
  notice: ({ transcript }, { text }) => transcript.notice(text),
  lsp: ({ transcript }, { text, warning }) =>
    transcript.notice(text, warning ? 'notice lsp-warning' : 'notice lsp'),
  // Shows nothing, but the table's type demands the entry. The event still marks the last prompt
  // as recorded in applyRunEvent.
  lsp_sent: () => {},
  goal_turn: ({ transcript }, { text }) => transcript.notice(goalPromptNotice(text) ?? text, 'notice goal'),
  task_notification: ({ transcript }, { ids }) => transcript.notice(taskResultsNote(ids), 'notice task'),

  queue: (state, { items }, page) => {
    state.queued = items;
    // A text leaves this list once some queued item contains it, even among other words: with
    // "fix" and "test" unheard, an item "please fix" leaves only "test".
    state.unheard = state.unheard.filter(text => !items.some(item => item.includes(text)));
    page.queueChanged(state);
  },
  queued_prompt: ({ transcript }, { text }) => transcript.user(dispatchEnvelopeText(text)),
  queue_taken: (state, { items }, page) => {
    if (items.length > 0) page.recall(state, items);
  },
  queue_returned: (state, { items }) => {
    state.refused = items;
  },

  result: (state, event) => {
    // Nothing is drawn yet, because the row also needs the reason and error that come with `done`;
    // endRun draws it and clears this field.
    state.lastResult = event;
  },
  done: endRun,
};

/** What may come of a run before its prompt stands in the record; hooks can take their time there. */
const beforeRecord: RunEventKind[] = [
  ...(['session', 'mode', 'notice', 'result', 'done'] as const),
  ...(['queue', 'queue_taken', 'queue_returned'] as const),
];

/** Applies one event to the session whose run it is, shown or not. */
export function applyRunEvent(state: ChatSessionState, event: RunEvent, page: RunPage): void {
  // A kind outside the list shows that the prompt stands in the record: `thinking` sets the mark,
  // `notice` leaves it as it was. It is set first, so the handler already sees it.
  if (state.lastSent && !beforeRecord.includes(event.kind)) state.lastSent.recorded = true;
  // The cast admits undefined, so a kind that the table lacks at run time is passed over instead
  // of throwing.
  const handler = handlers[event.kind] as Handlers[RunEventKind] | undefined;
  (handler as ((state: ChatSessionState, event: RunEvent, page: RunPage) => void) | undefined)?.(
    state,
    event,
    page,
  );
}

function openApproval(
  state: ChatSessionState,
  event: Extract<RunEvent, { kind: 'approval' }>,
  page: RunPage,
): void {
  const { requestId } = event;
  const answer = (choice: ApprovalAnswer) => {
    // Once the request is closed, a second click or a late Escape must not send another answer.
    if (!state.approvals.has(requestId)) return;
    page.answerApproval(requestId, choice);
    forgetApproval(state, { requestId }, page, choice);
  };
  const card = approvalCard(event, answer);
  state.approvals.set(requestId, card);
  // Nobody refuses what he has not seen.
  state.denyByEscape.set(requestId, () => (inSight(card) ? answer('deny') : card.scrollIntoView()));
  state.transcript.asked(requestId, event.tool, event.diff?.path ?? event.summary);
  state.transcript.append(card);
  // Comes after the append, since an element outside the document cannot take focus. In a session
  // that is not shown, the card waits without moving the user's focus.
  if (page.shows(state)) page.focusApproval(card);
  page.approvalsChanged(state);
}

/**
 * Serves both the approval_closed event, which brings no answer, and the user's own choice.
 * Whichever comes second finds no card and returns, so the transcript and the page are told once
 * for each request.
 */
function forgetApproval(
  state: ChatSessionState,
  { requestId }: { requestId: string },
  page: RunPage,
  answer?: ApprovalAnswer,
): void {
  const card = state.approvals.get(requestId);
  if (!card) return;
  state.approvals.delete(requestId);
  state.denyByEscape.delete(requestId);
  state.transcript.answered(requestId);
  // Asked before closeApproval, so that the result does not depend on what closing does to the
  // focus.
  const focused = card.contains(document.activeElement);
  closeApproval(card, answer);
  if (focused) page.leaveApproval();
  page.approvalsChanged(state);
}

function endRun(state: ChatSessionState, event: Extract<RunEvent, { kind: 'done' }>, page: RunPage): void {
  const { reason, error } = event;
  // Taken out before the fields are cleared, because the result and the run id are still needed
  // below.
  const { transcript, lastResult, lastSent, runId } = state;
  const noImages = error === visionRefusalText;
  state.runId = null;
  state.runStart = null;
  state.lastResult = null;
  transcript.setRunning(false);
  // A refused prompt is taken out of the transcript again and its reason kept in `refusal`, with
  // no row for the result. Otherwise a result gets its row, and without one only a reason other
  // than success is told: 'error' in the error style, the rest as a plain notice.
  if (lastSent && (event.refused || noImages) && !event.unsent) {
    transcript.remove(lastSent.rows);
    state.refusal = noImages ? imageAttachTexts.refused : runEndText(reason, error);
  } else if (lastResult) transcript.append(resultRow(reason, lastResult, error));
  else if (reason !== 'success') {
    transcript.notice(runEndText(reason, error), reason === 'error' ? 'error' : 'notice');
  }
  page.ended(state, runId!, event);
}
