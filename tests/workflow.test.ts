/*
 * Each test gets a newly opened application. The model's replies are scripted: first a
 * WorkflowShow call, then plain text. The test checks that the rule text reaches the model and
 * that the settings tab names the same pack version.
 */
import { afterEach, beforeEach, expect, test } from 'vitest';
import { newSession, type OpenApplication, openApplication, send } from '../testing/application.ts';
import { openSettingsTab } from '../testing/settings-tab.ts';

let app: OpenApplication;
beforeEach(async () => {
  app = await openApplication();
});
afterEach(() => app.dispose());

test('the model reads a rule of the pack that the build carries', async () => {
  const { page, models } = app;
  await newSession(app, 'web-shop');
  const input = { mode: 'show', kind: 'standard', id: 'core', section: '1.3' };
  models.script([{ tool: 'WorkflowShow', input }, { text: 'It asks first.' }]);
  await send(page, 'When may you write to GitLab?');
  await page.locator('#messages', { hasText: 'It asks first.' }).waitFor();
  // The last turn request follows the tool call, so its body holds the tool's result.
  const told = JSON.stringify(models.requests.filter(({ kind }) => kind === 'turn').at(-1)!.body);
  expect(told).toContain('§1.3 Every write is asked for');
  expect(told).toContain('t3 1.0.0+oru.3 · 보정본 digest sha256:');

  const panel = await openSettingsTab(page, '워크플로우');
  await expect.poll(() => panel.textContent()).toContain('팩: t3 1.0.0+oru.3');
});
