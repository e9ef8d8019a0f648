/*
 * Pins down how BrowserPaneManager treats pages, offers, user actions and agent actions, on a fake
 * shell instead of a real window. A test usually opens a page with the helper, then calls the
 * manager as the app would, or the callbacks in view.host as the web engine would. The results are
 * read from view.told, the list of what the view was made to do, and from the collected states.
 * These variables are shared by the whole module and built anew before each test.
 */
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { FakeShell, type FakeView } from '../../../testing/fake-shell.ts';
import type { BrowserState } from '../../shared/messages/browser.ts';
import type { PlatformKind } from '../../shared/paths.ts';
import { BrowserPaneManager } from './browser-pane-manager.ts';

let shell: FakeShell;
let states: BrowserState[];
let toggled: number;
let pages: BrowserPaneManager;

beforeEach(() => begin('posix'));

function begin(platform: PlatformKind) {
  shell = new FakeShell('/data');
  states = [];
  toggled = 0;
  pages = new BrowserPaneManager({
    shell,
    platform,
    exists: path => path === '/work/shop/index.html',
    // This folder reads as part of /work/shop but really lies in /home/kim, which lets the tests
    // tell the written path from the real one.
    realPath: path => path.replace('/work/shop/link', '/home/kim'),
    state: state => states.push(state),
    toggle: () => {
      toggled += 1;
    },
    log: () => {},
  });
}

/** Session s shows its page at that address. */
async function open(address: string): Promise<FakeView> {
  pages.open('s', '/work/shop', address);
  const view = shell.views[0]!;
  await vi.waitFor(() => expect(view.told).toContain(address));
  view.arrive(address);
  return view;
}

test('a page is asked about once, and not at all once the pane shows it', async () => {
  const page = { url: 'file:///work/shop/index.html', label: 'index.html', file: true };
  const server = { url: 'http://localhost:5173', label: 'server', file: false };
  expect(pages.offer('s', { ...page, url: 'javascript:alert(1)' })).toBe('skip');
  // What was offered is remembered per session, so session t is still asked after s.
  expect([pages.offer('s', page), pages.offer('s', page), pages.offer('t', page)]).toEqual([
    'ask',
    'skip',
    'ask',
  ]);
  const view = await open(`${server.url}/`);
  // The offered address lacks the final slash of the page's own and still counts as the same page.
  expect(pages.offer('s', server)).toBe('reload');
  await vi.waitFor(() => expect(view.told).toContain('reload'));
});

const shop = 'file:///work/shop';

// The rows cover in turn: a query after the file name does not matter; on win32 neither does upper
// or lower case; a fragment is ignored; a stylesheet the page never asked for is skipped; another
// HTML page is offered as a new one; and a file outside the page's folder is skipped even though
// the page has asked for it.
test.each<[platform: PlatformKind, page: string, asked: string, changed: string, answer: string]>([
  ['posix', `${shop}/a.html`, `${shop}/%EC%83%89%20.css?v=1`, `${shop}/%EC%83%89%20.css`, 'reload'],
  ['win32', 'file:///c:/shop/a.html', 'file:///c:/shop/App.js', 'file:///C:/Shop/app.js', 'reload'],
  ['posix', `${shop}/a.html#menu`, `${shop}/a.css`, `${shop}/a.html`, 'reload'],
  ['posix', `${shop}/a.html`, `${shop}/a.css`, `${shop}/b.css`, 'skip'],
  ['posix', `${shop}/a.html`, `${shop}/a.css`, `${shop}/b.html`, 'ask'],
  ['posix', `${shop}/a.html`, 'file:///etc/a.css', 'file:///etc/a.css', 'skip'],
])('on %s the page %s, which has asked for %s, meets a new %s: %s', async (platform, ...rest) => {
  const [address, asked, url, answer] = rest;
  begin(platform);
  const view = await open(address);
  const { mayRead } = view.host;
  mayRead(address, true);
  mayRead(asked);
  const change = { url, label: '', file: true };
  // The other session has no page that could use the file, so it is asked about an HTML page and
  // skips the rest.
  expect([pages.offer('s', change), pages.offer('other', change)]).toEqual([
    answer,
    url.endsWith('html') ? 'ask' : 'skip',
  ]);
  if (answer === 'reload') await vi.waitFor(() => expect(view.told).toContain('reload'));
  // Another page comes, which has asked for nothing yet.
  view.arrive('http://localhost/');
  mayRead('http://localhost/', true);
  // The files asked for belong to the page that asked. Once another page has arrived, a change to
  // one of them must not reload it.
  expect(pages.offer('s', change)).not.toBe('reload');
});

