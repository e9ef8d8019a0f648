import { type ChildProcess, fork } from 'node:child_process';
import { mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { afterEach, beforeEach, expect, test } from 'vitest';
import type { EngineOutput } from '../src/shared/messages/engine-outputs.ts';
import type { EngineRequest } from '../src/shared/messages/host-records.ts';

// The engine by itself: any Node program can start it and speak to it by the tags alone.
const program = join(dirname(dirname(fileURLToPath(import.meta.url))), 'dist', 'engine.js');

let dataDir: string;
let engine: ChildProcess;
let outputs: EngineOutput[];

beforeEach(() => {
  dataDir = mkdtempSync(join(tmpdir(), 'oru-engine-'));
  outputs = [];
  engine = fork(program, [], { serialization: 'advanced' });
  engine.on('message', output => outputs.push(output as EngineOutput));
});
afterEach(() => {
  engine.kill('SIGKILL');
  rmSync(dataDir, { recursive: true, force: true, maxRetries: 5 });
});

const post = (record: EngineRequest | object) => engine.send(record);
const hello = (protocol = 67) => ({
  type: 'host.hello',
  protocol,
  dataDir,
  home: dataDir,
  appVersion: '1.0.0',
  devModels: true,
  agentTerminal: false,
});
const heard = (output: object) =>
  expect.poll(() => outputs, { interval: 5, timeout: 5_000 }).toContainEqual(output);

test('it is ready within 300 ms of its start, and idles below 180 MB with its tokenizer loaded', async () => {
  const started = performance.now();
  post(hello());
  await heard({ type: 'engine.ready', protocol: 67 });
  expect(performance.now() - started).toBeLessThan(300);

  const megabytes = () => {
    const status = readFileSync(`/proc/${engine.pid}/status`, 'utf8');
    return Number(/VmRSS:\s+(\d+)/.exec(status)![1]) / 1024;
  };
  const before = megabytes();
  // The tokenizer comes three seconds later, and is not small.
  await expect.poll(megabytes, { timeout: 8_000 }).toBeGreaterThan(before + 20);
  expect(megabytes()).toBeLessThan(180);
});

test('what it refuses, it names', async () => {
  post({ type: 'sessions.list' });
  await heard({ type: 'engine.error', message: 'engine not started' });
  post(hello(66));
  await heard({ type: 'engine.error', message: 'protocol 66 not supported' });
  post({ ...hello(), home: 5 });
  await heard({ type: 'engine.error', message: 'unknown message' });
  expect(outputs.some(({ type }) => type === 'engine.ready')).toBe(false);
  post(hello());
  post({ type: 'sessions.list' });
  await heard({ type: 'sessions.rows', sessions: [] });
});

test('it ends when its host is gone', async () => {
  post(hello());
  await heard({ type: 'engine.ready', protocol: 67 });
  engine.disconnect();
  await expect.poll(() => engine.exitCode).toBe(0);
});
