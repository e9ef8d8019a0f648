/*
 * Builds an `EngineController` in the test's own process, on a temporary folder and with a
 * practice model server. Requests go straight into the controller; everything it emits lands in
 * `outputs`, and each arrival wakes those who wait in `until`. `ask`, `newSession` and `TestRun`
 * all rest on that list and that wait. `close` must come last, as it stops the server and deletes
 * the folder.
 */
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { type ModelServer, startModelServer } from '../practice/model-server/server.ts';
import { EngineController } from '../src/engine/controller.ts';
import type { EngineDeps } from '../src/engine/deps.ts';
import { upsertModelRow } from '../src/engine/models/table/model-table.ts';
import type { EngineOutput } from '../src/shared/messages/engine-outputs.ts';
import type { PageRequest, RunRequest } from '../src/shared/messages/page-requests.ts';
import type { RunEvent, RunEventKind } from '../src/shared/messages/run-events.ts';
import { agreeToSettings } from './agree.ts';
import { waiting } from './waiting.ts';

type EventOf<K extends RunEventKind> = Extract<RunEvent, { kind: K }>;
type OutputOf<T extends EngineOutput['type']> = Extract<EngineOutput, { type: T }>;

/** A whole engine without its process: real files, real tools, and the practice model server. For tests. */
export class TestEngine {
  readonly base = mkdtempSync(join(tmpdir(), 'oru-core-'));
  readonly dataDir = join(this.base, 'data');
  readonly folder = join(this.base, 'project');
  readonly outputs: EngineOutput[] = [];
  readonly models: ModelServer;
  /**
   * Replaced by `restart`, so read it afresh instead of keeping it in a variable.
   */
  controller: EngineController;
  private readonly deps: EngineDeps;
  private readonly listeners = new Set<() => void>();
  private runCount = 0;

  static async start(deps: Partial<EngineDeps> = {}, settings: object = {}): Promise<TestEngine> {
    // The server has to run first, because its address goes into the model rows the constructor
    // writes.
    return new TestEngine(await startModelServer({ instant: true }), deps, settings);
  }

  private constructor(models: ModelServer, deps: Partial<EngineDeps>, settings: object) {
    this.models = models;
    mkdirSync(this.dataDir);
    mkdirSync(this.folder);
    const file = join(this.dataDir, 'settings.json');
    // `settings` replaces whole top-level entries: a given `ui` drops `promptSuggestion: false`
    // unless it repeats it.
    writeFileSync(
      file,
      JSON.stringify({
        permissionMode: 'default',
        auto_memory: { enabled: false },
        ui: { promptSuggestion: false },
        ...settings,
      }),
    );
    // The rows go into the file just written, so this comes after it, and before the controller is
    // made.
    for (const id of ['practice-1', 'practice-mini']) {
      upsertModelRow(file, {
        id,
        provider: 'anthropic',
        baseUrl: models.url,
        key: 'practice',
        ...(id === 'practice-mini' ? { contextWindow: 32_000 } : {}),
      });
    }
    this.deps = {
      dataDir: this.dataDir,
      home: this.base,
      appVersion: '1.0.0',
      devModels: true,
      managedFile: null,
      reconnect: { setTimer: setTimeout, clearTimer: () => {}, random: () => 0 },
      // The output is listed before anybody is woken, so that `look` finds it. An `emit` in `deps`
      // replaces this one and leaves `outputs` empty.
      emit: output => {
        this.outputs.push(output);
        for (const listener of this.listeners) listener();
      },
      rateLimitSleep: async () => {},
      ...deps,
    };
    this.controller = new EngineController(this.deps);
  }

  /** The next start of the application on the same data. */
  restart(): void {
    // The old controller's runs are cancelled before the new one takes over the same data.
    // `outputs` keeps what came before, so a search through all of it can still find an old
    // answer.
    this.controller.cancelAll();
    this.controller = new EngineController(this.deps);
  }

