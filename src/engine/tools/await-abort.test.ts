/*
 * Runs the wait for a stopped tool on fake timers, with tools that end before, after or without an
 * abort, and checks both the outcome and the cleanup.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { ToolError } from '../../shared/errors.ts';
import { awaitToolAfterAbort } from './await-abort.ts';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

const endsAfter = (ms: number) => new Promise<string>(resolve => setTimeout(resolve, ms, 'its own result'));
const leftRunning = (grace: string) =>
  new ToolError(`Grep: stopped, but the tool did not end within ${grace} and was left running`);

// In the first row the grace time would run out at 2,000 ms, and the tool ends at 1,900.
test.each([
  {
    name: 'a tool that ends in time',
    toolMs: 1_900,
    abortMs: 1_000,
    grace: 1_000,
    expected: 'its own result',
  },
  { name: 'a tool that does not', toolMs: 9_000, abortMs: 1_000, grace: 3_000, expected: leftRunning('3s') },
  {
    name: 'a signal fired before the call',
    toolMs: 9_000,
    abortMs: 0,
    grace: 2_500,
    expected: leftRunning('2.5s'),
  },
  { name: 'a tool nobody stops', toolMs: 60_000, abortMs: null, grace: 1_000, expected: 'its own result' },
])('$name', async ({ toolMs, abortMs, grace, expected }) => {
  const stop = new AbortController();
  // Aborting before the call tests the branch for a signal that will fire no more event.
  if (abortMs === 0) stop.abort();
  else if (abortMs !== null) setTimeout(() => stop.abort(), abortMs);
  // Caught before the clock moves, so a rejection becomes a plain value to compare.
  const outcome = awaitToolAfterAbort(endsAfter(toolMs), stop.signal, 'Grep', grace).catch(error => error);

  await vi.advanceTimersByTimeAsync((abortMs ?? toolMs) + grace);
  // An outcome still pending loses the race, so the test fails at once and does not hang.
  expect(await Promise.race([outcome, 'still waiting'])).toEqual(expected);
});

test('a failure passes through and leaves no timer behind', async () => {
  const stop = new AbortController();
  stop.abort();
  const failure = new ToolError('no such file');
  await expect(awaitToolAfterAbort(Promise.reject(failure), stop.signal, 'Read')).rejects.toBe(failure);
  expect(vi.getTimerCount()).toBe(0);
});
