import { randomBytes } from 'node:crypto';
import { setTimeout as sleep } from 'node:timers/promises';
import { folderOwnSettings } from '../../node/settings/folder-own-settings.ts';
import type { DispatchSession } from '../../shared/dispatch/records.ts';
import { noPersonaText, type SessionAddress, type Workgroup } from '../../shared/dispatch/workgroups.ts';
import { messageOf } from '../../shared/errors.ts';
import { pickWorkgroup } from '../dispatch/groups/replies.ts';
import { noDispatchServerText } from '../dispatch/service/tools.ts';
import { excludeMemberFolders } from './exclude-folders.ts';
import type { MemberStore, StartedMember } from './member-store.ts';
import {
  type BackgroundMember,
  parseMemberSpecs,
  planConfirmLine,
  planEndLine,
  workgroupPlanText,
} from './plan/members.ts';
import { parseWorkgroupOptions } from './plan/options.ts';
import { workflowProjectsText } from './plan/projects.ts';
import type { TickMember } from './turns.ts';

const registerWaitMs = 90_000;
const pollMs = 1_000;

export type MemberStart =
  { sessionId: string; continued?: boolean } | { error: string; folderBusy?: boolean };

export type RosterDeps = {
  store: MemberStore;
  say(sessionId: string, text: string): void;
  persona(sessionId: string): string;
  /** The folder of an open session. */
  cwd(sessionId: string): string | null;
  dispatchReady(sessionId: string): boolean;
  trust(folder: string): boolean;
  models(folder: string): string[];
  /** Starts a member, or opens the session that it had. */
  makeMember(member: BackgroundMember, sessionId?: string): Promise<MemberStart>;
  endMember(sessionId: string): void;
  isOpen(sessionId: string): boolean;
  active(sessionId: string): Promise<DispatchSession[]>;
  makeGroup(sessionId: string, members: SessionAddress[]): Promise<string>;
  groups(sessionId: string): Promise<Workgroup[]>;
  addGroup(sessionId: string, groupId: string, members: SessionAddress[]): Promise<string>;
  removeMember(sessionId: string, groupId: string, alias: string): Promise<void>;
  /** False once the engine is on its way out. */
  alive(): boolean;
  /** The session leads others from now on. */
  onOrchestrator(sessionId: string): void;
  registerWaitMs?: number;
  pollMs?: number;
};

type Plan = { cwd: string; members: BackgroundMember[]; addTo: string | null };

/** The sessions that orchestrators have started for others to work in the background. */
export class WorkgroupRoster {
  private readonly deps: RosterDeps;
  private readonly plans = new Map<string, Plan>();
  private readonly started = new Map<string, StartedMember[]>();

  constructor(deps: RosterDeps) {
    this.deps = deps;
  }

  isMember(sessionId: string): boolean {
    return [...this.started.values()].some(list => list.some(each => each.sessionId === sessionId));
  }

  running(orchestrator: string): string[] {
    return this.of(orchestrator).map(({ sessionId }) => sessionId);
  }

