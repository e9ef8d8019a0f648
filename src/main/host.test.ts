/*
 * Starts the real host on a `FakeShell` and plays everything around it: the page through
 * `shell.message`, the window through `emit`, and the engine through `say` and `exit`. What the
 * host does is read from what the fakes have recorded and from the log file on disk. Most tests
 * begin with `startReady`, which brings the engine to its ready state. The tests that need a Unix
 * shell run real commands and are left out on Windows.
 */
import { mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { FakeShell, FakeWindow } from '../../testing/fake-shell.ts';
import { startHost } from './host.ts';

let shell: FakeShell;

beforeEach(() => {
  shell = new FakeShell(mkdtempSync(join(tmpdir(), 'oru-host-')));
});
afterEach(() => {
  // One test switches to fake timers. Without this, those after it would wait on a clock that
  // stands still.
  vi.useRealTimers();
  rmSync(shell.appData, { recursive: true });
});

/**
 * Reads the file anew at each call, so it can be polled inside `waitFor`.
 */
const log = () => readFileSync(join(shell.appData, 'oru-windows', 'logs', 'main.log'), 'utf8');

/**
 * Plays the engine's part of a start up to its ready message. `received` is emptied at the end, so
 * that a test sees only the messages it causes itself.
 */
async function startReady() {
  await startHost(shell, '/program');
  const engine = shell.children[0]!;
  engine.spawned();
  engine.say({ type: 'engine.ready', protocol: 67 });
  engine.received.length = 0;
  return { engine, window: shell.windows[0]! };
}

// Only the first language decides: 'en_GB' and ' EN' count as English despite region, case and
// space, while 'enm' does not, even with 'en' behind it. An empty list gives Korean.
test.each([
  [['en_GB', 'ko'], 'en-US'],
  [[' EN'], 'en-US'],
  [['enm', 'en'], 'ko'],
  [[], 'ko'],
])('a system in %j', async (languages, chosen) => {
  shell.languages = languages;
  await startHost(shell, '/program');
  const engine = `oru-engine ${join('/program', 'engine.js')}`;
  // The order matters too: the language is chosen before the shell is ready, and the engine starts
  // after the window.
  expect(shell.happened).toEqual([`language ${chosen}`, 'ready', 'window', engine]);
});

test('a second instance ends without a window, and the first comes to the front', async () => {
  const { window } = await startReady();
  shell.secondInstance();
  expect(window.broughtToFront).toBe(1);

  // Shares the data folder with the first but does not get the lock. It exits with 0 before it has
  // even chosen a language.
  const second = new FakeShell(shell.appData);
  second.firstInstance = false;
  await startHost(second, '/program');
  expect(second).toMatchObject({ ended: 0, happened: [] });
});

test('the page talks to the engine through the host, and no other page does', async () => {
  const { engine, window } = await startReady();
  const request = { type: 'run.cancel', runId: 'r1' };
  // Has the same options as the main window, so it can be told apart only by being another object.
  // A null sender is refused in the same way.
  const stranger = new FakeWindow(window.options);
  shell.pickedFolder = '/work';
  for (const sender of [stranger, null]) {
    shell.message('engine.request', [request], sender);
    expect(await shell.message('appInfo', [], sender)).toBeNull();
    expect(await shell.message('newSessionFolder', [], sender)).toBeNull();
  }
  expect(engine.received).toEqual([]);

  // A number as `runId` does not fit the request, so the host logs it and passes nothing on. The
  // valid request after it is the only one that the engine gets.
  shell.message('engine.request', [{ ...request, runId: 1 }]);
  expect(log()).toMatch(/ engine request dropped\n$/);
  shell.message('engine.request', [request]);
  expect(engine.received).toEqual([request]);
  expect(await shell.message('appInfo', [])).toMatchObject({ version: '1.2.3', jobObject: false });
  expect(await shell.message('newSessionFolder', [])).toBe('/work');
  window.focused = true;
  expect(await shell.message('windowFocused', [])).toBe(true);

  window.pushed.length = 0;
  const output = { type: 'sessions.rows', sessions: [] };
  engine.say(output);
  window.emit('loaded');
  engine.exit(null);
  // The engine's output comes first. The load then pushes all current states in a fixed order, and
  // the exit adds the last entry.
  expect(window.pushed).toEqual([
    ['engine.onOutput', output],
    ['engine.onState', { kind: 'ready', protocol: 67 }],
    ['account.onState', expect.objectContaining({ phase: 'signedOut' })],
    ['connection.onStatus', null],
    ['update.onView', expect.objectContaining({ current: '1.2.3', notice: null })],
    ['engine.onState', { kind: 'stopped', code: null }],
  ]);
});

test.skipIf(process.platform === 'win32')(
  'commands of the engine run in a terminal that the page types into, or unseen in pipes',
  async () => {
    const { engine, window } = await startReady();
    const order = {
      type: 'command.start',
      sessionId: 's1',
      cwd: tmpdir(),
      timeoutMs: 20_000,
      sandbox: false,
    };
    engine.say({ ...order, id: 'pipe1', command: 'echo unseen; sleep 20', pipe: true });
    engine.say({ ...order, id: 'cmd1', command: 'read name; echo "hello $name"' });
    // Typed text is addressed to the session, not to a command. `read name` takes the line, which
    // gives 'hello oru'.
    shell.message('agent.input', ['s1', 'oru\n']);
    // Other records may carry the same id. The one with `raw` holds the result.
    const result = (id: string) => engine.received.find(record => record.id === id && 'raw' in record);
    await vi.waitFor(() => expect(result('cmd1')).toMatchObject({ outcome: { kind: 'exited', code: 0 } }));
    expect(result('cmd1')!.raw).toContain('hello oru');
    expect(window.pushed).toContainEqual(['agent.onView', { kind: 'end', line: '끝남', sessionId: 's1' }]);

    // The command would sleep for 20 seconds, so the quick end must come from this message, and
    // the outcome is 'cancelled'. What it had printed before is still in the result.
    engine.say({ type: 'command.stop', id: 'pipe1' });
    await vi.waitFor(() =>
      expect(result('pipe1')).toMatchObject({ raw: 'unseen\n', outcome: { kind: 'cancelled' } }),
    );
    // Looks through everything pushed to the page, since the output of a piped command must not
    // appear there at all.
    expect(JSON.stringify(window.pushed)).not.toContain('unseen');
  },
);

test.skipIf(process.platform === 'win32')(
  'what belongs to a page or an engine that is gone does not run on unseen',
  async () => {
    const { engine, window } = await startReady();
    const runs = (kind: string, ...ids: string[]) => {
      for (const runId of ids) engine.say({ type: 'run.event', runId, event: { kind } });
    };
    // Counts the terminals that have ended, by their lines in the log.
    const shells = () => log().match(/ terminal exit /g)?.length ?? 0;
    runs('session', 'r1', 'r2');
    // r1 is finished, so r2 is the only run left that a new page could leave behind.
    runs('done', 'r1');
    shell.message('terminal.start', [1, 80, 24, tmpdir()]);
    window.emit('loaded');
    // The first load is the page's own start, so nothing is cancelled. Only the second load means
    // that an earlier page is gone.
    expect(engine.received).toEqual([]);
    window.emit('loaded');
    expect(engine.received).toEqual([{ type: 'run.cancel', runId: 'r2' }]);
    // The new page counts its shells from one again.
    shell.message('terminal.start', [1, 80, 24, tmpdir()]);
    // Both shells were started as number 1. The second start must not be refused because of the
    // first.
    expect(log().match(/ terminal start /g)).toHaveLength(2);
    // The count stays at one because the shell of the new page goes on.
    await vi.waitFor(() => expect(shells()).toBe(1));

    const order = {
      type: 'command.start',
      sessionId: 's1',
      cwd: tmpdir(),
      timeoutMs: 20_000,
      sandbox: false,
    };
    engine.say({ ...order, id: 'cmd1', command: 'cat' });
    engine.say({ ...order, id: 'pipe1', command: 'sleep 20', pipe: true });
    engine.exit(null);
    // Neither command would end by itself this soon: `cat` waits for input and the other sleeps.
    // The engine's exit has to end them.
    await vi.waitFor(() => expect(log()).toMatch(/ agent command exit .*cmd1/));
    await vi.waitFor(() => expect(log()).toMatch(/ pipe command exit .*pipe1/));
    window.close();
    // The remaining shell ends with the window, which makes two.
    await vi.waitFor(() => expect(shells()).toBe(2));
  },
);

test('a page that has crashed comes again, but not over and over', async () => {
  const { window } = await startReady();
  for (const _time of [1, 2]) window.emit('pageGone', 'oom');
  await vi.waitFor(() => expect(window.reloads).toBe(1));
  // Both crashes are logged, though only one led to a reload.
  expect(log()).toMatch(/( renderer gone oom\n.*){2}$/);
});

test('the system browser opens links to the web and nothing else', async () => {
  const { window } = await startReady();
  // The scheme is compared without regard to case, and the address is opened just as it was given.
  for (const address of ['HTTPS://a.example/', 'file:///etc/passwd', 'oru:x', 'http://b']) {
    window.emit('openWindow', address);
  }
  expect(shell.openedAddresses).toEqual(['HTTPS://a.example/', 'http://b']);
});

test('a quit waits for the engine, however often it is asked for, and a start meanwhile comes after it', async () => {
  const { engine, window } = await startReady();
  // While the window is open, another start only brings it to the front, so no restart is noted
  // yet.
  shell.secondInstance();
  expect(shell.restarts).toBe(0);
  window.close();
  shell.quit();
  for (const _time of [1, 2]) shell.secondInstance();
  expect(shell.restarts).toBe(1);
  // Closing the window asks for a quit as well, so there were two requests, but the engine is
  // asked to end its work only once.
  expect(engine.received).toEqual([{ type: 'host.endDispatch', id: 'end1', quit: true }]);
  expect(shell.ended).toBeNull();
  // The quit goes on only after an answer with the same id. Then the engine gets its shutdown
  // message as the last one and is killed.
  engine.say({ type: 'engine.dispatchEnded', id: 'end1' });
  await vi.waitFor(() => expect(shell.ended).toBe('quit'));
  expect(engine.received.at(-1)).toEqual({ type: 'host.shutdown' });
  expect(engine.killed).toBe(true);
  expect(log()).toMatch(/ cleaned up before quit \d+\n.* quit\n$/);
});

test('an engine that never answers delays the quit by six seconds', async () => {
  const { engine } = await startReady();
  // Switched on only after the start, which thus runs on real timers.
  vi.useFakeTimers();
  shell.quit();
  await vi.advanceTimersByTimeAsync(5_999);
  expect(shell.ended).toBeNull();
  // The one millisecond that completes the six seconds.
  await vi.advanceTimersByTimeAsync(1);
  expect(shell.ended).toBe('quit');
  expect(engine.killed).toBe(true);
});

test("at the end of the user's session all is done when the listener returns", async () => {
  const { engine, window } = await startReady();
  window.emit('sessionEnd');
  // There is no `await` between the event and these checks, so the host must have finished within
  // the listener. The engine is not asked to end its dispatch first, as nobody could wait for the
  // answer.
  expect(engine.received).toEqual([{ type: 'host.shutdown' }]);
  expect(engine.killed).toBe(true);
});

test('a window whose page cannot be loaded is shown all the same', async () => {
  // Only the next load fails, which is the one of the window that `startReady` opens.
  vi.spyOn(FakeWindow.prototype, 'load').mockRejectedValueOnce(new Error('ERR_FAILED'));
  const { window } = await startReady();
  expect(window.shown).toBe(true);
  expect(log()).toContain(' page load failed Error: ERR_FAILED\n');
});
