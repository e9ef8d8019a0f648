/*
 * Clicks through the tabs of the settings dialog and compares the window with the files behind it.
 * Values of the user are expected in settings.json of the data folder, and a permission rule in
 * config.local.json of the project. What the project's own config.json sets is shown but locked.
 * The later tabs are checked by what they list, among it a practice MCP server that is really
 * started.
 */
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join, resolve } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { newSession, openApplication } from '../testing/application.ts';

test('what is set in the window stands in the file, and what a project sets is locked', async () => {
  const app = await openApplication();
  onTestFinished(() => app.dispose());
  const { page, projects, dataDir } = app;
  const oruFolder = join(projects, 'web-shop', '.oru');
  mkdirSync(oruFolder, { recursive: true });
  const hooks = { Stop: [{ command: 'true' }] };
  // Written before the session is made, so that the project already has its settings when the
  // window first opens it.
  writeFileSync(join(oruFolder, 'config.json'), JSON.stringify({ autoCompact: { enabled: false }, hooks }));
  await newSession(app, 'web-shop');
  const dialog = page.locator('#settings');
  const tab = (name: string) => dialog.getByRole('tab', { name }).click();
  // Reads the file anew at each call, which lets expect.poll wait for a save that comes a little
  // after the click.
  const saved = () => JSON.parse(readFileSync(join(dataDir, 'settings.json'), 'utf8'));

  await page.keyboard.press('Control+,');
  const byProject = dialog.locator('.setting', { hasText: '자동 압축' }).first();
  await byProject.getByText('프로젝트 설정(.oru/config.json)이').waitFor();
  expect(await byProject.locator('input').isDisabled()).toBe(true);
  await dialog.getByLabel('자동 메모리').click();
  await dialog.getByLabel('다음 질문 제안').click();
  await dialog.getByLabel('질문당 턴 상한').fill('40');
  await dialog.getByLabel('질문당 턴 상한').press('Enter');
  await expect.poll(saved).toMatchObject({
    auto_memory: { enabled: false },
    ui: { promptSuggestion: false },
    maxTurns: 40,
  });
  await dialog
    .locator('.setting', { hasText: '질문당 턴 상한' })
    .getByRole('button', { name: '기본값' })
    .click();
  // Going back to the default takes the key out of the file; it does not write the default value
  // there.
  await expect.poll(saved).not.toHaveProperty('maxTurns');

  await tab('권한');
  await dialog.getByLabel('규칙', { exact: true }).fill('Read(.env)');
  await dialog.getByText('거부', { exact: true }).click();
  await dialog.getByRole('button', { name: '더하기' }).click();
  await dialog.locator('.item', { hasText: 'Read(.env)' }).waitFor();
  // Read at once, without polling: the rule is listed only after the wait above, and by then it
  // has to be in the file.
  const local = JSON.parse(readFileSync(join(oruFolder, 'config.local.json'), 'utf8'));
  expect(local.permissions.deny).toEqual(['Read(.env)']);

  await tab('MCP');
  await dialog.getByText('서버 추가').click();
  await dialog.getByLabel('이름').fill('practice');
  await dialog.getByText('stdio(명령)').click();
  await dialog.getByLabel('명령', { exact: true }).fill(process.execPath);
  await dialog.getByLabel('인자').fill(`"${resolve('practice/mcp/stdio-server.cjs')}"`);
  await dialog.getByRole('button', { name: '추가', exact: true }).click();
  await dialog.locator('.card', { hasText: 'practice' }).getByText('연결됨 · 도구').waitFor();

  await tab('Hooks');
  // This is the one Stop hook from the project's config.json above.
  await dialog.getByText('hook 1개 (1개 이벤트)').waitFor();
  await tab('에이전트');
  await dialog.getByText('내장 (같은 이름의 정의 파일이 대신함)').waitFor();
  await tab('워크플로우');
  await dialog.getByText('팩: t3 1.0.0+oru.3').waitFor();
});
