// Runs what only Windows has, through our own modules. A program of its own: it starts itself again in other roles.
import assert from 'node:assert/strict';
import { type ChildProcess, execFileSync, spawn } from 'node:child_process';
import { X509Certificate } from 'node:crypto';
import { once } from 'node:events';
import {
  closeSync,
  constants,
  copyFileSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  openSync,
  readdirSync,
  readFileSync,
  rmSync,
  writeFileSync,
} from 'node:fs';
import { createServer } from 'node:https';
import { type AddressInfo, Socket } from 'node:net';
import { tmpdir } from 'node:os';
import { basename, dirname, join } from 'node:path';
import { after, test } from 'node:test';
import { setTimeout as sleep } from 'node:timers/promises';
import { makeCertificate } from '../../practice/account-service/certificate.ts';
import { SessionLockRegistry } from '../../src/engine/sessions/locks.ts';
import { SessionStore } from '../../src/engine/sessions/store.ts';
import { WindowsFileLockBackend } from '../../src/engine/sessions/windows-lock.ts';
import {
  MemberLocks,
  OrchestratorLocks,
  orchestratorWaitText,
} from '../../src/engine/workgroups/folders/locks.ts';
import { PipeCommandRunner } from '../../src/main/commands/pipe-runner.ts';
import { spawnTerminal } from '../../src/main/commands/pseudo-terminal.ts';
import { PtyCommandRunner } from '../../src/main/commands/pty-runner.ts';
import { spawnForUser } from '../../src/main/commands/user-terminals.ts';
import { openWithSystem } from '../../src/main/desktop/chromium/desktop.ts';
import { picker } from '../../src/main/desktop/chromium/dialogs/picker.ts';
import { userProtection } from '../../src/main/desktop/chromium/protection.ts';
import { EngineHost } from '../../src/main/engine/engine-host.ts';
import { commandEnvironment } from '../../src/main/windows/command-environment.ts';
import { CredentialStore } from '../../src/main/windows/credential-store.ts';
import { driveRoots } from '../../src/main/windows/drives.ts';
import { enterHostJob, outsideHostJob } from '../../src/main/windows/host-job.ts';
import { containCommand } from '../../src/main/windows/job-objects.ts';
import { moveToRecycleBin } from '../../src/main/windows/recycle-bin.ts';
import { bindOnce } from '../../src/node/foreign-functions.ts';
import { windowsLaunchSpec } from '../../src/node/programs/launch-spec.ts';
import { restoreNodeOptions } from '../../src/node/programs/node-options.ts';
import { linesOf } from '../../src/node/programs/output.ts';
import { PipedProgram } from '../../src/node/programs/piped-program.ts';
import { killProcessTree } from '../../src/node/programs/process-tree.ts';
import { trustSystemCertificates } from '../../src/node/system-certificates.ts';
import type { AgentViewEvent } from '../../src/shared/messages/desktop-api.ts';
import type { CommandOutcome } from '../../src/shared/messages/fields.ts';
import { plainTerminalText } from '../../src/shared/text/terminal-text.ts';
import { TestEngine, type TestRun } from '../../testing/engine.ts';
import { withFault } from '../../testing/file-system.ts';
import {
  koreanProjectOutcome,
  koreanProjectRules,
  workInKoreanProject,
} from '../../testing/korean-project.ts';

// Wine refuses this, and every request with it.
Socket.prototype.setKeepAlive = function () {
  return this;
};

/**
 * The children run this same file, and the first argument tells them which role to play.
 */
const self = __filename;
const started: ChildProcess[] = [];
const [role, ...values] = process.argv.slice(2);
/**
 * For most roles that read it this is a path. The host role takes a word for its manner of ending
 * instead, and reads it from values.
 */
const folder = values[0] ?? '';

/** Starts this program in another role and gives its first line. */
async function start(part: string, ...more: string[]): Promise<{ child: ChildProcess; line: string }> {
  const child = spawn(process.execPath, [self, part, ...more], {
    stdio: ['ignore', 'pipe', 'inherit'],
    // Else Node puts it into a job of its own, and ours proves nothing.
    detached: true,
  });
  // Noted before the wait, so that the hook at the end of the suite kills the child even if its
  // line never comes.
  started.push(child);
  let text = '';
  // Ends with the first chunk that completes a line. Breaking off closes the stream, so nothing
  // that the child says later is seen. A child that ends in silence gives an empty line.
  for await (const chunk of child.stdout!) {
    text += chunk;
    if (text.includes('\n')) break;
  }
  return { child, line: text.trim() };
}

/** Goes on in another role, in the same folder. */
const goOn = (program: string, part: string, output: 'inherit' | 'pipe' | 'ignore' = 'inherit') =>
  spawn(program, [self, part, folder], { stdio: ['ignore', output, 'ignore'], detached: true });

const say = (value: unknown) => process.stdout.write(`${value}\n`);
/**
 * The timer has nothing to do but keep the process alive until somebody kills it.
 */
const stay = () => void setInterval(() => {}, 1_000);

function isRunning(pid: number): boolean {
  try {
    // Signal 0 only asks whether the process exists. For one that is gone, kill throws, and the
    // answer is false.
    return process.kill(pid, 0);
  } catch {
    return false;
  }
}

