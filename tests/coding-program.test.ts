/*
 * Puts a practice coding program on the PATH, switches it on as a model in the settings and has it
 * write a file in a session. The processes it ran as are noted while the application is open and
 * must be gone once it has closed.
 */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { delimiter, join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { installCodingProgram } from '../practice/coding-programs/install.ts';
import { answer } from '../testing/answer.ts';
import { newSession, openApplication, send } from '../testing/application.ts';
import { openSettingsTab } from '../testing/settings-tab.ts';

test('who has a coding program uses it as a model, and it ends with the application', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'oru-program-'));
  await installCodingProgram(folder, 'claude');
  // Put in front, the practice program is found before one that is really installed.
  vi.stubEnv('PATH', folder + delimiter + process.env.PATH);
  onTestFinished(() => {
    vi.unstubAllEnvs();
    rmSync(folder, { recursive: true });
  });
  const app = await openApplication({ permissionMode: 'default' });
  onTestFinished(() => app.dispose());
  const { page } = app;
  await page.locator('#status-engine', { hasText: '엔진: 준비됨' }).waitFor();
  const settings = await openSettingsTab(page, '모델');
  await settings.getByLabel('로그인한 claude CLI를 모델로 쓰기').click();
  await settings.getByText('모델 메뉴에서 claude-cli 를 고르세요').waitFor();
  await page.keyboard.press('Escape');

  await newSession(app, 'web-shop');
  await page.selectOption('#chat-model', 'claude-cli/practice');
  // The prompt itself carries the steps the practice program plays: a Write, which needs an answer
  // in this permission mode, then the closing text.
  await send(
    page,
    'practice:[{"tool":"Write","input":{"file_path":"a.md","content":"x"}},{"text":"다 썼습니다."}]',
  );
  await answer(page);
  await page.locator('#messages', { hasText: '다 썼습니다.' }).waitFor();
  const programs = app.pids(join(folder, 'claude'));
  // An empty list would let the loop below pass without checking anything.
  expect(programs.length).toBeGreaterThan(0);
  await app.close();
  // Signal 0 reaches no process; it merely throws when the pid no longer exists.
  for (const pid of programs) expect(() => process.kill(pid, 0)).toThrow();
});
