/*
 * Runs the application together with a practice phone and follows one session from both ends. The
 * phone sends commands by session id and its copy of the conversation is polled, while the page
 * shows what the PC's user sees. Each step waits for the effect of the one before, since the two
 * sides are joined only through messages.
 */
import { existsSync, mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { PracticePhone } from '../practice/phone/host.ts';
import { phoneLines } from '../practice/phone/screen.ts';
import { newSession, openApplication } from '../testing/application.ts';

test('from the phone a prompt is written, its question answered, and all of it is seen on both sides', async () => {
  const home = mkdtempSync(join(tmpdir(), 'oru-home-'));
  onTestFinished(() => rmSync(home, { recursive: true, force: true }));
  const phone = await new PracticePhone(home).start();
  onTestFinished(() => phone.close());
  const settings = { permissionMode: 'default', remote: { enabled: true } };
  // The application is given the same home folder as the phone, which is already running by then.
  const app = await openApplication(settings, true, () => ({ ORU_HOME: home }));
  onTestFinished(() => app.dispose());
  const folder = await newSession(app, 'web-shop');

  const [id, session] = await phone.until(() => [...phone.sessions][0]);
  expect(session.info).toMatchObject({ cwd: folder, running: false });
  const write = { tool: 'Write', input: { file_path: 'note.txt', content: 'from the phone' } };
  // Two model turns are laid out before the prompt is sent: the first calls the tool, the second
  // speaks once the tool has run.
  app.models.script([write, { text: '적었습니다.' }]);
  phone.command('prompt.submit', id, { text: '메모를 적어 줘' });
  const question = await phone.until(() => [...session.questions.keys()][0]);
  // The question must be open on the PC too, although the phone is the one that answers it.
  await app.page.getByRole('button', { name: '한 번 허용' }).waitFor();
  phone.command('approval.answer', id, { approval_id: question, answer: 'once' });
  await phone.until(() => phoneLines(session).at(-1) === 'assistant: 적었습니다.');
  expect(existsSync(join(folder, 'note.txt'))).toBe(true);

  await app.page.locator('#messages', { hasText: '적었습니다.' }).waitFor();
  const transcript = await app.page.locator('#messages').innerText();
  expect(transcript).toContain('메모를 적어 줘');
  expect(transcript).toContain('원격 기기가 입력했습니다.');
  expect(await app.page.locator('#status-remote').innerText()).toBe('원격');

  // Each is answered on the phone: a window on the PC would stand in the way of the next.
  for (const [text, answer] of [
    ['/persona off', '페르소나: 정해진 것이 없습니다'],
    ['/recap', '※ recap: '],
    ['/dispatch name kim', 'oru-dispatch 세션이 없습니다'],
    ['/goal pause', 'the goal does not allow it now'],
  ] as const) {
    phone.command('prompt.submit', id, { text });
    // Waiting for the last line keeps the commands apart, so each answer is matched to its own
    // command.
    await phone.until(() => phoneLines(session).at(-1)?.includes(answer));
  }
  // The sleep keeps the shell busy long enough for the next prompt to be turned away. The output
  // `42` does not occur in the command, so finding it later proves that the command ran.
  phone.command('prompt.submit', id, { text: '!sleep 1; echo $((6*7))' });
  await app.page.locator('#messages', { hasText: 'sleep 1' }).waitFor();
  phone.command('prompt.submit', id, { text: '그리고?' });
  await phone.until(() => phoneLines(session).at(-1)?.includes('not sent — 셸 명령이 끝난 뒤 보내세요'));
  await app.page.locator('#messages', { hasText: '42' }).waitFor();
  await app.close();
  await phone.until(() => phone.heard.at(-1) === 'close');
  expect(phone.faults).toEqual([]);
});
