/*
 * Binds the working groups of sessions together: it builds the roster, the orchestrators, the
 * background sessions and their locks, and wires them through callbacks that look each other up at
 * call time. Three inputs drive it: session events, `/workgroup` commands and loop prompts. Loop
 * prompts and ticks meet in `tickText`, which asks the orchestrator lock and the run queue before
 * it composes a turn. The sets `seen` and `held` carry state between these inputs, and a session
 * that moves to a new id must take its entries along. On `close` the `quitting` flag goes up
 * first, so that late timers start nothing.
 */
import { agreeTo } from '../../node/settings/agreements.ts';
import { unagreedSettings } from '../../node/settings/layers.ts';
import { trustedFoldersFile } from '../../node/settings/paths.ts';
import { trustFolder } from '../../node/settings/trusted-folders.ts';
import { type SessionAddress, workgroupLabel } from '../../shared/dispatch/workgroups.ts';
import { messageOf } from '../../shared/errors.ts';
import { parseRecord, recordIn, textIn } from '../../shared/loose-json.ts';
import { orchestratorTurnTitle } from '../../shared/text/request-fence.ts';
import type { Answers } from '../answers.ts';
import type { EngineDeps } from '../deps.ts';
import type { DispatchClient } from '../dispatch/client.ts';
import type { McpCallFilter } from '../mcp/connection.ts';
import type { McpServices } from '../mcp/services.ts';
import { hearerOf } from '../models/catalog/models-view.ts';
import { personaMessages } from '../personas/catalogue.ts';
import type { Personas } from '../personas/personas.ts';
import type { RunPart } from '../runs/parts.ts';
import type { Runs } from '../runs/runs.ts';
import type { SessionListener } from '../sessions/listeners.ts';
import { SessionLockRegistry } from '../sessions/locks.ts';
import type { Sessions } from '../sessions/sessions.ts';
import { pickModel } from '../settings/engine-settings.ts';
import type { NewProjects } from '../workflow/tools/new-project/projects.ts';
import { resolveOrchProduct } from './channel/requests.ts';
import { dropHandover, readHandover } from './folders/handover.ts';
import { MemberLocks, OrchestratorLocks } from './folders/locks.ts';
import { MemberStore } from './member-store.ts';
import { BackgroundSessions } from './members.ts';
import { Orchestrators } from './orchestrators.ts';
import { WorkgroupRoster } from './roster.ts';
import { workgroupsPart } from './run-part.ts';
import { memberRulesText } from './texts/member-rules.ts';
import { isWholeTurn } from './texts/orchestrator-turn.ts';
import { OrchestratorTurns } from './turns.ts';

/**
 * Milliseconds between the move of a session and the rejoin of the orchestrator that `rotated`
 * names: 15 seconds.
 */
const rejoinMs = 15_000;
/**
 * Compared with the trimmed prompt of a loop, so surrounding blanks do not matter, but a prompt
 * with further words goes through unchanged.
 */
const tickPrompt = '/workgroup tick';

export type WorkgroupsDeps = {
  deps: EngineDeps;
  sessions: Sessions;
  runs: Runs;
  mcp: McpServices;
  personas: Personas;
  client: DispatchClient;
  /**
   * May reject. The callers here swallow the rejection, so a text that could not be delivered is
   * not tried again from this class.
   */
  deliver(sessionId: string, text: string): Promise<void>;
  giveUp(sessionId: string): Promise<boolean>;
  newProjects: Pick<NewProjects, 'possible' | 'makeForMember'>;
};