async function ended(pid: number): Promise<void> {
  // Up to 100 looks, 50 ms apart: a process has about five seconds to go.
  for (let tries = 0; tries < 100 && isRunning(pid); tries += 1) await sleep(50);
  assert.equal(isRunning(pid), false, `process ${pid} still runs`);
}

/**
 * Lines that a terminal has to break: the first alone has 250 characters. The three syllables in
 * the third take two columns each, so its 100 characters fill 103 columns.
 */
const wideLines = [
  'C:\\folder\\'.repeat(25),
  JSON.stringify({ 이름: '가나다 라'.repeat(50) }),
  // As many characters as the terminal has columns.
  `가나다${'x'.repeat(97)}`,
  'end',
];

/**
 * What a child does when it is started with one of these names. By agreement with start(), a role
 * reports with say() as soon as it has reached the state that the test needs, and the test goes on
 * from that line.
 */
const roles: { [name: string]: () => unknown } = {
  stay: () => {
    say(process.pid);
    stay();
  },
  briefly: () => {
    say(process.pid);
    setTimeout(() => process.exit(0), 500);
  },
  // A host: in its own job, with a program that has started one itself.
  host: async () => {
    // Entered before anything is started, since a process joins the job of its parent when it is
    // created, and not later.
    const job = enterHostJob(console.error)!;
    const { line } = await (values[0] === 'open' ? outsideHostJob(() => start('parent')) : start('parent'));
    if (values[0] === 'release') job.releaseKillOnClose();
    // Started by the ordinary way after the exception for the first program, to show that the
    // exception does not last.
    const after = values[0] === 'open' ? await start('stay') : { line: '' };
    // The process ids of the parent, of its child and, for "open", of the later program, in this
    // order.
    say(`${line} ${after.line}`.trim());
    // The delay leaves the test time to read the line and to see the processes alive.
    if (values[0] === 'end') setTimeout(() => process.exit(0), 300);
    else stay();
  },
  parent: async () => {
    const { line } = await start('stay');
    say(`${process.pid} ${line}`);
    stay();
  },
  // A commit with a hook that has set the user's lines aside. Between the hook and what it waits for stands a program
  // that has ended, as behind every one that a Unix shell starts.
  commit: () =>
    goOn(join(folder, 'git.exe'), 'git').on('exit', () => writeFileSync(join(folder, 'next'), '')),
  // The lock is removed only once the hook has exited, so git has to outlive its hook for the
  // folder to be left without one.
  git: () => {
    const lock = join(folder, 'lock');
    writeFileSync(lock, '');
    goOn(process.env.NODE!, 'hook').on('exit', () => rmSync(lock));
  },
  // Stays alive as long as its pipe is open. The starter and the manager inherit the writing end,
  // so the hook ends when the manager does, though the starter between them is long gone.
  hook: () => {
    process.exitCode = 1;
    goOn(process.env.NODE!, 'starter', 'pipe').stdout!.resume();
  },
  // Does not wait for the manager and ends at once, which breaks the chain of parents from the
  // hook down to it.
  starter: () => goOn(process.env.NODE!, 'manager').unref(),
  manager: () => {
    const lines = join(folder, 'lines');
    // The program waited for is running, with its listener in place, before the lines are removed
    // below. So whoever sees them gone can stop everything and still expect them back, 300 ms
    // after that program has ended, with its exit code inside.
    goOn(process.env.NODE!, 'stay', 'ignore').on('exit', code => {
      setTimeout(() => writeFileSync(lines, String(code)), 300);
    });
    rmSync(lines);
  },
  // A shell of the user's, from which he has opened a program with a window of its own.
  shell: () => {
    const opened = [join(dirname(folder), 'window.exe'), process.execPath].map(program =>
      goOn(program, 'stay', 'ignore'),
    );
    writeFileSync(folder, [process.pid, ...opened.map(({ pid }) => pid)].join(' '));
    stay();
  },
  // A host with two of them, one of which is closed.
  terminals: async () => {
    enterHostJob(console.error);
    const options = { columns: 80, rows: 24, cwd: folder, env: process.env };
    const lists = ['closed', 'open'].map(name => join(folder, name));
    // Both shells are started but only the first is named, since only that one is closed here. The
    // other has to end with the host.
    const [closed] = lists.map(list => spawnForUser(process.execPath, [self, 'shell', list], options));
    await until(() => lists.every(existsSync), 'the shells have opened their programs');
    // Six process ids: shell, window program and console program of the closed shell, then the
    // same three of the open one. They are said before the first shell is killed.
    say(lists.map(list => readFileSync(list, 'utf8')).join(' '));
    closed!.kill();
    stay();
  },
  // A virus scanner that looks at a file.
  scanner: () => {
    // The file is opened before "held" is said, so the test can count on the lock. It is let go
    // 200 ms later, while the test is already waiting for it.
    const file = openSync(folder, constants.O_RDWR | sharedWithNobody);
    say('held');
    setTimeout(() => closeSync(file), 200);
  },
  // Success and failure both become the line that is said, so the test can read the text of an
  // error.
  recycle: () => void moveToRecycleBin(folder).then(say, say),
  lock: () => {
    // acquire gives a number, the handle, only when the lock was taken. Being busy and failing
    // both count as refused here.
    say(typeof new WindowsFileLockBackend().acquire(folder) === 'number' ? 'locked' : 'refused');
    stay();
  },
  // An application whose orchestrator has taken a turn, and which has a member in another folder.
  leader: () => {
    const { turns, members } = workgroupLocks(folder);
    say(`${turns.enter('s', 'C:\\Work\\App')} ${members.hold('m', 'C:\\Work\\Api')}`);
    stay();
  },
  // Another window that looks again and again which sessions are in use.
  looker: () => {
    const locks = new WindowsFileLockBackend();
    say(locks.heldElsewhere(folder));
    // Never returns to the event loop and leaves as little time as possible between two looks. The
    // test has to kill it.
    for (;;) locks.heldElsewhere(folder);
  },
  // First the arguments as JSON, which shows each one exactly, then the input as it comes. It ends
  // when the input ends.
  echo: () => {
    say(JSON.stringify(values));
    process.stdin.pipe(process.stdout);
  },
  // A program in a pseudo-terminal that is given no console handles opens them itself.
  console: () => {
    const input = openSync('\\\\.\\CONIN$', 'r+');
    const output = openSync('\\\\.\\CONOUT$', 'r+');
    const stdio = [input, output, output];
    // Runs the role that was asked for on the console just opened and hands on its exit code, or 1
    // if it had none.
    spawn(process.execPath, [self, ...values], { stdio }).on('exit', code => process.exit(code ?? 1));
  },
  question: () => {
    // The console passes over empty lines in this way, too.
    process.stdout.write('준비되었습니다\x1b[3;1H? 이름 › ');
    process.stdin.once('data', answer => {
      console.log(`안녕하세요 ${String(answer).trim()}`);
      process.exit(5);
    });
  },
  // 200,000 syllables of three bytes each in UTF-8. The 600,000 bytes come in many chunks, and a
  // chunk can end within a syllable.
  flood: () => process.stdout.write('가힣'.repeat(100_000)),
  // The escape sequence moves the cursor two lines up, so "a 100%" and "b failed" overwrite the
  // two lines at 50%.
  wide: () => {
    process.stdout.write('a 50%\nb 50%\n\x1b[2Aa 100%\nb failed\n');
    wideLines.forEach(say);
  },
  // A command that starts a server and forgets it.
  leave: () => {
    const stdio = ['ignore', 'inherit', 'inherit'] as const;
    // The server inherits the output of the command and keeps it open. Whoever waited for the end
    // of the output would wait as long as the server lives.
    const server = spawn(process.execPath, [self, 'stay'], { stdio: [...stdio], detached: true });
    server.unref();
    say(server.pid);
  },
};

