/*
 * Sends the same question through three model entries and checks that each answer and its token
 * counts reach the page, and that each entry used the request path of its own protocol.
 */
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { upsertModelRow } from '../src/engine/models/table/model-table.ts';
import { newSession, openApplication, send } from '../testing/application.ts';

test('each protocol answers and reports what it used', async () => {
  let app = await openApplication();
  onTestFinished(() => app.dispose());
  const rows = [
    { id: 'practice-1-latest', provider: 'anthropic', baseUrl: app.models.url, key: 'practice' },
    { id: 'practice-1:latest', provider: 'ollama', baseUrl: app.models.url },
  ] as const;
  // The rows are written to the settings file from outside, and the application is closed and
  // reopened before they are chosen.
  for (const row of rows) upsertModelRow(join(app.dataDir, 'settings.json'), row);
  await app.close();
  app = await app.reopen();
  const { page } = app;
  await newSession(app, 'web-shop');
  const paths: string[] = [];
  for (const model of ['practice-1', ...rows.map(({ id }) => id)]) {
    await page.locator('#chat-model').selectOption(model);
    // The counts are shown shortened: 1234 input tokens appear as `1.2k`, while 56 stays as it is.
    app.models.script([[{ text: `I am ${model}.` }, { usage: { input: 1234, output: 56 } }]]);
    await send(page, 'who are you?');
    await page.locator('#messages', { hasText: `I am ${model}.` }).waitFor();
    await page.locator('#messages', { hasText: '입력 1.2k / 출력 56 토큰' }).waitFor();
    paths.push(app.models.requests.findLast(({ kind }) => kind === 'turn')!.path);
  }
  expect(paths).toEqual(['/v1/chat/completions', '/v1/messages', '/api/chat']);
});
