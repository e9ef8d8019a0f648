/*
 * Checks in which order `killProcessTree` suspends, resumes and ends programs, on a made-up
 * process table under fake timers. The calls that would act on a program are mocks and only
 * record, so a program leaves the table only when a test sets another one. A test starts the kill
 * without awaiting it, since its waits pass only when the clock is moved, and then compares the
 * recorded numbers.
 */
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { hooksEnded } from './git-hooks.ts';
import { killProcessTree } from './process-tree.ts';
import { commandLine, endAsFailed, kill, type Running, resume, runningPrograms, suspend } from './running.ts';

vi.mock('./running.ts');

/**
 * Unless given, the start time equals the number, so a higher number started later.
 */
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
/**
 * Every look gets fresh copies, so a program cannot be recognised by object identity.
 */
const run = (...all: Running[]) =>
  vi.mocked(runningPrograms).mockImplementation(() => all.map(each => ({ ...each })));
const hookLine = '"C:\\Program Files\\Git\\usr\\bin\\sh.exe" .git/hooks/pre-commit';

beforeEach(() => {
  vi.useFakeTimers();
  // This forgets calls but keeps implementations, so the command lines are set anew for each test.
  vi.clearAllMocks();
  vi.mocked(commandLine).mockImplementation(pid => (pid === hook.pid ? hookLine : 'node.exe'));
  onTestFinished(() => void vi.useRealTimers());
});

test('what a hook waits for ends first, and git and what is beside it never run at the same time', async () => {
  // A Unix shell starts programs through others that have ended.
  const manager = program(11, 'node.exe', 10);
  const check = program(12, 'node.exe', 11);
  const stranger = program(13, 'node.exe', 2);
  run(shell, console, git, hook, manager, check, stranger);
  // The parent of 11 is gone, so only this list ties 11 and 12 to the shell; 13 is not in it.
  const members = () => [6, 7, 8, 9, 11, 12, 14, 15];
  const done = killProcessTree(6, { members });
  await vi.advanceTimersByTimeAsync(600);
  // Only 12, for which 11 and the hook wait, is told to end, while git 8 stands still.
  expect([pids(suspend), pids(endAsFailed), pids(kill)]).toEqual([[8], [12], []]);
  // It puts the files back.
  const itsGit = program(14, 'git.exe', 11);
  const filter = program(15, 'python.exe', 14);
  run(shell, console, git, hook, manager, itsGit, filter, stranger);
  await vi.advanceTimersByTimeAsync(1_500);
  expect(pids(resume)).toEqual([]);
  run(shell, console, git, stranger);
  await vi.advanceTimersByTimeAsync(100);
  expect([pids(suspend), pids(resume)]).toEqual([[8, 6], [8]]);
  run(shell, console, stranger);
  await vi.advanceTimersByTimeAsync(100);
  await done;
  // Programs 14 and 15 were left to finish by themselves.
  expect([pids(endAsFailed), pids(kill)]).toEqual([[12], [6]]);
});

test.each([
  ['sh .husky/_/commit-msg .git/COMMIT_EDITMSG', 0],
  ['python3 -mpre_commit hook-impl --hook-type=pre-push --hook-dir .git/hooks -- origin', 0],
  [`sh -c 'tail -f a; sh tools/pre-release "$@"' ship`, 2],
  ['ssh git@a.example', 2],
  ['vim .git/COMMIT_EDITMSG', 2],
])('beside a git that waits for %j, %d programs end at once', async (line, ended) => {
  // Every program gets this line, so the text alone decides; neither "pre-release" nor a path in
  // .git makes a hook.
  vi.mocked(commandLine).mockReturnValue(line);
  run(shell, git, hook);
  void killProcessTree(6);
  expect(pids(kill)).toHaveLength(ended);
  run();
  await vi.advanceTimersByTimeAsync(3_000);
});

test('what starts its workers again and again goes after ten seconds, and before what has set files aside', async () => {
  const manager = program(11, 'node.exe', hook.pid);
  const tests = program(12, 'node.exe', manager.pid);
  // Each look shows a new worker, 21, 22 and so on, so the tree never settles.
  let worker = 20;
  const others = [shell, git, hook, manager];
  vi.mocked(runningPrograms).mockImplementation(() => {
    worker += 1;
    return [...others, tests, program(worker, 'node.exe', tests.pid)].map(each => ({ ...each }));
  });
  const done = killProcessTree(6);
  await vi.advanceTimersByTimeAsync(9_900);
  expect(pids(endAsFailed)).toEqual([]);
  await vi.advanceTimersByTimeAsync(200);
  expect(pids(endAsFailed)).toEqual([tests.pid]);
  run();
  await vi.advanceTimersByTimeAsync(200);
  await done;
});

test('nothing ends that has the number of an ended program', async () => {
  run(shell, console, git);
  void killProcessTree(6, { interrupt: () => {} });
  expect(pids(kill)).toEqual([6]);
  const late = program(10, 'node.exe', 8);
  // Number 6 again, but started at 11 instead of 6: neither it nor its child 12 may be ended.
  const stranger = program(6, 'editor.exe', 1, 11);
  const itsChild = program(12, 'node.exe', 6);
  run(git, late, stranger, itsChild);
  await vi.advanceTimersByTimeAsync(3_000);
  expect(pids(kill)).toEqual([6, 8, 10]);
});

test('whoever ends the application waits for hooks, but not for ever', async () => {
  run(shell, git, hook);
  void killProcessTree(6);
  const ended = vi.fn();
  void hooksEnded().then(ended);
  await vi.advanceTimersByTimeAsync(3_900);
  expect(ended).not.toHaveBeenCalled();
  await vi.advanceTimersByTimeAsync(100);
  expect(ended).toHaveBeenCalled();
  // The hook never leaves the table, so 9 is killed once more at the end.
  expect(pids(kill)).toEqual([9, 6, 8, 9]);
});
