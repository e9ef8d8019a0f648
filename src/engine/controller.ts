import { join } from 'node:path';
import { autoMemoryDir } from '../node/memory-folder.ts';
import { setConfigKey } from '../node/settings/edits.ts';
import { settingsFile } from '../node/settings/paths.ts';
import { messageOf } from '../shared/errors.ts';
import type { AccountModels } from '../shared/messages/host-records.ts';
import type { PageRequest, PageRequestType } from '../shared/messages/page-requests.ts';
import { platformKind } from '../shared/paths.ts';
import { SessionContinuation } from './context/compaction/continuation.ts';
import { compactionPlan } from './context/compaction-plan.ts';
import { writeAutoMemory } from './context/memory/auto-memory.ts';
import { transcriptRecords } from './context/memory/transcript-stream.ts';
import { contextTokensInSlices } from './context/request-messages.ts';
import type { EngineDeps } from './deps.ts';
import { DispatchHeaders } from './dispatch/headers.ts';
import { findBash } from './hooks/find-bash.ts';
import { HookRunner } from './hooks/runner.ts';
import { FolderDiagnostics } from './lsp/folder-diagnostics.ts';
import { McpServices } from './mcp/services.ts';
import { attachImage } from './mentions/attach-image.ts';
import { hasAttachableMention, mentionBlocks } from './mentions/blocks.ts';
import { listMentionCandidates } from './mentions/candidates.ts';
import { InputHistory } from './mentions/history.ts';
import { callModel } from './models/call.ts';
import { ModelCatalog } from './models/catalog/model-catalog.ts';
import { modelsView } from './models/catalog/models-view.ts';
import { PreconnectGate, preconnect } from './models/http/preconnect.ts';
import { PermissionChecker } from './permissions/checker.ts';
import { permissionCounts } from './permissions/permission-counts.ts';
import { PermissionEdits } from './permissions/permission-edits.ts';
import type { Approvals } from './runs/calls/approvals.ts';
import { makeRuns } from './runs/run-services.ts';
import type { Runs } from './runs/runs.ts';
import { runShellLine } from './runs/shell-line.ts';
import { SessionLockRegistry } from './sessions/locks.ts';
import { Sessions } from './sessions/sessions.ts';
import { SessionStore } from './sessions/store.ts';
import { hooksView, settingsView } from './settings/settings-views.ts';
import { builtInTools } from './tools/built-in.ts';
import type { ToolDefinition } from './tools/types.ts';
import { newSearchBudget } from './tools/web-search/search-config.ts';
import { webSearchTool } from './tools/web-search/search-tool.ts';
import { WebSearch } from './tools/web-search/web-search.ts';

/** Page requests whose services are not built yet. The list ends empty. */
type NotServedYet =
  | 'context.report'
  | 'persona.set'
  | 'recap.make'
  | 'suggestion.drop'
  | 'mode.recommend'
  | 'status.report'
  | 'model.warm'
  | 'dispatch.focus'
  | 'remote.notice'
  | `goal.${string}`
  | 'task.cancel'
  | 'subagents.list'
  | 'workgroup.command'
  | 'loops.report'
  | 'loop.deliver'
  | 'agents.get'
  | `telemetry.${string}`
  | `modelsTab.${string}`
  | 'provider.probe'
  | `claude.${string}`
  | `wrapper.${string}`
  | 'dispatch.call'
  | `workflow.${string}`;

type ServedType = Exclude<PageRequestType, NotServedYet>;
type Handlers = { [K in ServedType]: (request: PageRequest<K>) => void };

/** Builds the engine's services, gives each what it needs, and hands every request to its own. */
export class EngineController {
  private readonly deps: EngineDeps;
  private readonly platform;
  private readonly tools: ToolDefinition[];
  private readonly models: ModelCatalog;
  private readonly webSearch: WebSearch;
  private readonly headers = new DispatchHeaders();
  private readonly mcp: McpServices;
  private readonly sessions: Sessions;
  private readonly permissions: PermissionEdits;
  private readonly diagnostics: FolderDiagnostics;
  private readonly runs: Runs;
  private readonly approvals: Approvals;
  private readonly continuation: SessionContinuation;
  private readonly preconnects = new PreconnectGate();
  private hasAccount = false;
  /** Told with the next list of models. */
  private modelsNotice: string | null = null;
  private inputHistory: InputHistory | null = null;
  private bash: string | null | undefined;