// The limit lies between 59 and 61 seconds after the last key, and it counts only while the page
// holds text. This keeps a change made by the agent from wiping out what the user is typing.
test.each<[string, seconds: number, holdsText: boolean, kept: boolean]>([
  ['holds text that was just typed', 59, true, true],
  ['holds text from before', 61, true, false],
  ['holds no text', 0, false, false],
])('a page that %s comes anew by itself or stays', async (_, seconds, holdsText, kept) => {
  // Only the performance clock is faked, so setTimeout in the tested code still runs in real time.
  vi.useFakeTimers({ toFake: ['performance'] });
  onTestFinished(() => void vi.useRealTimers());
  const url = 'http://localhost:5173/';
  const view = await open(url);
  view.answer = holdsText;
  // "Process" is the key name browsers give while an input method composes, as for Korean, and it
  // has to count as typing too.
  view.host.takesKey({ key: 'Process', code: 'KeyB', ctrl: false, shift: false, alt: false });
  vi.advanceTimersByTime(seconds * 1_000);
  const failure = () => states.at(-1)?.failure ?? null;
  expect(pages.offer('s', { url, label: '', file: false })).toBe('reload');
  // The offer is answered with "reload" either way. A kept page shows a message instead of
  // loading, and the user's own reload below goes through regardless of the text, which makes one
  // reload in all for the kept page and two for the others.
  await vi.waitFor(() => expect([view.told.at(-1) === 'reload', failure() !== null]).toEqual([!kept, kept]));
  pages.nav('s', 'reload');
  await vi.waitFor(() => expect(view.told.filter(told => told === 'reload')).toHaveLength(kept ? 1 : 2));
});

test('a page and what was offered go on with the conversation, and end with their session', async () => {
  const view = await open('http://localhost/');
  const page = { url: `${shop}/index.html`, label: '', file: true };
  pages.offer('s', page);
  pages.place('s', { x: 0, y: 0, width: 1, height: 1 });
  pages.tookOver('s', 't');
  // The view now belongs to t, so closing the old session must not close it.
  pages.close('s');
  expect(view.told).not.toContain('close');
  expect([pages.state('s').url, pages.state('t').url]).toEqual([null, 'http://localhost/']);
  // The memory of offers moved along too: t is not asked again about the page that s was offered,
  // while s starts afresh.
  expect([pages.offer('t', page), pages.offer('s', page)]).toEqual(['skip', 'ask']);
  view.arrive('http://localhost/b');
  expect(states.at(-1)).toMatchObject({ sessionId: 't', url: 'http://localhost/b' });
  pages.close('t');
  expect(view.told.slice(-2)).toEqual([null, 'close']);
  expect([pages.state('t').url, pages.offer('t', page)]).toEqual([null, 'ask']);
});

