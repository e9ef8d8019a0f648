import type { PageRequest, RunRequest } from '../../shared/messages/page-requests.ts';
import type { PendingImage } from '../images/pending-images.ts';
import { joinForSendNow } from './composer/queue.ts';
import type { ChatSessionState } from './session-state.ts';
import { imageRow } from './transcript/rows.ts';

export type RunsPage = {
  request(request: PageRequest): void;
  shows(state: ChatSessionState): boolean;
  modelsAvailable(): boolean;
  /** A run began or ended, or the queue changed. */
  changed(state: ChatSessionState): void;
  /** Puts prompts back into the prompt box. */
  putBack(prompts: string[]): void;
};

/** A run id: a random UUID without its dashes. */
export const newRunId = (): string => crypto.randomUUID().replaceAll('-', '');

/** Starts runs, and decides what becomes of the prompts that still wait when one ends. */
export class ChatRuns {
  private readonly page: RunsPage;
  /** Prompts of sessions out of sight, for the prompt box when the session is shown again. */
  private readonly returned = new Map<string, string[]>();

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
    state.lastSent = images.length > 0 ? { text: prompt, images } : null;
    transcript.user(prompt);
    if (attached.length > 0) transcript.append(imageRow(attached, false));
    transcript.setRunning(true);
    this.page.request(request);
    this.page.changed(state);
  }

  /** Goes on with the prompts that the ended run left behind. */
  ended(state: ChatSessionState): void {
    const { queued, refused } = state;
    state.queued = [];
    state.refused = [];
    this.page.changed(state);
    if (refused.length > 0) this.handBack(state, [...refused, ...queued]);
    else this.startQueued(state, queued);
  }

  /** Prompts that the engine hands back after their run had ended. */
  returnedLate(state: ChatSessionState, prompts: string[]): void {
    const { runId } = state;
    if (!runId) this.startQueued(state, prompts);
    else for (const text of prompts) this.page.request({ type: 'run.queue', runId, op: 'add', text });
  }

  /** Gives the prompts kept for a session that is shown again. */
  takeReturned(state: ChatSessionState): void {
    const prompts = this.returned.get(state.sessionId ?? '');
    if (!prompts || state.preview) return;
    this.returned.delete(state.sessionId!);
    this.handBack(state, prompts);
  }

  private startQueued(state: ChatSessionState, prompts: string[]): void {
    const [first, ...rest] = prompts;
    if (first === undefined) return;
    if (this.usable(state)) this.start(state, first, rest);
    else this.handBack(state, prompts);
  }

  private handBack(state: ChatSessionState, prompts: string[]): void {
    if (!this.page.shows(state)) {
      const kept = this.returned.get(state.sessionId!) ?? [];
      this.returned.set(state.sessionId!, [...kept, ...prompts]);
      return;
    }
    this.page.putBack(prompts);
    state.transcript.notice('실행을 시작하지 못해 대기 중이던 메시지를 입력창으로 되돌렸습니다.');
  }

  private usable(state: ChatSessionState): boolean {
    return state.sessionId !== null && !state.preview && this.page.modelsAvailable();
  }
}
