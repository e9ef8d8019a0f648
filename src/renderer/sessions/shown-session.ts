import type { PageRequest } from '../../shared/messages/page-requests.ts';
import type { ChatController } from '../chat/controller.ts';
import type { PageFacts } from '../facts.ts';
import type { OutputHandlers } from '../outputs.ts';

type FirstSession = {
  /** The session that was shown when the application restarted itself. */
  resumed: Promise<string | null>;
  tellUnread(paths: string[]): void;
};

/** Takes what the engine says of sessions as a whole, and chooses the first one to show. */
export function sessionOutputs(
  facts: PageFacts,
  chat: ChatController,
  request: (request: PageRequest) => void,
  { resumed, tellUnread }: FirstSession,
): OutputHandlers<'sessions.rows' | 'session.view' | 'session.closed'> {
  let listSeen = false;
  /** The session previewed only because nothing else was there to show. */
  let firstPreview: string | null = null;
  return {
    'sessions.rows': async ({ sessions, unread = [] }) => {
      facts.sessions.set(sessions);
      const { id, preview } = facts.shown.value;
      // It was deleted. Of one that was open the engine tells that it is closed.
      if (id && preview && !sessions.some(session => session.id === id)) chat.closed(id);
      tellUnread(unread);
      const [newest] = sessions;
      const isFirst = !listSeen;
      listSeen = true;
      if (!newest || !isFirst) return;
      const wanted = await resumed;
      if (facts.shown.value.id || chat.drafts.awaited) return;
      if (sessions.some(({ id }) => id === wanted)) {
        request({ type: 'session.open', sessionId: wanted! });
        return;
      }
      firstPreview = newest.id;
      request({ type: 'session.preview', sessionId: newest.id });
    },
    'session.closed': ({ sessionId }) => chat.closed(sessionId),
    'session.view': ({ view, error, notice }) => {
      if (!view) {
        firstPreview = null;
        chat.drafts.settle();
        if (error) chat.notice(error, 'error');
        chat.notices.tellErrors();
        return;
      }
      if (view.preview && view.id === firstPreview) {
        firstPreview = null;
        // Something was opened in the meantime, and that is what the user wants to see.
        if (facts.shown.value.id && chat.drafts.awaited !== view.id) return;
      }
      chat.open(view);
      if (notice) chat.notice(notice);
    },
  };
}
