import { beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { hooksEnded, killProcessTree } from './process-tree.ts';
import { endAsFailed, kill, type Running, runningPrograms, suspend } from './running.ts';

vi.mock('./running.ts');

const program = (pid: number, name: string, parent: number, started = pid): Running => ({
  pid,
  name,
  parent,
  started,
});
const shell = program(6, 'powershell.exe', 1);
const console = program(7, 'conhost.exe', 6);
const git = program(8, 'git.exe', 6);
const hook = program(9, 'sh.exe', 8);
const pids = (called: typeof kill | typeof suspend | typeof endAsFailed) =>
  vi.mocked(called).mock.calls.flatMap(([pid, signal]) => (signal ? [] : [pid]));
const run = (...all: Running[]) => vi.mocked(runningPrograms).mockReturnValue(all);

beforeEach(() => {
  vi.useFakeTimers();
  vi.clearAllMocks();
  onTestFinished(() => void vi.useRealTimers());
});

test('what a hook waits for ends first, git by itself, and what is beside it last', async () => {
  // A Unix shell starts programs through others that have ended.
  const manager = program(11, 'node.exe', 10);
  const check = program(12, 'node.exe', 11);
  const stranger = program(13, 'node.exe', 2);
  run(shell, console, git, hook, manager, check, stranger);
  const members = () => [6, 7, 8, 9, 11, 12];
  const done = killProcessTree(6, { members });
  await vi.advanceTimersByTimeAsync(600);
  expect([pids(suspend), pids(endAsFailed), pids(kill)]).toEqual([[6], [12], []]);
  run(shell, console, git, hook, manager, stranger);
  await vi.advanceTimersByTimeAsync(400);
  run(shell, console, stranger);
  await vi.advanceTimersByTimeAsync(100);
  await done;
  expect([pids(suspend), pids(endAsFailed), pids(kill)]).toEqual([[6], [12], [6]]);
});

test('nothing ends that has the number of an ended program', async () => {
  run(shell, console, git);
  void killProcessTree(6, { interrupt: () => {} });
  expect(pids(kill)).toEqual([6]);
  const late = program(10, 'node.exe', 8);
  const stranger = program(6, 'editor.exe', 1, 11);
  const itsChild = program(12, 'node.exe', 6);
  run(git, late, stranger, itsChild);
  await vi.runAllTimersAsync();
  expect(pids(kill)).toEqual([6, 8, 10]);
});

test('whoever ends the application waits for hooks, but not for ever', async () => {
  run(shell, git, hook);
  void killProcessTree(6);
  const ended = vi.fn();
  void hooksEnded(4_000).then(ended);
  await vi.advanceTimersByTimeAsync(3_900);
  expect(ended).not.toHaveBeenCalled();
  await vi.advanceTimersByTimeAsync(100);
  expect(ended).toHaveBeenCalled();
  expect(pids(kill)).toEqual([6, 8, 9]);
});
