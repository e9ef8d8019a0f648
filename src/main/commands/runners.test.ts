/*
 * Exercises the terminal runner and the piped runner with real shell processes, and uses faked
 * terminals where output, exit or failure must be exact. `watched` and `piped` each wrap a runner
 * so that a command becomes a promise of its raw text, outcome and warning; the first also
 * collects the events meant for the view. The tests share one default order, `c1` in session `s1`,
 * and override parts of it. Those that start real processes need a POSIX shell and are skipped on
 * Windows. The last test builds a PowerShell launch without starting it.
 */
import { spawn } from 'node:child_process';
import { EventEmitter } from 'node:events';
import { existsSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setFlagsFromString } from 'node:v8';
import { runInNewContext } from 'node:vm';
import { expect, onTestFinished, test, vi } from 'vitest';
import { sleepyMachine } from '../../../testing/sleep.ts';
import { killProcessTree } from '../../node/programs/process-tree.ts';
import type { AgentViewEvent } from '../../shared/messages/desktop-api.ts';
import { type CommandOutcome, maxCommandRaw } from '../../shared/messages/fields.ts';
import type { CommandJob } from '../windows/job-objects.ts';
import { powerShellCommand } from './launch.ts';
import { PipeCommandRunner } from './pipe-runner.ts';
import { type PseudoTerminal, spawnTerminal } from './pseudo-terminal.ts';
import { PtyCommandRunner } from './pty-runner.ts';

const cwd = tmpdir();
const order = { id: 'c1', sessionId: 's1', cwd, timeoutMs: 20_000, sandbox: false };
const common = { env: process.env, homedir: cwd, killTree: killProcessTree, log: () => {} };

type Result = { raw: string; outcome: CommandOutcome; warning: string | null };

/**
 * The given `deps` are spread last and so win over the defaults, such as the shortened quiet time
 * of 100 ms. Whatever still runs when the test finishes is stopped.
 */
function watched(deps: Partial<ConstructorParameters<typeof PtyCommandRunner>[0]> = {}) {
  const events: AgentViewEvent[] = [];
  const view = (_sessionId: string, event: AgentViewEvent) => void events.push(event);
  const runner = new PtyCommandRunner({ ...common, spawn: spawnTerminal, view, idleMs: 100, ...deps });
  onTestFinished(() => runner.stopAll());
  // The runner is called inside the promise's executor, which runs at once, so a test may write,
  // resize or stop straight after calling this.
  const run = (command: string, more = {}, onTail?: (tail: string) => void) =>
    new Promise<Result>(resolve => {
      const done = (raw: string, outcome: CommandOutcome, warning: string | null) =>
        resolve({ raw, outcome, warning });
      runner.run({ ...order, command, ...more }, done, onTail);
    });
  // Joins just the `data` events, so text split over several chunks can still be matched whole.
  const shown = () => events.map(event => (event.kind === 'data' ? event.data : '')).join('');
  return { runner, events, run, shown };
}

const piped = (command: string, more = {}, deps = {}) => {
  // The short grace lets a command that does not die reach its result quickly.
  const runner = new PipeCommandRunner({ ...common, spawn, stopGraceMs: 300, ...deps });
  const result = new Promise<Result>(resolve => {
    const done = (raw: string, outcome: CommandOutcome, warning: string | null) =>
      resolve({ raw, outcome, warning });
    runner.run({ ...order, command, ...more }, done);
  });
  return { runner, result };
};