  constructor(deps: EngineDeps) {
    this.deps = deps;
    this.platform = deps.platform ?? platformKind();
    this.tools = builtInTools(deps.tools);
    this.models = new ModelCatalog({ ...deps, changed: () => this.sendModels() });
    this.webSearch = new WebSearch(deps, this.models);
    this.mcp = new McpServices({
      deps,
      platform: this.platform,
      managedFile: this.models.managedFile,
      headers: this.headers,
    });
    this.sessions = this.makeSessions();
    this.permissions = new PermissionEdits(deps.dataDir, this.models.managedFile, this.sessions);
    this.diagnostics = new FolderDiagnostics({
      platform: this.platform,
      env: deps.env ?? process.env,
      emit: (runId, event) => this.runs.emit(runId, event),
      post: deps.emit,
    });
    const { runs, approvals } = makeRuns({
      deps,
      platform: this.platform,
      sessions: this.sessions,
      models: this.models,
      permissions: this.permissions,
      diagnostics: this.diagnostics,
      mcp: this.mcp,
      headers: this.headers,
      hookShell: () => this.hookShell(),
      tools: ({ meta }, model, settings) => {
        this.mcp.refreshProject(meta.cwd);
        const search = this.webSearch.tool(meta.id, model.id, settings.webSearch);
        return search ? [...this.tools, search] : [...this.tools];
      },
    });
    this.runs = runs;
    this.approvals = approvals;
    this.continuation = this.makeContinuation();
  }

  handle(request: PageRequest): void {
    const handlers = this.handlers as { [type: string]: ((request: PageRequest) => void) | undefined };
    handlers[request.type]?.(request);
  }

  setAccount(account: AccountModels): void {
    const wasSignedIn = this.models.signedIn;
    this.modelsNotice = this.models.setAccount(account) ?? this.modelsNotice;
    if (wasSignedIn !== account.signedIn) this.webSearch.signInChanged();
    this.mcp.setAccount(account, !this.hasAccount);
    this.hasAccount = true;
    this.sendModels();
  }

  cancelAll(): void {
    this.runs.cancelAll();
  }

  /** Ends the programs and connections that would outlive a run, and lets cancelled runs write down their end. */
  async closeServers(graceMs: number): Promise<void> {
    await Promise.allSettled([this.runs.ended(graceMs), this.mcp.close(graceMs), this.diagnostics.close()]);
  }

  private readonly handlers: Handlers = {
    'models.list': () => this.sendModels(),
    'run.start': request => void this.headers.scope(() => this.runs.start(request)),
    'model.preconnect': ({ model }) => this.preconnect(model),
    'permissions.count': ({ sessionId, all }) => void this.countPermissions(sessionId, all),
    'run.cancel': ({ runId }) => this.runs.cancel(runId),
    'run.queue': request => this.runs.queue(request),
    'approval.answer': ({ requestId, answer }) => this.approvals.answer(requestId, answer),
    'shell.run': request => void this.runShell(request),

    'history.add': ({ text }) => this.history.record(text),
    'history.list': () => this.deps.emit({ type: 'history.entries', entries: [...this.history.entries] }),
    'image.attach': request => void this.attachImage(request),
    'mentions.list': request => void this.listMentions(request),
    'mentions.attach': request => void this.attachMentions(request),

    'sessions.list': () => this.sessions.sendList(),
    'session.open': ({ sessionId }) => this.sessions.open(sessionId),
    'session.preview': ({ sessionId }) => this.sessions.preview(sessionId),
    'session.create': ({ cwd, model, mode }) => this.sessions.create(cwd, model, mode),
    'session.fork': ({ sessionId }) => void this.sessions.fork(sessionId),
    'session.close': ({ sessionId }) => {
      if (this.sessions.close(sessionId)) this.sessions.sendList();
    },
    'session.delete': ({ sessionId }) => void this.sessions.delete(sessionId),
    'session.update': ({ sessionId, model, mode }) => this.sessions.update(sessionId, model, mode),
    'session.compact': ({ sessionId, directive }) => {
      void this.continuation.compactSession(sessionId, directive);
    },
    'session.clear': ({ sessionId }) => void this.continuation.clearSession(sessionId),

    'settings.get': ({ cwd }) => this.sendSettings(cwd, null),
    'settings.set': request => this.changeSetting(request),
    'webSearch.get': ({ cwd }) => void this.sendWebSearch(cwd, null),
    'webSearch.setKey': async ({ cwd, provider, key }) => {
      await this.sendWebSearch(cwd, await this.webSearch.setKey(provider, key));
    },
    'mcp.get': () => this.mcp.send(),
    'mcp.add': ({ form }) => this.mcp.add(form),
    'mcp.remove': ({ name }) => this.mcp.remove(name),
    'mcp.reconnect': () => void this.mcp.start(),
    'connection.retry': () => this.mcp.kick(),
    'hooks.get': ({ cwd }) => {
      this.deps.emit(hooksView(cwd, this.models.settings(cwd), this.hookShell()));
    },
    'permissions.get': ({ sessionId }) => this.deps.emit(this.permissions.view(sessionId, null)),
    'permissions.edit': request => {
      const problem = this.permissions.edit(request);
      this.deps.emit(this.permissions.view(request.sessionId, problem));
    },
  };

