import type { PageOutput, PageOutputType } from '../shared/messages/engine-outputs.ts';
import type { PageRequest } from '../shared/messages/page-requests.ts';
import type { ChatController } from './chat/controller.ts';
import type { TerminalPane } from './panes/terminal/terminal-pane.ts';
import type { SessionList } from './sessions/session-list.ts';

type Routes = { [K in PageOutputType]?: (output: PageOutput<K>) => void };

/** Takes the outputs of the engine that belong to no single part of the page. */
export function pageOutputRoutes(
  chat: ChatController,
  list: SessionList,
  terminal: TerminalPane,
  request: (request: PageRequest) => void,
): (output: PageOutput) => void {
  let listSeen = false;
  /** The session previewed only because nothing else was there to show. */
  let firstPreview: string | null = null;
  let unreadableTold = false;
  /** An error that waits for a transcript to stand in. */
  let pendingError: string | null = null;

  const flushPendingError = () => {
    if (pendingError) chat.notice(pendingError, 'error');
    pendingError = null;
  };

  const routes: Routes = {
    'models.rows': ({ settingsUnreadable }) => {
      if (!settingsUnreadable || unreadableTold) return;
      unreadableTold = true;
      pendingError = `설정 파일을 읽을 수 없어 기본값으로 시작했습니다. 파일 위치: ${settingsUnreadable}`;
      if (chat.shownId) flushPendingError();
    },
    'sessions.rows': ({ sessions }) => {
      list.render(sessions);
      terminal.keepSessions(sessions);
      const [newest] = sessions;
      if (!newest) flushPendingError();
      else if (!listSeen && !chat.shownId) {
        firstPreview = newest.id;
        request({ type: 'session.preview', sessionId: newest.id });
      }
      listSeen = true;
    },
    'session.closed': ({ sessionId }) => {
      terminal.sessionClosed(sessionId);
      if (sessionId !== chat.shownId) return;
      chat.close();
      list.select(null);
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
        if (chat.shownId) return;
      }
      chat.open(view);
      if (notice) chat.notice(notice);
      flushPendingError();
      list.select(view.id);
    },
  };
  return output => (routes[output.type] as ((output: PageOutput) => void) | undefined)?.(output);
}
