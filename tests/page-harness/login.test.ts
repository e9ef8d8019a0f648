/*
 * Checks how the page follows the account and the connection. Each test pushes states or messages
 * into the page, acts on it with mouse and keyboard where needed, and then looks at texts, focus
 * or the calls the page has made. The handle `oru` is shared, and session a is shown before each
 * test begins. Reading the calls with `accountCalls` empties their record, so a later reading must
 * list just what has come since.
 */
import { beforeEach, expect, test } from 'vitest';
import { pageForEachTest } from './each-test.ts';
import { account, showSessions } from './fixtures.ts';

const oru = pageForEachTest();
beforeEach(() => showSessions(oru, 'a'));

const code = { userCode: 'KHQD-7TMX', uri: 'https://account.example/device', uriComplete: null };
/**
 * Without `exact` a name also matches as part of a longer one, and '로그인' could then find more than
 * one button. The page is read from `oru` at the time of the call, within a test.
 */
const button = (name: string) => oru.page.getByRole('button', { name, exact: true });
/**
 * An empty id falls through to the text: a button without one is known by its label, the prompt
 * box by its id.
 */
const focused = () =>
  oru.page.evaluate(() => document.activeElement?.id || document.activeElement?.textContent);

test('one press signs in, however impatient, and the page to confirm on opens once', async () => {
  const { page } = oru;
  await oru.account(account('signedOut', { notice: '서버의 로그인은 끝내지 못했습니다.' }));
  await page.getByText('끝내지 못했습니다').waitFor();
  await page.getByText('조직', { exact: true }).click();
  // The place is measured and clicked with the raw mouse, because a locator's click would first
  // wait and scroll by itself.
  const at = (await button('로그인').boundingBox())!;
  await page.mouse.move(at.x + at.width / 2, at.y + at.height / 2);
  await page.mouse.click(at.x + at.width / 2, at.y + at.height / 2);
  await oru.account(account('starting'));
  // The second click of a double click, on whatever has come under the pointer.
  const cancel = (await button('취소').boundingBox())!;
  await page.mouse.move(cancel.x + 9, cancel.y + 9);
  // A click count of 2 reaches the page as `detail` 2, which tells this press from a new single
  // click. It must not count as a cancel.
  await page.mouse.down({ clickCount: 2 });
  await page.mouse.up({ clickCount: 2 });
  await oru.account(account('code', { code }));
  await oru.account(account('code', { code, notice: 'x' }));
  // The second state with the same code differs only in its notice, so `openBrowser` stands here
  // once.
  expect(await oru.accountCalls()).toEqual([['signIn', 'organization'], ['openBrowser']]);
  await button('취소').click();
  expect(await oru.accountCalls()).toEqual([['cancel']]);
});

test('an account that ends leaves nothing in reach but the sign-in, also during a run, and all is there again', async () => {
  const { page } = oru;
  await oru.account(account('signedIn'));
  await page.fill('#prompt', '오래 걸리는 일');
  await page.press('#prompt', 'Enter');
  await page.fill('#prompt', '쓰던 글');
  await button('설정').click();
  expect(await button('조직 계정으로 바꾸기').isDisabled()).toBe(true);
  expect(await button('로그아웃').isDisabled()).toBe(true);

  await oru.account(account('signedOut', { error: '로그인이 끝났습니다.' }));
  expect(await page.locator('dialog[open]').count()).toBe(0);
  expect(await page.locator('#prompt').isVisible()).toBe(false);
  // The run may wait for an answer that nobody can give before the sign-in.
  expect(await button('로그인').isEnabled()).toBe(true);
  expect(await focused()).toBe('로그인');

  await oru.account(account('signedIn'));
  expect(await page.inputValue('#prompt')).toBe('쓰던 글');
  expect(await focused()).toBe('prompt');
});

test('why a key file is refused can be read, whatever was drawn anew while it was looked for', async () => {
  const { page } = oru;
  await oru.account(account('signedIn'));
  await page.evaluate(() => {
    // The answer stays open until 'picked' is sent, which lets a new account state be drawn in
    // between.
    const answer = new Promise(resolve => document.addEventListener('picked', () => resolve('not signed')));
    Object.assign((window as unknown as { oru: { account: object } }).oru.account, {
      importOrgKey: () => answer,
    });
  });
  await button('설정').click();
  await button('가져오기…').click();
  await oru.account(account('signedIn', { modelsStale: true }));
  await page.evaluate(() => document.dispatchEvent(new Event('picked')));
  await page.getByText('조직 키 파일을 가져오지 못했습니다: not signed').waitFor();
});

test('before the sign-in a key file can be brought and taken away, and what is wrong with it is told', async () => {
  const { page } = oru;
  const orgKey = { imported: true, broken: '기한이 지났습니다', rows: [] };
  await oru.account(account('signedOut', { orgKey }));
  await page.getByText('조직 키 파일을 쓸 수 없습니다: 기한이 지났습니다').waitFor();
  await button('가져오기…').click();
  await button('지우기').click();
  // The dialog has a button of the same name that confirms, hence the narrower search.
  await page.getByRole('dialog').getByRole('button', { name: '지우기' }).click();
  await expect.poll(() => oru.accountCalls()).toEqual([['importOrgKey'], ['removeOrgKey']]);
  await page.evaluate(() => {
    // A string as the result is the reason for a failure; here it has to end up in the message.
    Object.assign((window as unknown as { oru: { account: object } }).oru.account, {
      removeOrgKey: async () => 'EPERM',
    });
  });
  await button('지우기').click();
  await page.getByRole('dialog').getByRole('button', { name: '지우기' }).click();
  await page.getByText('조직 키 파일을 지우지 못했습니다: EPERM').waitFor();
});

test('who can do nothing with his account is told why, and who wanted another and has the old one again', async () => {
  const { page } = oru;
  await oru.account(account('signedIn', { error: 'x', errorKind: 'monthlyBudgetExceeded' }));
  const reasons = page.locator('#messages .error', { hasText: /^이번 달 사용 한도를 다 썼습니다/ });
  // The same error comes again with another model count and must not be told twice.
  await oru.account(account('signedIn', { error: 'x', errorKind: 'monthlyBudgetExceeded', modelCount: 2 }));
  expect(await reasons.count()).toBe(1);
  await oru.account(account('signedIn'));
  // There are other sessions, but none is shown.
  await oru.say({ type: 'session.closed', sessionId: 'a' });
  await button('설정').click();
  await button('조직 계정으로 바꾸기').click();
  await oru.account(account('starting'));
  // The attempt ends signed in but with an error, which the page has to read as the old account
  // being back.
  await oru.account(account('signedIn', { error: 'x', errorKind: 'forbidden' }));
  await page
    .locator('#messages', { hasText: '이전 계정으로 돌아왔습니다: 이 계정에는 oru를 쓸 권한이' })
    .waitFor();
});

test('a connection is only worth a word while it is lost', async () => {
  const line = oru.page.locator('#status-connection');
  expect(await line.innerText()).toBe('');
  await oru.connection('offline');
  expect(await line.innerText()).toBe('인터넷 연결 없음 — 연결되면 자동으로 이어집니다');
  await oru.connection(null);
  expect(await line.innerText()).toBe('');
});
