/*
 * Passes a command line from the prompt box on to be run, and shows it as a card in the session's
 * transcript. Taking a command records it under its session id, draws the card and sends the
 * request; the answer removes the record and finishes the card. While the record stands, the
 * session counts as busy and takes no other text. When the conversation is redrawn in between, the
 * record moves to the new state, so the answer reaches the visible card.
 */
import type { PageOutput } from '../../shared/messages/engine-outputs.ts';
import type { PageRequest } from '../../shared/messages/page-requests.ts';
import { shellCommandOf, shellTexts } from '../../shared/prompt/shell-lines.ts';
import type { ChatSessionState } from './session-state.ts';
import { finishShellCard, startShellCard } from './transcript/shell-card.ts';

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
    const busy = this.waiting.has(sessionId);
    if (command === null) {
      // Text that starts with a slash is held back as well, but without this notice.
      if (busy && !text.startsWith('/')) transcript.notice(shellTexts.waitForShell);
      return busy ? false : null;
    }
    if (state.runId || busy) {
      transcript.notice(shellTexts.waitForRun);
      return false;
    }
    if (command === '') {
      transcript.notice(shellTexts.usage);
      return false;
    }
    this.count += 1;
    // The count runs across sessions: after shell-1 in one, the next command anywhere is shell-2.
    const card = `shell-${this.count}`;
    this.waiting.set(sessionId, { state, card, command });
    startShellCard(transcript, card, command);
    this.request({ type: 'shell.run', sessionId, command });
    return true;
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
    // Frees the session for its next command, even when this one failed.
    this.waiting.delete(sessionId);
    if (waiting) finishShellCard(waiting.state.transcript, waiting.card, output, failed);
  }
}