  async close(): Promise<void> {
    // Whatever may still write or call the models is stopped before the server closes and the
    // folder goes.
    this.controller.cancelAll();
    await this.controller.closeServers(0);
    await this.models.close();
    rmSync(this.base, { recursive: true, force: true, maxRetries: 10, retryDelay: 20 });
  }

  /** The user says yes to all that the folder's own settings ask for now. */
  agree(folder = this.folder): void {
    agreeToSettings(this.dataDir, folder);
  }

  /** Sends a request and waits for an output of a kind that comes after it. */
  async ask<T extends EngineOutput['type']>(request: PageRequest, type: T): Promise<OutputOf<T>> {
    // Counted before the request, since an answer may come while `handle` still runs. With 7
    // outputs so far, the search begins at index 7. Only the type is compared, so two requests at
    // once that wait for the same type can get the same output.
    const from = this.outputs.length;
    this.controller.handle(request);
    return this.until(() => this.outputs.slice(from).find(output => output.type === type) as OutputOf<T>);
  }

  /**
   * Looks at once, then again after each output. The ten seconds start anew with every output, so
   * they limit the silence and not the whole wait. 0 and '' count as not found.
   */
  async until<T>(look: () => T | undefined | null | false): Promise<T> {
    for (;;) {
      const found = look();
      if (found) return found;
      await new Promise<void>((resolve, reject) => {
        const done = () => {
          clearTimeout(timer);
          this.listeners.delete(done);
          resolve();
        };
        const timer = setTimeout(() => {
          this.listeners.delete(done);
          reject(new Error(`nothing came; the last outputs: ${JSON.stringify(this.outputs.slice(-5))}`));
        }, 10_000);
        this.listeners.add(done);
      });
    }
  }

  async newSession(mode: RunRequest['mode'] = 'default', model = 'practice-1'): Promise<string> {
    const request = { type: 'session.create', cwd: this.folder, model, mode } as const;
    const { view, error } = await this.ask(request, 'session.view');
    if (!view) throw new Error(error ?? 'no session');
    return view.id;
  }

  /** Starts a run; `done` gives all its events. */
  run(sessionId: string | null, prompt: string, more: Partial<RunRequest> = {}): TestRun {
    // The count goes on through `restart`, so run ids stay distinct within one engine.
    this.runCount += 1;
    const runId = `run${this.runCount}`;
    const request: RunRequest = { type: 'run.start', runId, sessionId, cwd: this.folder, prompt, ...more };
    this.controller.handle(request);
    // Nothing emitted during `handle` is lost, because `TestRun` reads the list instead of
    // listening.
    return new TestRun(this, runId);
  }
}

export class TestRun {
  readonly id: string;
  private readonly engine: TestEngine;

  constructor(engine: TestEngine, id: string) {
    this.engine = engine;
    this.id = id;
  }

  /**
   * Gathered anew at each read, so a result kept from earlier does not grow.
   */
  get events(): RunEvent[] {
    return this.engine.outputs.flatMap(output =>
      output.type === 'run.event' && output.runId === this.id ? [output.event] : [],
    );
  }

  all<K extends RunEventKind>(kind: K): EventOf<K>[] {
    return this.events.filter((event): event is EventOf<K> => event.kind === kind);
  }

  /** Lets a prompt wait in it. */
  add(...prompt: Parameters<typeof waiting>): void {
    this.engine.controller.handle({ type: 'run.queue', runId: this.id, op: 'add', ...waiting(...prompt) });
  }

  /** Waits for the n-th event of a kind, from 1. */
  until<K extends RunEventKind>(kind: K, n = 1): Promise<EventOf<K>> {
    // Events already there count: with n = 2 and two of the kind in the list, it resolves without
    // waiting for another.
    return this.engine.until(() => this.all(kind)[n - 1]);
  }

  done(): Promise<EventOf<'done'>> {
    return this.until('done');
  }

  /**
   * The text so far: deltas 'He' and 'llo' give 'Hello'. Await `done` to have it whole.
   */
  get text(): string {
    return this.all('text')
      .map(({ delta }) => delta)
      .join('');
  }
}