// A page within the session's folder may read that whole folder, and one outside it only its own
// folder. Paths are compared by whole folder names, after decoding and by their real place: shop2
// merely begins like shop, %2e%2e leads out of it, and link lies in /home/kim. A page opened
// through the link therefore reads beside itself but not in /work/shop.
test.each<[string, { [address: string]: boolean }]>([
  [
    'file:///work/shop/pages/a.html',
    {
      'file:///work/shop/b.js': true,
      'file:///work/shop2/b.js': false,
      'file:///work/shop/%2e%2e/b.js': false,
      'file:///work/shop/link/b.js': false,
    },
  ],
  [
    'file:///tmp/site/a.html',
    { 'file:///tmp/site/x/b.js': true, 'file:///tmp/b.js': false, 'file:///work/shop/b.js': false },
  ],
  ['file:///work/shop/link/a.html', { 'file:///work/shop/link/b.js': true, 'file:///work/shop/b.js': false }],
  ['http://localhost/', { 'file:///work/shop/b.js': false, 'https://example.com/b.js': true }],
])('what a page at %s reads and where it leads', async (address, rules) => {
  const { host } = await open(address);
  for (const [target, allowed] of Object.entries(rules)) {
    expect([target, host.mayRead(target), host.mayNavigate(target, false)]).toEqual([
      target,
      allowed,
      allowed,
    ]);
  }
  // These may fill a frame at most, never the whole view. The two extension addresses differ only
  // in the last letter of the id, so the id has to match in full.
  for (const [target, inFrame] of [
    ['about:blank', true],
    ['data:text/html,a', true],
    // Where the web engine shows a PDF file.
    ['chrome-extension://mhjfbmdgcfjbbpaeojofohoefgiehjai/index.html', true],
    ['chrome-extension://mhjfbmdgcfjbbpaeojofohoefgiehjaj/index.html', false],
    ['mailto:a@b', false],
  ] as const) {
    expect([host.mayNavigate(target, false), host.mayNavigate(target, true)]).toEqual([false, inFrame]);
  }
});

test.each(['http://localhost:5173/', 'http://127.0.0.1:5173/', 'file:///work/shop/index.html'])(
  'once the agent has acted, the page at %s reaches nobody new until the user loads it',
  async address => {
    const view = await open(address);
    const { mayRead, mayNavigate } = view.host;
    const reached = (...places: string[]) => places.filter(place => mayRead(place));
    // The font host becomes known by this request, which is why it has to come before the agent
    // acts.
    expect(reached(address, 'https://fonts.example/a.woff')).toHaveLength(2);
    pages.agentActs();
    // Another path, scheme or port on a known host stays open, and so does this computer under
    // each of its names here, even for a page from a file.
    const known = [
      'https://fonts.example/b.woff',
      'ws://localhost:5173/',
      'http://[::1]:3000/api',
      'data:,a',
    ];
    const strange = [
      'https://thief.example/?key',
      'wss://thief.example/',
      'https://fonts.example.thief.example/',
    ];
    expect(reached(...known, ...strange)).toEqual(known);
    expect(mayNavigate(strange[0]!, false) || mayNavigate(strange[0]!, true)).toBe(false);
    // Each host is named once, although thief.example was refused under two schemes.
    expect(states.at(-1)?.failure).toMatch(/막았습니다: thief\.example, fonts\.example\.thief\.example\. /);

    // The page comes anew by itself when the agent has changed it.
    view.told.length = 0;
    // A reload caused by the agent's change keeps the limits; only the user's reload further down
    // lifts them and clears the message.
    expect(pages.offer('s', { url: address, label: '', file: false })).toBe('reload');
    await vi.waitFor(() => expect(view.told).toEqual(['reload']));
    view.arrive(address);
    expect(reached(...strange)).toEqual([]);
    pages.nav('s', 'reload');
    await vi.waitFor(() => expect(view.told).toEqual(['reload', 'reload']));
    expect(states.at(-1)?.failure).toBeNull();
    expect(reached(...strange)).toEqual(strange);
  },
);

// Only the user's reload of the very page that was held back lets it reach the refused host later.
// Opening it again, reloading a page it has led to, or a change by the agent does not.
test.each<[how: string, comeAnew: (url: string) => unknown, trusted: boolean]>([
  ['when the user loads it anew', () => pages.nav('s', 'reload'), true],
  [
    'when the user loads another page anew that it has led to',
    () => {
      shell.views[0]!.arrive('http://localhost:3000/');
      pages.nav('s', 'reload');
    },
    false,
  ],
  ['when the user opens it again', url => pages.open('s', '/work/shop', url), false],
  ['when the agent changes it', url => pages.offer('s', { url, label: '', file: false }), false],
])('%s, a page goes on to reach whom it was kept from', async (_, comeAnew, trusted) => {
  const url = 'http://localhost:5173/';
  const view = await open(url);
  const { mayNavigate, changed } = view.host;
  const logIn = () => mayNavigate('https://login.example/', false);
  pages.agentActs();
  // This refusal is what the reload can later pardon. The thief's host was not refused before the
  // reload, so it stays barred in every case.
  expect(logIn()).toBe(false);
  view.told.length = 0;
  comeAnew(url);
  await vi.waitFor(() => expect([url, 'reload']).toContain(view.told.at(-1)));
  view.arrive(url);
  changed();
  pages.agentActs();
  expect([logIn(), mayNavigate('https://thief.example/', false)]).toEqual([trusted, false]);
});

