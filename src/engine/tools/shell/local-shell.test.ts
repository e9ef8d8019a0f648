/*
 * Runs real commands through powerShellRunner and checks what comes back: output, outcome and
 * which processes are left. The commands are written for a POSIX shell, and process states are
 * read from /proc, so the tests need Linux. The run helper fills in a whole request with a fresh
 * project folder, and each test replaces only the fields it is about.
 */
import { readdirSync, readFileSync } from 'node:fs';
import { expect, test, vi } from 'vitest';
import { testProject } from '../../../../testing/project.ts';
import type { ShellRunRequest } from '../types.ts';
import { powerShellRunner } from './local-shell.ts';
import { powerShellTool } from './powershell.ts';

const env = {
  PATH: process.env.PATH,
  ELECTRON_RUN_AS_NODE: '1',
  Oru_Windows_Key: '1',
  KEPT: 'yes',
  GIT_PAGER: 'less',
};

async function run(command: string, request: Partial<ShellRunRequest> = {}) {
  const { signal } = new AbortController();
  const defaults = {
    command,
    cwd: testProject().cwd,
    timeoutMs: 10_000,
    signal,
    sessionId: '',
    sandbox: true,
  };
  return powerShellRunner({ env }).run({ ...defaults, ...request });
}

const exited = (code: number) => ({ kind: 'exited', code });

// The cat at the front would hang until the time-out if its input stayed open. The two unset
// variables leave nothing in the echo, and GIT_PAGER comes out as cat instead of less.
test('runs in the folder, without our own variables and without an input', async () => {
  const { call } = testProject({ 'sub/가.txt': '' });
  const command = 'cat; pwd; ls; echo $KEPT $ELECTRON_RUN_AS_NODE $Oru_Windows_Key $GIT_PAGER; exit 4';
  const result = await call(powerShellTool({ env }), { command, directory: 'sub' });
  expect(result).toBe('<cwd>/sub\n가.txt\nyes cat\n\n(exit code 4)');
});

test('joins both outputs, also where a character comes in two pieces', async () => {
  const tails: string[] = [];
  // The three octal bytes make up the one character 가. The sleep between them forces two separate
  // reads, so decoding each piece alone would break it.
  const command = "echo err >&2; printf '\\352\\260'; sleep 0.7; printf '\\200'";
  const result = await run(command, { onOutput: tail => tails.push(tail) });
  expect(result).toEqual({ output: 'err\n가', outcome: exited(0) });
  expect(tails).toEqual(['err\n']);
});

/**
 * A process that has ended but was not yet collected by its parent has state Z and counts as
 * ended; so does one without a stat file.
 */
const isRunning = (pid: string) => {
  try {
    return !/\) Z /.test(readFileSync(`/proc/${pid}/stat`, 'utf8'));
  } catch {
    return false;
  }
};

// The requests are functions so that the clock of AbortSignal.timeout starts with the test and not
// when the table is built.
test.each([
  ['time-out', 'timedOut', () => ({ timeoutMs: 500 })],
  ['stop', 'cancelled', () => ({ signal: AbortSignal.timeout(500) })],
])('a %s ends everything the command has started', async (_, kind, request) => {
  const { cwd } = testProject();
  // Each child writes its id as the name of a file; `timeout` and `setsid` leave the process group.
  const child = `sh -c ': > $$; sleep 60'`;
  const command = `echo started; ${child} & timeout 60 ${child} & setsid ${child} & wait`;
  expect(await run(command, { cwd, ...request() })).toMatchObject({ output: 'started\n', outcome: { kind } });
  const children = readdirSync(cwd);
  // All three children must have started, or the check for survivors below would pass with nothing
  // to look at.
  expect(children).toHaveLength(3);
  await vi.waitFor(() => expect(children.filter(isRunning)).toEqual([]));
});

// The exec keeps the process id that $! has printed. The run must be over before the 0.6 seconds
// are up; the later pause of 800 ms goes past the echo, which the program must survive although
// nobody waits for its output any more.
test('a program left in the background is neither waited for nor ended', async () => {
  const start = performance.now();
  const { output, outcome } = await run('(sleep 0.6; echo late; exec sleep 60) & echo $!');
  expect(outcome).toEqual(exited(0));
  expect(performance.now() - start).toBeLessThan(600);
  const pid = output.trim();
  await new Promise(resolve => setTimeout(resolve, 800));
  expect(isRunning(pid)).toBe(true);
  process.kill(Number(pid));
});

test('every failure is an outcome', async () => {
  const { cwd } = testProject();
  expect(await run('echo > made', { cwd, signal: AbortSignal.abort() })).toMatchObject({
    outcome: { kind: 'cancelled' },
  });
  // The empty folder proves that an already aborted signal keeps the command from running at all.
  expect(readdirSync(cwd)).toEqual([]);
  expect((await run('kill -9 $$')).outcome).toEqual({
    kind: 'failedToStart',
    message: 'ended by signal SIGKILL',
  });
  // A process argument cannot hold a null character, so the start itself fails here.
  expect((await run('a\0b')).outcome).toMatchObject({
    message: expect.stringMatching(/^could not start the shell: /),
  });
  const missing = powerShellRunner({ launch: () => ({ file: '/none', args: [], input: '' }) });
  const { signal } = new AbortController();
  const request = { command: '', cwd, timeoutMs: 1_000, signal, sessionId: '', sandbox: false };
  expect(await missing.run(request)).toEqual({
    output: '',
    outcome: { kind: 'failedToStart', message: 'could not start the shell: spawn /none ENOENT' },
  });
});
