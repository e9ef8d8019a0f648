/*
 * Types into the two kinds of terminal that the window has: the one in which a command of the
 * agent runs, and the shells that the user opens beside the conversation. Output is recognised by
 * text that the typed line does not contain, so an echo of the keys proves nothing. Most of the
 * tests then change, close, compact or delete sessions and count the .term-host elements to see
 * which shells are left.
 */
import { afterEach, beforeEach, expect, test } from 'vitest';
import { newSession, type OpenApplication, openApplication, send } from '../testing/application.ts';

let app: OpenApplication;
beforeEach(async () => {
  app = await openApplication();
});
afterEach(() => app.dispose());

test('a command asks in its terminal, is answered there, and ends with the run', async () => {
  const { page, models } = app;
  await newSession(app, 'web-shop');
  // Asks, waits for a line, repeats it and then stays alive in cat, so that the run has to be
  // stopped to end.
  const command = 'printf "Proceed? "; read answer; echo "You said $answer"; cat';
  models.script([[{ tool: 'PowerShell', input: { command } }]]);
  await send(page, 'run it');
  await page.locator('#agent-state', { hasText: '입력을 기다립니다' }).waitFor();
  await page.keyboard.type('sure');
  await page.keyboard.press('Enter');
  await page.locator('#agent-terminal', { hasText: 'You said sure' }).waitFor();
  // The processes are found by a part of their command line, which holds these words from the
  // start.
  expect(app.pids('You said')).not.toEqual([]);
  // During a run, the button that sends is the one that stops.
  await page.locator('#send').click();
  await page.locator('#agent-state', { hasText: '중지됨' }).waitFor();
  await expect.poll(() => app.pids('You said')).toEqual([]);
});

test('shells of the user run on while another session is shown', async () => {
  const { page } = app;
  const shell = (text: string) => page.locator('.term-host:visible', { hasText: text });
  const folder = await newSession(app, 'web-shop');
  await page.locator('#terminal-toggle').click();
  await page.locator('#terminal .xterm').click();
  // The typed text shows only the sum; 42 appears once the shell has worked it out.
  await page.keyboard.type('pwd; echo $((40+2))\n');
  await shell(folder).waitFor();
  await shell('42').waitFor();
  await newSession(app, 'payments');
  // Hidden and not removed: the same output must be visible again after the way back.
  await shell('42').waitFor({ state: 'hidden' });
  await page.locator('#session-list [role=option]', { hasText: 'web-shop' }).click();
  await shell('42').waitFor();
  await page.locator('#terminal .xterm:visible').click();
  await page.keyboard.type('exit 3\n');
  await shell('[셸이 끝났습니다: 종료 코드 3]').waitFor();
  await page.locator('#terminal-restart').click();
  await shell('셸이 끝났습니다').waitFor({ state: 'hidden' });
});

test('shells go on with the conversation when it is compacted or cleared, and end with it', async () => {
  const { page, models } = app;
  const shell = (text: string) => page.locator('.term-host:visible', { hasText: text });
  const rows = page.locator('#session-list [role=option]');
  /** There is none behind it. */
  const dropped = async (at: number) => {
    await rows.nth(at).click({ button: 'right' });
    await page.getByRole('menuitem', { name: '세션 지우기…' }).click();
    await page.getByRole('button', { name: '휴지통으로 옮기기' }).click();
    await expect.poll(() => rows.count()).toBe(at);
  };
  await newSession(app, 'web-shop');
  models.script([[{ text: 'Hello.' }]]);
  await send(page, 'hello');
  await page.locator('#messages', { hasText: '완료' }).waitFor();
  await page.locator('#terminal-toggle').click();
  await page.locator('#terminal .xterm').click();
  // The loop lives in this one shell process. A new shell would not know it, so each later "heard"
  // proves that the old one goes on.
  await page.keyboard.type('while read word; do echo "heard $word"; done\n');
  for (const [command, said] of [
    ['/compact', '압축했습니다'],
    ['/compact', '압축했습니다'],
    ['/clear', '지웠습니다'],
  ] as const) {
    await send(page, command);
    await page.locator('#messages', { hasText: said }).waitFor();
    // Compacting leaves the former session as a second row, and it is deleted at once to show that
    // the shell no longer hangs on it. After /clear there is one row only.
    if (command === '/compact') await dropped(1);
    await page.locator('#terminal .xterm:visible').click();
    await page.keyboard.type(`${command}\n`);
    await shell(`heard ${command}`).waitFor();
    expect(await page.locator('.term-host').count()).toBe(1);
  }
  await dropped(0);
  expect(await page.locator('.term-host').count()).toBe(0);
});

test('the shells of a closed session run on, and one without a shell is looked at without', async () => {
  const { page } = app;
  const row = (name: string) => page.locator('#session-list [role=option]', { hasText: name });
  const look = async (name: string) => {
    await row(name).click();
    await page.locator('#chat-folder', { hasText: name }).waitFor();
  };
  const close = async (name: string) => {
    await row(name).hover();
    await row(name).getByRole('button', { name: '세션 닫기' }).click();
  };
  const shells = page.locator('.term-host');
  await newSession(app, 'docs');
  await close('docs');
  await newSession(app, 'web-shop');
  await page.locator('#terminal-toggle').click();
  // Opening the panel gives the first shell and the loop adds 31, which makes 32; then the button
  // is locked.
  for (let more = 1; more < 32; more += 1) await page.locator('#shell-add').click();
  await expect.poll(() => page.locator('#shell-add').isDisabled()).toBe(true);
  await close('web-shop');
  await newSession(app, 'payments');
  await page.locator('.term-host:visible', { hasText: '닫힌 세션의 셸' }).waitFor();
  await look('docs');
  // The 32 shells of web-shop and the one terminal that payments shows. Looking at docs has added
  // none.
  expect(await shells.count()).toBe(33);
  await look('web-shop');
  await page.locator('#shell-close').click();
  await expect.poll(() => shells.count()).toBe(32);
  await look('payments');
  // The session has shown only the notice about the shells of closed sessions; this gives it a
  // shell of its own.
  await page.locator('#terminal-restart').click();
  await page.locator('#terminal .xterm:visible').click();
  await page.keyboard.type('echo $((40+2))\n');
  await page.locator('.term-host:visible', { hasText: '42' }).waitFor();
});
