/*
 * Works out where the project of a "new:" member would go, on GitLab and on disk, without making
 * anything itself. placeNewMember has placeOf choose the location, then checks the name and that
 * the folder is still free. The options object is shared by the members of a plan and changed
 * along the way, so they must be placed one after the other with the same object.
 */
import { randomBytes } from 'node:crypto';
import { existsSync, lstatSync } from 'node:fs';
import { join } from 'node:path';
import { isProjectName } from '../../../shared/workflow/names.ts';
import type { NamespaceChoice } from '../../workflow/tools/new-project/types.ts';
import { isGroupPath, type WorkgroupOptions } from './options.ts';

/** A workflow project that is made before any member starts. */
export type NewMemberProject = {
  role: string;
  /** Of the project and of its folder, which lies directly in the orchestrator's. */
  name: string;
  dir: string;
  /** For the user. */
  where: string;
  place: NamespaceChoice;
  host: string;
  agent: string;
};

const letters = 'ABCDEFGHIJKLMNOPQRSTUVWXYZ0123456789';

/**
 * 36 letters are to be had, so a byte wraps round: 255 % 36 is 3, which gives "D". The four
 * characters fit the pattern that --session-agent must meet.
 */
const randomAgentId = (): string =>
  Array.from(randomBytes(4), byte => letters[byte % letters.length]).join('');

/** Reads what stands behind "new:". The first project that goes into a new group makes it. */
export function placeNewMember(
  options: WorkgroupOptions,
  folder: string,
  role: string,
  spec: string,
): NewMemberProject | { error: string } {
  const placed = placeOf(options, spec);
  if ('error' in placed) return { error: `${role}: ${placed.error}` };
  const { name, place, where } = placed;
  if (!isProjectName(name)) {
    return { error: `${role}: 프로젝트 이름이 아닙니다(영문·숫자·. _ -): "${name}"` };
  }
  const dir = join(folder, name);
  // lstat does not follow links, so even a link that leads nowhere counts as taken. A missing
  // entry gives undefined instead of throwing.
  if (lstatSync(dir, { throwIfNoEntry: false })) {
    const left = existsSync(join(dir, '.git'))
      ? ' · 만들다 멈춘 프로젝트면 그 폴더에서 /workflow doctor가 남은 일을 보여 줍니다'
      : '';
    return {
      error: `${role}: ${dir} 폴더가 이미 있습니다 — 그 폴더를 주거나(${role}=./${name}) 다른 이름을 줍니다${left}`,
    };
  }
  // Set only after the checks have passed, so a refused spec marks nothing. With --new-group
  // team/new, new:one gets the kind "new-group" and a following new:two the kind "group" with the
  // same path.
  if (place.kind === 'new-group') options.newGroupMade = true;
  // With --session-agent all projects share that id; without it each gets its own random one.
  return { role, name, dir, where, place, host: options.host, agent: options.agent || randomAgentId() };
}

type Placed = { name: string; place: NamespaceChoice; where: string };

function placeOf(options: WorkgroupOptions, spec: string): Placed | { error: string } {
  const personal = (name: string): Placed => ({ name, place: { kind: 'personal' }, where: `~/${name}` });
  const inGroup = (path: string, name: string): Placed => ({
    name,
    place: { kind: 'group', path },
    where: `${path}/${name}`,
  });
  // A location within the spec goes before the options: "~/one" is personal even with --group g.
  if (spec.startsWith('~/')) return personal(spec.slice(2));
  const slash = spec.lastIndexOf('/');
  // The last slash divides: g2/sub/two is the project "two" in the group "g2/sub".
  if (slash >= 0) {
    const path = spec.slice(0, slash);
    if (!isGroupPath(path)) return { error: `GitLab 그룹 경로가 아닙니다: "${path}"` };
    return inGroup(path, spec.slice(slash + 1));
  }
  const { group, newGroup, newGroupMade } = options;
  // parseWorkgroupOptions lets at most one of the three through, so their order here decides
  // nothing.
  if (options.personal) return personal(spec);
  if (group) return inGroup(group, spec);
  if (newGroup && newGroupMade) return inGroup(newGroup, spec);
  if (newGroup) {
    const place = { kind: 'new-group', path: newGroup } as const;
    return { name: spec, place, where: `${newGroup}/${spec} (새 그룹)` };
  }
  const ways = '--group <경로>, --personal, --new-group <경로>를 주거나 new:<그룹>/<이름>으로 씁니다';
  return { error: `new:${spec}에는 위치가 필요합니다 — ${ways}` };
}
