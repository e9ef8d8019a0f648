/*
 * Talks to a bare engine process through its messages, without window or page. Each test gets a
 * fresh engine and data folder, and usually has to say hello before the engine does any work.
 * Around that the tests measure start time and memory, and check refusals, a stray rejection and
 * the end of the host. Some replace the shared engine variable, and the clean-up kills whichever
 * is current.
 */
import { execFile } from 'node:child_process';
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { promisify } from 'node:util';
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { EngineProcess } from '../testing/engine-process.ts';

let dataDir: string;
let engine: EngineProcess;

beforeEach(() => {
  dataDir = mkdtempSync(join(tmpdir(), 'oru-engine-'));
  engine = new EngineProcess();
});
afterEach(async () => {
  await engine.kill();
  rmSync(dataDir, { recursive: true, force: true, maxRetries: 5 });
});

/**
 * Searches everything the current engine has sent so far; the short interval matters where the
 * wait is itself being timed.
 */
const heard = (output: object) =>
  expect.poll(() => engine.outputs, { interval: 5, timeout: 5_000 }).toContainEqual(output);

test('it is ready soon after a bare Node is, and idles below 180 MB with its tokenizer loaded', async () => {
  const start = async () => {
    engine = new EngineProcess();
    engine.hello(dataDir);
    await heard({ type: 'engine.ready', protocol: 67 });
  };
  const startNode = () => promisify(execFile)(process.execPath, ['-e', '']);
  // The fastest start of each kind is kept over all rounds, so one slow start cannot spoil the
  // result: 120 ms against 40 ms gives 3, which is below the limit of 4.
  const best = { engine: Infinity, node: Infinity };
  const take = async (name: keyof typeof best, work: () => Promise<unknown>) => {
    const started = performance.now();
    await work();
    best[name] = Math.min(best[name], performance.now() - started);
  };
  // A busy machine holds up both, and by chance one of them more: a few starts of each tell what they need.
  const compare = async () => {
    for (let starts = 0; starts < 5; starts += 1) {
      // The previous engine is stopped outside the measured time, before start() overwrites the
      // variable.
      await engine.kill();
      // Both start at the same moment, so that other load on the machine weighs on both.
      await Promise.all([take('engine', start), take('node', startNode)]);
    }
    return best.engine / best.node;
  };
  await expect.poll(compare, { timeout: 20_000 }).toBeLessThan(4);

  const megabytes = () => {
    const status = readFileSync(`/proc/${engine.child.pid}/status`, 'utf8');
    // VmRSS is given in kB: 153600 becomes 150 MB.
    return Number(/VmRSS:\s+(\d+)/.exec(status)![1]) / 1024;
  };
  const before = megabytes();
  // The tokenizer comes three seconds later, and is not small.
  await expect.poll(megabytes, { timeout: 8_000 }).toBeGreaterThan(before + 20);
  // The limit is checked after the growth has been seen; earlier it would pass without the
  // tokenizer.
  expect(megabytes()).toBeLessThan(180);
});

test('what it refuses, it names', async () => {
  engine.post({ type: 'sessions.list' });
  await heard({ type: 'engine.error', message: 'engine not started' });
  engine.hello(dataDir, 66);
  await heard({ type: 'engine.error', message: 'protocol 66 not supported' });
  // The protocol is right here, but the hello names no data folder.
  engine.post({ type: 'host.hello', protocol: 67 });
  await heard({ type: 'engine.error', message: 'unknown message' });
  // None of the three refusals may have started the engine, and the proper hello below must still
  // be accepted.
  expect(engine.outputs.some(({ type }) => type === 'engine.ready')).toBe(false);
  engine.hello(dataDir);
  engine.post({ type: 'sessions.list' });
  await heard({ type: 'sessions.rows', sessions: [] });
});

test('it outlives a promise that was rejected unheard, and tells where that was', async () => {
  const script = join(dataDir, 'late.cjs');
  writeFileSync(script, "setTimeout(function late() { Promise.reject(new Error('no')); });");
  // The variable is read when a process starts, so the engine from beforeEach is killed and a new
  // one made. The quotes keep a path with spaces in one piece.
  vi.stubEnv('NODE_OPTIONS', `--require "${script}"`);
  onTestFinished(() => void vi.unstubAllEnvs());
  await engine.kill();
  engine = new EngineProcess();
  // No hello has been sent yet: the error is reported even by an engine that has not been started.
  await heard({ type: 'engine.error', message: expect.stringMatching(/^engine: Error: no\n {4}at .*late/) });
  engine.hello(dataDir);
  await heard({ type: 'engine.ready', protocol: 67 });
});

test('it ends when its host is gone', async () => {
  engine.hello(dataDir);
  await heard({ type: 'engine.ready', protocol: 67 });
  // Closing the channel is all the engine notices of a host that is gone; no signal is sent.
  engine.child.disconnect();
  // exitCode stays null while the process runs or if a signal ended it, so 0 means it left by
  // itself.
  await expect.poll(() => engine.child.exitCode).toBe(0);
});
