/*
 * Wires the services of one engine together and routes page requests to them. The model catalog is
 * built first, then the sessions, then the runs, with callbacks where one needs another that does
 * not exist yet. A request enters through `handle`, is looked up by type in one table, and is
 * answered through `deps.emit` rather than by a return value. Sessions and runs receive settings
 * as a function that asks the catalog, not as a copy.
 */
import { setTimeout as sleep } from 'node:timers/promises';
import type { AccountModels } from '../../shared/messages/host-records.ts';
import type { PageRequest, PageRequestType } from '../../shared/messages/page-requests.ts';
import { compactionPlan } from './context/compaction-plan.ts';
import { systemPrompt } from './context/prompts.ts';
import { contextTokens } from './context/request-messages.ts';
import type { EngineDeps } from './deps.ts';
import { ModelCatalog } from './model-catalog.ts';
import { Runs } from './runs/runs.ts';
import { SessionLockRegistry } from './sessions/locks.ts';
import { Sessions } from './sessions/sessions.ts';
import { SessionStore } from './sessions/store.ts';
import { modelsView } from './views/models-view.ts';

/** Page requests whose services are not built yet. The list ends empty. */
type NotServedYet =
  | 'approval.answer'
  | 'shell.run'
  | 'history.add'
  | 'history.list'
  | 'image.attach'
  | 'mentions.list'
  | 'mentions.attach'
  | 'session.compact'
  | 'session.clear'
  | 'context.report'
  | 'persona.set'
  | 'recap.make'
  | 'suggestion.drop'
  | 'mode.recommend'
  | 'status.report'
  | 'permissions.count'
  | 'model.preconnect'
  | 'model.warm'
  | 'dispatch.focus'
  | 'remote.notice'
  | `goal.${string}`
  | 'task.cancel'
  | 'subagents.list'
  | 'workgroup.command'
  | 'loops.report'
  | 'loop.deliver'
  | 'settings.get'
  | 'settings.set'
  | 'hooks.get'
  | 'agents.get'
  | `webSearch.${string}`
  | `telemetry.${string}`
  | 'permissions.get'
  | 'permissions.edit'
  | `modelsTab.${string}`
  | 'provider.probe'
  | `claude.${string}`
  | `wrapper.${string}`
  | `mcp.${string}`
  | 'connection.retry'
  | 'dispatch.call'
  | `workflow.${string}`;

type ServedType = Exclude<PageRequestType, NotServedYet>;
/**
 * One handler is demanded for each type not excluded above, so taking a name out of `NotServedYet`
 * fails to compile until `handlers` gains an entry.
 */
type Handlers = { [K in ServedType]: (request: PageRequest<K>) => void };

/** Builds the engine's services, gives each what it needs, and hands every request to its own. */
export class EngineController {
  private readonly deps: EngineDeps;
  private readonly models: ModelCatalog;
  private readonly sessions: Sessions;
  private readonly runs: Runs;

  constructor(deps: EngineDeps) {
    this.deps = deps;
    const store = new SessionStore(deps.dataDir);
    // The callback reads `this.models`, which is set once this constructor returns, so it must not
    // fire while the catalog is still being constructed.
    this.models = new ModelCatalog({ ...deps, changed: () => this.sendModels() });
    const settings = (folder: string | null) => this.models.settings(folder);
    this.sessions = new Sessions({
      store,
      locks: new SessionLockRegistry(store.lockFile, null),
      emit: deps.emit,
      settings,
      tools: () => [],
      plan: compactionPlan,
      contextTokens,
      // Runs need the sessions and are built after them, so `this.runs` is looked up when this is
      // called, not now.
      anyRunning: () => this.runs.any,
      hasTasks: () => false,
      trashSession: deps.trashSession ?? null,
      detectWindow: id => this.models.detectWindow(id),
    });
    this.runs = new Runs({
      sessions: this.sessions,
      post: deps.emit,
      settings,
      systemPrompt: () => systemPrompt,
      appVersion: deps.appVersion,
      modelFetch: deps.modelFetch,
      sleep: deps.rateLimitSleep ?? ((ms, signal) => sleep(ms, undefined, { signal })),
    });
  }

  handle(request: PageRequest): void {
    // The cast widens the table to plain string keys: a type still listed in `NotServedYet` finds
    // no handler, and the request is dropped without an answer.
    const handler = (this.handlers as { [type: string]: ((request: PageRequest) => void) | undefined })[
      request.type
    ];
    handler?.(request);
  }

  setAccount(account: AccountModels): void {
    // The account goes in first, because the view sent next is built from the catalog's settings.
    this.models.setAccount(account);
    this.sendModels();
  }

  cancelAll(): void {
    this.runs.cancelAll();
  }

  /**
   * Field initialisers run before the constructor body, so the services are still unset here; the
   * arrows work because they read `this` when a request arrives. `void` marks promises that
   * `handle` does not wait for.
   */
  private readonly handlers: Handlers = {
    'models.list': () => this.sendModels(),
    'run.start': request => void this.runs.start(request),
    'run.cancel': ({ runId }) => this.runs.cancel(runId),
    'run.queue': request => this.runs.queue(request),
    'sessions.list': () => this.sessions.sendList(),
    'session.open': ({ sessionId }) => this.sessions.open(sessionId),
    'session.preview': ({ sessionId }) => this.sessions.preview(sessionId),
    'session.create': ({ cwd, model, mode }) => this.sessions.create(cwd, model, mode),
    'session.fork': ({ sessionId }) => this.sessions.fork(sessionId),
    'session.close': ({ sessionId }) => {
      if (this.sessions.close(sessionId)) this.sessions.sendList();
    },
    'session.delete': ({ sessionId }) => void this.sessions.delete(sessionId),
    'session.update': ({ sessionId, model, mode }) => this.sessions.update(sessionId, model, mode),
  };

  private sendModels(): void {
    // The folder is null here, so the view does not depend on which session is open.
    this.deps.emit(modelsView(this.models.settings(null), this.deps.dataDir));
  }
}
