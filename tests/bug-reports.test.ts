/*
 * Drives the bug report dialog of the opened application from first word to accepted report,
 * against a practice dispatch service in the same test. One picture comes from the window and one
 * from the clipboard. The first sending is refused and the second goes through. The assertions
 * then read what the service stored, so they cover what was sent as well as what the dialog shows.
 */
import { expect, onTestFinished, test } from 'vitest';
import { type DispatchService, startDispatchService } from '../practice/dispatch-service/server.ts';
import { recordsIn } from '../src/shared/loose-json.ts';
import { openApplication } from '../testing/application.ts';

/** Large enough that it has to become a smaller one. */
const copyPicture = async () => {
  const canvas = new OffscreenCanvas(1_200, 900);
  const noise = new ImageData(1_200, 900);
  // Every fourth byte is alpha and stays 255; the random colours hardly compress, so 1200 x 900 x
  // 4 = 4,320,000 bytes remain a PNG of megabytes.
  for (let at = 0; at < noise.data.length; at += 1) noise.data[at] = at % 4 === 3 ? 255 : Math.random() * 256;
  canvas.getContext('2d')!.putImageData(noise, 0, 0);
  await navigator.clipboard.write([new ClipboardItem({ 'image/png': await canvas.convertToBlob() })]);
};

test('a bug is reported with a picture of the window and one from the clipboard', async () => {
  let started: Promise<DispatchService> | undefined;
  // The port is known only once it listens; the application asks for it after the sign-in.
  const probe = await startDispatchService({ userOf: () => null });
  const { port } = probe;
  // The probe has to let go of the port before the real service can listen on it.
  await probe.close();
  const app = await openApplication({}, true, ({ tls, userOf }) => {
    // However often this callback runs, one service is started.
    started ??= startDispatchService({ tls, userOf, port });
    return { ORU_DESKTOP_PERSONAL_DISPATCH_URL: `https://127.0.0.1:${port}/mcp` };
  });
  onTestFinished(() => app.dispose());
  const service = await started!;
  onTestFinished(() => service.close());
  const { page } = app;
  const dialog = page.locator('#bug-report');
  // Without exact, '보내기' would also match '보내기…', which opens the confirmation instead of sending.
  const button = (name: string) => dialog.getByRole('button', { name, exact: true });
  await page.locator('#settings-open').click();
  await page.getByRole('button', { name: '신고·건의' }).click();
  await button('새 버그 신고…').click();

  const text = dialog.getByLabel('내용');
  await dialog.getByLabel('제목').fill('창이 비어 있음');
  await text.fill('로그에 password = hunter2 가 보입니다.');
  await dialog.getByText('비밀정보처럼 보입니다: 비밀번호').waitFor();
  await button('지금 화면 캡처').click();
  await dialog.getByText('화면 캡처 1/3').waitFor();
  const permissions = ['clipboard-read', 'clipboard-write'];
  // The page may write to the clipboard from a script once its origin has been granted this.
  await page.context().grantPermissions(permissions, { origin: new URL(page.url()).origin });
  await page.evaluate(copyPicture);
  await page.keyboard.press('Control+V');
  await dialog.getByText('화면 캡처 2/3').waitFor();

  // What was written outlives a failure, also for somebody who wanted to leave meanwhile.
  service.refuse('mcp/bugs', 500);
  // The delay keeps the sending under way long enough for Escape to be pressed during it.
  service.slowMs = 500;
  await text.press('Control+Enter');
  await dialog.getByText('비밀번호. 확실하지 않으면 돌아가 지우세요.').waitFor();
  await button('보내기').click();
  await dialog.getByText('처리 중…').waitFor();
  await page.keyboard.press('Escape');
  await dialog.getByText('보내지 못했습니다').waitFor();
  service.slowMs = 0;
  expect(service.bugs.reports).toEqual([]);
  // Just the text is written anew; the title and both pictures expected below must have survived
  // the refusal.
  await text.fill('로그인한 뒤입니다.');
  await button('보내기…').click();
  await dialog.getByText('이 버그를 보낼까요?').waitFor();
  // count() does not wait, so the confirmation has to be visible before the missing warning means
  // anything.
  expect(await dialog.getByText('비밀정보처럼').count()).toBe(0);
  await button('보내기').click();
  await dialog.getByText('접수됐습니다').waitFor();
  await dialog.getByRole('cell', { name: '창이 비어 있음' }).waitFor();

  const { input } = service.bugs.reports[0]!;
  expect(input).toMatchObject({ product: 'WINDOWS', title: '창이 비어 있음', body: '로그인한 뒤입니다.' });
  const types = recordsIn(input, 'images').map(({ mime_type }) => mime_type);
  // The small window capture stays a PNG, while the large noise picture arrives as a JPEG.
  expect(types).toEqual(['image/png', 'image/jpeg']);
});
