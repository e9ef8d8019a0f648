import type { Answers } from '../answers.ts';
import type { Sessions } from './sessions.ts';

type Kinds =
  'sessions.list' | `session.${'open' | 'preview' | 'create' | 'fork' | 'close' | 'delete' | 'update'}`;

export const sessionAnswers = (sessions: Sessions): Answers<Kinds> => ({
  'sessions.list': () => sessions.sendList(),
  'session.open': ({ sessionId }) => sessions.open(sessionId),
  'session.preview': ({ sessionId }) => sessions.preview(sessionId),
  'session.create': ({ cwd, model, mode }) => sessions.create(cwd, model, mode),
  'session.fork': ({ sessionId }) => void sessions.fork(sessionId),
  'session.close': ({ sessionId }) => {
    if (sessions.close(sessionId)) sessions.sendList();
  },
  'session.delete': ({ sessionId }) => void sessions.delete(sessionId),
  'session.update': ({ sessionId, model, mode }) => sessions.update(sessionId, model, mode),
});
