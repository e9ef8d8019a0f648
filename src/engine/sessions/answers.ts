/*
 * Answers the page's requests about sessions by calling Sessions, and sends the page what comes of
 * it: a new list, a view or a failure text. Opening, creating and forking go through
 * Sessions.focus, which takes the lock and one of the limited open places; a preview takes
 * neither. Creating and forking look at the limit before they write anything, so a refusal there
 * leaves no new session on the disk.
 */
import { messageOf } from '../../shared/errors.ts';
import type { PageRequest } from '../../shared/messages/page-requests.ts';
import { openCapText, openSessionCap } from '../../shared/open-sessions.ts';
import { isSessionId } from '../../shared/session-id.ts';
import type { Answers } from '../answers.ts';
import { pickModel } from '../settings/engine-settings.ts';
import { folderKind, inUseText, type Sessions } from './sessions.ts';

type Kinds =
  'sessions.list' | `session.${'open' | 'preview' | 'create' | 'fork' | 'close' | 'delete' | 'update'}`;

export const sessionAnswers = (sessions: Sessions): Answers<Kinds> => ({
  'sessions.list': () => sessions.sendList(),
  'session.open': ({ sessionId }) => open(sessions, sessionId),
  // Shown without being opened: no lock, nothing can run in it.
  'session.preview': ({ sessionId }) => {
    const isOpen = sessions.openIds.has(sessionId);
    // Only an open session is put in front. For a preview of any other, none is.
    sessions.view(isOpen ? sessionId : null);
    void sessions.sendView(sessionId, !isOpen);
  },
  'session.create': request => create(sessions, request),
  'session.fork': ({ sessionId }) => void fork(sessions, sessionId),
  'session.close': ({ sessionId }) => {
    if (!sessions.close(sessionId)) return;
    sessions.sendList();
    // Background tasks do not keep a session from closing, unlike a run or a "!" line, and
    // Sessions.unlock keeps its lock for as long as they last.
    if (sessions.deps.hasTasks(sessionId)) sayGoesOn(sessions, sessionId);
  },
  'session.delete': ({ sessionId }) => void sessions.delete(sessionId),
  'session.update': ({ sessionId, model, mode }) => sessions.update(sessionId, model, mode),
});

/** Whoever has closed a session does not see what still works there, and perhaps writes files. */
function sayGoesOn({ deps }: Sessions, id: string): void {
  const title = deps.store.meta(id).title || '새 세션';
  const text = `닫은 세션 "${title}"의 백그라운드 작업은 끝날 때까지 계속됩니다. 멈추려면 그 세션을 다시 열고 입력창 위의 "멈추기"를 누르세요.`;
  deps.emit({ type: 'session.notice', sessionId: '', text, passing: true });
}

function open(sessions: Sessions, id: string): void {
  // It would take one of the open places, and no list would show it to be closed again.
  if (isSessionId(id) && !sessions.isStored(id)) {
    sessions.sendFailure('세션을 열지 못했습니다: 저장된 세션이 아닙니다');
    sessions.sendList();
    return;
  }
  const focused = sessions.focus(id);
  // focus can also return 'cap', which is truthy, so only a comparison with true tells success.
  if (focused !== true) {
    sessions.sendFailure(focused === 'cap' ? openCapText : inUseText);
    sessions.sendList();
    return;
  }
  sessions.sendList();
  const state = sessions.inMemory(id);
  // Opening a session by hand gives compaction a fresh start. A session that was not open before
  // has had its old state dropped by focus.
  if (state) state.compactFailures = 0;
  void sessions.sendView(id);
}

function create(sessions: Sessions, { cwd: folder, model, mode }: PageRequest<'session.create'>): void {
  if (folderKind(folder) !== 'folder') {
    sessions.sendFailure(`세션을 만들지 못했습니다: 폴더가 없습니다: ${folder}`);
    return;
  }
  if (sessions.openIds.size >= openSessionCap) {
    sessions.sendFailure(openCapText);
    return;
  }
  try {
    const { settings } = sessions.deps.settings(folder);
    const listed = settings.models.some(candidate => candidate.id === model);
    // A model that the folder's settings list is taken as it is. With only `a` and `b` listed, a
    // request for `c` gets what pickModel chooses, and `c` itself only if that is nothing.
    const modelId = listed ? model! : (pickModel(settings)?.id ?? model ?? '');
    const { id } = sessions.createIn(folder, modelId, mode ?? settings.permissionMode).meta;
    // focus drops the state that createIn put in memory, so the next load reads the session from
    // the disk.
    sessions.focus(id);
    sessions.sendList();
    void sessions.sendView(id);
  } catch (error) {
    sessions.sendFailure(`세션을 만들지 못했습니다: ${messageOf(error)}`);
  }
}

/** Goes on in a copy; the way to continue a session that another instance holds. */
async function fork(sessions: Sessions, id: string): Promise<void> {
  if (sessions.isBeingDeleted(id)) return;
  if (sessions.openIds.size >= openSessionCap) {
    sessions.sendFailure(openCapText);
    return;
  }
  if (sessions.inMemory(id)?.running) {
    sessions.sendFailure('실행 중인 세션은 복사할 수 없습니다. 실행이 끝난 뒤 다시 하세요.');
    return;
  }
  let copy: string;
  try {
    copy = (await sessions.deps.store.fork(id)).id;
    sessions.copied(id, copy);
  } catch (error) {
    sessions.sendFailure(`세션을 복사하지 못했습니다: ${messageOf(error)}`);
    return;
  }
  // Other sessions may have opened during the await above and taken the last place. The copy
  // exists all the same, so it is then shown as a preview.
  const focused = sessions.focus(copy) === true;
  sessions.sendList();
  const notice = `세션 ${id.slice(0, 8)}의 복사본 ${copy.slice(0, 8)}에서 이어 갑니다. 원래 세션은 그대로입니다.`;
  void sessions.sendView(copy, !focused, notice);
}