  /** Shows what would be started. It starts only with a word of the user. */
  create(orchestrator: string, text: string): { ok: boolean; yes: boolean } {
    const { deps } = this;
    const options = parseWorkgroupOptions(text);
    const yes = 'yes' in options && options.yes;
    const refuse = (problem: string) => {
      this.say(orchestrator, problem);
      return { ok: false, yes };
    };
    const persona = deps.persona(orchestrator);
    if (persona === '') return refuse(noPersonaText);
    if (!deps.dispatchReady(orchestrator)) return refuse(noDispatchServerText);
    const cwd = deps.cwd(orchestrator);
    if (cwd === null) return refuse('세션의 폴더를 알 수 없습니다');
    if ('error' in options) return refuse(options.error);
    if (options.rest === '') {
      if (yes) {
        return refuse('--yes에는 담당이 필요합니다: /workgroup create --back --yes <담당>=<폴더>[@<모델>] …');
      }
      deps.say(orchestrator, workflowProjectsText(cwd));
      return { ok: false, yes };
    }
    const plan = parseMemberSpecs(options.rest, {
      folder: cwd,
      suffix: randomBytes(2).toString('hex'),
      ignoresCase: process.platform === 'win32',
      models: deps.models(cwd),
    });
    if ('error' in plan) {
      deps.say(orchestrator, plan.error.startsWith('워크그룹: ') ? plan.error : `워크그룹: ${plan.error}`);
      return { ok: false, yes };
    }
    const { members, skipped } = plan;
    this.plans.set(orchestrator, { cwd, members, addTo: null });
    const lines = workgroupPlanText(persona, cwd, members).split('\n');
    const brought = members.flatMap(({ role, dir }) =>
      folderOwnSettings(dir).map(found => `${role}: ${found}`),
    );
    if (brought.length > 0) {
      const line = `  신뢰하면 이 폴더들의 .oru/ 설정도 사용자 권한으로 실행됩니다 — ${brought.join(' · ')}`;
      lines.splice(lines.indexOf(planEndLine), 0, line);
    }
    if (yes) lines.splice(lines.indexOf(planConfirmLine), 1);
    if (skipped.length > 0) {
      lines.push(`  ⚠ 뺀 담당 (폴더를 고친 뒤 /workgroup add): ${skipped.join('; ')}`);
    }
    deps.say(orchestrator, lines.join('\n'));
    return { ok: true, yes };
  }

  async createOrStart(orchestrator: string, text: string): Promise<void> {
    const { ok, yes } = this.create(orchestrator, text);
    if (ok && yes) await this.confirm(orchestrator);
  }

  async add(orchestrator: string, text: string): Promise<void> {
    const [, pick = '', specs = ''] = /^(?:(\d+)(?=\s|$))?(.*)$/s.exec(text.trim())!;
    const groups = await this.groupsOf(orchestrator);
    if (!groups) return;
    const group = pickWorkgroup(groups, pick);
    if (typeof group === 'string') {
      this.say(orchestrator, group);
      return;
    }
    const { ok, yes } = this.create(orchestrator, specs.trim());
    if (!ok) return;
    this.plans.get(orchestrator)!.addTo = group.id;
    if (yes) await this.confirm(orchestrator);
  }

  async remove(orchestrator: string, alias: string): Promise<void> {
    if (!/^\S+$/.test(alias)) {
      this.say(orchestrator, '/workgroup remove <별칭> (/workgroup이 별칭을 보여 줍니다)');
      return;
    }
    const groups = await this.groupsOf(orchestrator);
    if (!groups) return;
    const found = groups.flatMap(group =>
      group.members.filter(member => member.alias === alias).map(member => ({ group, member })),
    );
    const [only] = found;
    if (!only) {
      this.say(orchestrator, `이 세션의 워크그룹에 ${alias} 멤버가 없습니다 (/workgroup이 보여 줍니다)`);
    } else if (found.length > 1) {
      this.say(orchestrator, `${alias}은(는) 워크그룹 여러 곳에 있습니다`);
    } else {
      const { group, member } = only;
      try {
        await this.deps.removeMember(orchestrator, group.id, alias);
      } catch (error) {
        this.say(orchestrator, `${alias}을(를) 빼지 못했습니다: ${messageOf(error)}`);
        return;
      }
      const own = this.of(orchestrator).find(
        each => each.sessionId === member.sessionId || each.member.name === alias,
      );
      if (own) {
        this.keep(
          orchestrator,
          this.of(orchestrator).filter(each => each !== own),
        );
        this.save(orchestrator, [own]);
        this.deps.endMember(own.sessionId);
      }
      const ended = own ? ' — 이 세션이 띄운 백그라운드 담당이라 그 oru도 끝냈습니다' : '';
      this.say(orchestrator, `${alias}을(를) 워크그룹에서 뺐습니다${ended}`);
    }
  }

  cancel(orchestrator: string): void {
    const had = this.plans.delete(orchestrator);
    this.say(orchestrator, had ? '계획을 버렸습니다' : '버릴 계획이 없습니다');
  }