  private makeSessions(): Sessions {
    const { deps } = this;
    const store = new SessionStore(deps.dataDir);
    return new Sessions({
      store,
      locks: new SessionLockRegistry(store.lockFile, deps.lockBackend ?? null),
      emit: deps.emit,
      settings: folder => this.models.settings(folder),
      // Only their summaries of old calls are wanted here.
      tools: folder => [...this.tools, webSearchTool('', newSearchBudget()), ...this.mcp.tools(folder)],
      onShown: folder => {
        // Else a look at many old sessions would leave servers running in the folders of all of them.
        this.mcp.keep([...this.sessions.folders, folder]);
        this.mcp.refreshProject(folder);
      },
      plan: compactionPlan,
      contextTokens: contextTokensInSlices,
      anyRunning: () => this.runs.any,
      hasTasks: () => false,
      trashSession: deps.trashSession ?? null,
      detectWindow: id => this.models.detectWindow(id),
      onClosed: () => {
        const { folders } = this.sessions;
        this.diagnostics.keep(folders);
        this.mcp.keep(folders);
      },
      onForgotten: id => {
        this.permissions.forget(id);
        this.webSearch.forget(id);
      },
      onModeChanged: ({ meta, auto }, before) => {
        if (meta.permission_mode === 'auto' && before !== 'auto') auto.reset();
      },
    });
  }

  private makeContinuation(): SessionContinuation {
    const { deps, sessions } = this;
    const { store } = sessions.deps;
    const records = (id: string) => transcriptRecords(store.transcriptFile(id));
    return new SessionContinuation({
      sessions,
      store,
      emit: deps.emit,
      settings: folder => this.models.settings(folder),
      call: (model, request) =>
        callModel(model, request, {
          userAgent: `oru-windows/${deps.appVersion}`,
          ...(deps.modelFetch ? { fetchImpl: deps.modelFetch } : {}),
        }),
      firePreCompact: ({ meta }, { hooks: config }) => {
        const runner = new HookRunner({ config, sessionId: meta.id, cwd: meta.cwd, shell: this.hookShell() });
        return runner.fire('PreCompact', { trigger: 'manual' }, '', new AbortController().signal);
      },
      records,
      writeMemory: ({ meta: { id, cwd } }) =>
        writeAutoMemory(id, cwd, records(id), autoMemoryDir(deps.dataDir, cwd)),
    });
  }

  private get history(): InputHistory {
    this.inputHistory ??= new InputHistory(join(this.deps.dataDir, 'history'));
    return this.inputHistory;
  }

  /** Looked for once: where there is no bash now, there will be none before the next start. */
  private hookShell(): string | null {
    if (this.bash === undefined) this.bash = findBash(this.platform, this.deps.env ?? process.env);
    return this.bash;
  }

