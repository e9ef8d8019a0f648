import { setTimeout as sleep } from 'node:timers/promises';
import type { DispatchSession } from '../../../shared/dispatch/records.ts';
import {
  type SessionAddress,
  sessionRemoteOffText,
  type Workgroup,
} from '../../../shared/dispatch/workgroups.ts';
import { messageOf } from '../../../shared/errors.ts';
import { noDispatchServerText } from '../../dispatch/service/tools.ts';
import type { StartedMember } from '../member-store.ts';
import type { RosterDeps } from './deps.ts';
import { nameOf, type Team, type Teams } from './teams.ts';

const registerWaitMs = 90_000;
const pollMs = 1_000;
const mostTries = 120;

/** Puts the members of an orchestrator into one workgroup with it, where they can write to each other. */
export class GroupBinding {
  private readonly deps: RosterDeps;
  private readonly teams: Teams;

  constructor(deps: RosterDeps, teams: Teams) {
    this.deps = deps;
    this.teams = teams;
  }

  async bind(team: Team, begun: StartedMember[], notes: string[], addTo: string | null): Promise<void> {
    team.binding += 1;
    try {
      await this.bindNow(team, begun, notes, addTo);
    } finally {
      team.binding -= 1;
    }
  }

  /** The group may never have been made, as when the program ended while its members were awaited. */
  async bindLeftOut(team: Team): Promise<void> {
    const { deps, teams } = this;
    if (team.binding > 0) return;
    const open = team.started.filter(({ sessionId }) => deps.isOpen(sessionId));
    const seen = await this.appeared(team, open);
    if (seen.size === 0 || team.binding > 0 || !teams.goesOn(team)) return;
    const groups = await deps.groups(team.id).catch(() => null);
    if (!groups || team.binding > 0 || !teams.goesOn(team)) return;
    const { missing, holding } = placesIn(groups, team.started);
    const found = missing.filter(each => seen.has(nameOf(each)));
    // Groups without any of them are of others, or of members that have ended.
    if (found.length > 0) await this.bind(team, found, [], holding[0]?.id ?? null);
  }

  /** Brings back the members that have dropped out of their group with a new id. */
  async rejoin(team: Team): Promise<number> {
    const { deps, teams } = this;
    if (team.started.length === 0 || !teams.goesOn(team) || deps.obstacle(team.id) !== null) return 0;
    try {
      const [groups, active] = await Promise.all([deps.groups(team.id), deps.active(team.id)]);
      const { missing, holding, target } = placesIn(groups, team.started);
      // Nobody is left in the group that it was.
      if (!target && holding.length === 0) void this.bindLeftOut(team);
      const found = missing.flatMap(each => {
        const address = addressOf(each, active);
        return address ? [{ role: each.member.role, address }] : [];
      });
      if (!target || found.length === 0 || !teams.goesOn(team)) return 0;
      const addresses = found.map(({ address }) => address);
      await deps.addGroup(team.id, target.id, addresses);
      const roles = found.map(({ role }) => role).join(', ');
      teams.say(team.id, `압축으로 그룹에서 빠졌던 담당을 새 세션으로 다시 넣었습니다: ${roles}`);
      return found.length;
    } catch {
      return 0;
    }
  }

  private async bindNow(
    team: Team,
    begun: StartedMember[],
    notes: string[],
    addTo: string | null,
  ): Promise<void> {
    const { deps, teams } = this;
    const say = (text: string) => teams.say(team.id, text);
    const seen = await this.appeared(team, begun);
    const names = new Set(begun.map(nameOf));
    const left = team.started.filter(each => names.has(nameOf(each)));
    if (left.length === 0 || !teams.goesOn(team)) return;
    const members = left.flatMap(each => seen.get(nameOf(each)) ?? []);
    const unseen = left
      .filter(each => !seen.has(nameOf(each)))
      .map(({ member }) => `${member.role}(oru-dispatch에 나타나지 않았습니다)`);
    if (members.length === 0) {
      return say(`담당이 oru-dispatch에 나타나지 않았습니다: ${unseen.join('; ')}`);
    }
    let label: string;
    try {
      label = await (addTo === null
        ? deps.makeGroup(team.id, members)
        : deps.addGroup(team.id, addTo, members));
    } catch (error) {
      return say(`${addTo === null ? '묶지' : '더하지'} 못했습니다: ${messageOf(error)}`);
    }
    if (!teams.goesOn(team)) return;
    const done =
      addTo === null
        ? `${label}을(를) 만들었습니다 — 백그라운드 담당 ${members.length}명`
        : `${label}에 백그라운드 담당 ${members.length}명을 더했습니다`;
    const lines = [
      `${done} · /workgroup send로 보냅니다 · /workgroup end로 담당을 끝냅니다`,
      ...(unseen.length > 0 ? [`  그룹에 없는 담당: ${unseen.join('; ')}`] : []),
      ...notes.map(note => `  ${note}`),
    ];
    const text = lines.join('\n');
    teams.say(team.id, text, text);
    deps.onOrchestrator(team.id);
  }