  async confirm(orchestrator: string): Promise<void> {
    const { deps } = this;
    const plan = this.plans.get(orchestrator);
    this.plans.delete(orchestrator);
    if (!plan) return this.say(orchestrator, '확인할 계획이 없습니다 — 먼저 /workgroup create --back');
    if (!deps.dispatchReady(orchestrator)) return this.say(orchestrator, 'oru-dispatch 서버가 없어졌습니다');
    const { members, cwd, addTo } = plan;
    const untrusted = members.find(({ dir }) => !deps.trust(dir));
    if (untrusted) {
      const why = '신뢰 폴더로 기록할 수 없는 폴더입니다(홈 폴더나 드라이브 루트)';
      return this.say(orchestrator, `${untrusted.dir}는 ${why}`);
    }
    const notes: string[] = [];
    try {
      const lines = await excludeMemberFolders(
        cwd,
        members.map(({ dir }) => dir),
      );
      if (lines.length > 0) {
        notes.push(`이 폴더의 저장소가 이제 ${lines.join(' ')}를 무시합니다(.git/info/exclude)`);
      }
    } catch (error) {
      notes.push(`.git/info/exclude를 쓰지 못했습니다: ${messageOf(error)}`);
    }

    const begun: StartedMember[] = [];
    const busy: string[] = [];
    const endAll = () => {
      for (const { sessionId } of begun) deps.endMember(sessionId);
    };
    for (const member of members) {
      // Who has closed the session since wants none of this any more.
      if (!this.goesOn(orchestrator)) return endAll();
      const made = await deps.makeMember(member);
      if ('sessionId' in made) begun.push({ member, sessionId: made.sessionId });
      else if (made.folderBusy) busy.push(`${member.role} (${member.dir})`);
      else {
        endAll();
        return this.say(orchestrator, `${member.role} 시작 실패: ${made.error}`);
      }
    }
    if (!this.goesOn(orchestrator)) return endAll();
    if (busy.length > 0) {
      const text = `다른 oru 담당이 이미 ${busy.join(', ')}의 폴더에서 돌고 있어 시작하지 않았습니다 — 그 oru나 그 오케스트레이터의 /workgroup end로 끝낸 뒤 /workgroup add`;
      if (begun.length === 0) return this.say(orchestrator, text);
      notes.push(`⚠ ${text}`);
    }
    this.keep(orchestrator, [...this.of(orchestrator), ...begun]);
    this.save(orchestrator);
    this.say(orchestrator, `담당 ${begun.length}명을 시작하는 중…`);
    await this.bind(orchestrator, begun, notes, addTo);
  }

  end(orchestrator: string): void {
    const count = this.stop(orchestrator);
    this.deps.store.remove(orchestrator);
    this.say(
      orchestrator,
      count === 0 ? '이 세션의 백그라운드 담당이 없습니다' : `백그라운드 담당 ${count}명을 끝냈습니다`,
    );
  }

  /** Its members end with an orchestrator, and are there again when it is. */
  stop(orchestrator: string): number {
    this.plans.delete(orchestrator);
    const members = this.of(orchestrator);
    this.started.delete(orchestrator);
    for (const { sessionId } of members) this.deps.endMember(sessionId);
    return members.length;
  }

  stopAll(): void {
    for (const orchestrator of new Set([...this.started.keys(), ...this.plans.keys()]))
      this.stop(orchestrator);
  }

  /** A session goes on under another id. Gives the orchestrator whose group it belongs to. */
  rotated(from: string, to: string): string | null {
    const own = this.started.get(from);
    const plan = this.plans.get(from);
    this.plans.delete(from);
    if (plan) this.plans.set(to, plan);
    if (own) {
      this.started.delete(from);
      this.keep(to, own);
      this.save(to, [], this.stored(from));
      this.deps.store.remove(from);
      return to;
    }
    for (const [orchestrator, members] of this.started) {
      const member = members.find(({ sessionId }) => sessionId === from);
      if (!member) continue;
      member.sessionId = to;
      this.save(orchestrator);
      return orchestrator;
    }
    try {
      const kept = this.deps.store.load(from);
      if (kept.length > 0) this.deps.store.save(to, kept);
      this.deps.store.remove(from);
    } catch (error) {
      this.say(to, `다시 시작할 때 띄울 담당을 옮기지 못했습니다: ${messageOf(error)}`);
    }
    return null;
  }

