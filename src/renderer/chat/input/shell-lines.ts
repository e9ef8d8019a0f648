import type { PageOutput } from '../../../shared/messages/engine-outputs.ts';
import { isValidRequest, type PageRequest } from '../../../shared/messages/page-requests.ts';
import { shellCommandOf, shellTexts } from '../../../shared/prompt/shell-lines.ts';
import type { ChatSessionState } from '../session-state.ts';
import { finishShellCard, startShellCard } from '../transcript/tools/shell-card.ts';

/** The engine would not take it, without a word. */
const tooLong = '셸 명령이 너무 깁니다. 30,000자까지 쓸 수 있습니다.';

/** The prompt box has no button for it. */
const howToStop = '멈추려면 터미널의 에이전트 탭에서 Ctrl+C를 누르세요.';

/** Commands that the user runs with "!" for the conversation to know of. */
export class ShellLines {
  private readonly request: (request: PageRequest) => void;
  private readonly waiting = new Map<string, { state: ChatSessionState; card: string; command: string }>();
  private count = 0;

  constructor(request: (request: PageRequest) => void) {
    this.request = request;
  }

  busyIn(sessionId: string | null): boolean {
    return sessionId !== null && this.waiting.has(sessionId);
  }

  /** Null: the text is no command line; false: it stays in the prompt box. */
  take(state: ChatSessionState, text: string): boolean | null {
    const command = shellCommandOf(text);
    const { sessionId, transcript } = state;
    if (!sessionId) return null;
    if (command === null) return null;
    if (this.holdsBack(state)) return false;
    if (state.runId) {
      transcript.notice(shellTexts.waitForRun);
      return false;
    }
    if (command === '') {
      transcript.notice(shellTexts.usage);
      return false;
    }
    const request = { type: 'shell.run', sessionId, command } as const;
    if (!isValidRequest(request)) {
      transcript.notice(tooLong, 'error');
      return false;
    }
    this.count += 1;
    const card = `shell-${this.count}`;
    this.waiting.set(sessionId, { state, card, command });
    startShellCard(transcript, card, command);
    this.request(request);
    return true;
  }

  /** True while whatever comes next must wait for the command before it, which the user is told. */
  holdsBack({ sessionId, transcript }: ChatSessionState): boolean {
    const busy = this.busyIn(sessionId);
    if (busy) transcript.notice(`${shellTexts.waitForShell}. ${howToStop}`);
    return busy;
  }

  /** Nobody runs a command any more. */
  engineStopped(why: string): void {
    for (const { state, card } of this.waiting.values()) finishShellCard(state.transcript, card, why, true);
    this.waiting.clear();
  }

  /** The conversation was drawn anew, from a record that has no command before its end. */
  drawn(state: ChatSessionState): void {
    const waiting = this.waiting.get(state.sessionId ?? '');
    if (!waiting || waiting.state === state) return;
    waiting.state = state;
    startShellCard(state.transcript, waiting.card, waiting.command);
  }

  done({ sessionId, output, failed }: PageOutput<'shell.done'>): void {
    const waiting = this.waiting.get(sessionId);
    this.waiting.delete(sessionId);
    if (waiting) finishShellCard(waiting.state.transcript, waiting.card, output, failed);
  }
}
