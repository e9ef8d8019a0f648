/*
 * Drives the window through three file writes that do not happen: one refused by the user, one
 * stopped while its question is open, one barred by plan mode. The state and the reason are read
 * from each tool card. Then another session is opened and the first one again, so that one
 * expectation covers both the live cards and those drawn afresh.
 */
import { expect, onTestFinished, test } from 'vitest';
import { answer } from '../testing/answer.ts';
import { newSession, openApplication, send } from '../testing/application.ts';

const write = (file: string) =>
  `practice:${JSON.stringify([{ tool: 'Write', input: { file_path: file, content: 'x' } }, { text: '네.' }])}`;

test('what is refused, barred or stopped is no fault, and told in Korean, also when it is read again', async () => {
  const app = await openApplication({ permissionMode: 'default' });
  onTestFinished(() => app.dispose());
  const { page } = app;
  await newSession(app, 'web-shop');
  // Counts from one while nth counts from zero: ended(2) waits for the result at index 1.
  const ended = (count: number) =>
    page
      .locator('#messages .msg.result')
      .nth(count - 1)
      .waitFor();

  await send(page, write('a.md'));
  await answer(page, '거절');
  await ended(1);
  await send(page, write('b.md'));
  // The question must be open before the stop, which then meets a call that nobody has decided.
  await page.getByRole('button', { name: '거절' }).waitFor();
  await page.getByRole('button', { name: '중단' }).click();
  await ended(2);
  await page.selectOption('#chat-mode', 'plan');
  await send(page, write('c.md'));
  await ended(3);

  const told = () =>
    page.locator('#messages .tool').evaluateAll(cards =>
      cards.map(card => {
        const text = (part: string) => card.querySelector(part)!.textContent;
        return { isFault: card.classList.contains('error'), state: text('.state'), why: text('.peek') };
      }),
    );
  const isFault = false;
  const expected = [
    { isFault, state: '거절함', why: '거절해서 실행하지 않았습니다' },
    { isFault, state: '중단됨', why: '끝나기 전에 중단했습니다' },
    { isFault, state: '막음', why: expect.stringContaining('plan mode') },
  ];
  expect(await told()).toEqual(expected);
  await newSession(app, 'docs');
  await page.locator('#session-list [role=option]', { hasText: 'web-shop' }).click();
  await ended(3);
  expect(await told()).toEqual(expected);
});
