/*
 * Wires up the whole engine and is the one place through which requests, account changes and the
 * shutdown reach its services. The constructor builds the services in order of need and bridges
 * circular needs with functions that look up a later service only when called. It then fills one
 * shared list of run parts and one table of answers, which handle uses to pass each request on by
 * its type. Output goes the other way, through a wrapped emit that also informs the warm-up and
 * the remote devices. At the end, cancelAll stops the work and closeServers waits for it and
 * closes what is left.
 */
import type { AccountModels } from '../shared/messages/host-records.ts';
import type { PageRequest, PageRequestType } from '../shared/messages/page-requests.ts';
import { platformKind } from '../shared/paths.ts';
import type { Answers } from './answers.ts';
import { compactionAnswers, sessionContinuation } from './context/compaction/answers.ts';
import { compactionPlan } from './context/compaction-plan.ts';
import { AutoMemory } from './context/memory/auto-memory.ts';
import { contextTokensInSlices } from './context/request-messages.ts';
import { contextPart } from './context/run-part.ts';
import type { EngineDeps } from './deps.ts';
import { Dispatch } from './dispatch/dispatch.ts';
import { DispatchHeaders } from './dispatch/headers.ts';
import { Remote } from './dispatch/remote/remote.ts';
import { Goals } from './goals/goals.ts';
import { hookAnswers, hookShell } from './hooks/answers.ts';
import { promptHooks, sessionStartHooks } from './hooks/run-parts.ts';
import { FolderDiagnostics } from './lsp/folder-diagnostics.ts';
import { diagnosticsPart } from './lsp/run-part.ts';
import { mcpAnswers } from './mcp/answers.ts';
import { mcpPart } from './mcp/run-part.ts';
import { McpServices } from './mcp/services.ts';
import { waitAtMost } from './mcp/transport/time-limits.ts';
import { mentionAnswers } from './mentions/answers.ts';
import { attachedFiles } from './mentions/attached-files.ts';
import { modelAsker } from './models/ask.ts';
import type { ModelCatalog } from './models/catalog/model-catalog.ts';
import type { ModelList } from './models/catalog/model-list.ts';
import { ollamaWindowPart } from './models/catalog/ollama-window.ts';
import { makeModels } from './models/model-services.ts';
import type { CodingPrograms } from './models/programs/switches/coding-programs.ts';
import { permissionAnswers } from './permissions/answers.ts';
import { PermissionEdits } from './permissions/rules/permission-edits.ts';
import { readDenials } from './permissions/rules/read-denials.ts';
import { Personas } from './personas/personas.ts';
import { reportAnswers } from './reports/answers.ts';
import { runAnswers } from './runs/answers.ts';
import { inputDelivery, loopAnswers } from './runs/deliver-input.ts';
import { type RunPart, toolsOf } from './runs/parts.ts';
import { makeRuns } from './runs/run-services.ts';
import type { Runs } from './runs/runs.ts';
import { WarmUp } from './runs/warm-up.ts';
import { sessionAnswers } from './sessions/answers.ts';
import { SessionLockRegistry } from './sessions/locks.ts';
import { Sessions } from './sessions/sessions.ts';
import { SessionStore } from './sessions/store.ts';
import { settingsAnswers } from './settings/answers.ts';
import { settingsNews } from './settings/run-part.ts';
import { SideQuestions } from './side-questions/side-questions.ts';
import { mayUse } from './subagents/definitions.ts';
import { Subagents } from './subagents/subagents.ts';
import { builtInTools } from './tools/built-in.ts';
import { webSearchAnswers } from './tools/web-search/answers.ts';
import { webSearchPart } from './tools/web-search/run-part.ts';
import { WebSearch } from './tools/web-search/web-search.ts';
import { Telemetry } from './traces/telemetry.ts';
import { workflowPartWith } from './workflow/run-part.ts';
import { workflowStatusAnswers } from './workflow/status.ts';
import { NewProjects } from './workflow/tools/new-project/projects.ts';
import { Workgroups } from './workgroups/workgroups.ts';

/** What ended runs have to tell a collector may take this much longer at a quit. */
const lastSpansMs = 500;

