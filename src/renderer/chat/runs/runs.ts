import type { AttachedImage, WaitingPrompt } from '../../../shared/messages/fields.ts';
import type { PageRequest, RunRequest } from '../../../shared/messages/page-requests.ts';
import type { RunEvent } from '../../../shared/messages/run-events.ts';
import { referencedRowText } from '../../../shared/prompt/mentions.ts';
import { dispatchEnvelopeText } from '../../../shared/text/request-fence.ts';
import { wrapDispatchRequest } from '../../dispatch/texts.ts';
import { goalPromptNotice } from '../../goals/goal-texts.ts';
import { imageMark, type PreparedImage } from '../../images/pending-images.ts';
import type { SessionChoices } from '../choices.ts';
import { joinForSendNow } from '../composer/queue.ts';
import type { Drafts } from '../input/drafts.ts';
import { newId } from '../new-id.ts';
import {
  type ChatSessionState,
  holdBack,
  isTyped,
  newMessage,
  noneSent,
  type SentMessage,
} from '../session-state.ts';
import type { ChatBase } from '../sessions.ts';
import { imageRow, lineRow, userRow } from '../transcript/rows.ts';
import { sendingProblem } from './limits.ts';
import { mayBeRead, Resends, type ResendsPage } from './resends.ts';

export type RunsPage = ChatBase & {
  tell: ResendsPage['tell'];
  choices: SessionChoices;
  drafts: Drafts;
  /** Something else than a run goes on in the session. */
  busy(state: ChatSessionState): boolean;
};

/** What goes with a prompt. */
export type Along = Partial<Pick<SentMessage, 'id' | 'earlier' | 'unasked'>> & {
  /** Prompts that follow within the same run. */
  queued?: SentMessage[];
  images?: PreparedImage[];
  /** The texts of the files that the prompt names. */
  attachments?: string[];
  /** Whom it was written for, unless the user has just sent it. */
  service?: string | null;
  /** The attached request waits for the next message. */
  alone?: boolean;
};

const backToInput = '실행을 시작하지 못해 대기 중이던 메시지를 입력창으로 되돌렸습니다.';
const stoppedToInput = '멈췄으므로 대기 중이던 메시지를 보내지 않고 입력창으로 되돌렸습니다.';

/** Starts runs, and decides what becomes of the prompts that still wait when one ends. */
export class ChatRuns {
  readonly resends: Resends;
  private readonly page: RunsPage;

  constructor(page: RunsPage) {
    this.page = page;
    this.resends = new Resends({
      ...page,
      ready: state => !state.runId && this.usable(state) && !page.busy(state),
      again: (state, request) => this.again(state, request),
    });
  }

  /** Takes a message for the session: it starts a run or waits in the one that goes on. */
  send(state: ChatSessionState, text: string, along: Along = {}): boolean {
    const prompt = text.trim();
    if (!prompt || !this.usable(state)) return false;
    const { runId } = state;
    if (!runId) return this.start(state, prompt, along);
    return this.queue(state, runId, 'add', newMessage({ ...along, text: prompt }));
  }

  /** Interrupts the run with everything that waits and the given text as one message. */
  sendNow(state: ChatSessionState, text: string, along: Along = {}): boolean {
    const { runId, sent, transcript } = state;
    const message = joinForSendNow(sent.queued, text);
    if (!message) {
      transcript.notice('바로 보낼 메시지가 없습니다.');
      return false;
    }
    if (!this.usable(state)) return false;
    if (!runId) return this.start(state, message, along);
    const now = newMessage({ ...along, text: text.trim() });
    if (!this.queue(state, runId, 'now', now)) return false;
    state.stopped = 'toSend';
    state.sendsNow = now.id;
    transcript.notice('지금 실행을 멈추고 바로 보냅니다.');
    return true;
  }

  /** Draws the prompt and starts a run with it; false for one that the engine would not take. */
  start(state: ChatSessionState, prompt: string, along: Along = {}): boolean {
    const { queued = [], images = [], attachments = [] } = along;
    const isShown = state === this.page.sessions.shown;
    // The attached request waits for a prompt that is typed.
    const received = isShown && !along.unasked && !along.alone ? this.page.facts.attached.value : null;
    const whole = received ? wrapDispatchRequest(received, prompt) : prompt;
    const { transcript, sessionId, cwd, model, mode } = state;
    const attached = images.map(withMark);
    const message = newMessage({ ...along, text: prompt, received });
    const { id, unasked } = message;
    // The settings may have changed outside the window: the engine refuses it when another server would answer.
    const service = (unasked ? null : along.service) ?? this.page.choices.serviceOf(model);
    const request: RunRequest = {
      type: 'run.start',
      ...{ runId: newId(), id, sessionId, cwd, prompt: whole, mode },
      ...(model ? { model } : {}),
      ...(queued.length > 0 ? { queued: queued.map(waiting) } : {}),
      ...(unasked ? { unasked } : {}),
      ...(service ? { service } : {}),
      ...(attached.length > 0 ? { images: attached } : {}),
      ...(attachments.length > 0 ? { attachments } : {}),
      ...(isShown ? {} : { hidden: true }),
    };
    if (this.refuses(state, request)) return false;
    this.resends.started(state, request);
    if (!unasked && sessionId) this.page.choices.confirm(sessionId);
    if (received) this.page.facts.attached.set(null);

    const goal = goalPromptNotice(prompt);
    const files = attachments.map(referencedRowText).filter(row => row !== null);
    const rows = [
      goal ? lineRow('msg notice goal', goal) : userRow(dispatchEnvelopeText(whole)),
      ...(attached.length > 0 ? [imageRow(attached, false)] : []),
      ...files.map(row => lineRow('msg notice attached', row)),
    ];
    for (const row of rows) transcript.append(row);
    // What nobody has typed here never comes back to the prompt box.
    state.sent.begins = unasked ? [] : [{ ...message, rows }];
    state.sent.queued = queued;
    this.begin(state, request);
    return true;
  }

