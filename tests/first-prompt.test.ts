/*
 * Drives the whole application through its window: a prompt with a streamed answer, an engine that
 * is killed, and an engine that is frozen while the user quits. Each test gets a fresh application
 * in the shared variable app, and the hook after it disposes of whatever app holds by then. A test
 * that reopens must therefore assign the new application back, or the wrong one is disposed of.
 */
import { afterEach, beforeEach, expect, test } from 'vitest';
import { ended, followRestart } from '../practice/application.ts';
import {
  newSession,
  type OpenApplication,
  openApplication,
  send,
  stillRunning,
} from '../testing/application.ts';

let app: OpenApplication;
beforeEach(async () => {
  app = await openApplication();
});
afterEach(() => app.dispose());

test('a folder, a prompt, an answer that streams and ends, and nothing left after the close', async () => {
  const { page, models } = app;
  await newSession(app, 'web-shop');
  // The promise runs its executor at once, so goOn already resolves seen when the script is handed
  // over. The second half is held until the first has been read on the page, which one late
  // delivery could not pass.
  let goOn = () => {};
  const seen = new Promise<void>(resolve => {
    goOn = resolve;
  });
  models.script([[{ text: 'The first half' }, { until: seen }, { text: ' and the second.' }]]);
  await send(page, 'hello');
  const answer = page.locator('.msg.assistant').last();
  await expect.poll(() => answer.textContent()).toContain('The first half');
  goOn();
  await expect.poll(() => answer.textContent()).toContain('and the second.');
  await page.locator('#messages', { hasText: '완료' }).waitFor();

  // Taken while everything still runs; the poll after the close looks for these very ids. The
  // count keeps an empty list from passing.
  const pids = app.pids();
  expect(pids.length).toBeGreaterThan(2);
  await app.close();
  await expect.poll(() => stillRunning(pids), { timeout: 3_000 }).toEqual([]);
});

test('when the engine dies, the application starts again at a press, with what was written', async () => {
  const { page, host } = app;
  await newSession(app, 'web-shop');
  await page.fill('#prompt', '아직 다 못 쓴 글');
  process.kill(app.pids('oru-engine')[0]!, 'SIGKILL');
  await page.locator('#status-engine', { hasText: '엔진: 멈춤' }).waitFor();
  // Set up before the click, since the restart may come before the click returns.
  const restarts = followRestart(host);
  // The window may be gone before it has answered for the click.
  await page
    .getByRole('button', { name: '다시 시작' })
    .click()
    .catch(() => {});
  await ended(host);
  expect(restarts()).toBe(true);
  app = await app.reopen();
  await app.page.locator('#chat-folder', { hasText: 'web-shop' }).waitFor();
  await expect.poll(() => app.page.inputValue('#prompt')).toBe('아직 다 못 쓴 글');
});

test('an engine that hangs keeps nobody from quitting', async () => {
  await app.page.locator('#status-engine', { hasText: '엔진: 준비됨' }).waitFor();
  const pids = app.pids();
  // SIGSTOP freezes the process without ending it, so it can answer no request to leave.
  process.kill(app.pids('oru-engine')[0]!, 'SIGSTOP');
  const asked = performance.now();
  await app.close();
  await expect.poll(() => stillRunning(pids), { timeout: 3_000 }).toEqual([]);
  expect(performance.now() - asked).toBeLessThan(7_000);
});