// A load that the user started may fetch from new hosts even while agents act. Each of these three
// events ends that freedom.
test.each<[how: string, end: (view: FakeView, address: string) => void]>([
  [
    'it is there',
    view => {
      view.state.loading = false;
      view.host.changed();
    },
  ],
  ['ten seconds have gone by', () => vi.advanceTimersByTime(10_000)],
  ['the agent makes it come anew', (_, url) => pages.offer('s', { url, label: '', file: false })],
])('what the user opens or reloads loads whole while agents act, until %s', async (_, end) => {
  vi.useFakeTimers({ toFake: ['performance'] });
  onTestFinished(() => void vi.useRealTimers());
  const address = 'http://localhost:5173/';
  const view = await open(address);
  const { changed, mayRead, mayNavigate, openWindow } = view.host;
  pages.nav('s', 'reload');
  await vi.waitFor(() => expect(view.told).toContain('reload'));
  // What was still loading before has stopped.
  changed();
  view.state.loading = true;
  view.arrive(address);
  changed();
  pages.agentActs();
  expect([mayRead('https://cdn.example/react.js'), mayNavigate('https://video.example/', true)]).toEqual([
    true,
    true,
  ]);
  // The freedom covers what the page loads into itself, not where it goes: a new window or a move
  // of the whole view to a new host is refused even now.
  openWindow('https://thief.example/?key');
  expect(view.told).not.toContain('https://thief.example/?key');
  expect(mayNavigate('https://thief.example/?key', false)).toBe(false);

  end(view, address);
  // cdn.example was asked for during the free load and stays known afterwards.
  expect([mayRead('https://cdn.example/more.js'), mayRead('https://thief.example/?key')]).toEqual([
    true,
    false,
  ]);
});

test('a page that is held back ends before the user sees another, and pages of the web are free', async () => {
  const view = await open('http://localhost/');
  pages.agentActs();
  view.told.length = 0;
  pages.go('s', '/work/shop', 'https://example.com/');
  expect(view.host.mayRead('https://thief.example/?last-word')).toBe(false);
  // The old page is ended before the new address loads, so it cannot send anything in between, and
  // its refused request leaves no message on the next page.
  await vi.waitFor(() => expect(view.told).toEqual(['end', 'https://example.com/']));
  expect(states.at(-1)?.failure).toBeNull();
  view.arrive('https://example.com/');
  pages.agentActs();
  // A page of the web is not held back by the agent's action alone. Once it frames a page of this
  // computer, the limits apply to it as well, and the last check fails.
  expect(view.host.mayRead('https://cdn.example/')).toBe(true);
  // What the agent may have written there comes with it.
  expect(view.host.mayNavigate('http://localhost/', true)).toBe(true);
  expect(view.host.mayRead('https://thief.example/')).toBe(false);
});

test('a new window opens in the view itself, without a wider folder and never from the web to files', async () => {
  const view = await open('file:///work/shop/index.html');
  view.told.length = 0;
  const { openWindow, mayRead } = view.host;
  for (const target of ['file:///work/shop/b.html', 'file:///etc/hosts', 'oru:x', 'https://example.com/'])
    openWindow(target);
  // The file outside the folder and the unknown scheme are dropped silently, and the check below
  // shows that the attempt gave no right to read that file.
  expect(view.told).toEqual(['file:///work/shop/b.html', 'https://example.com/']);
  expect(mayRead('file:///etc/hosts')).toBe(false);
  view.arrive('https://example.com/');
  openWindow('file:///work/shop/b.html');
  expect(view.told).toHaveLength(2);
});

