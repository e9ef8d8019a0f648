/*
 * Runs the Electron shell and the browser pane against a fake Electron, which lets the tests fire
 * events at pages and look at what came of them. One shell, one window and one page of the web are
 * made while the module loads, and nearly all tests share them. The order of the tests therefore
 * matters: some count the pages made so far, and some leave changes behind in the shared fakes.
 */
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setImmediate as nextTurn } from 'node:timers/promises';
import { setFlagsFromString } from 'node:v8';
import { runInNewContext } from 'node:vm';
import { afterAll, expect, test, vi } from 'vitest';
import {
  app,
  ipcMain,
  Notification,
  pages,
  protocol,
  utilityProcess,
} from '../../../testing/fake-electron.ts';
import type { PictureName } from '../../shared/stored-pictures.ts';
import { BrowserPaneManager } from '../browser/browser-pane-manager.ts';
import { openHostLog } from '../log.ts';
import { createElectronShell } from './electron.ts';

// Vitest moves this above the imports, so the shell gets the fake as well. It is the same module
// that the tests import by its path, so both sides see the same app and the same pages.
vi.mock('electron', () => import('../../../testing/fake-electron.ts'));

const folder = mkdtempSync(join(tmpdir(), 'oru-electron-'));
afterAll(() => rmSync(folder, { recursive: true }));

/** The window, and a page of the web in it, as the host makes them. */
const shell = createElectronShell(join(folder, 'practice'));
const options = {
  title: 'oru',
  width: 1280,
  height: 800,
  minWidth: 900,
  minHeight: 560,
  background: '#000000',
  pageFolder: join(import.meta.dirname, '..', '..', 'renderer'),
  page: 'page.html',
  // Only number 2 has a picture, whatever the rest of the name says. A 404 for a path ending in 2
  // thus comes from the check of the path, not from here.
  readPicture: async ({ number }: PictureName) =>
    number === 2 ? { body: Buffer.from('pixels'), mediaType: 'image/png' } : null,
  bridge: '/program/bridge.js',
};
const window = shell.createWindow(options);
const browser = new BrowserPaneManager({
  shell,
  platform: 'posix',
  // With these two, paths of the project are taken as written, and /work/shop need not exist on
  // the disk.
  exists: () => true,
  realPath: path => path,
  state: () => {},
  toggle: () => {},
  log: () => {},
});
// Makes the second page, so it has to come before the pages are taken apart below: the window's
// own is first, the one of the web second.
browser.go('s', '/work/shop', 'index.html');
const [own, web] = pages as [(typeof pages)[number], (typeof pages)[number]];

test('every page is made in the sandbox, and each has a storage of its own', () => {
  expect(app.sandboxed).toBe(true);
  expect(pages).toHaveLength(2);
  expect(web.storage).not.toBe(own.storage);
});

test.each([
  'media',
  'geolocation',
  'notifications',
  'openExternal',
  'clipboard-read',
  'fileSystem',
  'local-fonts',
])('nobody is given "%s", except for the fonts of the font picker', permission => {
  expect(web.storage.gives(web, permission)).toBe(false);
  expect(own.storage.gives(own, permission)).toBe(permission === 'local-fonts');
  // The window's storage alone is not enough: asked on behalf of the other page, it refuses even
  // the fonts.
  expect(own.storage.gives(web, permission)).toBe(false);
});

test.each([
  ['https://example.com/', true],
  ['file:///work/shop/a.html', true],
  ['file:///etc/passwd', false],
  ['mailto:kim@example.com', false],
  ['oru://page/page.html', false],
])('the window leads nowhere; a page of the web leads to %s: %s', async (url, allowed) => {
  // A redirect is checked like a navigation; otherwise an allowed address could lead on to a
  // forbidden one.
  for (const event of ['will-frame-navigate', 'will-redirect']) {
    expect(own.tries(event, { url, isMainFrame: true })).toBe(false);
    expect(web.tries(event, { url, isMainFrame: true })).toBe(allowed);
  }
  expect([own.opensWindow(url), web.opensWindow(url)]).toEqual([false, false]);
  // Reading is judged apart from navigating: of these addresses only the file outside the project
  // is refused, while mailto: is merely no place to go to.
  expect(web.storage.reads(url)).toBe(!url.startsWith('file:///etc'));
});

