import { type ChildProcess, fork } from 'node:child_process';
import {
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  readlinkSync,
  rmSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { build } from 'esbuild';
import { afterAll, beforeAll, expect, onTestFinished, test } from 'vitest';
import { ended, followRestart } from '../practice/application.ts';
import { type ModelServer, startModelServer } from '../practice/model-server/server.ts';
import { upsertModelRow } from '../src/engine/models/table/model-table.ts';
import type { EngineState } from '../src/shared/messages/desktop-api.ts';
import type { PageOutput } from '../src/shared/messages/engine-outputs.ts';
import type { PageRequest } from '../src/shared/messages/page-requests.ts';
import { descendants, program } from '../testing/application.ts';
import type { Order, Report } from '../testing/electron-process.ts';

const root = mkdtempSync(join(tmpdir(), 'oru-electron-'));
const standIn = join(root, 'electron.cjs');
/**
 * The application is given root as its data root and keeps its data in this folder below it, so
 * the name has to match.
 */
const dataDir = join(root, 'oru-windows');
const project = join(root, 'project');
let models: ModelServer;

beforeAll(async () => {
  for (const folder of [dataDir, project]) mkdirSync(folder);
  await build({
    entryPoints: ['testing/electron-process.ts'],
    outfile: standIn,
    bundle: true,
    platform: 'node',
    external: ['electron'],
  });
  models = await startModelServer({ instant: true });
  const row = { id: 'practice-1', provider: 'anthropic', baseUrl: models.url, key: 'practice' } as const;
  // The model has to be in the settings before the first start, or there would be nothing to run
  // with.
  upsertModelRow(join(dataDir, 'settings.json'), row);
});
afterAll(async () => {
  await models.close();
  rmSync(root, { recursive: true, force: true, maxRetries: 10, retryDelay: 50 });
});

/** The built application as Electron would run it, used through its page. */
class ElectronApplication {
  readonly host: ChildProcess;
  /** What the page was told of the engine, and by it. */
  readonly told: (EngineState | PageOutput)[] = [];
  shown = false;

  constructor() {
    const env = { ...process.env, ORU_STAND_IN: standIn, ORU_DATA_ROOT: root, ORU_HOME: join(root, 'home') };
    this.host = fork(join(program, 'main.js'), { execArgv: ['--require', standIn], env });
    // A test that fails halfway must not leave the process behind; after a normal end this does
    // nothing.
    onTestFinished(() => void this.host.kill('SIGKILL'));
    this.host.on('message', (report: Report) => {
      // Reports can also be plain strings, on which the in operator would throw.
      if (typeof report !== 'object') return;
      if ('shown' in report) this.shown = true;
      if ('told' in report) this.told.push(report.told as EngineState | PageOutput);
    });
  }

  order(order: Order): void {
    this.host.send(order);
  }
  /**
   * Calls a function of the page's interface by its dotted path, such as 'update.restart'.
   */
  use(path: string, ...args: unknown[]): void {
    this.order({ path, args });
  }
  request(request: PageRequest): void {
    this.use('engine.request', request);
  }
  /** Waits until the page has been told something like this. */
  async hears(what: object): Promise<void> {
    // The list is never emptied, so something told earlier also counts. Runs need ids of their
    // own, here r1 and r2, to be told apart.
    await expect.poll(() => this.told).toContainEqual(expect.objectContaining(what));
  }
}

/** Waits until there is a window, and an engine behind it. */
async function start(): Promise<ElectronApplication> {
  const app = new ElectronApplication();
  await app.hears({ kind: 'ready' });
  // Not polled: the window must already have been shown when the engine reports ready.
  expect(app.shown).toBe(true);
  return app;
}

/**
 * Lists the targets of a process's open descriptors through Linux's /proc. One that closes between
 * listing and reading is left out.
 */
const openFiles = (pid: number) =>
  readdirSync(`/proc/${pid}/fd`).flatMap(name => {
    try {
      return [readlinkSync(`/proc/${pid}/fd/${name}`)];
    } catch {
      // It has just been closed.
      return [];
    }
  });

test('what was said before the user logged off is there at the next start, which ends in peace', async () => {
  // Electron treats .asar files as archives; this one is plain text that the search below has to
  // come across.
  writeFileSync(join(project, 'app.asar'), 'packed');
  const first = await start();
  first.request({ type: 'session.create', cwd: project, model: null, mode: 'acceptEdits' });
  await first.hears({ type: 'session.view' });
  // The new session is the first in this data folder, so the one entry's name is its id.
  const [sessionId = ''] = readdirSync(join(dataDir, 'sessions'));
  const run = { type: 'run.start', sessionId, cwd: project, prompt: 'hello' } as const;
  const search = { tool: 'Grep', input: { pattern: 'packed' } };
  // The second answer never finishes, which keeps the run open until the session is ended.
  models.script([[search], [{ text: 'The first half' }, { until: new Promise(() => {}) }]]);
  first.request({ ...run, runId: 'r1' });
  // The last piece of the text has arrived, so the whole of 'The first half' must be kept from
  // here on.
  await first.hears({ runId: 'r1', event: { kind: 'text', delta: ' half' } });
  const [engine] = descendants(first.host.pid!, 'oru-engine');
  // The search has been through the project by now and must not have left the archive open.
  expect(openFiles(engine!).filter(file => file.endsWith('.asar'))).toEqual([]);

  // Logging off comes in the middle of the run, and the exit must still be an orderly one with
  // code 0.
  first.order({ act: 'endSession' });
  expect(await ended(first.host)).toBe(0);
  const transcript = () => readFileSync(join(dataDir, 'sessions', sessionId, 'transcript.jsonl'), 'utf8');
  expect(transcript()).toContain('The first half');

  const second = await start();
  second.request({ type: 'session.open', sessionId });
  // The new script replaces the answer that never ends, so this run can reach done.
  models.script([[{ text: 'All of it.' }]]);
  second.request({ ...run, runId: 'r2' });
  await second.hears({ runId: 'r2', event: expect.objectContaining({ kind: 'done' }) });
  expect(transcript()).toContain('All of it.');
  second.order({ act: 'close' });
  expect(await ended(second.host)).toBe(0);
  const log = readFileSync(join(dataDir, 'logs', 'main.log'), 'utf8');
  expect(log).toMatch(/ session end\n/);
  // A dot does not match a line break, so the quit line has to follow the clean-up line directly.
  expect(log).toMatch(/ cleaned up before quit \d+\n.* quit\n/);
});

test('a restart is left to the program that has started the application', async () => {
  const app = await start();
  // Listening has to begin before the restart is asked for, or its message could be missed.
  const restarts = followRestart(app.host);
  app.use('update.restart');
  expect(await ended(app.host)).toBe(0);
  expect(restarts()).toBe(true);
});