  /** Brings back the members that have dropped out of their group with a new id. */
  async rejoin(orchestrator: string): Promise<number> {
    const { deps } = this;
    const members = this.of(orchestrator);
    if (members.length === 0 || !deps.alive() || !deps.dispatchReady(orchestrator)) return 0;
    try {
      const [groups, active] = await Promise.all([deps.groups(orchestrator), deps.active(orchestrator)]);
      const isIn = (group: Workgroup, { sessionId }: StartedMember) =>
        group.members.some(member => member.sessionId === sessionId);
      const missing = members.filter(member => !groups.some(group => isIn(group, member)));
      const holding = groups.filter(group => members.some(member => isIn(group, member)));
      const target = groups.length === 1 ? groups[0] : holding.length === 1 ? holding[0] : undefined;
      const found = missing.flatMap(each => {
        const session = active.find(({ agent }) => agent === each.member.name);
        return session ? [{ each, session: addressOf(session) }] : [];
      });
      if (!target || found.length === 0) return 0;
      await deps.addGroup(
        orchestrator,
        target.id,
        found.map(({ session }) => session),
      );
      const roles = found.map(({ each }) => each.member.role).join(', ');
      this.say(orchestrator, `압축으로 그룹에서 빠졌던 담당을 새 세션으로 다시 넣었습니다: ${roles}`);
      return found.length;
    } catch {
      return 0;
    }
  }

  /** Starts the members that an orchestrator had, each on its own session; those that run go on. */
  async revive(orchestrator: string): Promise<number> {
    const { deps } = this;
    if (!deps.alive()) return 0;
    let kept: StartedMember[];
    try {
      kept = deps.store.load(orchestrator);
    } catch (error) {
      this.say(orchestrator, `기억한 담당을 읽지 못했습니다: ${messageOf(error)}`);
      return 0;
    }
    const isRunning = ({ sessionId }: StartedMember) =>
      deps.isOpen(sessionId) && this.of(orchestrator).some(each => each.sessionId === sessionId);
    const back: StartedMember[] = [];
    const continued: string[] = [];
    const failed: string[] = [];
    for (const each of kept.filter(member => !isRunning(member))) {
      const { member } = each;
      const made = await deps.makeMember(member, each.sessionId);
      if (!('sessionId' in made)) failed.push(`${member.role} (${made.error})`);
      else if (!this.goesOn(orchestrator)) {
        deps.endMember(made.sessionId);
        return 0;
      } else {
        back.push({ member, sessionId: made.sessionId });
        if (made.continued) continued.push(member.role);
      }
    }
    if (back.length + failed.length === 0) return 0;
    const names = new Set(back.map(({ member }) => member.name));
    this.keep(orchestrator, [
      ...this.of(orchestrator).filter(({ member }) => !names.has(member.name)),
      ...back,
    ]);
    if (back.length > 0) this.save(orchestrator);
    const parts = [
      `백그라운드 담당 ${back.length}명이 자기 세션으로 다시 시작했습니다`,
      ...(continued.length > 0 ? [`끊긴 실행을 이어 갑니다: ${continued.join(', ')}`] : []),
      ...(failed.length > 0 ? [`시작하지 못함: ${failed.join(', ')}`] : []),
    ];
    this.say(orchestrator, parts.join(' · '));
    if (back.length > 0) deps.onOrchestrator(orchestrator);
    return back.length;
  }

  tickMembers(orchestrator: string): TickMember[] {
    const rowOf = ({ member: { role, name, dir } }: StartedMember, running: boolean) => ({
      role,
      name,
      dir,
      running,
    });
    const running = this.of(orchestrator).filter(({ sessionId }) => this.deps.isOpen(sessionId));
    const names = new Set(running.map(({ member }) => member.name));
    const others = this.stored(orchestrator).filter(({ member }) => !names.has(member.name));
    return [...running.map(each => rowOf(each, true)), ...others.map(each => rowOf(each, false))];
  }

