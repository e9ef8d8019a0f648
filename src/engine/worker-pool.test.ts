/*
 * Tests `WorkerPool` with real threads that block on a gate in shared memory, so that the test
 * decides when they answer. `add` queues tasks of a session on a gate, `open` lets the blocked
 * ones go on, and the second shared number counts the tasks that got past. Pool and gate are new
 * for each test, and the cleanup opens the gate for threads that are still blocked.
 */
import { setMaxListeners } from 'node:events';
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { Worker } from 'node:worker_threads';
import { afterAll, afterEach, beforeEach, expect, test, vi } from 'vitest';
import { type TaskOptions, WorkerPool, workerPrograms } from './worker-pool.ts';

const folder = mkdtempSync(join(tmpdir(), 'oru-pool-'));
// The pool reads this folder whenever it makes a worker, so it is set before the first `run`.
workerPrograms.folder = folder;
afterAll(() => rmSync(folder, { recursive: true }));

/** Waits until the gate, the first number, is open; then says which thread it is. */
writeFileSync(
  join(folder, 'gate.js'),
  `const { parentPort, threadId } = require('node:worker_threads');
   parentPort.on('message', state => {
     Atomics.wait(state, 0, 0);
     Atomics.add(state, 1, 1);
     parentPort.postMessage(threadId);
   });`,
);

let pool: WorkerPool<Int32Array>;
let state: Int32Array;
beforeEach(() => {
  pool = new WorkerPool('gate');
  state = new Int32Array(new SharedArrayBuffer(8));
});
afterEach(() => {
  vi.useRealTimers();
  open();
});

function open() {
  // Stored before the wake-up: a thread that comes to the gate later finds 1 instead of 0 and does
  // not sleep.
  Atomics.store(state, 0, 1);
  Atomics.notify(state, 0);
}

const add = (session: string, count: number, more: Partial<TaskOptions> = {}, gate = state) =>
  Array.from({ length: count }, () =>
    pool.run<number>(gate, {
      session,
      signal: new AbortController().signal,
      limitMs: 600_000,
      tooSlow: 'too slow',
      ...more,
    }),
  );

test('many tasks share a few threads, and no session waits for all of another', async () => {
  const handedOut = vi.spyOn(Worker.prototype, 'postMessage');
  const many = add('a', 200);
  const openGate = new Int32Array(new SharedArrayBuffer(8)).fill(1);
  // These end while the threads of `a` are still blocked, because the pool has one worker more
  // than a session may hold.
  await Promise.all(add('b', 3, {}, openGate));
  // A view of its own on the same gate, by which a task is known.
  const [other, begun, third, last] = [1, 2, 3, 4].map(() => new Int32Array(state.buffer));
  many.push(...add('b', 3, {}, other), ...add('a', 3, { goesOn: true }, begun));
  many.push(...add('c', 200, {}, third), ...add('d', 3, {}, last));
  // Drops the calls of the first `a` tasks, which went out before `begun` was queued and would
  // spoil the order checked below.
  handedOut.mockClear();
  open();
  expect(new Set(await Promise.all(many)).size).toBeLessThanOrEqual(9);
  const order = handedOut.mock.calls.map(([task]) => task);
  for (const task of [other, last]) expect(order.lastIndexOf(task)).toBeLessThan(20);
  expect(order.lastIndexOf(begun)).toBeLessThan(order.indexOf(state));
});

test('a task that waits can be stopped at once, and its time has not begun', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  const running = add('a', 8);
  const stop = new AbortController();
  setMaxListeners(0, stop.signal);
  const stopped = add('a', 100, { signal: stop.signal });
  const patient = add('a', 1, { limitMs: 1_000 });
  stop.abort();
  for (const task of stopped) await expect(task).rejects.toThrow('cancelled');
  // Past the 1,000 ms of `patient` but far from the 600,000 ms of the running tasks: had its clock
  // started while it waited, it would fail here.
  vi.advanceTimersByTime(10_000);
  vi.useRealTimers();
  open();
  await Promise.all([...running, ...patient]);
  // 8 running and 1 patient: none of the 100 stopped tasks reached a thread.
  expect(Atomics.load(state, 1)).toBe(9);
});
