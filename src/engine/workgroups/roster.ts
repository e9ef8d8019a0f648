/*
 * Leads the background members of each orchestrator from a typed command to running sessions and
 * back to their end. create leaves a plan on the team, and confirm takes it from there, makes new
 * projects, starts the members and binds them to a group. Teams holds the plan and the started
 * members that all the commands share. A team can end while something is awaited, so the long
 * steps ask goesOn before they go further.
 */
import { setTimeout as sleep } from 'node:timers/promises';
import { noPersonaText, type Workgroup } from '../../shared/dispatch/workgroups.ts';
import { messageOf } from '../../shared/errors.ts';
import { pickWorkgroup } from '../dispatch/groups/replies.ts';
import type { StartedMember } from './member-store.ts';
import { draftPlan } from './plan/draft.ts';
import { parseWorkgroupOptions } from './plan/options.ts';
import { workflowProjectsText } from './plan/projects.ts';
import { GroupBinding, placesIn } from './roster/binding.ts';
import type { RosterDeps } from './roster/deps.ts';
import { makeProjects } from './roster/make-projects.ts';
import { startPlan } from './roster/start-plan.ts';
import { nameOf, type Team, Teams } from './roster/teams.ts';
import type { TickMember } from './turns.ts';

/**
 * Three seconds, in milliseconds.
 */
const hearMs = 3_000;

/** Whoever was told something takes it only from a member of the group, and needs a moment for it. */
async function heard(told: Promise<boolean>[]): Promise<void> {
  // One wait serves everybody, and there is none when nobody was told. With ref false the timer
  // does not keep the process alive.
  if ((await Promise.all(told)).includes(true)) await sleep(hearMs, undefined, { ref: false });
}

/** The sessions that orchestrators have started for others to work in the background. */
export class WorkgroupRoster {
  private readonly deps: RosterDeps;
  private readonly teams: Teams;
  private readonly binding: GroupBinding;

  constructor(deps: RosterDeps) {
    this.deps = deps;
    this.teams = new Teams(deps);
    this.binding = new GroupBinding(deps, this.teams);
  }

  isMember(sessionId: string): boolean {
    return this.teams.isMember(sessionId);
  }

  leaderOf(sessionId: string): string | null {
    return this.teams.leaderOf(sessionId);
  }

  running(orchestrator: string): string[] {
    // Those recorded as started, whether or not their session is still open; empty without a team.
    return this.teams.get(orchestrator)?.started.map(({ sessionId }) => sessionId) ?? [];
  }

  /** It has members, or is about to. */
  leads(sessionId: string): boolean {
    return this.teams.get(sessionId) !== undefined;
  }

  /** Shows what would be started. It starts only with a word of the user. */
  create(orchestrator: string, text: string): { ok: boolean; yes: boolean } {
    const { deps, teams } = this;
    // Read first because each refusal also reports yes, but a mistake in the options is told only
    // after persona, obstacle and folder. Options that cannot be read count as no yes.
    const options = parseWorkgroupOptions(text);
    const yes = 'yes' in options && options.yes;
    const refuse = (problem: string) => {
      teams.say(orchestrator, problem);
      return { ok: false, yes };
    };
    const persona = deps.persona(orchestrator);
    if (persona === '') return refuse(noPersonaText);
    const obstacle = deps.obstacle(orchestrator);
    if (obstacle !== null) return refuse(obstacle);
    const cwd = deps.cwd(orchestrator);
    if (cwd === null) return refuse('세션의 폴더를 알 수 없습니다');
    if ('error' in options) return refuse(options.error);
    // Without members the projects nearby are shown. ok stays false, so neither createOrStart nor
    // add goes on to confirm.
    if (options.rest === '') {
      if (yes) {
        return refuse('--yes에는 담당이 필요합니다: /workgroup create --back --yes <담당>=<폴더>[@<모델>] …');
      }
      deps.say(orchestrator, workflowProjectsText(cwd));
      return { ok: false, yes };
    }
    // Null makes each "new:" spec an error, while members in existing folders still work.
    const place = deps.makesProjects() ? options.place : null;
    const { unagreed } = deps;
    const models = deps.models(cwd);
    const draft = draftPlan(options.rest, { folder: cwd, persona, models, place, yes, unagreed });
    if ('error' in draft) return refuse(draft.error.replace(/^워크그룹: /, ''));
    const { members, news, settings } = draft;
    // Replaces a plan that was still waiting. addTo begins as null, and add fills it in
    // afterwards.
    teams.of(orchestrator).plan = { cwd, members, news, settings, addTo: null };
    deps.say(orchestrator, draft.text);
    return { ok: true, yes };
  }