  private async bind(
    orchestrator: string,
    begun: StartedMember[],
    notes: string[],
    addTo: string | null,
  ): Promise<void> {
    const { deps } = this;
    const seen = new Map<StartedMember, SessionAddress>();
    const until = Date.now() + (deps.registerWaitMs ?? registerWaitMs);
    for (;;) {
      const active = await deps.active(orchestrator).catch(() => []);
      for (const each of begun) {
        const session = active.find(({ agent }) => agent === each.member.name);
        if (session) seen.set(each, addressOf(session));
      }
      const isOver = seen.size === begun.length || Date.now() >= until;
      if (isOver || !deps.alive() || this.of(orchestrator).length === 0) break;
      await sleep(deps.pollMs ?? pollMs, undefined, { ref: false });
    }
    const left = begun.filter(each => this.of(orchestrator).includes(each));
    if (left.length === 0 || !deps.alive()) return;
    const members = left.flatMap(each => seen.get(each) ?? []);
    const unseen = left
      .filter(each => !seen.has(each))
      .map(({ member }) => `${member.role}(oru-dispatch에 나타나지 않았습니다)`);
    if (members.length === 0) {
      return this.say(orchestrator, `담당이 oru-dispatch에 나타나지 않았습니다: ${unseen.join('; ')}`);
    }
    let label: string;
    try {
      label = await (addTo === null
        ? deps.makeGroup(orchestrator, members)
        : deps.addGroup(orchestrator, addTo, members));
    } catch (error) {
      return this.say(orchestrator, `${addTo === null ? '묶지' : '더하지'} 못했습니다: ${messageOf(error)}`);
    }
    const done =
      addTo === null
        ? `${label}을(를) 만들었습니다 — 백그라운드 담당 ${members.length}명`
        : `${label}에 백그라운드 담당 ${members.length}명을 더했습니다`;
    const lines = [
      `${done} · /workgroup send로 보냅니다 · /workgroup end로 담당을 끝냅니다`,
      ...(unseen.length > 0 ? [`  그룹에 없는 담당: ${unseen.join('; ')}`] : []),
      ...notes.map(note => `  ${note}`),
    ];
    this.say(orchestrator, lines.join('\n'));
    deps.onOrchestrator(orchestrator);
  }

  private async groupsOf(orchestrator: string): Promise<Workgroup[] | null> {
    if (!this.deps.dispatchReady(orchestrator)) {
      this.say(orchestrator, noDispatchServerText);
      return null;
    }
    try {
      return await this.deps.groups(orchestrator);
    } catch (error) {
      this.say(orchestrator, messageOf(error));
      return null;
    }
  }

  private goesOn(orchestrator: string): boolean {
    return this.deps.alive() && this.deps.isOpen(orchestrator);
  }

  private say(sessionId: string, text: string): void {
    this.deps.say(sessionId, `워크그룹: ${text}`);
  }

  private of(orchestrator: string): StartedMember[] {
    return this.started.get(orchestrator) ?? [];
  }

  private keep(orchestrator: string, members: StartedMember[]): void {
    if (members.length > 0) this.started.set(orchestrator, members);
    else this.started.delete(orchestrator);
  }

  private stored(orchestrator: string): StartedMember[] {
    try {
      return this.deps.store.load(orchestrator);
    } catch {
      return [];
    }
  }

  /** Also those that do not run now stay written down, until somebody takes them out. */
  private save(
    orchestrator: string,
    without: StartedMember[] = [],
    before = this.stored(orchestrator),
  ): void {
    const members = this.of(orchestrator);
    const names = new Set([...members, ...without].map(({ member }) => member.name));
    const others = before.filter(({ member }) => !names.has(member.name));
    try {
      this.deps.store.save(orchestrator, [...others, ...members]);
    } catch (error) {
      this.say(orchestrator, `다시 시작할 때 띄울 담당을 기억하지 못했습니다: ${messageOf(error)}`);
    }
  }
}

const addressOf = ({ clientKind, sessionId }: DispatchSession): SessionAddress => ({ clientKind, sessionId });
