/*
 * Checks that a repeated prompt keeps running while another session is shown, and again after the
 * application has restarted. Nobody waits half an hour: the page's clock is set ahead, and the
 * test then watches the requests at the model server. The helpers take the application as an
 * argument because the test deals with two of them, one after the other.
 */
import { expect, onTestFinished, test } from 'vitest';
import { ended } from '../practice/application.ts';
import { newSession, type OpenApplication, openApplication, send } from '../testing/application.ts';

const row = ({ page }: OpenApplication, text: string) =>
  page.locator('#session-list [role=option]', { hasText: text });
const said = ({ page }: OpenApplication, text: string) =>
  page.locator('#messages', { hasText: text }).waitFor();
/**
 * Escape puts the notice away, so that it does not cover what is used next.
 */
const alert = async ({ page }: OpenApplication, text: string) => {
  await page.locator('#app-alert', { hasText: text }).waitFor();
  await page.keyboard.press('Escape');
};
/** The page's clock only: its timers go on as they are. */
const later = ({ page }: OpenApplication, minutes: number) =>
  page.clock.setFixedTime(Date.now() + minutes * 60_000);

test('a loop goes on out of sight and after a restart', async () => {
  const first = await openApplication();
  const { models, host } = first;
  await newSession(first, 'web-shop');
  models.script([[{ text: 'All is well.' }]]);
  await send(first.page, '/loop 30m how is it?');
  await alert(first, '루프 1: 매 30분');
  await said(first, 'All is well.');

  // Another session is now shown, so the loop in 'web-shop' has to run out of sight.
  await newSession(first, 'docs');
  models.script([[{ text: 'Still well.' }]]);
  // One minute past the interval of 30, so the next turn is due.
  await later(first, 31);
  // An earlier answer has to stand before the repeated prompt, which shows that the loop goes on
  // in its own conversation and not in a new one.
  await expect.poll(() => JSON.stringify(models.requests), { timeout: 15_000 }).toMatch(/well.+how is it/);
  await row(first, 'web-shop').click();
  await said(first, 'Still well.');
  await row(first, 'docs').click();

  // The window may be gone before it has answered for the key.
  await send(first.page, '/restart').catch(() => {});
  await ended(host);
  const second = await first.reopen();
  onTestFinished(() => second.dispose());
  await alert(second, '루프 1개를 다시 시작한 뒤에도 이어 갑니다');
  await second.page.locator('#chat-folder', { hasText: 'docs' }).waitFor();
  models.script([[{ text: 'And well again.' }]]);
  // Counted from the real time, not from the clock set before: 62 is 31 minutes beyond the first
  // jump, so one more turn is due.
  await later(second, 62);
  await expect
    .poll(() => JSON.stringify(models.requests), { timeout: 15_000 })
    .toMatch(/Still well.+how is it/);
  await row(second, 'web-shop').click();
  await said(second, 'And well again.');
}, 120_000);
