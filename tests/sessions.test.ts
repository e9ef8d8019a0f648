/*
 * Takes sessions through queueing, compacting, clearing, copying, deleting and a restart, all in
 * the real window. The tests share the variable app, which beforeEach fills and afterEach
 * disposes. After a reopen it has to be assigned again, and the page has to be taken from the new
 * object. The two tests with large amounts close the application, write into its data folder with
 * a SessionStore and open it on what they wrote.
 */
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { SessionStore } from '../src/engine/sessions/store.ts';
import { answer } from '../testing/answer.ts';
import { newSession, type OpenApplication, openApplication, send } from '../testing/application.ts';

let app: OpenApplication;
beforeEach(async () => {
  app = await openApplication();
  app.page.setDefaultTimeout(5000);
});
afterEach(() => app.dispose());

const row = (page: Page, text: string) => page.locator('#session-list [role=option]', { hasText: text });
const transcript = (page: Page, text: string) => page.locator('#messages', { hasText: text });
/**
 * A copied session has the same name as its source, so the first of the matching rows is taken.
 */
const menu = async (page: Page, session: string, item: string) => {
  await row(page, session).first().click({ button: 'right' });
  await page.getByRole('menuitem', { name: item }).click();
};
const askFirst = (page: Page) => page.locator('#chat-mode').selectOption('default');

test('several sessions at work, each in its folder', async () => {
  const { page, models } = app;
  const shop = await newSession(app, 'web-shop');
  await askFirst(page);
  models.script([
    [{ tool: 'Write', input: { file_path: 'prices.txt', content: '12,000원' } }],
    [{ text: 'The prices stand in the file, and that is all.' }],
  ]);
  await send(page, 'write the prices');
  await page.locator('.approval').waitFor();
  // The approval is still open, so this message cannot start a turn and has to show up in the
  // queue.
  await send(page, 'and then?');
  await page.locator('#queue-list', { hasText: 'and then?' }).waitFor();

  // Another session works meanwhile.
  const docs = await newSession(app, 'docs');
  await send(page, '!pwd');
  await transcript(page, docs).waitFor();
  // The approval was left open while the other session worked; it must still be there to be
  // answered after coming back.
  await row(page, 'web-shop').click();
  await answer(page);
  await transcript(page, 'that is all').waitFor();
  expect(readFileSync(join(shop, 'prices.txt'), 'utf8')).toBe('12,000원');

  // The answer stands there before its run is over, and until then no conversation is compacted.
  await page.locator('#send:not(.stop)').waitFor();
  await send(page, '/compact');
  await transcript(page, '대화를 새 세션으로 압축했습니다').waitFor();
  await send(page, '/clear');
  await transcript(page, '이전 대화는 휴지통에 있고').waitFor();
  await menu(page, 'docs', '복사해 이어 가기');
  await expect.poll(() => row(page, 'docs').count()).toBe(2);
  await menu(page, 'docs', '세션 닫기');
  await menu(page, 'docs', '세션 지우기…');
  await page.locator('#session-delete-dialog').getByRole('button', { name: '휴지통으로 옮기기' }).click();
  await expect.poll(() => row(page, 'docs').count()).toBe(1);
});

test('what is always allowed in a project, and work that a quit interrupted, go on after a restart', async () => {
  const { page, models } = app;
  await newSession(app, 'web-shop');
  await askFirst(page);
  const run = (command: string) => [{ tool: 'PowerShell', input: { command } }];
  // The first command needs an answer, and the second, cat, keeps running, so that the quit below
  // finds a turn at work.
  models.script([run('touch made-once'), run('cat')]);
  await send(page, 'run it');
  await answer(page, '이 프로젝트에서');
  await expect.poll(() => app.pids('cat')).not.toEqual([]);
  await send(page, 'then this');
  await page.locator('#queue-list', { hasText: 'then this' }).waitFor();
  await page.locator('#prompt').fill('half a thou');
  await app.close();

  app = await app.reopen();
  await row(app.page, 'run it').dblclick();
  // The queued message and the unfinished draft come back together in the box, the queued one
  // first, with a line break between them.
  await expect.poll(() => app.page.inputValue('#prompt')).toBe('then this\nhalf a thou');
  // The same command as before the restart, this time without a call of answer: if the permission
  // were lost, the closing text would not come.
  models.script([run('touch made-once'), [{ text: 'Done without a question.' }]]);
  await send(app.page, 'go on');
  await transcript(app.page, 'Done without a question.').waitFor();
});

test('2,000 sessions of one day hold up nobody', async () => {
  const folder = await newSession(app, 'web-shop');
  await app.close();
  const store = new SessionStore(app.dataDir);
  // Written straight into the store, since making 2,000 sessions through the window would take far
  // too long.
  for (let count = 0; count < 2_000; count += 1) store.create(folder, 'practice-1', 'default');
  app = await app.reopen();
  const { page, models } = app;
  await row(page, 'web-shop').first().dblclick();
  await page.locator('#session-list .session-row.open').waitFor();
  await page.evaluate(() => {
    const watched = globalThis as unknown as { pauses: number[] };
    // Starts with a zero because Math.max of an empty list is -Infinity. The observer adds the
    // length of each long task that comes after it.
    watched.pauses = [0];
    new PerformanceObserver(list =>
      watched.pauses.push(...list.getEntries().map(({ duration }) => duration)),
    ).observe({ type: 'longtask' });
  });
  models.script([[{ text: 'Hello to all.' }]]);
  await send(page, 'hello');
  await transcript(page, 'Hello to all.').waitFor();
  await page.locator('#session-list', { hasText: 'hello' }).waitFor();
  const pauses = await page.evaluate(() => (globalThis as unknown as { pauses: number[] }).pauses);
  expect(Math.max(...pauses)).toBeLessThan(200);
});

test('a session of 200 screenshots is shown at the start', async () => {
  const folder = await newSession(app, 'web-shop');
  const pixels = await app.page.screenshot();
  // The zero bytes stand behind the end of the picture, where a PNG decoder no longer reads. They
  // only add weight: 700,000 bytes are over 933,000 characters in base64, so 200 records hold more
  // than 186 million.
  const data = Buffer.concat([pixels, Buffer.alloc(700_000)]).toString('base64');
  await app.close();
  const store = new SessionStore(app.dataDir);
  // A minute ahead, so that this session is newer than the one made through the window. After the
  // reopen nothing is clicked, and its pictures are expected all the same.
  const later = new Date(Date.now() + 60_000);
  const { id } = store.create(folder, 'practice-1', 'default', later);
  for (let count = 0; count < 200; count += 1) {
    store.append(id, { type: 'user', blocks: [{ type: 'image', media_type: 'image/png', data }] });
  }
  app = await app.reopen();
  const last = app.page.locator('#messages img').last();
  const width = () => last.evaluate(picture => (picture as HTMLImageElement).naturalWidth);
  // naturalWidth is 0 until the picture is decoded, so this also proves that the last image has
  // really loaded.
  await expect.poll(width).toBe(1_280);
});