test('pages embed no others, download nothing and get no device and no certificate', () => {
  expect([own.tries('will-attach-webview'), web.tries('will-attach-webview')]).toEqual([false, false]);
  const prevented = vi.fn();
  web.storage.emit('will-download', { preventDefault: prevented });
  expect(prevented).toHaveBeenCalled();
  expect(browser.state('s').failure).toContain('내려받기는');
  const choose = vi.fn();
  expect(web.tries('select-bluetooth-device', {}, [{ deviceId: 'lock' }], choose)).toBe(false);
  // The callback has to be called even for a refusal, or the page's request would stay open. The
  // device on offer is not chosen.
  expect(choose).toHaveBeenCalledExactlyOnceWith('');
  const give = vi.fn();
  const event = { preventDefault: vi.fn() };
  app.emit('select-client-certificate', event, web, 'https://example.com/', [{ subjectName: 'kim' }], give);
  // Left to itself, Electron would send the first certificate that fits. Stopping the event and
  // calling back without one sends none.
  expect(event.preventDefault).toHaveBeenCalled();
  expect(give).toHaveBeenCalledExactlyOnceWith();
});

test('what the user types stays where he types it while the page beside it loads', async () => {
  // The focus is given before the page loads, so the check at the end would notice if loading had
  // taken it away.
  own.focus();
  browser.open('s', '/work/shop', 'http://localhost/');
  await vi.waitFor(() => expect(web.getURL()).toBe('http://localhost/'));
  expect(own.isFocused()).toBe(true);
  expect(own.sleeps).toBe(false);
});

test.each([
  ['a page that is busy without end', { busy: true }],
  ['the answer to a form', { answersForm: true }],
])('%s is loaded anew', async (_name, state) => {
  const before = web.loaded.length;
  Object.assign(web, state);
  browser.nav('s', 'reload');
  // Waits up to five seconds instead of Vitest's usual one. Exactly one more load may appear.
  await vi.waitFor(() => expect(web.loaded).toHaveLength(before + 1), 5_000);
  // The fake page is shared, so its state is put back for the tests that follow.
  Object.assign(web, { busy: false, answersForm: false });
});

test.each([
  [
    ['canCut', 'canCopy', 'canPaste', 'canSelectAll'],
    ['잘라내기', '복사', '붙여넣기', '모두 선택'],
  ],
  [['canUndo', 'canCopy'], ['복사']],
  [[], []],
])('a right click where one %j offers %j', (can, labels) => {
  for (const page of [own, web]) {
    const entries = page.rightClick(...can);
    expect(entries.map(({ label }) => label)).toEqual(labels);
    for (const { click } of entries) (click as () => void)();
    // Each entry is clicked in turn, and the edits must match the abilities in order:
    // "canSelectAll" becomes "selectAll". Undo is left out because the menu never offers it. The
    // splice also empties the record for the next row.
    expect(page.edits.splice(0)).toEqual(
      can.filter(name => name !== 'canUndo').map(name => name[3]!.toLowerCase() + name.slice(4)),
    );
  }
});

test.each([
  ['timedOut', true],
  ['userCanceled', false],
])('a notification that was closed (%s) can still be clicked: %s', async (reason, kept) => {
  const clicked = vi.fn();
  shell.notify('oru', 'A new version is there.', clicked);
  Notification.last!.deref()!.emit('close', { reason });
  // What has just been looked at is kept until the turn is over.
  await nextTurn();
  // The flag affects only contexts made after it is set, so gc is fetched from a new one. A
  // notification that the shell no longer holds is collected here, its weak reference yields
  // nothing and the click reaches nobody; one that timed out must still be held and is clicked
  // once.
  setFlagsFromString('--expose-gc');
  runInNewContext('gc')();
  Notification.last!.deref()?.emit('click');
  expect(clicked).toHaveBeenCalledTimes(Number(kept));
});

test('the log tells why a program of ours has failed', async () => {
  const log = openHostLog(folder);
  const program = join(folder, 'program.js');
  writeFileSync(program, '');
  shell.fork(program, 'oru-engine');
  const report = JSON.stringify({
    header: { event: 'heap out of memory' },
    environmentVariables: { KEY: 'k' },
  });
  utilityProcess.last!.emit('error', 'FatalError', 'v8::Array', report);
  // The line has to end right after the event from the report's header, which shows that the
  // environment variables in the report stay out of the log.
  expect(readFileSync(log, 'utf8')).toMatch(/ oru-engine failed FatalError v8::Array heap out of memory\n/);
});