  /** Whether the Read deny rules of a folder and a session close a path. */
  private readDeniedFor(folder: string, sessionId: string | null): (path: string) => boolean {
    const { deny } = this.models.settings(folder).settings.permissions;
    const own = sessionId === null ? [] : this.permissions.rulesOf(sessionId).deny;
    const { home } = this.deps;
    const context = { cwd: folder, home, platform: this.platform };
    const checker = new PermissionChecker(
      { allow: [], ask: [], deny: [...deny, ...own] },
      'default',
      context,
    );
    return path => checker.readDenied(path);
  }

  private folderOf(sessionId: string | null, fallback: string): string {
    const session = sessionId === null ? null : this.sessions.inMemory(sessionId);
    return session?.meta.cwd ?? fallback;
  }

  private async runShell(request: PageRequest<'shell.run'>): Promise<void> {
    const { home, appVersion } = this.deps;
    const { output, failed } = await runShellLine(
      {
        sessions: this.sessions,
        tools: this.tools,
        platform: this.platform,
        home,
        appVersion,
        readDeniedFor: (folder, id) => this.readDeniedFor(folder, id),
      },
      request,
    );
    const { sessionId, command } = request;
    this.deps.emit({ type: 'shell.done', sessionId, command, output, failed });
  }

  private async attachImage(request: PageRequest<'image.attach'>): Promise<void> {
    const { home, prepareImage = null, emit } = this.deps;
    const folder = this.folderOf(request.sessionId, request.cwd || home);
    const denied = this.readDeniedFor(folder, request.sessionId);
    emit(await attachImage(request, { folder, home, denied, prepareImage }));
  }

  private async listMentions({ requestId, cwd }: PageRequest<'mentions.list'>): Promise<void> {
    const none = { paths: [], partial: false };
    const listed = await listMentionCandidates(cwd).catch(() => none);
    this.deps.emit({ type: 'mentions.paths', requestId, cwd, ...listed });
  }

  private async attachMentions(request: PageRequest<'mentions.attach'>): Promise<void> {
    const { requestId, sessionId, text, check } = request;
    const root = this.folderOf(sessionId, request.cwd);
    const context = { root, platform: this.platform, denied: this.readDeniedFor(root, sessionId) };
    const answer = { type: 'mentions.blocks', requestId, blocks: [], notes: [] } as const;
    if (check) {
      const attachable = await hasAttachableMention(context, text).catch(() => false);
      this.deps.emit({ ...answer, blocks: [], notes: [], attachable });
      return;
    }
    const found = await mentionBlocks(context, text).catch(() => ({ blocks: [], notes: [] }));
    this.deps.emit({ ...answer, ...found });
  }

  private preconnect(id: string): void {
    const model = this.models.settings(null).settings.models.find(listed => listed.id === id);
    if (model) void preconnect(model, this.preconnects, `oru-windows/${this.deps.appVersion}`);
  }

  private async countPermissions(sessionId: string | null, all: boolean): Promise<void> {
    const { store } = this.sessions.deps;
    const counts = await permissionCounts(sessionId, all, {
      sessionIds: () => store.list().map(({ id }) => id),
      records: id => transcriptRecords(store.transcriptFile(id)),
    });
    this.deps.emit(counts);
  }

  private changeSetting({ cwd, key, value }: PageRequest<'settings.set'>): void {
    let problem: string | null = null;
    try {
      setConfigKey(settingsFile(this.deps.dataDir), key, value);
    } catch (error) {
      problem = `설정을 저장하지 못했습니다: ${messageOf(error)}`;
    }
    this.sendSettings(cwd, problem);
    this.sendModels();
    if (key[0] === 'web_search') void this.sendWebSearch(cwd, problem);
    if (key.join('.') === 'model' && typeof value === 'string') this.models.detectWindow(value);
  }

  private sendSettings(folder: string | null, problem: string | null): void {
    this.deps.emit(settingsView(this.deps.dataDir, folder, this.models.managedFile, problem));
  }

  private async sendWebSearch(folder: string | null, problem: string | null): Promise<void> {
    this.deps.emit(await this.webSearch.view(folder, problem));
  }

  private sendModels(): void {
    this.deps.emit(modelsView(this.models.settings(null), this.deps.dataDir, this.modelsNotice));
    this.modelsNotice = null;
  }
}
