/*
 * Covers work that outlives a single answer: goals that a judge checks, a background task, and a
 * compaction that hangs. Scripted model turns hold the work at a known point, and the tests then
 * press the buttons in the work rows and wait for the matching message. The helpers read the
 * shared variable app at the moment they are called, so they still work after a test has replaced
 * it by reopening.
 */
import { afterEach, beforeEach, expect, test } from 'vitest';
import { answer } from '../testing/answer.ts';
import { newSession, type OpenApplication, openApplication, send } from '../testing/application.ts';

let app: OpenApplication;
beforeEach(async () => {
  app = await openApplication();
});
afterEach(() => app.dispose());

/**
 * A script step that waits for this keeps its turn open until something stops it.
 */
const never = new Promise<void>(() => {});
const told = (text: string) => app.page.locator('.msg', { hasText: text }).waitFor();
const work = () => app.page.locator('#work-rows');
const press = (name: string) => work().getByRole('button', { name }).click();

test('a goal is proposed, approved and worked on until the judge agrees', async () => {
  await newSession(app, 'web-shop');
  await send(app.page, '목표');
  await answer(app.page, '승인하고 시작');
  await told('검증: 아직 아님');
  await told('목표를 달성했습니다');
  await expect.poll(() => work().innerText()).toBe('');
});

test('a goal is stopped, outlives a kill as it was, and goes on with one click', async () => {
  const { models } = app;
  await newSession(app, 'web-shop');
  models.script([[{ text: 'At work' }, { until: never }]]);
  await send(app.page, '/goal set list all files');
  await told('At work');
  expect(await app.page.locator('#chat-title').innerText()).toBe('list all files');
  expect(await app.page.locator('#chat-status').innerText()).toMatch(/goal \d+s/);
  await press('멈춤');
  await told('중지됨');
  models.script([[{ text: 'Again at work' }, { until: never }]]);
  await press('다시 시작');
  await told('Again at work');

  // No orderly close comes before this, so the stopped goal can only come back from what was
  // already on disk.
  app.host.kill('SIGKILL');
  app = await app.reopen();
  await app.page.getByRole('button', { name: '열기', exact: true }).click();
  // No script is set for this second start, unlike the first, so the model server answers in its
  // own way until the goal is reached.
  await press('다시 시작');
  await told('목표를 달성했습니다');
});

test('a background task works on after its run, and a compaction that hangs is stopped', async () => {
  const { page, models } = app;
  await newSession(app, 'web-shop');
  const prompt = 'slow work';
  const input = { subagent_name: 'general-purpose', prompt, description: prompt, run_in_background: true };
  // The main conversation and the background task ask the same model server, in an order that is
  // not fixed. The same function is therefore queued twice and tells them apart by content:
  // whoever has seen 'task started' says 'Begun.', and the other hangs.
  const answer = ({ messages }: { messages: unknown[] }) =>
    JSON.stringify(messages).includes('task started') ? [{ text: 'Begun.' }] : [{ until: never }];
  models.script([[{ tool: 'Agent', input }], answer, answer]);
  await send(page, 'do it aside');
  await told('Begun.');
  await told('완료');
  expect(await work().innerText()).toContain(prompt);
  await press('멈추기');
  await told('취소됨');
  await expect.poll(() => work().innerText()).toBe('');

  // This script is for requests of the compaction kind, so the hanging turn is not used up by an
  // ordinary one.
  models.script([[{ until: never }]], 'compaction');
  await send(page, '/compact keep the plan');
  await press('멈추기');
  await told('대화 압축을 멈췄습니다');
  // A compaction that the user stops is told as a message, not as an error.
  expect(await page.locator('.msg.error').count()).toBe(0);
});