test.skipIf(process.platform === 'win32')('a command asks, is answered, and ends', async () => {
  const { runner, events, run, shown } = watched();
  const result = run(
    'read -p "" x 2>/dev/null; printf "Continue?"; read answer;\necho "you said $answer"; exit 3',
  );
  await vi.waitFor(() =>
    expect(events).toContainEqual(expect.objectContaining({ kind: 'start', cwd, sandbox: 'off' })),
  );
  // An empty line ends the first `read`, so the command goes on to print `Continue?` and stops at
  // the second one.
  runner.write('s1', '\n');
  await vi.waitFor(() => expect(runner.waiting).toBe(true));
  runner.write('s1', 'yes\n');
  const { raw, outcome, warning } = await result;
  expect(outcome).toEqual({ kind: 'exited', code: 3 });
  expect(warning).toBeNull();
  expect(raw).toContain('you said yes');
  // A string given to `toMatch` is looked for as a substring, so its `$` is no anchor. The second
  // line of the command is shown indented by two blanks.
  expect(shown()).toMatch(`\r\n  echo "you said $answer"`);
  expect(shown()).toMatch(/\x1b\[2m\[끝남 \(종료 코드 3\)\]\x1b\[0m\r\n$/);
  // The waiting state is taken back before the `end` event, which has to be the last.
  expect(events.filter(({ kind }) => kind === 'waiting').at(-1)).toEqual({ kind: 'waiting', waiting: false });
  expect(events.at(-1)).toEqual({ kind: 'end', line: '끝남 (종료 코드 3)' });
});

test.skipIf(process.platform === 'win32')(
  'a program that fills the screen waits while it draws',
  async () => {
    const { runner, events, run, shown } = watched();
    // `?1049h` switches to the alternate screen and `?1049l` leaves it. `drawn` is printed in
    // between, while the program still counts as waiting.
    const result = run("printf '\\033[?1049h'; read a; printf drawn; read b; printf '\\033[?1049lleft'");
    await vi.waitFor(() => expect(runner.waiting).toBe(true));
    runner.write('s1', '\n');
    await vi.waitFor(() => expect(shown()).toMatch(/drawn$/));
    runner.write('s1', '\n');
    await result;
    const states = events.flatMap(event => (event.kind === 'waiting' ? [event.waiting] : []));
    // The list is exact: output inside the full screen must not add a `false` and a second `true`.
    // Only the text after leaving ends the waiting.
    expect(states).toEqual([true, false]);
  },
);

test('a program waits also when it fills a large screen at once', async () => {
  const nothing = () => {};
  // One chunk of 8 + 3 × 2,000 = 6,008 characters, delivered as soon as the listener is
  // registered. That exceeds the 4,096 kept as tail, so the switch at its front is found only if
  // the chunk is checked before it is cut.
  const onData: PseudoTerminal['onData'] = told => told(`\x1b[?1049h${'~\r\n'.repeat(2_000)}`);
  // Without a process id there is no tree to kill, and no exit is ever reported, so the promise is
  // left unawaited.
  const pty = { pid: undefined, onData, onExit: nothing, write: nothing, resize: nothing, kill: nothing };
  const { runner, run } = watched({ spawn: () => pty });
  void run('x');
  await vi.waitFor(() => expect(runner.waiting).toBe(true));
});

const inTerminal = (command: string, more: object) => watched().run(command, more);
const inPipes = (command: string, more: object) => piped(command, more).result;
test.skipIf(process.platform === 'win32').each<[string, string, typeof inPipes, CommandOutcome]>([
  ['sleep 0.2', 'a terminal', inTerminal, { kind: 'exited', code: 0 }],
  ['sleep 0.2', 'pipes', inPipes, { kind: 'exited', code: 0 }],
  ['sleep 30', 'a terminal', inTerminal, { kind: 'timedOut' }],
  ['sleep 30', 'pipes', inPipes, { kind: 'timedOut' }],
])('while the machine sleeps the time of %j in %s stands still', async (command, _, run, end) => {
  const sleep = sleepyMachine();
  const result = run(command, { timeoutMs: 2_000 });
  // Jumps far beyond the limit of 2,000. If that time counted, `sleep 0.2` would end as timed out
  // instead of with code 0; `sleep 30` must still meet its limit afterwards.
  sleep(3_600_000);
  expect((await result).outcome).toEqual(end);
});

test.skipIf(process.platform === 'win32')(
  'a newer command replaces an older one, which ends unseen',
  async () => {
    const { run, shown } = watched();
    // The shell ignores SIGTERM and its child inherits that, so the old command does not yield to
    // that signal alone.
    const first = run('trap "" TERM; sleep 30 & wait');
    const tails: string[] = [];
    // Stays alive after its output to give the feed time to report the tail before `finish` stops
    // it.
    const second = run('echo hello; sleep 0.7', { id: 'c2' }, tail => tails.push(tail));
    expect((await first).outcome).toEqual({ kind: 'cancelled' });
    expect((await second).outcome).toEqual({ kind: 'exited', code: 0 });
    expect(tails).toEqual(['hello\r\n']);
    // The label of a cancelled command; the replaced run reports that outcome to its caller but
    // not to the view.
    expect(shown()).not.toContain('중지됨');
  },
);

test.skipIf(process.platform === 'win32')(
  'the first reason to stop counts, and the whole tree goes',
  async () => {
    const { runner, run } = watched();
    // Prints the id of its background child, so the test can check that the child goes too and not
    // just the shell.
    const result = run('sleep 31 & echo "pid $!"; wait', { timeoutMs: 400 }, () => {});
    await new Promise(resolve => setTimeout(resolve, 200));
    // Comes after about 200 ms, ahead of the limit of 400, so `cancelled` has to remain the
    // outcome.
    runner.stop('c1');
    const { raw, outcome } = await result;
    expect(outcome).toEqual({ kind: 'cancelled' });
    const pid = Number(/pid (\d+)/.exec(raw)![1]);
    await vi.waitFor(() => expect(isRunning(pid)).toBe(false));
  },
);

test.skipIf(process.platform === 'win32')(
  'a flood of output comes whole, and no faster than a page takes it',
  async () => {
    const { run, shown } = watched();
    const text = '0123456789'.repeat(10);
    const started = performance.now();
    const { outcome } = await run(`yes ${text} | head -n 10000`);
    expect(outcome).toEqual({ kind: 'exited', code: 0 });
    // 10,000 complete lines, used as separators, leave 10,001 pieces; a lost or damaged line would
    // lower the number.
    expect(shown().split(`${text}\r\n`).length).toBe(10_001);
    // A lower bound: 10,000 lines of 102 characters, about a million in all, must be spread over
    // more than half a second.
    expect(performance.now() - started).toBeGreaterThan(500);
  },
);

test.skipIf(process.platform === 'win32')(
  'what is pasted waits for a busy command, and nobody else does',
  async () => {
    const { runner, run } = watched();
    // Echo is off so that the pasted text does not appear in the output. During the `sleep`
    // nothing reads the input.
    const result = run('stty -echo; echo ready; sleep 0.5; wc -c', {}, () => {});
    await new Promise(resolve => setTimeout(resolve, 200));
    const started = performance.now();
    runner.write('s1', 'one line of text\n'.repeat(1_000));
    // Ctrl+D at the start of a line means end of input, on which `wc` prints its count: 1,000
    // lines of 17 characters are 17,000.
    runner.write('s1', '\x04');
    // Both writes must return while the command is still asleep, without blocking the caller.
    expect(performance.now() - started).toBeLessThan(150);
    expect((await result).raw).toMatch(/ready\s+17000\s+$/);
  },
);

/** One that has ended may still be listed until its parent takes notice. */
function isRunning(pid: number): boolean {
  const status = `/proc/${pid}/stat`;
  // In this file the state follows the program's name in parentheses, and `Z` marks a zombie,
  // which counts as gone.
  return existsSync(status) && !readFileSync(status, 'utf8').includes(') Z ');
}

test('a terminal is let go of once its command has ended', async () => {
  // The flag is set while Node already runs, so `gc` is fetched from a fresh context, where it
  // becomes visible.
  setFlagsFromString('--expose-gc');
  const collect = runInNewContext('gc') as () => void;
  const terminals: WeakRef<PseudoTerminal>[] = [];
  const spawnShort = (): PseudoTerminal => {
    const nothing = () => {};
    const onExit: PseudoTerminal['onExit'] = told => setTimeout(() => told({ exitCode: 0 }));
    const pty = { pid: undefined, onData: nothing, onExit, write: nothing, resize: nothing, kill: nothing };
    // A weak reference, so that this list does not itself keep the terminal alive. The runner
    // stays reachable through the hook that stops it at the end of the test, so a run left in its
    // map would show up here.
    terminals.push(new WeakRef(pty));
    return pty;
  };
  await watched({ spawn: spawnShort }).run('exit');
  await vi.waitFor(() => {
    collect();
    expect(terminals.map(terminal => terminal.deref())).toEqual([undefined]);
  });
});

test('a terminal has room for tables, and keeps its size to its end', async () => {
  const sizes: number[][] = [];
  const screen = 'all that stands on the screen\r\n';
  const { runner, events, run } = watched({
    spawn: (_file, _args, { columns, rows }) => {
      sizes.push([columns, rows]);
      const terminal = new EventEmitter();
      // Writes the whole screen again on a resize, so a running command that was resized would
      // show its text twice in `raw`.
      const write = () => void terminal.emit('data', screen);
      setTimeout(write);
      setTimeout(() => terminal.emit('exit', { exitCode: 0 }), 20);
      return {
        pid: undefined,
        onData: listener => terminal.on('data', listener),
        onExit: listener => terminal.on('exit', listener),
        write: () => {},
        // As the console of Windows does.
        resize: write,
        kill: () => {},
      };
    },
  });
  for (const size of [
    { columns: 55, rows: 20 },
    { columns: 160, rows: 50 },
    { columns: 80, rows: 24 },
  ]) {
    const result = run('x');
    // Comes while the command runs and so counts for the next one. The first run has the default
    // 100 by 30, the second gets 55 by 20 widened to 100 by 20, the third 160 by 50, and 80 by 24
    // is not used.
    runner.resize(size);
    expect((await result).raw).toBe(screen);
  }
  expect(sizes).toEqual([
    [100, 30],
    [100, 20],
    [160, 50],
  ]);
  expect(events.flatMap(event => (event.kind === 'start' ? [[event.columns, event.rows]] : []))).toEqual(
    sizes,
  );
});

// The second case moves to the last cell and erases everything up to it, yet `failed` has to
// survive. The last one repeats 16 characters 400,000 times, 6,400,000 in all, so its middle is
// cut and `b` stands on both sides of the mark.
test.each([
  ['progress in two lines', 'a 1%\r\nb 1%\r\n\x1b[2A\x1b[Ka 9%\r\n\x1b[Kb failed\r\n', /^a 9%\nb failed\n$/],
  ['what the terminal breaks at', 'failed\x1b[999;999H\x1b[1J', /^failed/],
  ['blanks without end', `${'\x1b[30;100H\x1b[2Ja'.repeat(2_000)}\r\nfailed`, /\nfailed$/],
  [
    'progress without end',
    `a\r\n${'\x1b[A\x1b[31;1mb\x1b[m\r\n'.repeat(400_000)}failed`,
    /^b\n.* cut.*\nb\nfailed$/,
  ],
])('the result of %s comes, and holds how it ended', async (_name, output, read) => {
  const terminal = new EventEmitter();
  const nothing = () => {};
  const spawn = (): PseudoTerminal => {
    // Deferred because the runner registers its listeners only after `spawn` has returned; events
    // emitted at once would be lost.
    setTimeout(() => {
      terminal.emit('data', output);
      terminal.emit('exit', { exitCode: 1 });
    });
    const onData: PseudoTerminal['onData'] = listener => terminal.on('data', listener);
    const onExit: PseudoTerminal['onExit'] = listener => terminal.on('exit', listener);
    return { pid: undefined, onData, onExit, write: nothing, resize: nothing, kill: nothing };
  };
  const { raw, outcome } = await watched({ spawn }).run('x');
  expect(outcome).toEqual({ kind: 'exited', code: 1 });
  expect(raw.length).toBeLessThanOrEqual(maxCommandRaw);
  expect(raw).toMatch(read);
});

test('a terminal that cannot start, a job that cannot be made, a command that used all memory', async () => {
  const broken = watched({
    spawn: () => {
      throw new Error('no console');
    },
  });
  // A failed start resolves like any other end, with empty text and the error's message appended
  // to the outcome.
  expect(await broken.run('x')).toEqual({
    raw: '',
    outcome: { kind: 'failedToStart', message: 'cannot start the command in the terminal: no console' },
    warning: null,
  });
  expect(broken.shown()).toContain('[명령을 시작하지 못했습니다: no console]');

  const note = 'killed';
  const job: CommandJob = { members: () => [], memoryNote: () => note, release: vi.fn() };
  const terminal = new EventEmitter();
  const data = (text: string) => terminal.emit('data', text);
  const exit = () => terminal.emit('exit', { exitCode: 0 });
  const pty: PseudoTerminal = {
    pid: 1,
    onData: listener => terminal.on('data', listener),
    onExit: listener => terminal.on('exit', listener),
    write: () => {},
    resize: () => {},
    kill: () => {},
  };
  const full = watched({ spawn: () => pty, contain: () => job });
  const result = full.run('x', { sandbox: true });
  // Nine million `a` between two markers, far more than is kept, so the cut falls among the `a`
  // and both markers must survive.
  for (const text of ['begin ', ...Array(9).fill('a'.repeat(1_000_000)), 'end\r\n']) data(text);
  exit();
  const { raw } = await result;
  expect(raw.length).toBeLessThanOrEqual(maxCommandRaw);
  const [, head, missing, tail] = /^begin (a+)\n… \((\d+) characters cut\) …\n(a+)end\nkilled$/.exec(raw)!;
  // The number in the mark has to be exact: what is left at both ends plus what was cut gives the
  // nine million again.
  expect(head!.length + Number(missing) + tail!.length).toBe(9_000_000);
  expect(job.release).toHaveBeenCalledOnce();
  // A `problem` of null tells the view that the sandbox was made.
  expect(full.events).toContainEqual({ kind: 'sandbox', problem: null });

  const uncontained = watched({
    spawn: () => pty,
    contain: () => {
      throw new Error('OpenProcess failed: 5');
    },
  });
  const free = uncontained.run('x', { sandbox: true });
  // Both runners listen to the same fake terminal, so the first one hears this exit as well and
  // ignores it, being finished.
  exit();
  // A sandbox that fails does not keep the command from running; the reason comes back as the
  // warning.
  expect((await free).warning).toBe('OpenProcess failed: 5');
  expect(uncontained.shown()).toContain(
    '[샌드박스를 만들지 못해 격리 없이 실행합니다: OpenProcess failed: 5]',
  );
});

test.skipIf(process.platform === 'win32')(
  'a piped command gives every character and its exit code',
  async () => {
    // Each syllable takes three bytes in UTF-8, 600,000 in all, so pieces of the stream can end
    // within a character.
    const { result } = piped(`node -e "process.stdout.write('가힣'.repeat(100000))"; echo err >&2; exit 7`);
    const { raw, outcome } = await result;
    expect(outcome).toEqual({ kind: 'exited', code: 7 });
    // The two pipes have no common order, so the error line is taken out wherever it fell.
    // Comparing to a boolean keeps a failure from printing 200,000 characters.
    expect(raw.replace('err\n', '') === '가힣'.repeat(100_000)).toBe(true);
  },
);

test.skipIf(process.platform === 'win32')(
  'a piped command may speak in the Korean code page, its syllables cut or not',
  async () => {
    // The second syllable arrives in two halves 0.1 seconds apart, and the line after it is UTF-8,
    // so one output holds both encodings.
    const { result } = piped(String.raw`printf '\307\321\261'; sleep 0.1; printf '\333\n가\n'`);
    expect((await result).raw).toBe('한글\n가\n');
  },
);

test.skipIf(process.platform === 'win32')(
  'neither a child that holds the pipes nor a command that cannot be ended holds up the result',
  async () => {
    const since = performance.now();
    // `setsid` puts the child in a session of its own, where it keeps the inherited pipes open for
    // five seconds after the shell has gone.
    const server = piped('setsid sleep 5 & echo started');
    expect(await server.result).toMatchObject({ raw: 'started\n', outcome: { kind: 'exited', code: 0 } });
    // Here `killTree` does nothing, so the result depends on the runner giving up after its grace
    // periods.
    const endless = piped(
      'setsid sleep 5 & echo started; wait',
      { timeoutMs: 300 },
      { killTree: async () => {} },
    );
    expect(await endless.result).toMatchObject({ raw: 'started\n', outcome: { kind: 'timedOut' } });
    // Less than the five seconds of one `sleep`, so neither result can have waited for the pipes
    // to close.
    expect(performance.now() - since).toBeLessThan(3_000);
  },
);

test.skipIf(process.platform === 'win32')('git names Korean files as they are called', async () => {
  // By default Git writes such names in quotes with octal escapes. `??` marks an untracked file.
  const { result } = piped(
    'cd "$(mktemp -d)" && git init -q && touch 새글.md && git status --short; rm -r "$PWD"',
  );
  expect((await result).raw).toBe('?? 새글.md\n');
});

/**
 * Makes a new repository with the empty commits `one` and `two`; branch `old` points to the first
 * and `new` to the second. It ends in a semicolon so that the tested command can follow.
 */
const twoCommits =
  'cd "$(mktemp -d)"; git init -q; git config user.name a; git config user.email a;' +
  'git config commit.cleanup whitespace; git commit -qm one --allow-empty; git branch old;' +
  'git commit -qm two --allow-empty; git branch new;';
// The subjects are expected newest first. `two one` after a plain `git commit` means that no
// commit was added.
test.skipIf(process.platform === 'win32').each<[string, string, object?]>([
  ['git commit --allow-empty --amend', 'two one'],
  ['git commit --allow-empty', 'two one'],
  ['git checkout -q old; git commit -qm x --allow-empty; git merge new', "Merge branch 'new' into old x one"],
  ['GIT_SEQUENCE_EDITOR="sed -i s/^pick/reword/" git rebase -i HEAD~1', 'two one'],
  [`GIT_EDITOR="sed -i 's/^pick/drop/'" git rebase -i HEAD~1`, 'one'],
  ['git -c core.editor="echo mine >" commit --allow-empty', 'mine two one'],
  ['git commit --allow-empty', 'typed two one', { userShell: true }],
])('%s in a terminal makes of two commits: %s', async (command, subjects, more = {}) => {
  // Stands for an editor set in the user's own environment. Only the case with `userShell` may end
  // with `typed`; in the others this value must not take effect.
  const { run } = watched({ env: { ...process.env, GIT_EDITOR: 'echo typed >' } });
  // The `echo` starts a fresh line, and `xargs` joins the subjects with blanks, so the last line
  // of the output holds the whole history.
  const log = 'echo; git log --first-parent --format=%s | xargs -d \'\\n\'; rm -r "$PWD"';
  const { raw } = await run(`${twoCommits} ${command}; ${log}`, more);
  expect(raw.trim().split('\r\n').at(-1)).toBe(subjects);
});

/** It sets aside what is not staged until its check has ended, as managers of hooks do, and does not mind the failure. */
const slowHook = (name: string) =>
  `printf '#!/bin/sh\\ntrap "" INT HUP TERM; mv mine begun; sleep 30 || cp begun mine' > .git/hooks/${name}; chmod +x .git/hooks/*`;
const commit = `${slowHook('pre-commit')}; git commit -aqm x --allow-empty`;
/**
 * The commit is made before the hook exists, so only the push to the bare repository `to` is held
 * up.
 */
const push = `git commit -qm x --allow-empty; git init -q --bare to; ${slowHook('pre-push')}; git push -q to HEAD:x`;
// The last case has no hook: `-F -` reads the message from the terminal and waits there. Its
// `touch begun` satisfies the check on files that the cases share.
test.skipIf(process.platform === 'win32').each<[string, string, typeof inPipes]>([
  [commit, 'a terminal', inTerminal],
  [commit, 'pipes', inPipes],
  [push, 'pipes', inPipes],
  ['touch begun; git commit -aqF - --allow-empty', 'a terminal', inTerminal],
])(
  '%s leaves no lock and no file aside, and goes no further, when its time in %s is over',
  async (command, _, run) => {
    const folder = mkdtempSync(join(tmpdir(), 'git-'));
    onTestFinished(() => rmSync(folder, { recursive: true }));
    writeFileSync(join(folder, 'mine'), '');
    const named = 'git config user.name a; git config user.email a';
    const more = { cwd: folder, timeoutMs: 1_000 };
    // `touch next` would run if the shell went on to its next command after git had been stopped.
    expect((await run(`git init -q; ${named}; ${command}; touch next`, more)).outcome.kind).toBe('timedOut');
    const left = () => readdirSync(folder, { recursive: true });
    await vi.waitFor(() => expect(left()).not.toContain('.git/index.lock'));
    // The hook moves `mine` to `begun` and copies it back once its `sleep` is ended, so both files
    // show that it was allowed to finish its clean-up.
    expect(left()).toEqual(expect.arrayContaining(['begun', 'mine']));
    expect(left()).not.toContain('next');
    // The branch file that a completed push would have left in the bare repository.
    expect(left()).not.toContain('to/refs/heads/x');
  },
);

test('a command for PowerShell travels in the environment', () => {
  // Names in unusual case are included because Windows ignores case in the names of variables.
  const env = { SystemRoot: 'D:\\Win', pager: 'less', Git_Editor: 'vi', ORU_WINDOWS_X: '1', KEEP: 'me' };
  const launch = powerShellCommand({ command: 'dir' }, env, 'C:\\home');
  expect(launch.file).toBe('D:\\Win\\System32\\WindowsPowerShell\\v1.0\\powershell.exe');
  // The command's text must stay out of the arguments; it is found in a variable instead.
  expect(launch.args.join(' ')).not.toContain('dir');
  expect(launch.env).toMatchObject({ KEEP: 'me', PAGER: 'cat', ORU_WINDOWS_AGENT_COMMAND: 'dir' });
  // Without a `cat`, what goes to a pager is lost.
  expect(launch.env).toMatchObject({ AWS_PAGER: '', PSQL_PAGER: '', MANPAGER: 'type' });
  // The inherited spelling has to go, as beside `PAGER` it would be a second value for the same
  // variable on Windows.
  expect(Object.keys(launch.env)).not.toContain('pager');
  expect(Object.keys(launch.env)).not.toContain('Git_Editor');
  expect(Object.keys(launch.env)).not.toContain('ORU_WINDOWS_X');
});
