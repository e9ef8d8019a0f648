/*
 * Runs the shell in a real Chromium and looks at it from both sides. A bundled host program is
 * started as a child process whose printed lines tell what the shell reported, while Playwright
 * connects to the same browser through its debugging port and acts as the user. The tests share
 * one open host and run in order; the last group ends that host in several ways and opens a new
 * one after each. They rely on `/proc`, and so on Linux, to see which processes are left.
 */
import { type ChildProcess, spawn } from 'node:child_process';
import {
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { createInterface } from 'node:readline';
import { build } from 'esbuild';
import { type Browser, chromium, type Page } from 'playwright-core';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { killAll } from '../../../testing/kill-all.ts';

/**
 * Also the mark by which `processes` knows our processes: the host gets this path as an argument,
 * and the Chromium profile lies below it.
 */
const folder = mkdtempSync(join(tmpdir(), 'oru-shell-'));
const program = join(folder, 'host.js');

/**
 * The page tries what must fail: an inline script would set the title to "inline", and
 * `secret.js`, one folder above the page, would set it to "read". The title stays "oru" only if
 * neither runs.
 */
const files = {
  'secret.js': 'document.title = "read";',
  'bridge.js': 'globalThis.api = __oruTransport; delete globalThis.__oruTransport;',
  'child.js':
    'process.on("message", record => process.send(record)); process.on("disconnect", () => process.exit());',
  'page/page.html': `<!doctype html><meta charset="utf-8">
    <meta http-equiv="content-security-policy" content="default-src 'none'; script-src 'self'; frame-src 'self'">
    <title>oru</title><script>document.title = 'inline';</script>
    <a id="new" target="_blank" href="https://example.test/new">new</a>
    <a id="away" href="https://example.test/away">away</a>
    <iframe src="frame.html"></iframe><script src="page.js"></script><script src="..%2fsecret.js"></script>`,
  'page/frame.html': '<!doctype html><title>frame</title>',
  'page/page.js': 'globalThis.numbers = []; api.listen("number", (...args) => numbers.push(args));',
  'work/notes.txt': '',
  'work/inner/deep.txt': '',
};

type PageGlobals = {
  api: {
    call(path: string, args: unknown[]): Promise<unknown>;
    send(path: string, args: unknown[]): void;
  };
  numbers: unknown[][];
  __oruHost(kind: string, path: string, args: string): Promise<unknown>;
};

type Host = { child: ChildProcess; said: string[]; ended: Promise<number | null> };
type OpenHost = Host & { browser: Browser; page: Page };
const hosts: Host[] = [];

function startHost(): Host {
  const child = spawn(process.execPath, [program, folder], {
    stdio: ['ignore', 'pipe', 'inherit'],
  });
  const said: string[] = [];
  createInterface({ input: child.stdout }).on('line', line => said.push(line));
  // Listened for from the start, so that an exit is not missed however late a test awaits it. A
  // host killed by a signal gives null.
  const host = { child, said, ended: new Promise<number | null>(resolve => child.once('exit', resolve)) };
  hosts.push(host);
  return host;
}

async function openHost(): Promise<OpenHost> {
  const host = startHost();
  // The port file is read only after the host has said that the page is loaded; by then Chromium
  // has written it.
  await vi.waitFor(() => expect(host.said).toContain('loaded'), 15_000);
  // The first line holds the port, the second the path of the browser's socket.
  const [port, path] = readFileSync(join(folder, 'chromium', 'DevToolsActivePort'), 'utf8').split('\n');
  const browser = await chromium.connectOverCDP(`ws://127.0.0.1:${port}${path}`);
  return { ...host, browser, page: browser.contexts()[0]!.pages()[0]! };
}

/** Ids of the processes that work with our folder: the host and everything that belongs to its Chromium. */
function processes(): number[] {
  // Names that are no process ids, such as `self`, become NaN and drop out.
  const ids = readdirSync('/proc').map(Number).filter(Boolean);
  return ids.filter(id => {
    try {
      const command = readFileSync(`/proc/${id}/cmdline`, 'utf8');
      // Forked programs are found by their name, as their command line need not hold the folder.
      return command.includes(folder) || command.startsWith('oru-child');
    } catch {
      // The process may have ended between the listing and the read.
      return false;
    }
  });
}

let open: OpenHost;

beforeAll(async () => {
  for (const [name, text] of Object.entries(files)) {
    mkdirSync(dirname(join(folder, name)), { recursive: true });
    writeFileSync(join(folder, name), text);
  }
  // `playwright-core` stays out of the bundle, so the host has to find it in a `node_modules`
  // beside itself.
  symlinkSync(join(process.cwd(), 'node_modules'), join(folder, 'node_modules'), 'junction');
  await build({
    entryPoints: ['testing/chromium-host.ts'],
    outfile: program,
    bundle: true,
    platform: 'node',
    external: ['playwright-core'],
  });
  open = await openHost();
}, 30_000);

afterAll(async () => {
  // The open host gets a signal that it can act on, and is awaited, so that it closes its Chromium
  // before the folder goes. Whatever host is left after that is killed hard.
  open.child.kill();
  await open.ended;
  for (const { child } of hosts) child.kill('SIGKILL');
  rmSync(folder, { recursive: true, force: true, maxRetries: 10, retryDelay: 100 });
});

test('the page runs under its own policy, gets nothing from outside its folder and stays where it is', async () => {
  const { page, said } = open;
  expect(await page.title()).toBe('oru');
  await page.click('#away');
  await page.evaluate('location = "about:blank"');
  const reloads = `dispatchEvent(new KeyboardEvent('keydown', { code: 'F5', cancelable: true }))`;
  // `dispatchEvent` returns false when a listener has prevented the default, which here means that
  // F5 does not reload.
  expect(await page.evaluate(reloads)).toBe(false);
  await page.click('#new');
  await page.evaluate('open("https://example.test/opened")');
  // The click on `#new` came before this call, so once this line is there the other should be too.
  await vi.waitFor(() => expect(said).toContain('openWindow https://example.test/opened'));
  expect(said).toContain('openWindow https://example.test/new');
  // Navigating away is simply refused, not handed on as a new window.
  expect(said.filter(line => line.includes('away'))).toEqual([]);
  expect(open.browser.contexts()[0]!.pages()).toHaveLength(1);
  expect(page.url()).toBe('http://oru.localhost/page.html');
});

test('calls are answered, records arrive in order, and only the main page counts as a sender', async () => {
  const { page } = open;
  const preferred = ['shell', ['preferredLanguages']] as const;
  const answer = await page.evaluate(([path, args]) => {
    const { api } = globalThis as unknown as PageGlobals;
    // Sent before the call, so that the answer has to get through while 5,000 records are on their
    // way.
    api.send('count', [5000]);
    return api.call(path, [...args]);
  }, preferred);
  expect(answer).toBeInstanceOf(Array);
  await vi.waitFor(async () => expect(await page.evaluate('numbers.length')).toBe(5000), 5000);
  const numbers = (await page.evaluate('numbers')) as unknown[][];
  // The first argument of each record is its number, so a lost, doubled or swapped record breaks
  // the match with the index.
  expect(numbers.every(([number], index) => number === index)).toBe(true);
  expect(numbers[7]).toEqual([7, { text: '가' }]);

  // The embedded frame has no `api` of its own making, but it can reach the raw binding. The
  // answer is JSON text, hence the quotes inside the expected string.
  const foreign = page.frames()[1]!.evaluate(([path, args]) => {
    const { __oruHost } = globalThis as unknown as PageGlobals;
    return __oruHost('call', path, JSON.stringify(args));
  }, preferred);
  expect(await foreign).toBe('"foreign"');
});

const box = { message: 'Go on?', buttons: ['Yes', 'No'], defaultId: 0, cancelId: 1, checkboxLabel: 'Always' };
const work = join(folder, 'work');
const start = { defaultPath: work };
// Each case holds the arguments of the shell call, what the user does in the dialog, and the
// answer that the page gets. Closing the box counts as its `cancelId`, 1; Enter gives its
// `defaultId`, 0.
test.each<[string, unknown[], (dialog: Page) => Promise<unknown>, unknown]>([
  [
    'box, Enter',
    ['messageBox', box],
    d => d.keyboard.press('Enter'),
    { response: 0, checkboxChecked: false },
  ],
  [
    'box, Escape',
    ['messageBox', box],
    d => d.keyboard.press('Escape'),
    { response: 1, checkboxChecked: false },
  ],
  ['box, closed', ['messageBox', box], d => d.close(), { response: 1, checkboxChecked: false }],
  [
    'box, checked',
    ['messageBox', box],
    async d => {
      await d.check('#checkbox');
      await d.click('#button-1');
    },
    { response: 1, checkboxChecked: true },
  ],
  ['folder, Enter', ['pickFolder', start], d => d.keyboard.press('Enter'), work],
  ['folder, Escape', ['pickFolder', start], d => d.keyboard.press('Escape'), null],
  [
    'folder, walked to with the keyboard',
    ['pickFolder', start],
    async d => {
      await d.keyboard.press('ArrowDown');
      await d.keyboard.press('Enter');
      // The first Enter only walks into the folder. The second must wait until the path has
      // changed, or it could act on the old one.
      await d.waitForFunction('document.querySelector("#path").value.endsWith("inner")');
      await d.keyboard.press('Enter');
    },
    join(work, 'inner'),
  ],
  [
    'folder, mistyped and mended',
    ['pickFolder', start],
    async d => {
      await d.fill('#path', 'iner');
      await d.click('#choose');
      // The wrong name leaves the dialog open with a message. The bare name `inner` is then
      // resolved against the folder shown.
      await d.waitForSelector('#problem');
      await d.fill('#path', 'inner');
      await d.click('#choose');
    },
    join(work, 'inner'),
  ],
  [
    'files',
    ['pickFiles', { ...start, multiple: true }],
    async d => {
      await d.check('text=notes.txt');
      await d.keyboard.press('Enter');
    },
    [join(work, 'notes.txt')],
  ],
])('dialog: %s', async (_name, args, act, expected) => {
  // Not awaited yet: the answer comes only once the dialog is done. The wait for its page begins
  // in the same turn, so the event cannot slip by.
  const answer = open.page.evaluate(
    shellArgs => (globalThis as unknown as PageGlobals).api.call('shell', shellArgs),
    args,
  );
  const dialog = await open.browser.contexts()[0]!.waitForEvent('page');
  await dialog.waitForLoadState();
  await act(dialog).catch(error => {
    // The last key may close it before it is let go.
    if (!dialog.isClosed()) throw error;
  });
  expect(await answer).toEqual(expected);
});

test('a program of ours gets records with their structure', async () => {
  await vi.waitFor(() => expect(open.said).toContain('child echoed'), 5000);
});

test('a second start tells the first and ends', async () => {
  // It runs on the same folder, and so on the same profile as the open host, which is why it gives
  // way with code 0.
  expect(await startHost().ended).toBe(0);
  await vi.waitFor(() => expect(open.said).toContain('second'));
});

// The lines listed are the ones the host must have printed, in any order and among others. A host
// killed with SIGKILL cannot print, so nothing is asked of it.
test.each<[string, (host: OpenHost) => unknown, string[]]>([
  ['its window is closed', ({ page }) => page.close(), ['closed', 'quit']],
  ['it is asked to end', ({ child }) => child.kill('SIGTERM'), ['quit']],
  ['it is killed hard', ({ child }) => child.kill('SIGKILL'), []],
  [
    'Chromium is killed hard',
    ({ child }) => killAll(processes().filter(id => id !== child.pid)),
    ['closed', 'quit'],
  ],
])('nothing is left when %s, and it starts again', async (_name, end, said) => {
  await end(open);
  await open.ended;
  // The host's exit alone is not enough: Chromium and the forked programs must go too, even after
  // a hard kill.
  await vi.waitFor(() => expect(processes()).toEqual([]), 5000);
  expect(open.said).toEqual(expect.arrayContaining(said));
  await open.browser.close().catch(() => {});
  // Starting on the same folder shows that nothing left in the profile blocks the next start, and
  // gives the next case its host.
  open = await openHost();
});