/** The locks of one application, whose session "s" has an orchestrator loop. */
function workgroupLocks(home: string) {
  const registry = () => new SessionLockRegistry(path => path, new WindowsFileLockBackend());
  const turns = new OrchestratorLocks(home, registry());
  turns.sync(['s']);
  return { turns, members: new MemberLocks(home, registry()) };
}

/**
 * The command "x" is not executed: both helpers below ignore the file and arguments that the
 * runner passes and start a role of this program.
 */
const order = { id: 'c1', sessionId: 's1', command: 'x', cwd: tmpdir(), timeoutMs: 30_000, sandbox: true };
const common = {
  env: process.env,
  homedir: tmpdir(),
  contain: containCommand,
  killTree: killProcessTree,
  log: () => {},
};
type Result = { raw: string; outcome: CommandOutcome; warning: string | null };

/**
 * Goes by way of the console role, because the program in a pseudo-terminal gets no handles. The
 * run has begun when this returns, so a test can wait on the runner, write to it or stop it while
 * the result is pending.
 */
function runInTerminal(part: string) {
  const events: AgentViewEvent[] = [];
  const runner = new PtyCommandRunner({
    ...common,
    spawn: (_file, _args, options) => spawnTerminal(process.execPath, [self, 'console', part], options),
    view: (_session, event) => void events.push(event),
    idleMs: 300,
  });
  const result = new Promise<Result>(resolve => {
    runner.run(order, (raw, outcome, warning) => resolve({ raw, outcome, warning }));
  });
  return { runner, events, result };
}

function runInPipes(words: string[], more = {}) {
  // NODE tells the roles where the real Node lies. Within the copy named git.exe, process.execPath
  // would be that copy.
  const runner = new PipeCommandRunner({
    ...common,
    env: { ...process.env, NODE: process.execPath },
    spawn: (_file, _args, options) => spawn(process.execPath, [self, ...words], options),
  });
  const result = new Promise<Result>(resolve => {
    runner.run({ ...order, ...more }, (raw, outcome, warning) => resolve({ raw, outcome, warning }));
  });
  return { runner, result };
}

async function until(holds: () => boolean, what: string): Promise<void> {
  // Looks up to 200 times, 50 ms apart, so it gives up after about ten seconds and names what it
  // waited for.
  for (let tries = 0; tries < 200 && !holds(); tries += 1) await sleep(50);
  assert.ok(holds(), what);
}