test('only an installed application works with the data of the user', () => {
  app.paths.appData = join(folder, 'own');
  // A shell is made for each case, first not installed, then installed. The folder of the user's
  // data has to be set by the time each has been made.
  const appData = [false, true].map(packaged => {
    app.isPackaged = packaged;
    const made = createElectronShell(join(folder, 'practice')).appData;
    expect(app.paths.userData).toBe(join(made, 'oru-windows'));
    return made;
  });
  app.isPackaged = false;
  expect(appData).toEqual([join(folder, 'practice'), join(folder, 'own')]);
});

test('a page may leave without asking, and one that has closed itself is opened anew', async () => {
  // False is what lets the page go: in Electron, stopping this event overrules the page's wish to
  // stay.
  expect(web.tries('will-prevent-unload')).toBe(false);
  const address = 'http://localhost:5173/';
  web.emit('did-navigate', {}, address);
  // The third page is made as soon as the old one is gone, but it loads nothing until the reload.
  // Until then the pane keeps the address and tells the failure.
  web.emit('destroyed');
  await vi.waitFor(() => expect(pages).toHaveLength(3));
  expect(browser.state('s')).toMatchObject({ url: address, failure: expect.stringContaining('closed') });
  browser.nav('s', 'reload');
  const anew = pages[2]!;
  await vi.waitFor(() => expect(anew.loaded).toEqual([address]));
  // The new page takes over the storage of the old one, and the rule against opening windows holds
  // for it, too.
  expect(anew.storage).toBe(web.storage);
  expect(anew.opensWindow(address)).toBe(false);
});

test("only the window's own page is a sender", () => {
  shell.handleCall('who', sender => sender.window);
  expect(ipcMain.receive('who', own, own.mainFrame)).toBe(window);
  expect(ipcMain.receive('who', web, web.mainFrame)).toBeNull();
  // A copy with the same fields is refused, so it is the frame itself that counts, not what it
  // looks like. The origin counts as well: the same frame is refused once it shows another site.
  expect(ipcMain.receive('who', own, { ...own.mainFrame })).toBeNull();
  own.mainFrame.origin = 'https://example.com';
  expect(ipcMain.receive('who', own, own.mainFrame)).toBeNull();
});

test('a box that closes by itself holds no window', async () => {
  const holds = async (more: object) =>
    (await shell.messageBox({ message: 'a', buttons: [], ...more })).response > 1;
  expect(await holds({})).toBe(true);
  // The signal never fires; that there is one is enough for the box to be made without a window.
  expect(await holds({ signal: new AbortController().signal })).toBe(false);
});

test('the page comes from its folder, under a strict policy, and is given pictures by their number alone', async () => {
  const page = await protocol.serve({ url: 'oru://page/page.html' });
  expect(await page.text()).toMatch(
    /Content-Security-Policy" content="default-src 'none'; script-src 'self';/,
  );
  const picture = 'picture/0f0e0d0c-0b0a-4908-8706-050403020100';
  const served = await protocol.serve({ url: `oru://page/${picture}/2?A` });
  expect([await served.text(), served.headers.get('content-type')]).toEqual(['pixels', 'image/png']);
  // In turn: a way out of the folder with encoded slashes, a wrong host for the page and for a
  // picture, a number without a picture, one part too many, a second spelling of the same number,
  // and names that are no picture's. The path is given to expect so that a failure tells which one
  // it was.
  for (const path of [
    'page/..%2f..%2fpackage.json',
    'other/page.html',
    `other/${picture}/2`,
    `page/${picture}/3`,
    `page/${picture}/2/2`,
    `page/${picture}/02`,
    'page/picture/../2',
    'page/picture/..%2f..%2fsessions/2',
  ]) {
    expect((await protocol.serve({ url: `oru://${path}` })).status, path).toBe(404);
  }
});

test('a window whose page is gone is shown all the same', async () => {
  const empty = shell.createWindow({ ...options, page: 'gone.html' });
  const ready = vi.fn();
  empty.on('readyToShow', ready);
  // The load has to resolve although there is no such page, and the window still has to become
  // ready, or it would stay hidden.
  await empty.load();
  expect(ready).toHaveBeenCalled();
});
