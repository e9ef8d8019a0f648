import type { PageRequest } from '../../shared/messages/page-requests.ts';
import type { ChatController } from '../chat/controller.ts';
import type { PageFacts } from '../facts.ts';
import type { OutputHandlers } from '../outputs.ts';
import type { TerminalPane } from '../panes/terminal/terminal-pane.ts';

/** Takes what the engine says of sessions as a whole, and chooses the first one to show. */
export function sessionOutputs(
  facts: PageFacts,
  chat: ChatController,
  terminal: TerminalPane,
  request: (request: PageRequest) => void,
): OutputHandlers<'sessions.rows' | 'session.view' | 'session.closed'> {
  let listSeen = false;
  /** The session previewed only because nothing else was there to show. */
  let firstPreview: string | null = null;
  return {
    'sessions.rows': ({ sessions }) => {
      facts.sessions.set(sessions);
      const [newest] = sessions;
      if (newest && !listSeen && !facts.shown.value.id) {
        firstPreview = newest.id;
        request({ type: 'session.preview', sessionId: newest.id });
      }
      listSeen = true;
    },
    'session.closed': ({ sessionId }) => {
      terminal.sessionClosed(sessionId);
      if (sessionId === facts.shown.value.id) chat.close();
    },
    'session.view': ({ view, error, notice }) => {
      if (!view) {
        firstPreview = null;
        if (error) chat.notice(error, 'error');
        return;
      }
      if (view.preview && view.id === firstPreview) {
        firstPreview = null;
        // Something was opened in the meantime, and that is what the user wants to see.
        if (facts.shown.value.id) return;
      }
      chat.open(view);
      if (notice) chat.notice(notice);
    },
  };
}
