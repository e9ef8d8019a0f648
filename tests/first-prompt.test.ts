import { afterEach, beforeEach, expect, test } from 'vitest';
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

  const pids = app.pids();
  expect(pids.length).toBeGreaterThan(2);
  await app.close();
  await expect.poll(() => stillRunning(pids), { timeout: 3_000 }).toEqual([]);
});

test('an engine that dies is shown as stopped', async () => {
  await app.page.locator('#status-engine', { hasText: '엔진: 준비됨' }).waitFor();
  process.kill(app.pids('oru-engine')[0]!, 'SIGKILL');
  await app.page.locator('#status-engine', { hasText: '엔진: 멈춤' }).waitFor();
});

test('an engine that hangs keeps nobody from quitting', async () => {
  await app.page.locator('#status-engine', { hasText: '엔진: 준비됨' }).waitFor();
  const pids = app.pids();
  process.kill(app.pids('oru-engine')[0]!, 'SIGSTOP');
  const asked = performance.now();
  await app.close();
  await expect.poll(() => stillRunning(pids), { timeout: 3_000 }).toEqual([]);
  expect(performance.now() - asked).toBeLessThan(7_000);
});