/** Sessions that work on one thing: who leads, who belongs to it, and what each is told. */
export class Workgroups {
  readonly roster: WorkgroupRoster;
  private readonly parts: WorkgroupsDeps;
  private readonly home: string;
  private readonly orchestratorLocks: OrchestratorLocks;
  private readonly memberLocks: MemberLocks;
  private readonly turns = new OrchestratorTurns();
  private readonly background: BackgroundSessions;
  private readonly orchestrators: Orchestrators;
  /**
   * Ids of sessions that have been read since they were last opened. It keeps repeated reads from
   * bringing the members back again; closing removes the id, so the next opening counts as the
   * first.
   */
  private readonly seen = new Set<string>();
  /** Sessions whose loop was due while the user had stopped them. */
  private readonly held = new Set<string>();
  /**
   * Set once in `close` and not cleared again. The roster sees it through `alive`, and `goOn`
   * checks it before it starts anything.
   */
  private quitting = false;

  constructor(parts: WorkgroupsDeps) {
    this.parts = parts;
    const { deps, sessions, runs, personas, client, deliver } = parts;
    const { dataDir, emit } = deps;
    // The locks and the handovers must share this one folder. Trusting a folder goes by
    // `deps.home` instead, even where `meetingHome` is set.
    this.home = deps.meetingHome ?? deps.home;
    this.part = workgroupsPart({
      home: this.home,
      mcp: parts.mcp,
      // The arrow matters: neither the orchestrators nor the roster exist yet at this point of the
      // constructor, so they may be looked up no earlier than the call.
      leads: id => this.leads(id),
      isMember: id => this.isMember(id),
    });
    const registry = () => new SessionLockRegistry(path => path, deps.lockBackend ?? null);
    this.orchestratorLocks = new OrchestratorLocks(this.home, registry());
    this.memberLocks = new MemberLocks(this.home, registry());
    this.background = new BackgroundSessions({
      sessions,
      runs,
      locks: this.memberLocks,
      setPersona: (id, role) => personas.write(id, role),
      setName: (id, name) => client.setName(id, name),
      deliver: (id, text) => void deliver(id, text).catch(() => {}),
    });
    // A compaction keeps some messages. If one of their text blocks is still a whole orchestrator
    // turn, later turns can go on referring to it and nothing is forgotten.
    sessions.deps.store.onAppend.push((id, record) => {
      if (record.type !== 'compact') return;
      const left = record.compact_messages.flatMap(({ blocks }) => blocks);
      // What the next turns refer to went with the old conversation.
      if (!left.some(block => block.type === 'text' && isWholeTurn(block.text))) this.turns.forget(id);
    });
    // The work runs under the identity of the given session, and its tools are picked inside that
    // call, by whether the session holds a slot at that moment.
    const asSession = <T>(id: string, work: (tools: ReturnType<DispatchClient['toolsFor']>) => T): T =>
      client.asSession(id, () => work(client.toolsFor(client.slotOf(id) !== null)));
    this.orchestrators = new Orchestrators({
      ...parts,
      home: this.home,
      folderOf: id => this.folderOf(id),
      say: (id, text) => this.say(id, text),
      hasMembers: id => this.roster.running(id).length > 0,
    });
    this.roster = new WorkgroupRoster({
      store: new MemberStore(dataDir),
      // `stands` is left out when undefined, so the event does not carry an empty field.
      say: (sessionId, text, stands) =>
        emit({ type: 'session.notice', sessionId, text, ...(stands === undefined ? {} : { stands }) }),
      persona: id => personas.of(id),
      cwd: id => this.folderOf(id),
      // Null means that nothing stands in the way; otherwise the client's own reason is passed on.
      obstacle: id => (client.isReady(id) ? null : client.obstacle),
      unagreed: folder => unagreedSettings(dataDir, folder),
      trust: (folder, settings) => {
        // Trust comes first: when the folder cannot be trusted, no agreement to its settings is
        // recorded and the roster gets false.
        if (!trustFolder(trustedFoldersFile(dataDir), folder, deps.home)) return false;
        agreeTo(dataDir, folder, settings);
        return true;
      },
      models: folder => sessions.deps.settings(folder).settings.models.map(({ id }) => id),
      makeMember: (member, id) => this.background.start(member, id),
      // A rejection becomes false, so the roster has one kind of failure to deal with.
      giveUp: id => parts.giveUp(id).catch(() => false),
      endMember: (id, told) => void this.background.end(id, told).catch(() => {}),
      makesProjects: () => parts.newProjects.possible,
      makeProject: (folder, project) => parts.newProjects.makeForMember(folder, project),
      isOpen: id => sessions.openIds.has(id),
      active: async id => asSession(id, tools => tools.sessions()),
      makeGroup: async (id, members) =>
        workgroupLabel(await asSession(id, tools => tools.createWorkgroup(members))),
      groups: async id => asSession(id, tools => tools.workgroups()),
      addGroup: async (id, group, members: SessionAddress[]) =>
        workgroupLabel(await asSession(id, tools => tools.addToWorkgroup(group, members))),
      removeMember: async (id, group, alias) =>
        asSession(id, tools => tools.removeFromWorkgroup(group, alias)),
      leaveGroup: async (id, group) => asSession(id, tools => tools.leaveWorkgroup(group)),
      alive: () => !this.quitting,
      onOrchestrator: id => void this.orchestrators.start(id, false),
    });
    client.leads = id => this.roster.running(id).length > 0;
  }