  async createOrStart(orchestrator: string, text: string): Promise<void> {
    const { ok, yes } = this.create(orchestrator, text);
    if (ok && yes) await this.confirm(orchestrator);
  }

  async add(orchestrator: string, text: string): Promise<void> {
    // The number counts only when a blank or the end follows: "2 tester=api" picks group 2, but
    // "2x=api" is all specs. Every part may be empty, so the pattern always matches.
    const [, pick = '', specs = ''] = /^(?:(\d+)(?=\s|$))?(.*)$/s.exec(text.trim())!;
    const groups = await this.groupsOf(orchestrator);
    if (!groups) return;
    // Those of members that have ended stay for a while.
    const own =
      pick === '' ? placesIn(groups, this.teams.get(orchestrator)?.started ?? []).target : undefined;
    // With no number the group that the running members are in comes first. A text instead of a
    // group is the reason why none could be picked.
    const group = own ?? pickWorkgroup(groups, pick);
    if (typeof group === 'string') {
      this.teams.say(orchestrator, group);
      return;
    }
    const { ok, yes } = this.create(orchestrator, specs.trim());
    if (!ok) return;
    // create has just set this plan, and nothing is awaited in between, so no other command can
    // have replaced it.
    this.teams.of(orchestrator).plan!.addTo = group.id;
    if (yes) await this.confirm(orchestrator);
  }

  async remove(orchestrator: string, alias: string): Promise<void> {
    const team = this.teams.of(orchestrator);
    const say = (text: string) => this.teams.say(team.id, text);
    if (!/^\S+$/.test(alias)) return say('/workgroup remove <별칭> (/workgroup이 별칭을 보여 줍니다)');
    const groups = await this.groupsOf(orchestrator);
    if (!groups) return;
    const found = groups.flatMap(group =>
      group.members.filter(member => member.alias === alias).map(member => ({ group, member })),
    );
    // An alias is only clear within one group. Found in several, it is refused rather than
    // guessed.
    const [only] = found;
    if (!only) return say(`이 세션의 워크그룹에 ${alias} 멤버가 없습니다 (/workgroup이 보여 줍니다)`);
    if (found.length > 1) return say(`${alias}은(는) 워크그룹 여러 곳에 있습니다`);
    // The session id or the name is enough to recognize the member among those started or stored.
    const isMeant = (each: StartedMember) =>
      each.sessionId === only.member.sessionId || nameOf(each) === alias;
    const own = team.started.find(isMeant);
    // Must come before removeMember, since the message is taken only from a member of the group.
    const told = own && this.deps.giveUp(own.sessionId);
    if (told) await heard([told]);
    try {
      // When this fails the member stays in the team and is not ended, so the command can be given
      // again.
      await this.deps.removeMember(orchestrator, only.group.id, alias);
    } catch (error) {
      return say(`${alias}을(를) 빼지 못했습니다: ${messageOf(error)}`);
    }
    const ended = this.dismiss(team, isMeant, told);
    const more = ended ? ' — 이 세션이 띄운 백그라운드 담당이라 그 oru도 끝냈습니다' : '';
    // The empty text goes along only when the last started member has been ended here. In all
    // other cases it is undefined.
    const stands = ended && team.started.length === 0 ? '' : undefined;
    this.teams.say(team.id, `${alias}을(를) 워크그룹에서 뺐습니다${more}`, stands);
  }

  cancel(orchestrator: string): void {
    const team = this.teams.get(orchestrator);
    // Answered first, because the next line clears what the answer depends on.
    this.teams.say(orchestrator, team?.plan ? '계획을 버렸습니다' : '버릴 계획이 없습니다');
    if (team) team.plan = null;
  }