/** For what changes the settings of the Windows that it runs on. */
const onlyWine = { skip: !process.env.WINEPREFIX };

function runSuite() {
  test('the agent works in a folder of Windows', async () => {
    const engine = await TestEngine.start();
    try {
      const run = await workInFolder(engine);
      // The folder has another name in each run, so it is replaced before the texts are compared.
      const results = run.all('tool_end').map(({ preview }) => preview.replaceAll(engine.folder, '<folder>'));
      // One text for each call of workInFolder, in the same order. The 27 bytes are the three
      // lines with two bytes at each end: 12 + 8 + 7. The last two calls are meant to fail, each
      // with its reason.
      assert.deepEqual(results, [
        '     1\tfirst line\n     2\tsecond 값',
        'Edited <folder>\\설명\\한글.txt (1 replacement) at line 2',
        'Updated <folder>\\설명\\한글.TXT (27 bytes, lines end in CR LF as before)',
        'Created <folder>\\new\\deep\\a.ts (20 bytes)',
        'new/deep/a.ts\n설명/한글.txt',
        '설명/한글.txt:\n  3: third',
        "cannot read <folder>\\held: EBUSY: resource busy or locked, open '<folder>\\held'",
        'cannot write <folder>\\new\\NUL: Windows has no files named "NUL" — choose another name',
      ]);
      // The refused write to NUL has left nothing behind, not even a file of that name.
      assert.deepEqual(readdirSync(join(engine.folder, 'new')), ['deep']);
    } finally {
      await engine.close();
    }
  });

  test('the agent works in a project as people in Korea have it, on a disk without real paths', async () => {
    // Put in place before the engine starts, so that it meets the failure from the beginning. The
    // fault holds for the whole process and has to be taken away in the finally block.
    const mend = withFault('realpathSync.native', () => 'EISDIR');
    const engine = await TestEngine.start({}, koreanProjectRules);
    try {
      assert.deepEqual(await workInKoreanProject(engine), koreanProjectOutcome);
    } finally {
      mend();
      await engine.close();
    }
  });

  test('a record waits while a virus scanner holds the transcript', async () => {
    const store = new SessionStore(mkdtempSync(join(tmpdir(), 'store-')));
    const { id } = store.create(tmpdir(), 'm', 'default');
    assert.equal((await start('scanner', store.transcriptFile(id))).line, 'held');
    // Proves that the lock really holds at this moment; otherwise the append below would show
    // nothing.
    assert.throws(() => readFileSync(store.transcriptFile(id)), { code: 'EBUSY' });
    store.append(id, { type: 'persona', payload: { name: '' } });
    // The record that create wrote and the appended one, which therefore waited for the file and
    // did not get lost.
    assert.equal(store.read(id).length, 2);
  });

  after(() => {
    for (const child of started) child.kill('SIGKILL');
  });

  // Once the host exits by itself, once it is killed and can do nothing more. Both times the two
  // processes below it have to go.
  for (const how of ['end', 'kill']) {
    test(`all that the host started goes with it: ${how}`, async () => {
      const { child, line } = await start('host', how);
      const pids = line.split(' ').map(Number);
      assert.equal(pids.every(isRunning), true);
      if (how === 'kill') child.kill('SIGKILL');
      for (const pid of pids) await ended(pid);
    });
  }

  test('a released job lets its processes live', async () => {
    const { child, line } = await start('host', 'release');
    const pids = line.split(' ').map(Number);
    child.kill('SIGKILL');
    await ended(child.pid!);
    // The end of the host would take the processes along shortly after it, so they get that time
    // before they are counted as alive.
    await sleep(300);
    assert.equal(pids.every(isRunning), true);
    // They were started by the host and not by this process, so the hook at the end does not know
    // them.
    for (const pid of pids) process.kill(pid);
  });

  test('what is opened for the user lives on, and nothing that starts later', async () => {
    const { child, line } = await start('host', 'open');
    const [opened, itsChild, later] = line.split(' ').map(Number) as [number, number, number];
    child.kill('SIGKILL');
    // The later program belongs to the job. Once it is gone, the job has done its work, and the
    // other two are known to be spared.
    await ended(later);
    assert.deepEqual([opened, itsChild].map(isRunning), [true, true]);
    for (const pid of [opened, itsChild]) process.kill(pid);
  });

  test('a file is opened by the program of its kind', async () => {
    const place = mkdtempSync(join(tmpdir(), 'open-'));
    const file = join(place, '빈 칸.cmd');
    // In a batch file, %~dp0 is the folder of the file itself, so the result lands beside it
    // whatever the current folder is.
    writeFileSync(file, '@echo opened> "%~dp0result"\r\n');
    assert.equal(await openWithSystem(file), '');
    await until(() => existsSync(join(place, 'result')), 'the file has run');
  });

  test('the folder picker leads to every drive, and takes a path as Explorer copies it', async () => {
    const place = mkdtempSync(join(tmpdir(), '빈 칸 '));
    const { reply } = picker('folder', {});
    const ask = (query: { [name: string]: string }) => reply(new URLSearchParams(query));
    const choose = (path: string) => ask({ do: 'choose', at: place, path });
    // Blanks and quotation marks around the path are taken off, but the blank within the name of
    // the folder stays.
    assert.deepEqual(await choose(` "${place}" `), { answer: [place] });
    assert.deepEqual(await choose('C:'), { answer: ['C:\\'] });
    const root = await ask({ at: 'C:\\' });
    const rows = 'html' in root ? [...root.html.matchAll(/data-row="([^"]+)"/g)].map(([, name]) => name) : [];
    const others = driveRoots().filter(drive => drive !== 'C:\\');
    // The other drives head the list at the root of C:. With C: alone, both sides are empty and
    // the comparison still holds.
    assert.deepEqual(rows.slice(0, others.length), others);
    assert.ok(rows.includes('Windows') || rows.includes('windows'));
  });

  test('what is deleted lies in the recycle bin, and stays where there is none', onlyWine, async () => {
    const file = join(mkdtempSync(join(tmpdir(), '세션 ')), 'meta.json');
    const folder = dirname(file);
    writeFileSync(file, '{}');
    // Z: is where Wine shows the root of the Unix file system, so the Unix path of the data folder
    // can be used behind it.
    const data = `Z:${process.env.XDG_DATA_HOME}`;
    rmSync(data, { recursive: true, force: true });
    // A program looks for it once.
    assert.equal((await start('recycle', folder)).line, 'Error: Windows recycled nothing (0)');
    assert.equal(existsSync(file), true);
    mkdirSync(data);
    await moveToRecycleBin(folder);
    const recycled = join(data, 'Trash', 'files', basename(folder), 'meta.json');
    assert.deepEqual([folder, recycled].map(existsSync), [false, true]);
  });

  test("a command's job ends what the command left behind", async () => {
    const { child, line } = await start('stay');
    // The process is put into the job while it is already running.
    const job = containCommand(Number(line), true);
    assert.equal(job.memoryNote(), null);
    assert.equal(isRunning(child.pid!), true);
    job.release();
    // A second release must do no harm.
    job.release();
    await ended(child.pid!);
    assert.throws(() => containCommand(0x7fff_fff0, true), /^Error: OpenProcess failed: \d+$/);
  });

  test('a stopped commit leaves no lock, and the lines that its hook has set aside are back', async () => {
    const place = join(mkdtempSync(join(tmpdir(), 'git-')), 'pre-commit');
    mkdirSync(place);
    // Node under the name git.exe, so that a process of that name stands in the tree that is to be
    // stopped.
    copyFileSync(process.execPath, join(place, 'git.exe'));
    writeFileSync(join(place, 'lines'), '');
    const { runner, result } = runInPipes(['commit', place], { sandbox: false });
    // The manager removes the file last, so by now git, its lock, the hook and the waiting program
    // are all there.
    await until(() => !existsSync(join(place, 'lines')), 'the lines are aside');
    runner.stop(order.id);
    assert.equal((await result).outcome.kind, 'cancelled');
    // Neither "lock" nor "next" is left: git still took its lock away, and the commit did not go
    // on after it.
    assert.deepEqual(readdirSync(place).sort(), ['git.exe', 'lines']);
    // The exit code that the manager saw when its program was ended, and so a sign that the
    // manager itself was given time to write.
    assert.equal(readFileSync(join(place, 'lines'), 'utf8'), '255');
    // Windows can hold the file of a program for a moment after its end, so the removal is tried
    // again.
    rmSync(place, { recursive: true, maxRetries: 20 });
  });

  test('what the user opens from his own shell outlives the shell and the host', async () => {
    const place = mkdtempSync(join(tmpdir(), 'shell-'));
    const program = readFileSync(process.execPath);
    // The kind of program: this one needs no console.
    program.writeUInt16LE(2, program.readUInt32LE(0x3c) + 0x5c);
    writeFileSync(join(place, 'window.exe'), program);
    const { child, line } = await start('terminals', place);
    const [closed, opened, inConsole, shell, openedToo, last] = line.split(' ').map(Number) as number[];
    // Closing a shell ends the shell and the program in its console; the one with a window of its
    // own is not among them.
    for (const pid of [closed, inConsole]) await ended(pid!);
    child.kill('SIGKILL');
    await ended(shell!);
    assert.deepEqual(
      [opened, openedToo].map(pid => isRunning(pid!)),
      [true, true],
    );
    for (const pid of [opened, openedToo, last]) process.kill(pid!);
    rmSync(place, { recursive: true, maxRetries: 20 });
  });

  test('secrets in the Credential Manager', () => {
    const store = new CredentialStore();
    // The process id keeps runs at the same time from using the same entry.
    const name = `provider-test${process.pid}`;
    assert.equal(store.get(name), null);
    // Deleting what does not exist must not throw.
    store.delete(name);
    store.set(name, '비밀 값');
    store.set(name, '다른 비밀 값');
    assert.equal(new CredentialStore().get(name), '다른 비밀 값');
    store.set(name, 'x'.repeat(2_560));
    // The limit counts bytes and not characters: 854 syllables of three bytes are 2,562, two more
    // than fit.
    assert.throws(() => store.set(name, '가'.repeat(854)), /2560바이트까지만.* 2562바이트/);
    // The refused value has not damaged the one stored before.
    assert.equal(store.get(name)?.length, 2_560);
    store.delete(name);
    assert.equal(store.get(name), null);
  });

  test('secrets in files, for the current user', () => {
    const { encrypt, decrypt } = userProtection('unused');
    // 11,000 bytes in UTF-8, far more than the 2,560 that an entry of the Credential Manager
    // takes.
    const secret = '비밀 값 '.repeat(1_000);
    const sealed = encrypt(secret);
    assert.equal(Buffer.from(sealed).includes('비밀'), false);
    assert.equal(decrypt(sealed), secret);
    assert.throws(
      () => decrypt(Buffer.from('rubbish')),
      /^Error: the data protection of Windows failed: \d+$/,
    );
  });

  test('a command runs scripts unless somebody has chosen a policy', onlyWine, () => {
    // The names of environment variables ignore case in Windows, so this spelling has to be
    // recognised as PSModulePath and dropped as well.
    const given = { pSmODULEpATH: 'C:\\Program Files\\PowerShell\\7\\Modules', A: 'b' };
    const key = 'HKCU\\Software\\Microsoft\\PowerShell\\1\\ShellIds\\Microsoft.PowerShell';
    assert.deepEqual(commandEnvironment(given), { A: 'b', PSExecutionPolicyPreference: 'RemoteSigned' });
    // With a policy of the user's in the registry, the command gets no preference that would
    // override it. The entry is removed in any case, as other tests run on the same registry.
    registry('add', key, '/v', 'ExecutionPolicy', '/d', 'AllSigned');
    try {
      assert.deepEqual(commandEnvironment(given), { A: 'b' });
    } finally {
      registry('delete', key, '/v', 'ExecutionPolicy');
    }
  });

  test('the options for Node come back that Electron has taken away', onlyWine, () => {
    // Claims to be Electron under Windows. The name of the program then decides: oru.exe takes the
    // options from the user's environment in the registry, electron.exe leaves them as they are.
    const electron = { platform: 'win32', versions: { ...process.versions, electron: '45.8.2' } } as const;
    const restored = (program: string) => {
      const env = { NODE_OPTIONS: ' ' };
      restoreNodeOptions(env, { ...electron, execPath: `C:\\Programs\\oru\\${program}` });
      return env.NODE_OPTIONS;
    };
    // Nothing is in the registry yet, so the blank stays.
    assert.equal(restored('oru.exe'), ' ');
    registry('add', 'HKCU\\Environment', '/v', 'NODE_OPTIONS', '/d', '--max-old-space-size=8192 --한글');
    try {
      assert.equal(restored('oru.exe'), '--max-old-space-size=8192 --한글');
      assert.equal(restored('electron.exe'), ' ');
    } finally {
      registry('delete', 'HKCU\\Environment', '/v', 'NODE_OPTIONS');
    }
  });

  test('the host sees the end of the engine while nothing else happens in it', async () => {
    const { child } = await start('briefly');
    const nothing = () => {};
    const { pid } = child;
    // The callbacks are never called, so the host gets no message of the exit and can learn of it
    // only through the process id.
    const shellChild = {
      pid,
      onSpawn: nothing,
      onMessage: nothing,
      onExit: nothing,
      post: nothing,
      kill: nothing,
    };
    const host = new EngineHost({ log: nothing, onState: nothing } as never, () => shellChild);
    host.start('');
    const since = performance.now();
    // Blocks until the engine has ended or the limit is reached. The child lives about 500 ms: a
    // wait under 100 ms would mean that nobody waited, and one near ten seconds that its end went
    // unseen.
    host.stop(10_000);
    const waited = performance.now() - since;
    assert.ok(waited > 100 && waited < 5_000, `${waited} ms`);
  });

  test('a server is trusted that Windows trusts', onlyWine, async () => {
    const certificate = makeCertificate();
    const server = createServer(certificate, (_request, response) => response.end('안녕')).listen(
      0,
      '127.0.0.1',
    );
    await once(server, 'listening');
    const address = `https://127.0.0.1:${(server.address() as AddressInfo).port}`;
    // Before the certificate is an authority, the same request must fail; otherwise the success
    // below would prove nothing.
    await assert.rejects(fetch(address));
    // The authorities are read while the certificate is among them. It is out of the registry
    // again before the request below, which works from what this process has read.
    whileTrusted(new X509Certificate(certificate.cert), trustSystemCertificates);
    assert.equal(await (await fetch(address)).text(), '안녕');
    server.close();
  });

  test('a session belongs to one program at a time', async () => {
    const file = join(mkdtempSync(join(tmpdir(), 'lock-')), '세션.lock');
    const locks = new WindowsFileLockBackend();
    assert.equal(locks.heldElsewhere(file), false);
    // Asking alone must not create the file.
    assert.equal(existsSync(file), false);
    const { child, line } = await start('lock', file);
    assert.equal(line, 'locked');
    assert.equal(locks.acquire(file), 'busy');
    assert.equal(locks.heldElsewhere(file), true);
    child.kill('SIGKILL');
    // The killed holder released nothing itself; Windows gives the lock back when the process
    // ends.
    await ended(child.pid!);
    const handle = locks.acquire(file);
    assert.equal(typeof handle, 'number');
    assert.equal((await start('lock', file)).line, 'refused');
    locks.release(handle as number);
    assert.equal(locks.heldElsewhere(file), false);
    // Where the file cannot be created, the answer is null and not "busy", so a broken folder is
    // not taken for a session in use.
    assert.equal(locks.acquire(join(file, 'no', 'folder')), null);

    // A look at the lock can collide with an attempt to take it. Against a process that looks
    // without pause, fewer than 20 of 300 attempts may fail.
    const { child: looker } = await start('looker', file);
    let refused = 0;
    for (let times = 0; times < 300; times += 1) {
      const lock = locks.acquire(file);
      if (typeof lock === 'number') locks.release(lock);
      else refused += 1;
    }
    looker.kill('SIGKILL');
    assert.ok(refused < 20, `${refused} of 300 times the session seemed to be in use`);
  });

  test('of the orchestrators and members of all programs, one works in a folder', async () => {
    const home = mkdtempSync(join(tmpdir(), '집-'));
    const { turns, members } = workgroupLocks(home);
    const { child, line } = await start('leader', home);
    // The other application has the turn in one folder and a member in another; null means that
    // nothing stands in the way.
    assert.equal(line, 'null true');
    // The first path ends in a backslash and still means the folder that the leader holds. The
    // second attempt of the same session no longer gets the text.
    const wait = ['C:\\Work\\App\\', 'C:\\Work\\App'].map(path => turns.enter('s', path));
    assert.deepEqual(wait, [orchestratorWaitText, '']);
    assert.equal(turns.enter('s', 'C:\\Work\\Other'), null);
    // Other case and a backslash at the end make no other folder.
    assert.deepEqual([members.busy('c:\\work\\api'), members.hold('m', 'c:\\work\\api\\')], [true, false]);
    child.kill('SIGKILL');
    await ended(child.pid!);
    // The leader was killed without giving anything back, and both folders are free again.
    assert.equal(turns.enter('s', 'C:\\Work\\App'), null);
    assert.deepEqual([members.busy('C:\\Work\\Api'), members.hold('m', 'C:\\Work\\Api')], [false, true]);
    // Closed, it blocks nobody; the member still does.
    turns.close('s');
    // A second leader gets the turn, but not the folder that the member of this process still
    // holds.
    assert.equal((await start('leader', home)).line, 'null false');
  });

  test('a batch file is given its arguments as they are, is spoken to and ends with its input', async () => {
    const bin = join(mkdtempSync(join(tmpdir(), 'batch-')), '빈 칸');
    mkdirSync(bin);
    // With it, cmd looks for programs on the PATH alone. Wine's does not heed it.
    const placeSetting = 'NoDefaultCurrentDirectoryInExePath';
    // Hands on its arguments with %* and adds the value of the setting as one more, so the echo
    // also shows what cmd was started with.
    writeFileSync(join(bin, 'server.cmd'), `@"${process.execPath}" "${self}" echo %* %${placeSetting}%\r\n`);
    const args = ['C:\\My Files\\', 'a"b', 'c\\"d e', 'p&q', 'C:\\x\\', '한글', ''];
    // The copy of process.env is an ordinary object that tells case apart. The two usual spellings
    // are emptied, so the folder can be found only through the odd one.
    const env = { ...process.env, pAtH: bin, Path: undefined, PATH: undefined };
    const launch = windowsLaunchSpec({ command: 'server', args, env: {} }, env, tmpdir())!;
    const program = new PipedProgram(launch);
    const lines = linesOf(program.output);
    const line = async () => (await lines.next()).value;
    // Blanks, quotation marks, an ampersand and backslashes at the end must all survive cmd. The
    // "1" is the setting from the batch file.
    assert.deepEqual(JSON.parse((await line())!), [...args, '1']);
    await program.write('안녕\n');
    assert.equal(await line(), '안녕');
    // Closing ends the input, on which the echo role ends by itself: exit code 0 and no signal.
    await program.close(10_000);
    assert.deepEqual([program.exitCode, program.exitSignal], [0, null]);
  });

  test('a command in a terminal asks and is answered', async () => {
    const { runner, result, events } = runInTerminal('question');
    await until(() => runner.waiting, 'the question is noticed');
    // A terminal sends a carriage return for the Enter key.
    runner.write('s1', '세종\r');
    const { raw, outcome, warning } = await result;
    assert.deepEqual(outcome, { kind: 'exited', code: 5 });
    assert.equal(warning, null);
    assert.match(raw, /안녕하세요 세종/);
    assert.equal(events.filter(({ kind }) => kind === 'sandbox').length, 1);
  });

  test('a command in a terminal is stopped', async () => {
    const { runner, result, events } = runInTerminal('stay');
    // The role says its process id, so a digit near the end of the data shows that the program
    // itself is running and not only the console.
    await until(
      () => events.some(event => event.kind === 'data' && /\d/.test(event.data.slice(-9))),
      'output',
    );
    runner.stop('c1');
    assert.deepEqual((await result).outcome, { kind: 'cancelled' });
    // Each console is read in a thread of its own, also that of the command before.
    const threads = () => process.getActiveResourcesInfo().includes('MessagePort');
    await until(() => !threads(), 'the consoles are closed');
  });

  test('lines that are longer than their terminal come whole, and progress as it ended', async () => {
    const { raw } = await runInTerminal('wide').result;
    // The first two lines stand as they were last overwritten, and the long ones are put together
    // again where the terminal had broken them.
    assert.deepEqual(plainTerminalText(raw).trim().split('\n'), ['a 100%', 'b failed', ...wideLines]);
  });

  test('a command in pipes gives every syllable', async () => {
    const { raw, outcome } = await runInPipes(['flood']).result;
    assert.deepEqual(outcome, { kind: 'exited', code: 0 });
    // Compared to true, so that a failure does not print 200,000 syllables twice.
    assert.equal(raw === '가힣'.repeat(100_000), true);
  });

  test('a command in pipes does not wait for the server that it has started, which ends with it', async () => {
    const { raw, outcome } = await runInPipes(['leave']).result;
    assert.deepEqual(outcome, { kind: 'exited', code: 0 });
    // The output is the process id of the server. The result came while the server still held the
    // pipes, and now it has to end as well.
    await ended(Number.parseInt(raw, 10));
  });
}