  /** Nobody but those who have ended is left in its groups. While the service is away nobody knows. */
  async isAlone(orchestrator: string, ended: readonly StartedMember[]): Promise<boolean> {
    const obstacle = this.deps.obstacle(orchestrator);
    if (obstacle === noDispatchServerText || obstacle === sessionRemoteOffText) return true;
    const groups = await this.groupsOf(orchestrator);
    return groups?.every(({ members }) => members.every(each => each.self || isOneOf(ended, each))) ?? false;
  }

  /** Whoever has ended is listed no more; a group in which nobody else is left goes, too. */
  async takeOut(orchestrator: string, ended: readonly StartedMember[]): Promise<void> {
    const { deps } = this;
    if (ended.length === 0 || deps.obstacle(orchestrator) !== null) return;
    const isOver = (member: SessionAddress) => isOneOf(ended, member);
    const groups = await this.groupsOf(orchestrator);
    for (const { id, members } of groups?.filter(group => group.members.some(isOver)) ?? []) {
      for (const { alias } of members.filter(isOver)) {
        await deps.removeMember(orchestrator, id, alias).catch(() => {});
      }
      if (members.every(member => member.self || isOver(member))) {
        await deps.leaveGroup(orchestrator, id).catch(() => {});
      }
    }
  }

  /** The service may be away just then, and nobody else would ask later. */
  private async groupsOf(orchestrator: string): Promise<Workgroup[] | null> {
    const { deps } = this;
    for (let tries = 0; tries < mostTries; tries += 1) {
      if (tries > 0) await sleep(deps.pollMs ?? pollMs, undefined, { ref: false });
      if (!deps.alive() || !deps.isOpen(orchestrator)) return null;
      const groups = await deps.groups(orchestrator).catch(() => null);
      if (groups) return groups;
    }
    return null;
  }

  /** Waits until the service knows them all. Gives the addresses of those it knows, by name. */
  private async appeared(team: Team, members: StartedMember[]): Promise<Map<string, SessionAddress>> {
    const { deps } = this;
    const seen = new Map<string, SessionAddress>();
    const until = Date.now() + (deps.registerWaitMs ?? registerWaitMs);
    while (deps.alive() && team.started.length > 0) {
      const active = await deps.active(team.id).catch(() => []);
      // Every time anew: one that was seen may have another id by now.
      for (const each of members) {
        const address = addressOf(each, active);
        if (address) seen.set(nameOf(each), address);
      }
      if (seen.size === members.length || Date.now() >= until) break;
      await sleep(deps.pollMs ?? pollMs, undefined, { ref: false });
    }
    return seen;
  }
}

const isOneOf = (members: readonly StartedMember[], { sessionId }: SessionAddress) =>
  members.some(each => each.sessionId === sessionId);

/** Who is in none of the groups, and the one where they belong if that is plain. */
export function placesIn(groups: Workgroup[], members: StartedMember[]) {
  const isIn = (group: Workgroup, { sessionId }: StartedMember) =>
    group.members.some(member => member.sessionId === sessionId);
  const holding = groups.filter(group => members.some(each => isIn(group, each)));
  const [target] = groups.length === 1 ? groups : holding.length === 1 ? holding : [];
  return { missing: members.filter(each => !groups.some(group => isIn(group, each))), holding, target };
}

function addressOf(each: StartedMember, active: DispatchSession[]): SessionAddress | null {
  const named = active.filter(({ agent }) => agent === nameOf(each));
  const found = named.find(({ sessionId }) => sessionId === each.sessionId) ?? named[0];
  return found ? { clientKind: found.clientKind, sessionId: found.sessionId } : null;
}