/** Builds the engine's services, gives each what it needs, and joins what the rooms answer and take part in. */
export class EngineController {
  private readonly models: ModelCatalog;
  private readonly modelList: ModelList;
  private readonly programs: CodingPrograms;
  private readonly warmUp: WarmUp;
  private readonly webSearch: WebSearch;
  private readonly mcp: McpServices;
  private readonly diagnostics: FolderDiagnostics;
  private readonly runs: Runs;
  private readonly subagents: Subagents;
  private readonly telemetry: Telemetry;
  private readonly sideQuestions: SideQuestions;
  private readonly dispatch: Dispatch;
  private readonly workgroups: Workgroups;
  private readonly newProjects: NewProjects;
  /**
   * Built late in the constructor. Code that may run before that has to use the optional call,
   * although the type does not say so.
   */
  private readonly remote: Remote;
  /**
   * The handlers by request type, set as the last step of the constructor. A call of handle before
   * that would throw.
   */
  private readonly answers: Answers<PageRequestType>;

  constructor(given: EngineDeps) {
    // The given emit comes first, then those who listen in. Services may speak while the
    // constructor still runs, hence the question mark after remote; warmUp needs none, because it
    // is set before the first service gets this function.
    const emit: EngineDeps['emit'] = output => {
      given.emit(output);
      this.warmUp.told(output);
      this.remote?.told(output);
    };
    // Runs do not exist yet. The function reads this.runs at the time of the call, so nothing may
    // be warmed before the constructor has set it.
    this.warmUp = new WarmUp((...next) => this.runs.warm(...next));
    // From here on, services get these deps. Whoever got the given ones instead would send output
    // that neither the warm-up nor the remote devices hear of.
    const deps = { ...given, emit };
    const { dataDir, home, appVersion } = deps;
    const platform = deps.platform ?? platformKind();
    const env = deps.env ?? process.env;
    const ask = modelAsker(deps);
    const shell = hookShell(platform, env);
    const headers = new DispatchHeaders();
    const builtIn = builtInTools(deps.tools);

    /** Someone at a paired device has a hand in this engine. */
    const remoteGuard = () => this.remote?.joined ?? false;

    /** What has begun without the user's settings begins again; the page and the phones hear what stands in them. */
    const settingsMended = () => {
      // The name programs gets its value from makeModels, which is itself given this function. It
      // may therefore be called only after makeModels has returned.
      programs.accountChanged();
      void this.mcp.start(false);
      // It asks as a page would, so the answer takes the usual way through the table and the
      // wrapped emit.
      this.handle({ type: 'settings.get', cwd: null });
    };

    const { models, modelList, programs, modelAnswers } = makeModels(deps, remoteGuard, settingsMended);
    this.models = models;
    this.modelList = modelList;
    this.programs = programs;
    const { managedFile } = models;
    this.webSearch = new WebSearch(deps, models);
    // MCP services and dispatch need each other. The services are built first, and each function
    // here looks up dispatch or workgroups when it is called, not now.
    this.mcp = new McpServices({
      deps,
      platform,
      managedFile,
      headers,
      filters: {
        service: (...call) => this.dispatch.client.filter(...call),
        local: (...call) => this.dispatch.client.localFilter(...call),
        orchestrator: (...call) => this.workgroups.filter(...call),
      },
      hasOrchestrator: () => this.workgroups.leading,
      changed: signedIn => this.dispatch.configure(signedIn),
      stateChanged: () => this.dispatch.client.serversChanged(),
    });
    const { webSearch, mcp } = this;

    /** In the order in which they are asked; what they offer stands in the same order. */
    const parts: RunPart[] = [];
    // The list above is still empty here. Sessions and runs are built with it and it is filled
    // further down, so it has to stay the same array, and tools asked for before that would be
    // missing.
    const store = new SessionStore(dataDir);
    const sessions: Sessions = new Sessions({
      store,
      locks: new SessionLockRegistry(store.lockFile, deps.lockBackend ?? null),
      emit,
      settings: folder => models.settings(folder),
      // Only their summaries of old calls are wanted here.
      tools: folder => toolsOf(parts, folder, null),
      plan: compactionPlan,
      contextTokens: contextTokensInSlices,
      // These functions reach services that are built later. For subagents, a constant further
      // down, a call during construction would throw instead of giving false.
      anyRunning: () => this.runs.any,
      hasTasks: id => subagents.busy(id),
      trashSession: deps.trashSession ?? null,
      deleting: id => this.dispatch.deleting(id),
      detectWindow: id => models.detectWindow(id),
    });
    /** The log blackens whole ids. */
    const report = (id: string, why: string) =>
      emit({ type: 'engine.error', message: `a prompt has not reached session ${id.slice(0, 8)}: ${why}` });
    const personas = new Personas({ sessions, emit, changed: id => this.dispatch.client.roleChanged(id) });
    const permissions = new PermissionEdits(dataDir, managedFile, sessions);
    const {
      runs,
      approvals,
      fireHook,
      ask: askInRun,
    } = makeRuns({
      deps,
      platform,
      sessions,
      models,
      permissions,
      ask,
      parts,
      // A prompt that was refused before its run could begin is told to all who may wait for it:
      // the goal, the remote devices and the model list. The log gets it only when another session
      // is in view.
      refused: (id, why) => {
        void goals.refused(id);
        this.remote.refused(id, why);
        // The settings may have changed since the page has heard of them.
        modelList.send();
        // Whoever sent it there may never look.
        if (id !== sessions.viewId) report(id, why);
      },
      // The persona changes the system prompt first, and the workgroup then gets the result
      // together with the same id.
      system: (prompt, id) => this.workgroups.system(personas.system(prompt, id), id),
      hookShell: shell,
      mcpCommands: folder => mcp.commands(folder),
      isReplaced: (folder, tool) => mcp.isReplaced(folder, tool),
    });
    // The functions above that read this.runs work from here on.
    this.runs = runs;
    const goals = new Goals({ sessions, runs, models, ask: askInRun, emit });
    const pursuesGoal = (id: string) => goals.pursued(id);
    this.sideQuestions = new SideQuestions({ sessions, models, ask, emit, env, pursuesGoal });
    const { sideQuestions } = this;
    const subTools = builtInTools(deps.subTools);
    // Subagents run with a short list of parts of their own, not with the shared one. What is
    // added to the shared list, such as dispatch, goals or memory, does not reach them unless it
    // is added here too.
    const subagents = new Subagents({
      dataDir,
      runs,
      emit,
      emitRun: runs.emit,
      report: runs.report,
      parts: definition => [
        {
          // The filter covers built-in and MCP tools alike, so a definition limits both. The MCP
          // tools are asked for anew with each call, because they depend on the folder.
          tools: folder => [...subTools, ...mcp.tools(folder)].filter(({ name }) => mayUse(definition, name)),
        },
        promptHooks(fireHook, runs.say, 'SubagentStop'),
      ],
      modeOf: id => sessions.modeOf(id),
      onFree: id => sessions.unlock(id),
    });
    this.subagents = subagents;
    // One way to bring input into a session, shared by dispatch, workgroups, remote devices and
    // loops.
    const deliver = inputDelivery({ sessions, runs, emit, offer: modelList.send });
    this.dispatch = new Dispatch({
      deps,
      managedFile,
      headers,
      sessions,
      mcp,
      runs,
      deliver,
      report,
      // A session that is not in memory, or has no model of its own, is asked about as null.
      reachable: async id => modelList.reaches(sessions.inMemory(id)?.meta.model ?? null),
      persona: id => personas.of(id),
      // Workgroups are built after dispatch, as they need its client. This direction therefore
      // goes through this.workgroups at the time of the call.
      revive: id => this.workgroups.revive(id),
    });
    const { dispatch } = this;
    this.newProjects = new NewProjects(emit);
    const { newProjects } = this;
    this.workgroups = new Workgroups({
      deps,
      sessions,
      runs,
      mcp,
      personas,
      client: dispatch.client,
      deliver,
      // The pair to revive above: each of the two services can act on a session of the other
      // without holding the whole of it.
      giveUp: id => dispatch.giveUp(id),
      newProjects,
    });
    const { workgroups } = this;
    // The guard is asked later and gives false as long as remote is not built. It works together
    // with the joined function of remote below, which closes the diagnostics that already run when
    // a device joins.
    this.diagnostics = new FolderDiagnostics({
      ...{ platform, env, emit: runs.emit, post: emit },
      guarded: remoteGuard,
    });
    this.telemetry = new Telemetry(deps, managedFile);
    const { diagnostics, telemetry } = this;
    this.remote = new Remote({
      ...{ deps, managedFile, sessions, runs, models, approvals, deliver },
      isMember: id => workgroups.isMember(id),
      joined: () => void diagnostics.close(),
    });
    const { remote } = this;
    // One memory serves three places: it listens to the sessions, writes after each result through
    // contextPart, and is handed to the continuation for compactions.
    const memory = new AutoMemory(dataDir);
    // The listeners are handed over in this order. A new service that keeps something for each
    // session belongs in this list, or it will not hear of changes to them.
    sessions.listen(
      ...[mcp, diagnostics, webSearch, personas, goals, sideQuestions, subagents, memory].map(
        room => room.sessions,
      ),
      permissions.listener,
      // Whoever leads others takes leave of them before the service forgets the session.
      workgroups.sessions,
      dispatch.sessions,
    );
    // The built-in tools come first, so they lead the list of what is offered. The array is filled
    // in place because the functions above already hold it.
    parts.push(
      { tools: () => builtIn },
      attachedFiles(platform),
      settingsNews(models.folders, runs.emit, (id, trust, text) =>
        emit({ type: 'session.notice', sessionId: workgroups.leaderOf(id) ?? id, text, trust }),
      ),
      telemetry.part,
      webSearchPart(webSearch),
      workflowPartWith(newProjects.env),
      // First: it knows what the run has reached.
      dispatch.handOver.part,
      dispatch.part,
      workgroups.part,
      sessionStartHooks(fireHook),
      mcpPart(mcp, headers),
      promptHooks(fireHook, runs.say),
      contextPart(dataDir, memory, runs.emit),
      ollamaWindowPart(models, runs.emit),
      subagents.part,
      diagnosticsPart(diagnostics),
      goals.part,
      sideQuestions.part,
      remote.part,
    );

    // Compaction either moves a conversation to a new session or leaves it in the old one. The
    // moved and stayed functions below tell the other services which of the two it was.
    const continuation = sessionContinuation({
      sessions,
      models,
      ask,
      hookShell: shell,
      fireHook,
      emit,
      // Whatever is kept under the old id has to be taken over here. A service that stores things
      // by session id and is left out would lose them at a compaction.
      moved: (from, to) => {
        permissions.moved(from, to);
        subagents.moved(from, to);
        diagnostics.moved(from, to);
        // First: others hear of the new session together with its role.
        workgroups.moved(from, to);
        dispatch.moved(from, to);
      },
      // Nothing was moved, so dispatch only has to let go of the session under its old id.
      stayed: id => dispatch.free(id),
      writeMemory: memory.write,
      persona: id => personas.of(id),
      hasGoal: id => goals.isOpen(id),
    });
    // Shell commands of the user and mentions share this one check, so a file that may not be read
    // is refused in both.
    const readDeniedFor = readDenials({ models, permissions, home, platform });
    // Every service adds its handlers to one flat table. If two of them had the same request type,
    // the later one would silently replace the earlier, so each type needs a single owner.
    this.answers = {
      ...runAnswers({
        runs,
        // The request has just an id and does not say what it belongs to, so both are asked.
        cancel: id => {
          runs.cancel(id);
          // A compaction is no run: it goes by the id of its session.
          continuation.cancel(id);
        },
        withdrawn: id => dispatch.withdrawn(id),
        approvals,
        headers,
        emit,
        shell: { sessions, tools: builtIn, platform, home, appVersion, readDeniedFor },
      }),
      ...sessionAnswers(sessions),
      ...subagents.answers,
      ...goals.answers,
      ...telemetry.answers,
      ...sideQuestions.answers,
      ...reportAnswers({ dataDir, platform, sessions, models, mcp, diagnostics, telemetry, emit }),
      ...compactionAnswers(continuation),
      ...mentionAnswers({
        dataDir,
        home,
        platform,
        prepareImage: deps.prepareImage ?? null,
        emit,
        // Falls back in two cases: without a session id, and with an id whose session is not in
        // memory. Only a session in memory answers with its own folder.
        folderOf: (id, fallback) => (id === null ? null : sessions.inMemory(id))?.meta.cwd ?? fallback,
        readDeniedFor,
      }),
      ...modelAnswers,
      ...this.warmUp.answers,
      ...loopAnswers(sessions, runs, deliver, workgroups.loopText),
      ...dispatch.answers,
      ...personas.answers,
      ...workgroups.answers,
      ...remote.answers,
      ...settingsAnswers({
        dataDir,
        managedFile,
        emit,
        followers: [modelList, sideQuestions, webSearch, telemetry, dispatch].map(
          room => room.settingChanged,
        ),
      }),
      ...webSearchAnswers(webSearch),
      ...mcpAnswers(mcp),
      ...hookAnswers(emit, models, shell),
      ...permissionAnswers(emit, permissions, store),
      ...workflowStatusAnswers(emit),
      ...newProjects.answers,
    };
  }