/**
 * The library is loaded at the first call and not when this file is read, so roles without a need
 * for it never touch it.
 */
const certificateStore = bindOnce(koffi => {
  const library = koffi.load('crypt32.dll');
  const [pointer, number] = ['void *', 'uint32_t'];
  const added = [pointer, number, pointer, number, number, pointer];
  return {
    open: library.func('CertOpenSystemStoreW', pointer, ['intptr_t', 'str16']),
    add: library.func('CertAddEncodedCertificateToStore', 'int32_t', added),
    close: library.func('CertCloseStore', 'int32_t', [pointer, number]),
  };
});

/** Makes the certificate one of Windows' own authorities while something is done. */
function whileTrusted({ raw, fingerprint }: X509Certificate, action: () => void) {
  const api = certificateStore();
  const store = api.open(0, 'ROOT');
  assert.ok(api.add(store, 1, raw, raw.length, 4, null));
  // It is written now.
  api.close(store, 0);
  try {
    action();
  } finally {
    const stored = 'SystemCertificates\\ROOT\\Certificates';
    // Windows keeps each certificate under its fingerprint without colons: AB:CD becomes ABCD. It
    // is removed there in any case, also when the action throws.
    registry('delete', `HKCU\\Software\\Microsoft\\${stored}\\${fingerprint.replaceAll(':', '')}`);
  }
}

