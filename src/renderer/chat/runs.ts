import type { PageRequest, RunRequest } from '../../shared/messages/page-requests.ts';
import { goalPromptNotice } from '../goals/goal-texts.ts';
import type { PendingImage } from '../images/pending-images.ts';
import { joinForSendNow } from './composer/queue.ts';
import type { ChatSessionState, SentMessage } from './session-state.ts';
import { imageRow, lineRow, userRow } from './transcript/rows.ts';

export type RunsPage = {
  request(request: PageRequest): void;
  shows(state: ChatSessionState): boolean;
  modelsAvailable(): boolean;
  /** A run began or ended, or the queue changed. */
  changed(state: ChatSessionState): void;
  /** Puts a message back into the prompt box, in front of what the user has typed meanwhile. */
  putBack(message: SentMessage): void;
};

/** A message on its way back, with what is to be said of it. */
type Returned = SentMessage & { notices: string[] };

const backToInput = '실행을 시작하지 못해 대기 중이던 메시지를 입력창으로 되돌렸습니다.';

/** A run id: a random UUID without its dashes. */
export const newRunId = (): string => crypto.randomUUID().replaceAll('-', '');

/** Starts runs, and decides what becomes of the prompts that still wait when one ends. */
export class ChatRuns {
  private readonly page: RunsPage;
  /** What came back to sessions out of sight, for the prompt box when the session is shown again. */
  private readonly returned = new Map<string, Returned[]>();

  constructor(page: RunsPage) {
    this.page = page;
  }

  /** Takes a message for the session: it starts a run or waits in the one that goes on. */
  send(state: ChatSessionState, text: string, images: PendingImage[] = []): boolean {
    const prompt = text.trim();
    if (!prompt || !this.usable(state)) return false;
    if (state.runId) this.page.request({ type: 'run.queue', runId: state.runId, op: 'add', text: prompt });
    else this.start(state, prompt, [], images);
    return true;
  }

  /** Interrupts the run with everything that waits and the given text as one message. */
  sendNow(state: ChatSessionState, text: string, images: PendingImage[] = []): boolean {
    const message = joinForSendNow(state.queued, text);
    if (!message) {
      state.transcript.notice('바로 보낼 메시지가 없습니다.');
      return false;
    }
    if (!this.usable(state)) return false;
    if (state.runId) {
      this.page.request({ type: 'run.queue', runId: state.runId, op: 'now', text: text.trim() });
      state.transcript.notice('지금 실행을 멈추고 바로 보냅니다.');
    } else this.start(state, message, [], images);
    return true;
  }

  /** Draws the prompt and starts a run with it; `queued` follow within the same run. */
  start(state: ChatSessionState, prompt: string, queued: string[] = [], images: PendingImage[] = []): void {
    const { transcript, sessionId, cwd, model, mode } = state;
    const attached = images.map(({ image }) => image);
    const request: RunRequest = {
      type: 'run.start',
      runId: newRunId(),
      sessionId,
      cwd,
      prompt,
      mode,
      ...(model ? { model } : {}),
      ...(queued.length > 0 ? { queued } : {}),
      ...(attached.length > 0 ? { images: attached } : {}),
    };

    state.runId = request.runId;
    state.runStart = Date.now();
    state.refused = [];
    state.queued = queued;
    state.stat.turn = 0;
    const goal = goalPromptNotice(prompt);
    const rows = [
      goal ? lineRow('msg notice goal', goal) : userRow(prompt),
      ...(attached.length > 0 ? [imageRow(attached, false)] : []),
    ];
    for (const row of rows) transcript.append(row);
    // Nobody has typed the prompt of a goal, so that it never comes back to the prompt box.
    state.lastSent = goal ? null : { text: prompt, images, rows };
    transcript.setRunning(true);
    this.page.request(request);
    this.page.changed(state);
  }

  /** Goes on with what the ended run left behind: its own prompt too, when the engine did not take it. */
  ended(state: ChatSessionState): void {
    const { queued, refused, refusal, lastSent } = state;
    Object.assign(state, { queued: [], refused: [], refusal: null, lastSent: null });
    this.page.changed(state);
    const waiting = [...refused, ...queued];
    if (refusal && lastSent) {
      const notices = waiting.length > 0 ? [refusal, backToInput] : [refusal];
      this.handBack(state, [lastSent.text, ...waiting], notices, lastSent.images);
    } else if (refused.length > 0) this.handBack(state, waiting, [backToInput]);
    else this.startQueued(state, queued);
  }

  /** Prompts that the engine hands back after their run had ended. */
  returnedLate(state: ChatSessionState, prompts: string[]): void {
    const { runId } = state;
    if (!runId) this.startQueued(state, prompts);
    else for (const text of prompts) this.page.request({ type: 'run.queue', runId, op: 'add', text });
  }

  /** Gives what was kept for a session that is shown again. */
  takeReturned(state: ChatSessionState): void {
    const kept = this.returned.get(state.sessionId ?? '');
    if (!kept || state.preview) return;
    this.returned.delete(state.sessionId!);
    // Each goes in front of what stands in the box.
    for (const message of kept.reverse()) this.giveBack(state, message);
  }

  private startQueued(state: ChatSessionState, prompts: string[]): void {
    const [first, ...rest] = prompts;
    if (first === undefined) return;
    if (this.usable(state)) this.start(state, first, rest);
    else this.handBack(state, prompts, [backToInput]);
  }

  private handBack(
    state: ChatSessionState,
    prompts: string[],
    notices: string[],
    images: PendingImage[] = [],
  ): void {
    const message = { text: prompts.join('\n'), images, notices };
    const { sessionId } = state;
    if (this.page.shows(state)) this.giveBack(state, message);
    else this.returned.set(sessionId!, [...(this.returned.get(sessionId!) ?? []), message]);
  }

  private giveBack({ transcript }: ChatSessionState, { notices, ...message }: Returned): void {
    for (const text of notices) transcript.notice(text, text === backToInput ? 'notice' : 'error');
    this.page.putBack(message);
  }

  private usable(state: ChatSessionState): boolean {
    return state.sessionId !== null && !state.preview && this.page.modelsAvailable();
  }
}