  /**
   * The cast gives up the link between a type and its handler, which the table itself still
   * checks. A request of a type without a handler is dropped without a word.
   */
  handle(request: PageRequest): void {
    const answers = this.answers as { [type: string]: ((request: PageRequest) => void) | undefined };
    answers[request.type]?.(request);
  }

  /**
   * Hands a new account to each service that depends on it. The old state is read first, since the
   * comparisons below need to know whether the user was signed in before.
   */
  setAccount(account: AccountModels): void {
    const wasSignedIn = this.models.signedIn;
    this.modelList.setAccount(account);
    if (wasSignedIn !== account.signedIn) this.webSearch.signInChanged();
    this.mcp.setAccount(account);
    this.telemetry.setAccount(account);
    // A missing value counts as no veto; only true sets one.
    this.remote.setVeto(account.remoteOrgOff === true);
    this.programs.accountChanged();
    // Only the step from signed in to signed out ends the programs. An account that was already
    // signed out leaves them running.
    if (wasSignedIn && !account.signedIn) {
      // Also where programs may be used without an account: nobody is there to go on with these.
      this.warmUp.cancel();
      void this.programs.close();
    }
    // Comes last, so the list goes out when all services already know the new account.
    this.modelList.send();
  }

  /** Where the CI of new projects installs the application from; empty when nobody offers it. */
  setInstallBase(address: string): void {
    // Read by the services for new projects, so a later change needs no rebuild.
    this.newProjects.installBase = address;
  }

