/*
 * Takes one account from the first sign-in to the sign-out, with a real browser for the approval
 * and a restart in between. The secrets that were in use are noted while the account is still
 * signed in. At the end none of them may be found in the data folder.
 */
import { existsSync, readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { newSession, openApplication, send } from '../testing/application.ts';
import { openBrowser } from './page-harness/harness.ts';

const filesBelow = (folder: string) =>
  readdirSync(folder, { recursive: true, withFileTypes: true })
    .filter(entry => entry.isFile())
    .map(entry => join(entry.parentPath, entry.name));

test('somebody signs in once, works, comes back, and signs out without a trace', async () => {
  // With false the application starts signed out, so the login screen is there and the button for
  // a new session is not.
  let app = await openApplication({}, false);
  onTestFinished(() => app.dispose());
  const login = () => app.page.locator('#login-screen');
  expect(await app.page.locator('#session-new').isVisible()).toBe(false);
  // The second press of the double click must not spoil the code and the address that are read
  // next.
  await login().getByRole('button', { name: '로그인' }).dblclick();
  const code = await login().locator('output').innerText();
  const [, address = ''] = /주소: (\S+)/.exec(await login().innerText())!;

  const browser = await openBrowser();
  const page = await browser.newPage();
  await page.goto(address);
  await page.locator('input').fill(code);
  await page.getByRole('button', { name: '계속' }).click();
  await page.getByRole('button', { name: '승인', exact: true }).click();
  await login().waitFor({ state: 'hidden' });
  await browser.close();
  await newSession(app, 'web-shop');
  await send(app.page, 'hello');
  await app.page.locator('#messages', { hasText: 'I am the practice model' }).waitFor();
  // Collected before the sign-out, which empties the list of grants. Besides the tokens of the
  // grant it takes the one that a model request really carried.
  const [grant] = app.accounts.grants;
  const secrets = [
    grant!.refresh,
    ...Object.keys(grant!.access),
    app.models.requests.find(({ kind }) => kind === 'turn')!.headers.authorization!.replace('Bearer ', ''),
  ];

  // No second login follows the reopening: the sign-in must have outlasted the close.
  await app.close();
  app = await app.reopen();
  await app.page.locator('#session-list', { hasText: 'hello' }).waitFor();
  await app.page.getByRole('button', { name: '설정' }).click();
  await app.page.locator('dialog', { hasText: '홍길동' }).getByRole('button', { name: '로그아웃' }).click();
  await app.page.locator('#sign-out-dialog').getByRole('button', { name: '로그아웃' }).click();
  await login().getByRole('button', { name: '로그인' }).waitFor();
  expect(await app.page.locator('dialog[open]').count()).toBe(0);
  await expect.poll(() => app.accounts.grants).toEqual([]);

  const stored = join(app.dataDir, 'secrets');
  // The key of this machine is nobody's account, and is never replaced.
  const left = existsSync(stored) ? readdirSync(stored) : [];
  expect(left.filter(name => name !== 'dispatch-e2e.bin')).toEqual([]);
  // Read as latin1, each byte becomes one character, so even binary files can be searched for a
  // token without decoding errors.
  const written = filesBelow(app.dataDir).map(file => readFileSync(file, 'latin1'));
  // Filtering, where one yes or no would do, lets a failure show which secrets were found.
  expect(secrets.filter(secret => written.some(text => text.includes(secret)))).toEqual([]);
});
