import { messageOf } from '../../shared/errors.ts';
import { isSessionId } from '../../shared/session-id.ts';
import type { Sessions } from './sessions.ts';

const runningText = '실행 중에는 세션을 지울 수 없습니다.';
const usedElsewhereText = '다른 oru-windows가 쓰고 있는 세션은 지울 수 없습니다.';
const tasksRunningText =
  '이 세션의 백그라운드 작업이 아직 돌고 있어 지울 수 없습니다. 작업을 멈춘 뒤 지우세요.';
const noTrashText = '휴지통을 쓸 수 없습니다';

export type DeletionDeps = {
  /** A main run of any session is going. */
  anyRunning: () => boolean;
  /** A background task or a live subagent belongs to the session. */
  hasTasks: (sessionId: string) => boolean;
  trashSession: ((sessionId: string) => Promise<void>) | null;
  /** Resolves when others know that the session does nothing more for them. */
  deleting: (sessionId: string) => Promise<void>;
};

/** Moves sessions to the recycle bin. */
export class SessionDeletion {
  private readonly sessions: Sessions;
  private readonly going = new Set<string>();

  constructor(sessions: Sessions) {
    this.sessions = sessions;
  }

  isGoing(id: string): boolean {
    return this.going.has(id);
  }

  async delete(id: string): Promise<void> {
    const { sessions, going } = this;
    const { locks } = sessions.deps;
    if (!isSessionId(id) || going.has(id)) return;
    const refusal = this.refusal(id);
    if (refusal) {
      // Its folder may be gone, and its row with it.
      sessions.sendList();
      sessions.sendFailure(refusal);
      return;
    }
    // Before it closes: others hear it only from a session that is there.
    const told = sessions.deps.deleting(id).catch(() => {});
    if (sessions.openIds.has(id)) sessions.close(id);
    if (!locks.acquire(id)) {
      sessions.sendList();
      sessions.sendFailure(usedElsewhereText);
      return;
    }
    going.add(id);
    await told;
    // The mark first: once the lock is free, only it keeps the session from being opened again.
    const moving = this.move(id);
    locks.release(id);
    const failure = await moving;
    sessions.sendList();
    if (failure !== null) sessions.sendFailure(`세션을 지우지 못했습니다: ${failure}`);
  }

  /** Moves a session that nobody uses, and gives what kept it from that. */
  async move(id: string): Promise<string | null> {
    const { sessions, going } = this;
    const { trashSession } = sessions.deps;
    if (!trashSession) return noTrashText;
    going.add(id);
    try {
      const { cwd } = sessions.deps.store.meta(id);
      await trashSession(id);
      await sessions.deleted(id, cwd);
      return null;
    } catch (error) {
      return messageOf(error);
    } finally {
      going.delete(id);
    }
  }

  private refusal(id: string): string | null {
    const { shells, deps } = this.sessions;
    if (deps.anyRunning() || shells.has(id) || this.sessions.inMemory(id)?.compacting) return runningText;
    if (deps.locks.inUseElsewhere(id)) return usedElsewhereText;
    if (deps.hasTasks(id)) return tasksRunningText;
    if (!this.sessions.isStored(id)) return '세션을 지우지 못했습니다: 저장된 세션이 아닙니다';
    return deps.trashSession ? null : `세션을 지우지 못했습니다: ${noTrashText}`;
  }
}