  /** Once, when the engine starts. */
  startLocalBus(): Promise<void> {
    return this.dispatch.startLocalBus();
  }

  /** Takes leave of other sessions, before the user is signed out. */
  endDispatch(): Promise<void> {
    return this.dispatch.client.end();
  }

  /** Members end with whoever leads them, and that one takes leave of the others. */
  private async closeDispatch(): Promise<void> {
    // The order is awaited: members can still take leave through dispatch while it is open.
    await this.workgroups.close();
    await this.dispatch.close();
  }

  /**
   * Asks everything to stop but waits for nothing. The flag is set before the runs are cancelled,
   * so the handover can already see that the engine is ending when they stop. Waiting is left to
   * closeServers, which cancels no runs itself and so has to come after this.
   */
  cancelAll(): void {
    this.dispatch.handOver.ending = true;
    this.remote.close();
    this.runs.cancelAll();
    this.subagents.cancelAll();
    this.sideQuestions.cancelAll();
    this.newProjects.close();
    this.modelList.close();
  }

  /** Ends the programs and connections that would outlive a run, and lets cancelled runs write down their end. */
  async closeServers(graceMs: number): Promise<void> {
    // Both waits begin at once and share the same grace time instead of adding up.
    const written = Promise.all([this.runs.ended(graceMs), this.subagents.ended(graceMs)]);
    // The spans of a run are complete only when it has ended, so the flush waits for that.
    const told = written.then(() => this.telemetry.flushed(lastSpansMs));
    this.warmUp.cancel();
    // The branches run side by side, and a failure in one neither stops the others nor rejects the
    // whole. Within them the order counts: MCP servers close after dispatch had its time to take
    // leave, and the programs after the runs that may still use them.
    await Promise.allSettled([
      told,
      waitAtMost(this.closeDispatch(), graceMs).then(() => this.mcp.close(graceMs)),
      this.diagnostics.close(),
      written.then(() => this.programs.close()),
    ]);
  }
}