  async confirm(orchestrator: string): Promise<void> {
    const { deps, teams } = this;
    const team = teams.get(orchestrator);
    const plan = team?.plan;
    if (!plan) return teams.say(orchestrator, '확인할 계획이 없습니다 — 먼저 /workgroup create --back');
    // Cleared before anything is awaited, so a second confirm finds no plan and cannot start the
    // members twice. After an obstacle or a failure a new create is needed.
    team.plan = null;
    const obstacle = deps.obstacle(orchestrator);
    if (obstacle !== null) return teams.say(orchestrator, obstacle);
    const goesOn = () => teams.goesOn(team);
    // Projects come before members, as these need their folders. The result is null when all went
    // well, otherwise the text for the user.
    const failure = await makeProjects(deps, plan, text => teams.say(team.id, text), goesOn);
    if (failure !== null) return teams.say(team.id, failure);
    // Making projects takes time, and the orchestrator may have ended its team meanwhile.
    if (!goesOn()) return;
    const outcome = await startPlan(deps, plan, goesOn);
    if (!outcome) return;
    if ('error' in outcome) return teams.say(team.id, outcome.error);
    const { begun, notes } = outcome;
    // Recorded and saved before the binding is awaited, so an end in between already finds the new
    // members.
    team.started.push(...begun);
    teams.save(team);
    teams.say(team.id, `담당 ${begun.length}명을 시작하는 중…`);
    await this.binding.bind(team, begun, notes, plan.addTo);
  }

  /** Tells whether nobody else is left in the groups of the orchestrator. */
  async end(orchestrator: string): Promise<boolean> {
    // Read before forget, which comes further down.
    const stored = this.teams.stored(orchestrator);
    const started = this.teams.close(orchestrator);
    const count = started.length;
    const members = [...started, ...stored];
    this.teams.forget(orchestrator);
    // A member can be both started and stored; the set sees to it that each session is told and
    // ended once.
    const told = [...new Set(members.map(({ sessionId }) => sessionId))].map(id => {
      const isTold = this.deps.giveUp(id);
      this.deps.endMember(id, isTold);
      return isTold;
    });
    // Counts only the started ones, though stored members are given up as well.
    this.teams.say(
      orchestrator,
      count === 0 ? '이 세션의 백그라운드 담당이 없습니다' : `백그라운드 담당 ${count}명을 끝냈습니다`,
      '',
    );
    // Not awaited, so the caller is spared the pause. The members leave the group only after they
    // have had time to take the message.
    void heard(told).then(() => this.binding.takeOut(orchestrator, members));
    return this.binding.isAlone(orchestrator, members);
  }

  /** Its members end with an orchestrator, and are there again when it is. */
  stop(orchestrator: string): number {
    // Unlike end, this neither forgets the members nor gives them up, which lets revive load them
    // later.
    const members = this.teams.close(orchestrator);
    for (const { sessionId } of members) this.deps.endMember(sessionId);
    return members.length;
  }

  stopAll(): void {
    for (const orchestrator of this.teams.ids) this.stop(orchestrator);
  }

  /** A session goes on under another id. Gives the orchestrator whose group it belongs to. */
  rotated(from: string, to: string): string | null {
    return this.teams.rotated(from, to);
  }

  /** Brings back the members that have dropped out of their group with a new id. */
  async rejoin(orchestrator: string): Promise<number> {
    const team = this.teams.get(orchestrator);
    return team ? this.binding.rejoin(team) : 0;
  }

  /** Starts the members that an orchestrator had, each on its own session; those that run go on. */
  async revive(orchestrator: string): Promise<number> {
    if (!this.deps.alive() || !this.deps.isOpen(orchestrator)) return 0;
    let kept: StartedMember[];
    try {
      // Reading can fail. The user is told, and the caller gets 0 as if there were nobody to bring
      // back.
      kept = this.deps.store.load(orchestrator);
    } catch (error) {
      this.teams.say(orchestrator, `기억한 담당을 읽지 못했습니다: ${messageOf(error)}`);
      return 0;
    }
    if (kept.length === 0) return 0;
    const team = this.teams.of(orchestrator);
    // Calls that overlap share one run, so no member is started twice. Cleared at the end, also
    // after a failure, so a later call begins anew.
    team.reviving ??= this.bringBack(team, kept).finally(() => {
      team.reviving = null;
    });
    return team.reviving;
  }