/**
 * With /f, reg does not ask before it overwrites or deletes. If it fails, execFileSync throws and
 * the test with it.
 */
const registry = (...args: string[]) => execFileSync('reg', [...args, '/f'], { stdio: 'ignore' });

/** How Node opens a file that no other program may open then, as many programs of Windows do. */
const sharedWithNobody = 0x1000_0000;

/** Every tool that touches files, on a folder with a Korean name. */
async function workInFolder(engine: TestEngine): Promise<TestRun> {
  const file = join(engine.folder, '설명', '한글.txt');
  mkdirSync(dirname(file));
  // Lines end in CR LF here, while the calls below write plain line feeds; the tools have to keep
  // the ending of the file.
  writeFileSync(file, 'first line\r\nsecond 값\r\n');
  const edit = { file_path: file, old_string: 'second 값', new_string: 'second\nthird' };
  // The order counts: the file is read before it is edited, then written under a name that differs
  // only in case, and the searches have to find what the writes left. Paths come with both kinds
  // of slashes.
  const calls: [tool: string, input: { [key: string]: unknown }][] = [
    ['Read', { file_path: '설명/한글.txt' }],
    ['Edit', edit],
    ['Write', { file_path: '설명\\한글.TXT', content: 'first line\nsecond\nthird\n' }],
    ['Write', { file_path: 'new\\deep\\a.ts', content: 'export const a = 1;\n' }],
    ['Glob', { pattern: '**/*.{ts,txt}' }],
    ['Grep', { pattern: 'third', output_mode: 'content' }],
    ['Edit', { file_path: 'held', old_string: 'a', new_string: 'b' }],
    ['Write', { file_path: 'new/NUL', content: '' }],
  ];
  // Each call is a turn of the model by itself, so a failed one does not hold up the next. The
  // closing text ends the run.
  engine.models.script([...calls.map(([tool, input]) => [{ tool, input }]), [{ text: 'Done.' }]]);
  // Held open over the whole run, so that the edit of this file meets a lock that does not go
  // away.
  const held = openSync(join(engine.folder, 'held'), constants.O_RDWR | constants.O_CREAT | sharedWithNobody);
  const sessionId = await engine.newSession('acceptEdits');
  const run = engine.run(sessionId, 'work', { mode: 'acceptEdits' });
  assert.equal((await run.done()).reason, 'success');
  closeSync(held);
  assert.equal(readFileSync(file, 'utf8'), 'first line\r\nsecond\r\nthird\r\n');
  return run;
}

// Stands at the end because roles and tests use constants that are declared below them, such as
// sharedWithNobody. A role that started further up would find them not yet initialised.
if (role === undefined) runSuite();
else roles[role]!();
