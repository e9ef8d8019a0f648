/*
 * Plays a user who writes a bug report in the page's dialog, opened with Control+Shift+U, and
 * follows it through its steps by the visible names of its buttons. `write` brings the dialog to a
 * filled, unsent report, from where the tests go on to send it, leave it, reload the page or
 * attach files. Where the page needs an answer, `serveDispatch` gives it, and the calls it returns
 * show what the page asked for. A button can be pressed only in the step that shows it, so the
 * order of the clicks matters.
 */
import { beforeEach, expect, test } from 'vitest';
import { serveDispatch } from './dispatch-fixtures.ts';
import { pageForEachTest } from './each-test.ts';
import { showSessions } from './fixtures.ts';

// So low that the buttons of every step lie in the same place.
const oru = pageForEachTest({ width: 900, height: 280 });
beforeEach(() => showSessions(oru, 'a'));

const dialog = () => oru.page.locator('#bug-report');
/**
 * Without `exact` a name matches as a part of a longer one, so '보내기' would also find '보내기…', the
 * button of the step before.
 */
const button = (name: string) => dialog().getByRole('button', { name, exact: true });
const title = () => dialog().getByLabel('제목');

async function write() {
  await oru.page.keyboard.press('Control+Shift+U');
  await button('새 버그 신고…').click();
  await title().fill('창이 비어 있음');
  await dialog().getByLabel('내용').fill('로그인한 뒤입니다.');
}

test('without an engine nobody waits for an answer', async () => {
  await oru.engineState({ kind: 'stopped', code: 1 });
  await write();
  await button('보내기…').click();
  await button('보내기').click();
  await dialog().getByText('보내지 못했습니다: 엔진이 멈췄습니다').waitFor();
  await button('취소').click();
  await button('새로 고침').click();
  await dialog().getByText('엔진이 멈췄습니다').waitFor();
});

test('a double click presses one button, and Escape leads back step by step', async () => {
  await write();
  await button('보내기…').dblclick();
  await dialog().getByText('이 버그를 보낼까요?').waitFor();
  // The lengths must agree too, so a report sent by the second click would show up here as one
  // more call.
  expect(await serveDispatch(oru, { bugMine: [] })).toMatchObject([{ call: 'bugMine' }]);
  await oru.page.keyboard.press('Escape');
  await button('취소').dblclick();
  await button('새 버그 신고…').dblclick();
  expect(await title().inputValue()).toBe('창이 비어 있음');
  await oru.page.keyboard.press('Escape');
  await oru.page.keyboard.press('Escape');
  await dialog().waitFor({ state: 'detached' });
  await oru.page.keyboard.press('Control+Shift+U');
  expect(await title().inputValue()).toBe('창이 비어 있음');
});

test('a half-written report is there again in the next window, until it was sent', async () => {
  const { page } = oru;
  // A reload empties the memory of the page, so whatever the dialog shows afterwards was stored
  // outside it.
  const again = async () => {
    await page.reload();
    await showSessions(oru, 'a');
    await page.keyboard.press('Control+Shift+U');
  };
  const kind = () => dialog().getByRole('radio', { name: '제안' });
  await write();
  await kind().check();
  await again();
  await expect.poll(() => title().inputValue()).toBe('창이 비어 있음');
  expect(await kind().isChecked()).toBe(true);
  await button('보내기…').click();
  await button('보내기').click();
  const body = '로그인한 뒤입니다.';
  expect(
    await serveDispatch(oru, { bugMine: [], bugReport: { kind: 'improvement', status: 'open' } }),
  ).toContainEqual(expect.objectContaining({ call: 'bugReport', title: '창이 비어 있음', body }));
  await again();
  await button('새 버그 신고…').click();
  // Sending clears the text and the chosen kind; otherwise '제안' would still be checked for the
  // next report.
  expect([await title().inputValue(), await kind().isChecked()]).toEqual(['', false]);
});

test.each([
  ['no picture', '이미지를 쓸 수 없습니다: PNG·JPEG·GIF·WebP 이미지가 아닙니다'],
  ['GIF89a\x01\x00\x01\x00 and no more', '이미지를 읽지 못했습니다'],
  ['GIF89a\x20\x4e\x20\x4e', '이미지를 쓸 수 없습니다: 화소가 너무 많습니다'],
])('a file with %j is refused', async (content, problem) => {
  await write();
  // The name and the MIME type say PNG for each row, so the three different messages can come only
  // from the content.
  const file = { name: 'a.png', mimeType: 'image/png', buffer: Buffer.from(content, 'latin1') };
  await dialog().locator('[type=file]').setInputFiles(file);
  await dialog().getByText(problem, { exact: true }).waitFor();
});

test('the dialog is there again after a capture that failed', async () => {
  await write();
  await button('지금 화면 캡처').click();
  await dialog().getByText('화면을 캡처하지 못했습니다').waitFor();
  // Waiting for a text does not prove that it can be seen: Playwright counts an element with
  // opacity 0 as visible.
  expect(await dialog().evaluate(element => getComputedStyle(element).opacity)).toBe('1');
});