  tickMembers(orchestrator: string): TickMember[] {
    const started = this.teams.get(orchestrator)?.started ?? [];
    const names = new Set(started.map(nameOf));
    // A stored member whose name is among the started ones is the same one and must not get a
    // second row.
    const others = this.teams.stored(orchestrator).filter(each => !names.has(nameOf(each)));
    const rows = [...started, ...others].map(({ member: { role, name, dir }, sessionId }) => ({
      role,
      name,
      dir,
      running: names.has(name) && this.deps.isOpen(sessionId),
    }));
    // Running ones first; within both halves the order stays as it was.
    return [...rows.filter(({ running }) => running), ...rows.filter(({ running }) => !running)];
  }

  private async bringBack(team: Team, kept: StartedMember[]): Promise<number> {
    const { deps, teams } = this;
    // An open session alone is not enough, it must also belong to this team.
    const isRunning = ({ sessionId }: StartedMember) =>
      deps.isOpen(sessionId) && team.started.some(each => each.sessionId === sessionId);
    const continued: string[] = [];
    const failed: string[] = [];
    let count = 0;
    for (const { member, sessionId } of kept.filter(each => !isRunning(each))) {
      const made = await deps.makeMember(member, sessionId);
      // The new session is not in team.started yet, so closing the team cannot have reached it. It
      // has to be ended here.
      if (!teams.goesOn(team)) {
        if ('sessionId' in made) deps.endMember(made.sessionId);
        return 0;
      }
      if ('error' in made) {
        failed.push(`${member.role} (${made.error})`);
        continue;
      }
      count += 1;
      if (made.continued) continued.push(member.role);
      // At once: it ends with the others when its orchestrator does.
      const others = team.started.filter(each => nameOf(each) !== member.name);
      // Replaces the old entry of the same name, whose session may have had another id.
      team.started = [...others, { member, sessionId: made.sessionId }];
    }
    if (count > 0) teams.save(team);
    // Says nothing when all were already running.
    if (count + failed.length > 0) {
      const parts = [
        `백그라운드 담당 ${count}명이 자기 세션으로 다시 시작했습니다`,
        ...(continued.length > 0 ? [`끊긴 실행을 이어 갑니다: ${continued.join(', ')}`] : []),
        ...(failed.length > 0 ? [`시작하지 못함: ${failed.join('; ')}`] : []),
      ];
      // Counts the whole team, also those that never stopped, whereas the message counts only the
      // ones started now.
      const stands = `백그라운드 담당 ${team.started.length}명이 돌고 있습니다 · /workgroup end로 담당을 끝냅니다`;
      teams.say(team.id, parts.join(' · '), count > 0 ? stands : undefined);
    }
    // Also reached when nobody had to be started, so members that run but were left out of the
    // group still get bound.
    if (team.started.length > 0) {
      deps.onOrchestrator(team.id);
      void this.binding.bindLeftOut(team);
    }
    return count;
  }

  /** Takes a member out for good. True when it was running. */
  private dismiss(
    team: Team,
    isMeant: (member: StartedMember) => boolean,
    told: Promise<unknown> = Promise.resolve(),
  ): boolean {
    const started = team.started.find(isMeant);
    // One that is not running can still be remembered, and is then found only among the stored.
    const meant = started ?? this.teams.stored(team.id).find(isMeant);
    if (!meant) return false;
    team.started = team.started.filter(each => each !== started);
    // The member is handed over explicitly, as a stored one was never in team.started to be missed
    // there.
    this.teams.save(team, [meant]);
    // The session ends with the message's promise in hand; a merely stored member has none to end
    // here.
    if (started) this.deps.endMember(started.sessionId, told);
    return started !== undefined;
  }

  /**
   * Null means the user has already been told why, so callers just return.
   */
  private async groupsOf(orchestrator: string): Promise<Workgroup[] | null> {
    const obstacle = this.deps.obstacle(orchestrator);
    if (obstacle !== null) {
      this.teams.say(orchestrator, obstacle);
      return null;
    }
    try {
      return await this.deps.groups(orchestrator);
    } catch (error) {
      this.teams.say(orchestrator, messageOf(error));
      return null;
    }
  }
}
