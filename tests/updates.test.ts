/*
 * Runs the application against a local update repository, into which the test publishes versions
 * as it goes. It follows one new version from the notice through the update dialog and the
 * settings to the /update command. Nothing is installed: the copy under test is not an installed
 * one, and the dialog has to say so.
 */
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { startUpdateRepository } from '../practice/update-repository/server.ts';
import { newSession, openApplication, send } from '../testing/application.ts';

test('a new version is noticed and found; a copy that was not installed does not replace itself', async () => {
  const repository = await startUpdateRepository();
  onTestFinished(() => repository.close());
  // Published before the application starts, so that the notice comes without anybody asking for
  // it.
  repository.publish('99.0.0-dev.1');
  const app = await openApplication({}, true, () => ({ ORU_NEXUS_URL: repository.url }));
  onTestFinished(() => app.dispose());
  const { page, dataDir } = app;
  const dialog = page.locator('#update-dialog');

  const notice = page.locator('#update-new');
  await notice.waitFor();
  expect(await notice.getAttribute('title')).toContain('새 버전이 있습니다: 99.0.0-dev.1 (지금 ');
  await notice.click();
  await dialog.getByText('새 버전이 있습니다: 99.0.0-dev.1').waitFor();
  await dialog.getByRole('button', { name: '설치하고 다시 시작' }).click();
  await dialog.getByText('설치본으로 실행할 때만 업데이트할 수 있습니다.').waitFor();
  await dialog.getByRole('button', { name: '정식판으로 옮기기…' }).click();
  await dialog.getByText('서버에 정식판이 아직 없습니다').waitFor();

  // Whoever closes the question has not agreed to the move.
  repository.publish('98.0.0');
  await dialog.getByRole('button', { name: '정식판으로 옮기기…' }).click();
  await dialog.getByText('정식판 98.0.0으로 옮깁니다').waitFor();
  await page.keyboard.press('Escape');
  await page.locator('#settings-open').click();
  await page.locator('#settings').getByText('새 버전이 있습니다').waitFor();
  await page.keyboard.press('Escape');

  await newSession(app, 'web-shop');
  await send(page, '/update');
  await dialog.getByText('새 버전이 있습니다').waitFor();
  expect(existsSync(join(dataDir, 'update-check-dev.json'))).toBe(true);
});
