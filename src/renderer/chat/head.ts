import type { SessionSummary } from '../../shared/messages/views.ts';
import { requireElement } from '../dom/elements.ts';
import { folderName } from '../sessions/rules.ts';
import type { ChatSessionState } from './session-state.ts';

/** The line above the transcript: what the shown session is called, and where it works. */
export class ChatHead {
  private titles = new Map<string, string>();

  /** The sessions there are, as the engine last told them. */
  get sessionIds(): string[] {
    return [...this.titles.keys()];
  }

  hasTitle(sessionId: string): boolean {
    return !!this.titles.get(sessionId);
  }

  take(sessions: SessionSummary[]): void {
    this.titles = new Map(sessions.map(({ id, title }) => [id, title ?? '']));
  }

  show({ sessionId, cwd }: ChatSessionState): void {
    const folder = requireElement('chat-folder');
    requireElement('chat-title').textContent = sessionId ? this.titles.get(sessionId) || '새 세션' : '';
    folder.textContent = cwd && folderName(cwd);
    folder.title = cwd ? `작업 폴더: ${cwd}` : '작업 폴더';
  }
}
