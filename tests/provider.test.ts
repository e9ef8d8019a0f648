/*
 * Checks how the application deals with model servers that are added, unreachable or swapped while
 * it is in use. Practice servers stand in for providers and record their requests, so a test can
 * compare what the page claims with what was really sent. Prompts that must not be sent twice, or
 * to the wrong place, are checked by counting these records.
 */
import { readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { startModelServer } from '../practice/model-server/server.ts';
import { newSession, openApplication, send } from '../testing/application.ts';
import { openSettingsTab } from '../testing/settings-tab.ts';

test('a newcomer connects a provider in the settings and has the first answer from it', async () => {
  const key = 'sk-only-this-one-is-right';
  const provider = await startModelServer({ instant: true, key });
  onTestFinished(() => provider.close());
  const app = await openApplication();
  onTestFinished(() => app.dispose());
  const { page } = app;
  await page.locator('#status-engine', { hasText: '엔진: 준비됨' }).waitFor();

  const settings = await openSettingsTab(page, '모델');
  await settings.getByRole('button', { name: 'provider 추가…' }).click();
  await settings.getByLabel('종류').selectOption('openai-compatible');
  await settings.getByPlaceholder('base_url').fill(`${provider.url}/v1`);
  // A wrong key first: the form has to survive the refusal, so that correcting this one field is
  // enough.
  await settings.getByLabel('API 키').fill('sk-mistyped');
  await page.keyboard.press('Enter');
  const problem = settings.locator('form .error-line');
  await problem.waitFor();
  // Both keys begin with `sk-`, so this prefix alone shows whether the message repeats any part of
  // a key from its start.
  expect(await problem.innerText()).not.toContain('sk-');
  await settings.getByLabel('API 키').fill(key);
  await settings.getByRole('button', { name: '확인', exact: true }).click();
  await settings.getByLabel('모델 (2개)').selectOption('practice-mini');
  await settings.getByRole('button', { name: '추가', exact: true }).click();
  await settings.getByText('모델을 추가했습니다: practice-mini').waitFor();
  expect(await settings.locator('form').count()).toBe(0);
  await settings.locator('.item', { hasText: 'practice-mini' }).getByText('✓ 선택한 세션').waitFor();
  await page.keyboard.press('Escape');

  await newSession(app, 'web-shop');
  await send(page, 'hello');
  await page.locator('#messages', { hasText: 'I am the practice model' }).waitFor();
  expect(await page.inputValue('#chat-model')).toBe('practice-mini');
  expect(provider.requests.some(({ kind }) => kind === 'turn')).toBe(true);

  // Every file under the data folder is read, whatever its format. Latin-1 maps each byte to one
  // character, so binary files can be searched for the keys as well.
  const written = readdirSync(app.dataDir, { recursive: true, withFileTypes: true })
    .filter(entry => entry.isFile())
    .map(entry => readFileSync(join(entry.parentPath, entry.name), 'latin1'));
  expect(written.filter(text => text.includes(key) || text.includes('sk-mistyped'))).toEqual([]);
});

test('a prompt for a server that is away is sent once when it is back, in the mode chosen since', async () => {
  // Below the ports that the system gives to whoever asks for any: nobody takes it meanwhile.
  const port = 20_000 + Math.floor(Math.random() * 10_000);
  const away = await startModelServer({ instant: true, port });
  // Started and closed at once, which leaves an address where nobody answers. The server that
  // comes back later has to take the same port, because the model row keeps this address.
  await away.close();
  const row = { id: 'kimi-k2.5', provider: 'litellm', base_url: `${away.url}/v1` };
  const app = await openApplication({ models: [row], model: row.id }, true, () => ({ LITELLM_API_KEY: 'k' }));
  onTestFinished(() => app.dispose());
  const { page } = app;
  await newSession(app, 'web-shop');
  await send(page, 'hello');
  const promised = page.locator('#messages', { hasText: '연결되면 자동으로 한 번 보냅니다' });
  await promised.waitFor();
  // Changed while the prompt is waiting, and in this session only; the check at the end expects
  // the waiting session to have kept it.
  await page.selectOption('#chat-mode', 'plan');
  await newSession(app, 'docs');
  await page.locator('#session-list [role=option]', { hasText: 'hello' }).click();
  await promised.waitFor();
  // Out of sight it goes out as well.
  await page.locator('#session-list [role=option]', { hasText: 'docs' }).click();
  await page.locator('#chat-folder', { hasText: 'docs' }).waitFor();
  const back = await startModelServer({ instant: true, port: Number(new URL(away.url).port) });
  onTestFinished(() => back.close());
  const prompts = () => back.requests.filter(({ kind }) => kind === 'turn');
  // The wait is longer than usual because the application has to notice by itself that the server
  // is back.
  await expect.poll(() => prompts().length, { timeout: 15_000 }).toBe(1);
  await page.locator('#session-list [role=option]', { hasText: 'hello' }).click();
  await page.locator('#messages', { hasText: 'I am the practice model' }).waitFor();
  expect(await page.inputValue('#chat-mode')).toBe('plan');
  // The later sending must not add a second copy of the user's message.
  expect(await page.locator('.msg.user', { hasText: 'hello' }).count()).toBe(1);
  // Counted again after the answer has arrived, when a repeated sending would show.
  expect(prompts()).toHaveLength(1);
});

test('a server that takes the place of a model outside the window gets nothing before the user knows', async () => {
  const other = await startModelServer({ instant: true });
  onTestFinished(() => other.close());
  const app = await openApplication({}, true, () => ({ LITELLM_API_KEY: 'k' }));
  onTestFinished(() => app.dispose());
  const { page } = app;
  const answers = page.locator('.msg.assistant', { hasText: 'I am the practice model' });
  await newSession(app, 'web-shop');
  await send(page, 'hello');
  await answers.waitFor();
  const row = { id: 'practice-1', provider: 'litellm', base_url: `${other.url}/v1` };
  // Replaces the settings behind the application's back: the id `practice-1`, already in use by
  // the session, now names a row that points to the other server.
  writeFileSync(join(app.dataDir, 'settings.json'), JSON.stringify({ models: [row] }));
  await send(page, 'hello again');
  await page.locator('#messages', { hasText: '이제 oru/practice-1' }).waitFor();
  // The prompt was held back and returned to the field, so the user has to press Enter once more
  // after reading the notice.
  expect(await page.inputValue('#prompt')).toBe('hello again');
  await page.press('#prompt', 'Enter');
  await expect.poll(() => answers.count()).toBe(2);
  // Only POST requests count, as those would carry a prompt. There are none, so the second answer
  // did not come from this server either.
  expect(other.requests.filter(({ method }) => method === 'POST')).toEqual([]);
});