  readonly sessions: SessionListener = {
    onRead: ({ meta }) => {
      if (this.seen.has(meta.id)) return;
      // Marked before the timer is set, so a second read in between schedules nothing. By the time
      // the timer fires the session may be closed, which is why `goOn` checks again.
      this.seen.add(meta.id);
      // The session is about to be shown, and its members come after it.
      setTimeout(() => this.goOn(meta.id)).unref();
    },
    // It may have been opened before the server of the orchestrators was there.
    onViewed: id => {
      // A session not read yet is left to `onRead`, which resumes it as well.
      if (id !== null && this.seen.has(id)) this.resumeSolo(id);
    },
    onClosed: id => {
      this.seen.delete(id);
      this.orchestratorLocks.close(id);
      this.roster.stop(id);
      void this.orchestrators.stop(id);
      // While a run still goes on in the closed session its member lock stays held, so that nobody
      // else can take the session over in the middle of it.
      if (!this.parts.runs.goingIn(id)) this.memberLocks.release(id);
    },
    onForgotten: id => this.turns.forget(id),
    onDeleted: (id, folder) => dropHandover(this.home, folder, id),
    onModeChanged: ({ meta }, before) => {
      // The user has taken it over.
      if (meta.permission_mode !== before) delete meta.confined;
    },
  };

  readonly answers: Answers<'workgroup.command' | 'loops.report'> = {
    'workgroup.command': ({ sessionId, sub, args = '' }) => {
      const failed = (error: unknown) => this.say(sessionId, `워크그룹: ${messageOf(error)}`);
      const { roster } = this;
      if (sub === 'create') {
        // `--solo tidy up` gives ` tidy up`, trimmed before use, and a bare `--solo` gives an
        // empty text, which still counts as solo. `--solomon` does not match because of the
        // lookahead, so `solo` is undefined and the whole text goes to `createOrStart`.
        const [, solo] = /^--solo(?=\s|$)(.*)$/s.exec(args) ?? [];
        const work =
          solo === undefined
            ? roster.createOrStart(sessionId, args)
            : this.orchestrators.startSolo(sessionId, solo.trim());
        work.catch(failed);
      } else if (sub === 'confirm') roster.confirm(sessionId).catch(failed);
      else if (sub === 'add') roster.add(sessionId, args).catch(failed);
      else if (sub === 'remove') roster.remove(sessionId, args.trim()).catch(failed);
      else if (sub === 'cancel') roster.cancel(sessionId);
      else if (sub === 'end') {
        const tell = (isAlone: boolean) =>
          isAlone && this.parts.deps.emit({ type: 'workgroup.ended', sessionId });
        roster.end(sessionId).then(tell, failed);
      } else this.deliver(sessionId, this.tickText(sessionId));
    },
    'loops.report': ({ sessionIds }) => {
      this.orchestratorLocks.sync(sessionIds);
      // A session without a loop must not stay held, or `revive` would give it a turn that no loop
      // asks for. A Set allows the entry being visited to be deleted during the iteration.
      for (const id of this.held) if (!sessionIds.includes(id)) this.held.delete(id);
    },
  };

