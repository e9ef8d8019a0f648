/*
 * Tests what the page gets from the process around it: file paths, a picture of the window,
 * preferences, a restart, and the handling of damaged files and managed settings. The tests call
 * the page's global oru directly and compare the outcome with the window, the files in the data
 * folder and the log. Files are damaged either before the application opens or while it is closed,
 * because the tests are about what happens at the start.
 */
import { mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { basename, join } from 'node:path';
import type { Page } from 'playwright-core';
import { expect, onTestFinished, test, vi } from 'vitest';
import { ended, followRestart } from '../practice/application.ts';
import type { DesktopApi } from '../src/shared/messages/desktop-api.ts';
import { newSession, openApplication } from '../testing/application.ts';

/**
 * For the type checker alone: the functions given to evaluate run in the page, where this global
 * exists.
 */
declare const oru: DesktopApi;

test('the window remembers, and a restart comes back to the session that was shown', async () => {
  const first = await openApplication();
  const { host, page } = first;
  const restarts = followRestart(host);
  const file = join(first.dataDir, 'settings.json');
  expect(await pathOfDropped(page, file)).toBe(file);
  expect(await page.evaluate(() => oru.images.pathOf(new Blob(['a'])))).toBe('');
  const png = await page.evaluate(() => oru.captureWindow());
  // A PNG file in base64 begins with these characters, because its first eight bytes are fixed.
  expect(png).toMatch(/^iVBORw0KGgo/);
  await page.evaluate(() => oru.prefs.set({ terminalWidth: 500 }));
  await newSession(first, 'web-shop');
  await newSession(first, 'payments');
  // 'payments' was made last, so going back to the older session makes the shown one and the
  // newest one differ. The check after the restart depends on that.
  await page.locator('#session-list [role=option]', { hasText: 'web-shop' }).click();
  await page.locator('#chat-folder', { hasText: 'web-shop' }).waitFor();
  await page.evaluate(() => oru.update.restart());
  expect(await ended(host)).toBe(0);
  expect(restarts()).toBe(true);

  const second = await first.reopen();
  onTestFinished(() => second.dispose());
  const preferences = await second.page.evaluate(() => oru.prefs.get());
  expect(preferences).toMatchObject({ terminalWidth: 500 });
  // Without a restart it would be the newest.
  await second.page.locator('#chat-folder', { hasText: 'web-shop' }).waitFor();
});

/** What the page is told of a file that the user has given it. */
async function pathOfDropped(page: Page, file: string): Promise<string> {
  // Script in a page cannot make a file that has a path on the disk. An input element is added so
  // that the DevTools protocol can put a real one into it.
  await page.evaluate(
    "document.body.append(Object.assign(document.createElement('input'), { type: 'file', id: 'given' }))",
  );
  const session = await page.context().newCDPSession(page);
  // The query needs a node id to start from, and the document's root supplies it.
  const { root } = await session.send('DOM.getDocument');
  const { nodeId } = await session.send('DOM.querySelector', { nodeId: root.nodeId, selector: '#given' });
  await session.send('DOM.setFileInputFiles', { nodeId, files: [file] });
  return page.evaluate("oru.images.pathOf(document.getElementById('given').files[0])");
}

test('whatever file is rubbish, the window opens and says what is missing, and the log names the file', async () => {
  let app = await openApplication();
  onTestFinished(() => app.dispose());
  await newSession(app, 'web-shop');
  await app.page.evaluate(() => oru.prefs.set({ terminalWidth: 500 }));
  // One session was made, so the first entry is its folder. The path stays relative to the data
  // folder, like the other names in the list.
  const session = join('sessions', readdirSync(join(app.dataDir, 'sessions'))[0]!);
  await app.close();
  // These four share one wording in the log. The preferences and the session's meta.json have
  // their own, so they are added separately.
  const named = ['settings.json', 'trusted_folders.json', 'agreed_settings.json', 'org-models.json'];
  const files = ['preferences.json', ...named, join(session, 'meta.json')];
  // Written while the application is closed, so nothing it saves on its way out can replace them.
  // A NUL byte and an unfinished string are not JSON.
  for (const file of files) writeFileSync(join(app.dataDir, file), '\0{"');
  app = await app.reopen();
  await app.page.locator('#status-engine', { hasText: '준비됨' }).waitFor();
  // org-models.json is looked for in the log alone; the others must also be named in the window,
  // with their full path.
  for (const file of files.filter(name => name !== 'org-models.json')) {
    await app.page.locator('#messages', { hasText: join(app.dataDir, file) }).waitFor();
  }
  const log = () => readFileSync(join(app.dataDir, 'logs', 'main.log'), 'utf8');
  for (const line of [
    'preferences unread, starting with the defaults',
    ...named.map(name => `file unread ${name}`),
    `engine error meta.json of session ${basename(session).slice(0, 8)} is damaged`,
  ]) {
    await expect.poll(log).toContain(line);
  }
});

test('nothing runs under broken settings of the administrator, and everything once they are mended', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'managed-'));
  // Vitest runs these hooks in reverse order: the application is disposed of first, then the
  // environment is restored, and the folder goes last, when nobody reads it.
  onTestFinished(() => rmSync(folder, { recursive: true }));
  const file = join(folder, 'managed-settings.json');
  writeFileSync(file, '{');
  // Has to be set before the application is opened, since a process gets its environment when it
  // starts.
  vi.stubEnv('ORU_MANAGED_SETTINGS', file);
  onTestFinished(() => void vi.unstubAllEnvs());
  const app = await openApplication();
  onTestFinished(() => app.dispose());
  const { page } = app;
  const problem = `config: invalid JSON in managed settings ${file}`;
  expect(await page.evaluate(() => oru.managedState())).toEqual({ problem, file });
  expect(app.pids('oru-engine')).toEqual([]);
  const screen = page.getByRole('alertdialog', { name: '관리자 설정을 쓸 수 없어 시작하지 않습니다' });
  const again = screen.getByRole('button', { name: '다시 확인' });
  expect(await screen.innerText()).toContain(problem);

  // Valid JSON, but not an object. The old message must go, while the screen stays and offers its
  // button again.
  writeFileSync(file, '[]');
  await again.click();
  await screen.getByText(problem).waitFor({ state: 'detached' });
  writeFileSync(file, '{}');
  // The wait begins before the click, because a page that loads quickly could otherwise be missed.
  const loaded = page.waitForEvent('load');
  await again.click();
  await loaded;
  expect(await screen.count()).toBe(0);
  await page.locator('#status-engine', { hasText: '준비됨' }).waitFor();
});
