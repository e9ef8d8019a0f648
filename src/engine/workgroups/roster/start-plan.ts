/*
 * Turns a plan into running members in three stages: it puts the folders to `deps.trust`, has them
 * excluded from the repository at `cwd`, then starts the members one after another in plan order.
 * A failed exclusion and a busy folder become `notes`, while an `error` or null comes back with no
 * member left begun.
 */
import { messageOf } from '../../../shared/errors.ts';
import { excludeMemberFolders } from '../exclude-folders.ts';
import type { StartedMember } from '../member-store.ts';
import type { RosterDeps } from './deps.ts';
import type { Plan } from './teams.ts';

export type Begun = { begun: StartedMember[]; notes: string[] };

/**
 * Starts the members of a plan: all that can be, or none after a failure, or when `goesOn` says that nobody wants them
 * any more; then it gives null.
 */
export async function startPlan(
  deps: RosterDeps,
  { members, cwd, settings }: Plan,
  goesOn: () => boolean,
): Promise<Begun | { error: string } | null> {
  // Settled before anything is written or started, so a refusal leaves nothing to undo.
  const untrusted = members.find(({ dir }) => !deps.trust(dir, settings.get(dir) ?? []));
  if (untrusted) {
    const why = '신뢰 폴더로 기록할 수 없는 폴더입니다(홈 폴더나 드라이브 루트)';
    return { error: `${why}: ${untrusted.dir}` };
  }
  const notes: string[] = [];
  try {
    const folders = members.map(({ dir }) => dir);
    const lines = await excludeMemberFolders(cwd, folders);
    if (lines.length > 0) {
      notes.push(`이 폴더의 저장소가 이제 ${lines.join(' ')}를 무시합니다(.git/info/exclude)`);
    }
  } catch (error) {
    notes.push(`.git/info/exclude를 쓰지 못했습니다: ${messageOf(error)}`);
  }

  const begun: StartedMember[] = [];
  const busy: string[] = [];
  const endAll = () => {
    for (const { sessionId } of begun) deps.endMember(sessionId, deps.giveUp(sessionId));
  };
  for (const member of members) {
    if (!goesOn()) break;
    const made = await deps.makeMember(member);
    if ('sessionId' in made) begun.push({ member, sessionId: made.sessionId });
    else if (made.folderBusy) busy.push(`${member.role} (${member.dir})`);
    else {
      endAll();
      return { error: `${member.role} 시작 실패: ${made.error}` };
    }
  }
  // Asked again because the wish may lapse during the last start; a member begun by then is in
  // `begun` and is ended too.
  if (!goesOn()) {
    endAll();
    return null;
  }
  if (busy.length > 0) {
    const text = `다른 oru 담당이 이미 ${busy.join(', ')}의 폴더에서 돌고 있어 시작하지 않았습니다 — 그 oru나 그 오케스트레이터의 /workgroup end로 끝낸 뒤 /workgroup add`;
    // With one member begun and one busy, the busy one is a warning; with none begun, it is the
    // error.
    if (begun.length === 0) return { error: text };
    notes.push(`⚠ ${text}`);
  }
  return { begun, notes };
}