  /** What a loop gives a session in place of its prompt; null for nothing now. */
  loopText = (sessionId: string, text: string): string | null =>
    text.trim() === tickPrompt ? this.loopTurn(sessionId) : text;

  readonly part: RunPart;

  /** Stands before the tools through which orchestrators write to each other. */
  readonly filter: McpCallFilter = async (call, tool, input) => {
    // Completed before the call, and both the client and the tool get this same completed input.
    // The client hears of a message in `goes` before it leaves, and in `sent` after an answer
    // without an error.
    const whole = this.orchestrators.completed(tool, input);
    if (tool === 'orch_send') this.parts.client.goes(whole);
    const answer = await call(tool, whole);
    if (tool === 'orch_send' && !answer.isError) {
      const { product } = resolveOrchProduct(textIn(recordIn(input, 'to'), 'product'));
      this.parts.client.sent(input, `${product} ${textIn(parseRecord(answer.text) ?? {}, 'id')}`);
    }
    return answer;
  };

  /** A member is told how members work. */
  system(prompt: string, sessionId: string): string {
    // Asks the roster alone, unlike `isMember` below: a session that is merely marked as confined
    // gets its prompt unchanged.
    return this.roster.isMember(sessionId) ? `${prompt}\n\n${memberRulesText}` : prompt;
  }

  /** The conversation goes on in another session; what belongs to a group goes with it. */
  moved(from: string, to: string): void {
    const { orchestrators, roster, parts } = this;
    // Read before the moves further down, while the old id is still the one that the roster and
    // the orchestrators know.
    const isLeader = roster.leads(from) || orchestrators.has(from) || orchestrators.isSolo(from);
    // Without its role it would do nothing more for its groups.
    const isInGroup = parts.client.books.of(from).groups.length > 0;
    if (isLeader || isInGroup || this.isMember(from)) this.movePersona(from, to);
    this.memberLocks.move(from, to);
    this.orchestratorLocks.move(from, to);
    // The new id counts as read already, so its next read does not trigger another revival.
    this.seen.delete(from);
    this.seen.add(to);
    // `delete` is true only if the id was there, so a session that was not held does not become
    // held by moving.
    if (this.held.delete(from)) this.held.add(to);
    const orchestrator = roster.rotated(from, to);
    orchestrators.move(from, to).catch(error => this.say(to, `워크그룹: ${messageOf(error)}`));
    if (orchestrator !== null) setTimeout(() => void roster.rejoin(orchestrator), rejoinMs).unref();
  }

  /** Automatic work was switched on: members that are away come back. */
  revive(sessionId: string): void {
    // A held loop gets its turn after the members have been seen to. `loopTurn` checks the stop
    // again: if it still stands, the session is held anew and nothing is delivered.
    void this.roster.revive(sessionId).then(() => {
      if (this.held.has(sessionId)) this.deliver(sessionId, this.loopTurn(sessionId));
    });
  }

  /** Some session leads others of the user. */
  get leading(): boolean {
    return this.orchestrators.any;
  }

  async close(): Promise<void> {
    // Must come before the waiting below, since timers can still fire while that goes on.
    this.quitting = true;
    this.roster.stopAll();
    await Promise.all([this.orchestrators.close(), this.background.ended()]);
  }

  private goOn(sessionId: string): void {
    if (this.quitting || !this.parts.sessions.openIds.has(sessionId)) return;
    void this.roster.revive(sessionId);
    this.resumeSolo(sessionId);
  }