test('what went wrong is told until another page comes', async () => {
  const view = await open('http://localhost/');
  const failure = () => states.at(-1)?.failure;
  view.host.downloadRefused();
  expect(failure()).toBe('내려받기는 하지 않습니다. 기본 브라우저로 여세요');
  view.host.failed('ERR_TIMED_OUT', -7);
  expect(failure()).toBe('페이지를 열지 못했습니다 (ERR_TIMED_OUT)');
  view.host.failed('', -101);
  expect(failure()).toBe('페이지를 열지 못했습니다 (-101)');
  view.arrive('http://localhost/b');
  expect(failure()).toBeNull();
  // Spaces make this no valid host and no such file exists, so the text resolves to null and the
  // user is told, though the page stays.
  pages.go('s', '/work/shop', 'a b c');
  expect(failure()).toBe('열 수 없는 주소입니다');
  view.arrive('http://localhost/');
  pages.open('s', '/work/shop', 'http:');
  expect(failure()).toBe('열 수 없는 주소입니다');
});

test('one page is shown at a time, within its place', async () => {
  const view = await open('http://localhost/');
  pages.open('t', '/work/shop', 'http://localhost/t');
  const [, other] = shell.views;
  await vi.waitFor(() => expect(other!.told).toContain('http://localhost/t'));
  pages.place('s', { x: 10.4, y: 0, width: -5, height: 99.5 });
  pages.place('t', { x: 0, y: 0, width: 1, height: 1 });
  pages.place('unknown', { x: 0, y: 0, width: 1, height: 1 });
  // Numbers are rounded and a negative width becomes 0. The null means hidden: placing t hides s,
  // and placing a session without a page hides t. The first entry, the address, is cut off.
  expect(view.told.slice(1)).toEqual([{ x: 10, y: 0, width: 0, height: 100 }, null]);
  expect(other!.told.slice(1)).toEqual([{ x: 0, y: 0, width: 1, height: 1 }, null]);
});

// A web address goes to the system as it is, while a local file whose type could run is only
// pointed out in its folder.
test.each([
  ['http://localhost/a.exe', ['http://localhost/a.exe'], []],
  ['file:///work/shop/run.desktop', [], ['/work/shop/run.desktop']],
])('%s is opened by the system without being run', async (address, opened, shownInFolder) => {
  await open(address);
  await pages.external('s');
  expect([shell.openedAddresses, shell.shownInFolder]).toEqual([opened, shownInFolder]);
});

test('a page that is busy without end is ended before it is loaded anew', async () => {
  const view = await open('http://localhost/');
  view.stuck = true;
  view.told.length = 0;
  vi.useFakeTimers();
  pages.nav('s', 'reload');
  // The page is asked twice, with waits of 400 and 1600 milliseconds, so 3 seconds are enough to
  // find it stuck. The asynchronous advance lets promises settle between the two waits.
  await vi.advanceTimersByTimeAsync(3_000);
  vi.useRealTimers();
  expect(view.told).toEqual(['end', 'reload']);
  expect(states.at(-1)?.failure).toBe('페이지가 멈췄습니다 (killed). 새로 고치면 다시 엽니다');
});

// The place of the key decides, not its letter, so the shortcut also works while a Korean layout
// is active. Holding Alt as well makes it a different shortcut, which is left to the page.
test.each([
  [{ key: 'B', code: 'KeyB', alt: false }, true],
  [{ key: 'ㅠ', code: 'KeyB', alt: false }, true],
  [{ key: 'B', code: 'KeyB', alt: true }, false],
  [{ key: 'O', code: 'KeyO', alt: false }, false],
])('the key %o closes the pane: %s', async (pressed, taken) => {
  const { host } = await open('http://localhost/');
  expect(host.takesKey({ ...pressed, ctrl: true, shift: true })).toBe(taken);
  expect(toggled).toBe(Number(taken));
});
