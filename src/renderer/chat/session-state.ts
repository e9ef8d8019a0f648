import type { InboxMessage } from '../../shared/dispatch/records.ts';
import type { PermissionMode, Unasked, WaitingPrompt } from '../../shared/messages/fields.ts';
import type { CompactionPlan, RunEvent } from '../../shared/messages/run-events.ts';
import type { SessionView } from '../../shared/messages/views.ts';
import type { PendingImage } from '../images/pending-images.ts';
import { newMessageId } from './new-id.ts';
import type { Transcript } from './transcript/transcript.ts';

export type StatusCounters = {
  input: number;
  output: number;
  cacheRead?: number | undefined;
  reported: number;
  contextTokens: number;
  contextWindow: number | null;
  turn: number;
  maxTurns: number | null;
  compact: CompactionPlan | null;
};

/** What stands in a box, or has been sent from there. */
export type SentMessage = {
  /** The record that holds it in the conversation has the same. */
  id: string;
  text: string;
  unasked: Unasked | null;
  images: PendingImage[];
  /** The request of another session that goes along. */
  received: InboxMessage | null;
  /** The ids of messages that are a part of this one: the engine may not have heard that they are back. */
  earlier: string[];
};

export const newMessage = ({
  id = newMessageId(),
  text = '',
  unasked = null,
  images = [],
  received = null,
  earlier = [],
}: Partial<SentMessage>): SentMessage => ({ id, text, unasked, images, received, earlier });

/** A message for a box, with what is to be said of it there. */
export type KeptMessage = SentMessage & {
  notices?: { text: string; className: string }[];
  /** How many of its images went with the window that it was written in. */
  lostImages?: number;
  /** By the window before: the engine may hold it. */
  left?: true;
};

/** Here or on a phone. A loop comes again by itself, and the engine keeps what other sessions have asked for. */
export const isTyped = ({ unasked }: WaitingPrompt): boolean => unasked === null || unasked === 'phone';

/** What has been sent and is not settled yet, each message in one list. All of it outlives the window. */
export type Sent = {
  /** What the user has begun the run with, until it is taken, and its rows, which go again when the engine refuses it. */
  begins: (SentMessage & { rows: HTMLElement[] })[];
  /** Those that have joined the conversation since the run began. */
  joined: SentMessage[];
  /** Prompts the engine handed back during the run. */
  refused: SentMessage[];
  /** Prompts waiting in the run, as the engine last told them. */
  queued: SentMessage[];
  /** Prompts given to the run of which the engine has not said anything yet. */
  unheard: SentMessage[];
};

export const noneSent = (): Sent => ({ begins: [], joined: [], refused: [], queued: [], unheard: [] });

/** What the page keeps of one session while it is shown, or while a run goes on in it. */
export type ChatSessionState = {
  /** Null before any session is shown. */
  sessionId: string | null;
  /** A closed session that is only looked at. */
  preview: boolean;
  /** The user goes on there already: while it is being opened, or with a text that nothing could be opened for. */
  ahead: 'opening' | 'refused' | null;
  cwd: string;
  model: string;
  mode: PermissionMode;
  /** The administrator has barred yolo mode in the session's folder. */
  yoloBlocked: boolean;
  persona: string;
  transcript: Transcript;
  /** The ids of the prompts that stood in the conversation when it was drawn. */
  recorded: readonly string[];
  approvals: Map<string, HTMLElement>;
  /** What answers each open approval with a refusal, the oldest first. */
  denyByEscape: Map<string, () => void>;
  runId: string | null;
  /** Who answers for the model in that run, or did so last. */
  service: string | null;
  runStart: number | null;
  sent: Sent;
  /** How the user has stopped the run here: for good, or to send at once what waits in it. */
  stopped: 'byHand' | 'toSend' | null;
  /** The ids of what waited in the run when he last stopped it for good: what he sends later starts the next. */
  heldBack: string[];
  /** The id of the last message that was to be sent at once. */
  sendsNow: string | null;
  lastResult: Extract<RunEvent, { kind: 'result' }> | null;
  stat: StatusCounters;
};

/** What waits in the run now does not go on by itself. */
export function holdBack(state: ChatSessionState): void {
  const { queued, unheard } = state.sent;
  state.heldBack = [...queued, ...unheard].map(({ id }) => id);
}

/** The run ends for good, wherever the user has stopped it. */
export function stopByHand(state: ChatSessionState): void {
  state.stopped = 'byHand';
  holdBack(state);
}

export function emptySession(transcript: Transcript, mode: PermissionMode): ChatSessionState {
  return {
    sessionId: null,
    preview: false,
    ahead: null,
    cwd: '',
    model: '',
    mode,
    yoloBlocked: false,
    persona: '',
    transcript,
    recorded: [],
    approvals: new Map(),
    denyByEscape: new Map(),
    runId: null,
    service: null,
    runStart: null,
    sent: noneSent(),
    stopped: null,
    heldBack: [],
    sendsNow: null,
    lastResult: null,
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
  const { input, output, cacheRead, reported = 0, contextTokens, compact } = view;
  return {
    ...state,
    sessionId: view.id,
    preview: !!view.preview,
    cwd: view.cwd,
    model: view.model,
    service: view.service ?? null,
    yoloBlocked: view.yoloBlocked,
    persona: view.persona,
    recorded: view.items.flatMap(item => (item.kind === 'user' && item.id ? [item.id] : [])),
    stat: { ...state.stat, input, output, cacheRead, reported, contextTokens, compact },
  };
}