  private resumeSolo(sessionId: string): void {
    const { orchestrators } = this;
    // Both `goOn` and `onViewed` lead here, so an orchestrator that already runs must not be
    // started a second time.
    if (!orchestrators.has(sessionId) && orchestrators.isSolo(sessionId)) {
      void orchestrators.start(sessionId, true);
    }
  }

  /** Also one whose orchestrator is not here. */
  isMember(sessionId: string): boolean {
    const { sessions } = this.parts;
    // The mark in the stored meta outlasts the roster's knowledge. It goes when the user changes
    // the permission mode, and then the roster alone decides.
    return this.roster.isMember(sessionId) || sessions.deps.store.meta(sessionId).confined === true;
  }

  /** Who has started the session to work in the background. */
  leaderOf(sessionId: string): string | null {
    return this.roster.leaderOf(sessionId);
  }

  private movePersona(from: string, to: string): void {
    const { personas } = this.parts;
    const persona = personas.of(from);
    try {
      // A failed write is told to the new session and not thrown, so the rest of `moved` still
      // takes place.
      if (persona) personas.write(to, persona);
    } catch (error) {
      this.say(to, personaMessages.failed(messageOf(error)));
    }
  }

  private leads(sessionId: string): boolean {
    const isOrchestrator = this.parts.personas.of(sessionId) === 'orchestrator';
    // The role alone is not enough: the session must also have an orchestrator here or at least
    // one running member.
    return isOrchestrator && (this.orchestrators.has(sessionId) || this.roster.running(sessionId).length > 0);
  }

  /** Also of a session that has just been compacted, and was not read yet. */
  private folderOf(sessionId: string): string | null {
    const { openIds, deps } = this.parts.sessions;
    try {
      return openIds.has(sessionId) ? deps.store.meta(sessionId).cwd : null;
    } catch {
      return null;
    }
  }

  private say(sessionId: string, text: string): void {
    this.parts.deps.emit({ type: 'session.notice', sessionId, text });
  }

  private deliver(sessionId: string, text: string | null): void {
    if (text !== null) this.parts.deliver(sessionId, text).catch(() => {});
  }

  /** `/workgroup stop` holds the turns of a loop until the session goes on. One that the user asks for he gets. */
  private loopTurn(sessionId: string): string | null {
    // Cleared first and set again just below if the stop still stands. Loops that fall due
    // repeatedly during a stop therefore leave one entry, and one turn to make up for.
    this.held.delete(sessionId);
    if (!this.parts.client.books.of(sessionId).off) return this.tickText(sessionId);
    this.held.add(sessionId);
    return null;
  }

  private tickText(sessionId: string): string | null {
    const { sessions, runs } = this.parts;
    if (!sessions.openIds.has(sessionId)) return null;
    const folder = this.folderOf(sessionId) ?? '';
    const wait = this.orchestratorLocks.enter(sessionId, folder);
    // Null means that the session may go on. Any other answer ends the tick, and an empty one does
    // so without a notice.
    if (wait !== null) {
      if (wait) this.say(sessionId, wait);
      return null;
    }
    // One orchestrator turn in the queue is enough; further ticks add nothing until it has left
    // the queue.
    if (runs.queueOf(sessionId).some(text => text.startsWith(orchestratorTurnTitle))) return null;
    // The handover is read through a callback, so `turns` decides whether it is needed and whether
    // to force it. Without a known folder the handover is an empty text.
    return this.turns.text(sessionId, this.roster.tickMembers(sessionId), force =>
      folder
        ? readHandover(this.home, folder, sessionId, { force, service: this.hearer(sessionId, folder) })
        : '',
    );
  }

  /** The service that answers in the session. */
  private hearer(sessionId: string, folder: string): string | null {
    const { deps } = this.parts.sessions;
    // The model is chosen by the settings of the folder together with the one stored for the
    // session. If there is none, there is no service to name either.
    const model = pickModel(deps.settings(folder).settings, deps.store.meta(sessionId).model);
    return model && hearerOf(model);
  }
}