  /** Starts the run of a prompt that stands in the transcript already. */
  private again(state: ChatSessionState, request: RunRequest): void {
    state.sent.queued = [];
    this.begin(state, request);
  }

  /** Goes on with what the ended run left behind: its own prompt too, when a `refusal` says why it was not taken. */
  ended(
    state: ChatSessionState,
    runId: string,
    done: Extract<RunEvent, { kind: 'done' }>,
    refusal: string | null,
  ): void {
    const { sent, stopped } = state;
    const { begins, joined, refused, queued } = sent;
    // After that nothing he has sent since a stop starts by itself, either.
    if (refusal || done.reason === 'error') holdBack(state);
    state.sent = noneSent();
    this.resends.ended(state, runId, done, refusal ? joined : [...begins, ...joined]);
    this.page.sessions.changed(state);
    const next = stopped === 'byHand' ? queued.filter(message => !isHeldBack(state, message)) : [];
    const waiting = [...refused, ...queued.filter(message => !next.includes(message))];
    const isStopped = stopped === 'byHand' || (done.reason === 'interrupted' && !stopped);
    if (refusal) {
      this.page.drafts.tell(state.sessionId!, refusal, done.reason === 'interrupted' ? 'notice' : 'error');
      this.handBack(state, waiting, isStopped ? stoppedToInput : backToInput);
      this.handBack(state, begins);
    } else if (refused.length > 0) this.handBack(state, waiting, backToInput);
    else if (isStopped || mayBeRead(done)) {
      this.handBack(state, waiting, stoppedToInput);
      // What was typed would bring it before the model again, which may do it twice.
      const others = queued.filter(message => !isTyped(message));
      if (!isStopped) this.startQueued(state, others);
    } else this.startQueued(state, queued);
    // What waited for the connection does not go out by itself after a stop.
    if (done.reason === 'interrupted' && stopped !== 'toSend') this.resends.stopped(state.sessionId!);
    this.startQueued(state, next);
  }

  /** Prompts that the engine hands back after their run had ended. */
  returnedLate(state: ChatSessionState, prompts: SentMessage[]): void {
    const { runId } = state;
    if (!runId) {
      if (prompts.some(prompt => isHeldBack(state, prompt))) this.handBack(state, prompts, stoppedToInput);
      else this.startQueued(state, prompts);
      return;
    }
    const refused = prompts.filter(prompt => !this.queue(state, runId, 'add', prompt));
    this.handBack(state, refused);
  }

  private begin(state: ChatSessionState, request: RunRequest): void {
    state.runId = request.runId;
    state.service = this.page.choices.serviceOf(state.model);
    state.runStart = Date.now();
    state.sent.refused = [];
    state.stopped = null;
    state.stat.turn = 0;
    state.transcript.setRunning(true);
    const { sessions } = this.page;
    if (state !== sessions.shown) sessions.keep(state);
    this.page.request(request);
    sessions.changed(state);
  }

  private queue(state: ChatSessionState, runId: string, op: 'now' | 'add', message: SentMessage): boolean {
    const request = { type: 'run.queue', runId, op, ...waiting(message) } as const;
    if (this.refuses(state, request)) return false;
    if (message.text) state.sent.unheard.push(message);
    this.page.request(request);
    return true;
  }

  private refuses(state: ChatSessionState, request: PageRequest<'run.start' | 'run.queue'>): boolean {
    const problem = sendingProblem(request, state.sent.queued.length);
    if (problem) state.transcript.notice(problem, 'error');
    return problem !== null;
  }

  private startQueued(state: ChatSessionState, prompts: SentMessage[]): void {
    const [first, ...queued] = prompts;
    if (!first) return;
    // What was written for a model that is gone goes to no other one by itself.
    const { service } = state;
    const isGone = this.page.choices.isGone(state.model, service);
    const along = { ...first, images: [], queued, service, alone: state.stopped !== 'toSend' };
    const isSent = !isGone && this.usable(state) && this.start(state, first.text, along);
    if (!isSent) this.handBack(state, prompts, backToInput);
  }

  private handBack(state: ChatSessionState, prompts: SentMessage[], notice?: string): void {
    const typed = prompts.filter(isTyped);
    if (typed.length === 0) return;
    if (notice) this.page.drafts.tell(state.sessionId!, notice, 'notice');
    this.page.drafts.giveBack(state.sessionId!, typed);
  }

  private usable(state: ChatSessionState): boolean {
    const { facts, choices } = this.page;
    const isAnswered = choices.models.available && facts.engine.value !== 'stopped';
    return isAnswered && state.sessionId !== null && !state.preview;
  }
}

/** The user has stopped the run for good, and has not written this since. */
const isHeldBack = ({ stopped, heldBack }: ChatSessionState, message: SentMessage): boolean =>
  stopped === 'byHand' && (!isTyped(message) || heldBack.includes(message.id));

/** The model is told which file each mark in the prompt stands for. */
const withMark = ({ n, image }: PreparedImage): AttachedImage =>
  image.source ? { ...image, source: `${imageMark(n)} is ${image.source}` } : image;

const waiting = ({ id, text, unasked }: WaitingPrompt): WaitingPrompt => ({ id, text, unasked });
