/*
 * Checks what reaches people who do not see the window as it is usually drawn: the texts of the
 * status regions, the names of buttons, and differences that survive forced colours. Both tests
 * use the page that is made for each of them, show sessions first and then play the engine's side.
 */
import { expect, test } from 'vitest';
import { openSettingsTab } from '../../testing/settings-tab.ts';
import { pageForEachTest } from './each-test.ts';
import { question, showSessions } from './fixtures.ts';
import { permissions } from './settings-fixtures.ts';

const oru = pageForEachTest();

test('who cannot see the window hears of a question while writing, and of the end', async () => {
  const { page } = oru;
  await showSessions(oru, 'a');
  await page.fill('#prompt', '일');
  await page.press('#prompt', 'Enter');
  const { runId } = (await oru.requests()).find(request => request.type === 'run.start')!;
  await page.fill('#prompt', '쓰던 글');
  await oru.run(runId, question('q', { tool: 'PowerShell', summary: 'npm test', detail: 'npm test' }));
  // Leaves out status regions without text.
  const heard = () => page.getByRole('status').filter({ hasText: /./ }).allInnerTexts();
  expect(await heard()).toContainEqual(expect.stringContaining(': PowerShell 실행을 허용할까요?'));
  expect(await page.locator('.approval').ariaSnapshot()).toContain('npm test');
  // The question may be announced, but it must not take the focus from the draft.
  expect(await page.evaluate(() => document.activeElement!.id)).toBe('prompt');
  await oru.run(runId, { kind: 'done', reason: 'error', error: 'x'.repeat(200) });
  // The pattern ends right after the message, so the 200 characters of the error are not read out
  // with it.
  expect(await heard()).toContainEqual(expect.stringMatching(/: 오류로 멈췄습니다$/));
  const names = (await page.locator('.window-head').ariaSnapshot()).match(/button "[^"]+"/g)!;
  expect(names).toContain('button "터미널 최대화"');
  // Two buttons of the same name could not be told apart by ear.
  expect(new Set(names).size).toBe(names.length);
});

test('in high contrast what is chosen looks different from what is not', async () => {
  const { page } = oru;
  await page.emulateMedia({ forcedColors: 'active' });
  await showSessions(oru, 'a', 'b');
  // Counts the different backgrounds among the elements. Two means one for what is chosen and one
  // shared by the rest; with forced colours the page's own backgrounds are normally replaced,
  // which would leave one.
  const grounds = (selector: string) =>
    page
      .locator(selector)
      .evaluateAll(elements => new Set(elements.map(each => getComputedStyle(each).backgroundColor)).size);
  expect(await grounds('#session-list [role=option]')).toBe(2);
  await openSettingsTab(page, '권한');
  await oru.say(permissions());
  expect(await grounds('#settings [role=tab]')).toBe(2);
  expect(await grounds('#settings .choice:visible')).toBe(2);
  await page.getByRole('button', { name: '뒤로' }).click();
  await page.click('#conv-menu-open');
  // Moves to an item of the menu, so that there is one to stand out.
  await page.keyboard.press('ArrowDown');
  expect(await grounds('[role=menuitem]:visible')).toBe(2);
});
