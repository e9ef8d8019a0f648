import type { InboxMessage } from '../../shared/dispatch/records.ts';
import type { PermissionMode, Unasked } from '../../shared/messages/fields.ts';
import type { CompactionPlan, RunEvent, WaitingPrompts } from '../../shared/messages/run-events.ts';
import type { SessionView } from '../../shared/messages/views.ts';
import { isReceivedRequest } from '../../shared/text/request-fence.ts';
import { asTyped } from '../../shared/workflow/prompt.ts';
import type { PendingImage } from '../images/pending-images.ts';
import type { Transcript } from './transcript/transcript.ts';

export type StatusCounters = {
  input: number;
  output: number;
  reported: number;
  contextTokens: number;
  contextWindow: number | null;
  turn: number;
  maxTurns: number | null;
  compact: CompactionPlan | null;
};

export type SentMessage = { text: string; images: PendingImage[] };
/** With the request of another session that went along. */
export type SentPrompt = SentMessage & { received: InboxMessage | null };
/** A message on its way back to its box, with what is to be said of it there. */
export type ReturnedMessage = SentMessage & {
  received?: InboxMessage | null;
  notices?: { text: string; className: string }[];
  /** How many of its images went with the window that it was written in. */
  lostImages?: number;
};
/** What of a message outlives the window. */
export type KeptMessage = Pick<ReturnedMessage, 'text' | 'images' | 'received' | 'lostImages'>;

/** What the page keeps of one session while it is shown, or while a run goes on in it. */
export type ChatSessionState = {
  /** Null before any session is shown. */
  sessionId: string | null;
  /** A closed session that is only looked at. */
  preview: boolean;
  cwd: string;
  model: string;
  mode: PermissionMode;
  /** The administrator has barred yolo mode in the session's folder. */
  yoloBlocked: boolean;
  persona: string;
  transcript: Transcript;
  approvals: Map<string, HTMLElement>;
  /** What answers each open approval with a refusal, the oldest first. */
  denyByEscape: Map<string, () => void>;
  runId: string | null;
  /** Who answers for the model in that run, or did so last. */
  service: string | null;
  runStart: number | null;
  /** Prompts waiting in the run, as the engine last told them. */
  queued: string[];
  /** Where those of them come from that nobody typed here. */
  unasked: Map<string, Unasked>;
  /** Prompts given to the run of which the engine has not said anything yet. */
  unheard: string[];
  /** Those that have gone into it. */
  taken: string[];
  /** Prompts the engine handed back during the run. */
  refused: string[];
  /** How the user has stopped the run here: for good, or to send at once what waits in it. */
  stopped: 'byHand' | 'toSend' | null;
  lastResult: Extract<RunEvent, { kind: 'result' }> | null;
  /** The prompt of the run, and its rows, which go again when the engine does not take it. */
  lastSent: (SentPrompt & { rows: HTMLElement[]; recorded: boolean }) | null;
  /** Why the engine did not take it. */
  refusal: string | null;
  stat: StatusCounters;
};

/** What the user has sent in the session and nothing but this page is known to have. */
export const notRecorded = ({ lastSent, queued, unheard, unasked }: ChatSessionState): KeptMessage[] =>
  [
    ...(lastSent && !lastSent.recorded ? [lastSent] : []),
    ...typedOnly([...queued, ...unheard], unasked).map(text => ({ text, images: [], received: null })),
  ].map(({ text, images, received }) => ({ text: asTyped(text), images, received }));

/**
 * What the user has written of these, here or on a phone. The engine keeps what other sessions have asked for, and gives
 * it again; a loop comes again by itself: neither lands in the prompt box.
 */
export const typedOnly = (
  prompts: readonly string[],
  unasked: ReadonlyMap<string, Unasked> = new Map(),
): string[] =>
  prompts.filter(prompt => {
    const origin = unasked.get(prompt) ?? 'phone';
    return origin === 'phone' && !isReceivedRequest(prompt);
  });

export const unaskedAmong = ({ items, unasked = [] }: WaitingPrompts): Map<string, Unasked> =>
  new Map(items.flatMap((text, at) => (unasked[at] ? [[text, unasked[at]]] : [])));

export function emptySession(transcript: Transcript, mode: PermissionMode): ChatSessionState {
  return {
    sessionId: null,
    preview: false,
    cwd: '',
    model: '',
    mode,
    yoloBlocked: false,
    persona: '',
    transcript,
    approvals: new Map(),
    denyByEscape: new Map(),
    runId: null,
    service: null,
    runStart: null,
    queued: [],
    unasked: new Map(),
    unheard: [],
    taken: [],
    refused: [],
    stopped: null,
    lastResult: null,
    lastSent: null,
    refusal: null,
    stat: {
      input: 0,
      output: 0,
      reported: 0,
      contextTokens: 0,
      contextWindow: null,
      turn: 0,
      maxTurns: null,
      compact: null,
    },
  };
}

export function sessionFromView(view: SessionView, transcript: Transcript): ChatSessionState {
  const state = emptySession(transcript, view.mode);
  const { input, output, reported = 0, contextTokens, compact } = view;
  return {
    ...state,
    sessionId: view.id,
    preview: !!view.preview,
    cwd: view.cwd,
    model: view.model,
    service: view.service ?? null,
    yoloBlocked: view.yoloBlocked,
    persona: view.persona,
    stat: { ...state.stat, input, output, reported, contextTokens, compact },
  };
}
