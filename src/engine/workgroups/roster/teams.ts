import type { GuardedEntry } from '../../../node/settings/guarded-settings.ts';
import { messageOf } from '../../../shared/errors.ts';
import type { StartedMember } from '../member-store.ts';
import type { BackgroundMember } from '../plan/members.ts';
import type { NewMemberProject } from '../plan/new-projects.ts';
import type { RosterDeps } from './deps.ts';

export type Plan = {
  cwd: string;
  members: BackgroundMember[];
  /** Made before any member starts. */
  news: NewMemberProject[];
  addTo: string | null;
  /** What the plan has named of the members' own settings, by folder. */
  settings: Map<string, GuardedEntry[]>;
};

/**
 * A session that leads, and whoever works for it. It is the same one after the session's conversation has gone on
 * under another id, so work that waits for something holds on to this and not to the id.
 */
export type Team = {
  id: string;
  plan: Plan | null;
  started: StartedMember[];
  /** Its members have ended, and nobody may start another one for it. */
  isOver: boolean;
  /** How many are putting members into a workgroup now. */
  binding: number;
  reviving: Promise<number> | null;
};

export const nameOf = ({ member }: StartedMember): string => member.name;

/** Who works for whom, here and as it is written down. */
export class Teams {
  private readonly deps: RosterDeps;
  private readonly teams = new Map<string, Team>();

  constructor(deps: RosterDeps) {
    this.deps = deps;
  }

  get ids(): string[] {
    return [...this.teams.keys()];
  }

  get(orchestrator: string): Team | undefined {
    return this.teams.get(orchestrator);
  }

  /** The session leads from now on. */
  of(orchestrator: string): Team {
    const team = this.teams.get(orchestrator) ?? {
      id: orchestrator,
      plan: null,
      started: [],
      isOver: false,
      binding: 0,
      reviving: null,
    };
    this.teams.set(orchestrator, team);
    return team;
  }

  /** Who has closed the session, or ended its members, since wants none of this any more. */
  goesOn(team: Team): boolean {
    return !team.isOver && this.deps.alive() && this.deps.isOpen(team.id);
  }

  isMember(sessionId: string): boolean {
    return this.leaderOf(sessionId) !== null;
  }

  leaderOf(sessionId: string): string | null {
    const isHere = ({ started }: Team) => started.some(each => each.sessionId === sessionId);
    return [...this.teams.values()].find(isHere)?.id ?? null;
  }

  /** Gives the members that were started. */
  close(orchestrator: string): StartedMember[] {
    const team = this.teams.get(orchestrator);
    if (!team) return [];
    this.teams.delete(orchestrator);
    team.isOver = true;
    team.plan = null;
    return team.started.splice(0);
  }

  stored(orchestrator: string): StartedMember[] {
    try {
      return this.deps.store.load(orchestrator);
    } catch {
      return [];
    }
  }

  /** Also those that do not run now stay written down, until somebody takes them out. */
  save({ id, started }: Team, without: readonly StartedMember[] = []): void {
    const names = new Set([...started, ...without].map(nameOf));
    const others = this.stored(id).filter(each => !names.has(nameOf(each)));
    try {
      this.deps.store.save(id, [...others, ...started]);
    } catch (error) {
      this.say(id, `다시 시작할 때 띄울 담당을 기억하지 못했습니다: ${messageOf(error)}`);
    }
  }

  forget(orchestrator: string): void {
    try {
      this.deps.store.remove(orchestrator);
    } catch {
      // They come back once more, and can be ended again.
    }
  }

  /** A session goes on under another id. Gives the orchestrator whose members it concerns. */
  rotated(from: string, to: string): string | null {
    const all = [...this.teams.values()];
    const leader = all.find(({ started }) => started.some(({ sessionId }) => sessionId === from));
    for (const each of leader?.started ?? []) if (each.sessionId === from) each.sessionId = to;
    const own = this.teams.get(from);
    if (own) {
      this.teams.delete(from);
      own.id = to;
      this.teams.set(to, own);
    }
    try {
      this.deps.store.rotate(from, to);
    } catch (error) {
      this.say(to, `다시 시작할 때 띄울 담당을 옮기지 못했습니다: ${messageOf(error)}`);
    }
    return own && own.started.length > 0 ? to : (leader?.id ?? null);
  }

  say(sessionId: string, text: string, stands?: string): void {
    this.deps.say(sessionId, `워크그룹: ${text}`, stands && `워크그룹: ${stands}`);
  }
}
