import { basename } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { messageOf } from '../../shared/errors.ts';
import { openCapText, openSessionCap } from '../../shared/open-sessions.ts';
import { isSessionId } from '../../shared/session-id.ts';
import { waitAtMost } from '../mcp/transport/time-limits.ts';
import type { Runs } from '../runs/runs.ts';
import { inUseText, type Sessions } from '../sessions/sessions.ts';
import type { TranscriptRecord } from '../sessions/transcript/records.ts';
import { pickModel } from '../settings/engine-settings.ts';
import { type MemberLocks, memberBusyText } from './folders/locks.ts';
import type { BackgroundMember } from './plan/members.ts';
import type { MemberStart } from './roster/deps.ts';

const endCheckMs = 100;
/** For members that are on their way out when one is started. */
const endWaitMs = 3_000;
const barredText = '조직 설정이 yolo(권한 확인 없이 실행)를 막고 있어 담당을 시작할 수 없습니다';
const goOnText =
  '이전 실행이 oru 재시작으로 끊겼습니다 — 하던 일과 저장소 상태(브랜치·Issue·MR)를 확인하고 이어서 진행하세요.';

export type BackgroundSessionsDeps = {
  sessions: Sessions;
  runs: Pick<Runs, 'cancel' | 'goingIn'>;
  locks: MemberLocks;
  setPersona(sessionId: string, role: string): void;
  setName(sessionId: string, name: string): void;
  deliver(sessionId: string, text: string): void;
};

/** Sessions that work in the background: open, out of sight, and confined to their folder. */
export class BackgroundSessions {
  private readonly deps: BackgroundSessionsDeps;
  private readonly endings = new Map<string, Promise<void>>();

  constructor(deps: BackgroundSessionsDeps) {
    this.deps = deps;
  }

  /** Starts a member anew, or on the session that it had. It never fails. */
  async start(member: BackgroundMember, sessionId?: string): Promise<MemberStart> {
    // One that still ends would take the new one's folder along, or close the session under it.
    await waitAtMost(this.ended(), endWaitMs);
    try {
      return sessionId === undefined ? this.make(member) : this.reopen(member, sessionId);
    } catch (error) {
      return { error: messageOf(error) };
    }
  }

  /** Stops what goes on there, and closes it: for good with `told`, as soon as that has settled. */
  end(sessionId: string, told?: Promise<unknown>): Promise<void> {
    const before = this.endings.get(sessionId);
    if (before && !told) return before;
    const ending = this.finish(sessionId, told).finally(() => {
      if (this.endings.get(sessionId) === ending) this.endings.delete(sessionId);
    });
    this.endings.set(sessionId, ending);
    return ending;
  }

  /** All that were to end have ended. */
  async ended(): Promise<void> {
    await Promise.all(this.endings.values());
  }

  /** Nobody else works in the folder before it has really ended, however long that takes. */
  private async finish(sessionId: string, told?: Promise<unknown>): Promise<void> {
    const { runs, sessions } = this.deps;
    const state = runs.goingIn(sessionId) ? sessions.inMemory(sessionId) : null;
    if (state && !told) {
      state.meta.cut_off = true;
      sessions.saveMeta(state);
    }
    let isTold = !told;
    void told?.finally(() => {
      isTold = true;
    });
    while (runs.goingIn(sessionId) || !isTold) {
      runs.cancel(sessionId);
      await sleep(endCheckMs, undefined, { ref: false });
    }
    if (told) this.leaveToUser(sessionId);
    if (sessions.close(sessionId)) sessions.sendList();
  }

  /** Whoever opens it finds a session that does nothing unless he says so. */
  private leaveToUser(sessionId: string): void {
    const { sessions } = this.deps;
    const { store, locks } = sessions.deps;
    if (!sessions.isStored(sessionId) || locks.inUseElsewhere(sessionId)) return;
    try {
      const meta = sessions.inMemory(sessionId)?.meta ?? store.meta(sessionId);
      if (meta.permission_mode === 'bypassPermissions') meta.permission_mode = 'default';
      meta.requests_wait = true;
      delete meta.cut_off;
      store.writeMeta(meta);
    } catch {
      // It ends all the same.
    }
  }

  private make(member: BackgroundMember): MemberStart {
    const { sessions, locks, setPersona } = this.deps;
    const { dir, role } = member;
    if (sessions.openIds.size >= openSessionCap) return { error: openCapText };
    if (locks.busy(dir)) return { error: memberBusyText(dir), folderBusy: true };
    const { settings } = sessions.deps.settings(dir);
    if (settings.bypassDisabled) return { error: barredText };
    const model = pickModel(settings, member.model);
    if (!model) return { error: '쓸 수 있는 모델이 없습니다: 로그인해 모델을 받으세요' };
    const { meta } = sessions.createIn(dir, model.id, 'bypassPermissions');
    // Written down before anything can run there.
    Object.assign(meta, { title: `${role} (${basename(dir)})`, confined: true });
    sessions.deps.store.writeMeta(meta);
    setPersona(meta.id, role);
    return this.open(member, meta.id);
  }

  private reopen(member: BackgroundMember, sessionId: string): MemberStart {
    const { sessions, deliver } = this.deps;
    const { store } = sessions.deps;
    if (!isSessionId(sessionId)) return { error: '세션 id가 아닙니다' };
    if (this.endings.has(sessionId)) return { error: '이전 실행이 아직 끝나지 않았습니다' };
    if (!sessions.openIds.has(sessionId) && sessions.openIds.size >= openSessionCap)
      return { error: openCapText };
    if (!sessions.isStored(sessionId)) return { error: '저장된 세션이 없습니다' };
    if (sessions.deps.settings(member.dir).settings.bypassDisabled) return { error: barredText };
    const wasOpen = sessions.openIds.has(sessionId);
    const opened = this.open(member, sessionId);
    if ('error' in opened) return opened;
    const isCutOff = sessions.load(sessionId).meta.cut_off || (!wasOpen && wasCutOff(store.read(sessionId)));
    if (!isCutOff) return opened;
    deliver(sessionId, goOnText);
    return { ...opened, continued: true };
  }

  private open({ dir, name }: BackgroundMember, sessionId: string): MemberStart {
    const { sessions, locks, setName } = this.deps;
    if (!locks.hold(sessionId, dir)) return { error: memberBusyText(dir), folderBusy: true };
    const held = sessions.hold(sessionId);
    if (held !== true) {
      locks.release(sessionId);
      return { error: held === 'cap' ? openCapText : inUseText };
    }
    // Its mode is still the one in which nobody is asked, or the user has taken it over.
    const { meta } = sessions.load(sessionId);
    if (meta.permission_mode === 'bypassPermissions' && !meta.confined) {
      meta.confined = true;
      sessions.deps.store.writeMeta(meta);
    }
    setName(sessionId, name);
    sessions.sendList();
    return { sessionId };
  }
}

/** The last run has written down no end. */
function wasCutOff(records: readonly TranscriptRecord[]): boolean {
  const last = records.findLast(({ type }) => ['result', 'user', 'compact', 'assistant'].includes(type));
  if (last?.type === 'assistant') return last.blocks.some(({ type }) => type === 'tool_use');
  return last?.type === 'user' || last?.type === 'compact';
}
