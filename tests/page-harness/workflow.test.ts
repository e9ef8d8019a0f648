/*
 * Tests the `/workflow` menu and the new-project form in a real page, with the engine's side
 * played by the test. Commands are typed, the requests they cause are read back, and answers are
 * sent by `requestId`, which lets a test hold one back, send it late or never send it. The form
 * tests mostly watch which of two buttons is enabled, preview and make, because making is tied to
 * the latest preview.
 */
import { beforeEach, expect, test } from 'vitest';
import { workflowPrompt } from '../../src/shared/workflow/prompt.ts';
import { waiting } from '../../testing/waiting.ts';
import { pageForEachTest } from './each-test.ts';
import { sessionView, shown, showSessions } from './fixtures.ts';
import {
  answerOptions,
  answerRun,
  lastRequest,
  projectOptions,
  projectReport,
  typeCommand,
} from './workflow-scenes.ts';

const oru = pageForEachTest();
beforeEach(() => showSessions(oru, 'a', 'b'));

const form = () => oru.page.locator('#new-project');
const button = (name: string) => form().getByRole('button', { name, exact: true });
const nameField = () => form().getByLabel('이름', { exact: true });
/**
 * The pair is in the order preview, make: `[true, false]` means that a preview can be asked for
 * but there is nothing yet that may be made.
 */
const enabled = () => Promise.all([button('미리보기').isEnabled(), button('만들기').isEnabled()]);
const focusedText = () => oru.page.evaluate(() => document.activeElement?.textContent);

test('the menu is walked with the keyboard, down to a command that the user ends', async () => {
  const { page } = oru;
  await typeCommand(oru, '/workflow');
  expect(await focusedText()).toBe('new — 새 프로젝트 만들기');
  // Up from the first entry wraps round to the last one.
  await page.keyboard.press('ArrowUp');
  expect(await focusedText()).toBe('upgrade — 팩 올리기');
  for (let at = 0; at < 4; at += 1) await page.keyboard.press('ArrowUp');
  await page.keyboard.press('Enter');
  expect(await page.locator('#workflow-menu h2').innerText()).toBe('워크플로우 · issue');
  // The way back lies one step above the entry that has the focus at first, so one step down
  // returns to that entry and Enter chooses `draft`.
  await page.keyboard.press('ArrowUp');
  expect(await focusedText()).toBe('← 뒤로');
  await page.keyboard.press('ArrowDown');
  await page.keyboard.press('Enter');
  const hint = page.locator('#composer-pane', { hasText: 'workflow issue draft: 나머지를 입력하고 Enter' });
  // Typed on the keyboard and not filled into a field, so this also shows that choosing the
  // command moved the focus into the prompt.
  await page.keyboard.type('환불');
  expect(await page.inputValue('#prompt')).toBe('/workflow issue draft 환불');
  expect(await hint.count()).toBe(1);
  await page.keyboard.press('Enter');
  await expect.poll(() => hint.count()).toBe(0);
  // The engine gets more than the user typed: a blank line and a note of the app follow the
  // command.
  expect((await lastRequest(oru, 'run.start')).prompt).toMatch(/^\/workflow issue draft 환불\n\n\(app: /);
  // While that run goes on, the next one waits in it.
  await typeCommand(oru, '/workflow mr');
  expect(await lastRequest(oru, 'run.queue')).toMatchObject({ op: 'add', text: /^\/workflow mr\n/ });
});

// The second case shows how a command is read: capitals and the double space do not matter, and
// the surplus word `now` is not part of the name in the answer.
test.each([
  ['/workflow frobnicate', 'workflow: /workflow <명령> [인자] — new, init, doctor, status'],
  ['/workflow Setup  Hook now', 'workflow setup hook: 앱에는 아직 없습니다'],
])('%s is answered', async (command, answer) => {
  await typeCommand(oru, command);
  expect(await oru.page.locator('#app-alert').innerText()).toContain(answer);
});

test('a command comes back as it was typed, refused by the engine or called back by the user', async () => {
  await typeCommand(oru, '/workflow doctor ./shop');
  const { runId } = await lastRequest(oru, 'run.start');
  // The run was sent with the app's note behind the command, yet only the typed part may return to
  // the prompt.
  await oru.run(runId, { kind: 'done', reason: 'error', error: 'no pack', refused: true });
  expect(await oru.page.inputValue('#prompt')).toBe('/workflow doctor ./shop');

  // The restored text is sent again as a new run, so its `runId` has to be looked up anew.
  await oru.page.press('#prompt', 'Enter');
  const run = await lastRequest(oru, 'run.start');
  // The waiting item holds the full text that `workflowPrompt` builds; the prompt must show just
  // `/workflow mr`.
  await oru.run(run.runId, { kind: 'queue_taken', items: [waiting(workflowPrompt('mr')!)] });
  expect(await oru.page.inputValue('#prompt')).toBe('/workflow mr');
});

test('only what the last preview showed can be made', async () => {
  await typeCommand(oru, '/workflow new my-app');
  await answerOptions(oru);
  expect(await nameField().inputValue()).toBe('my-app');
  expect(await enabled()).toEqual([true, false]);
  // Typed key by key in small letters; the request below carries `CD01`.
  await form().getByLabel('에이전트 ID').pressSequentially('cd01');
  const goal = form().getByLabel('목표');
  await goal.fill('a');
  await button('미리보기').click();
  // While a run is unanswered neither button can start another.
  expect(await enabled()).toEqual([false, false]);
  // Typed while the preview is being made: it is not part of it.
  await goal.fill('ab');
  const { requestId, request } = await lastRequest(oru, 'workflow.create');
  expect(request).toMatchObject({ name: 'my-app', agent: 'CD01', goal: 'a', plan: true, approved: false });
  await oru.say({ type: 'workflow.report', requestId, report: projectReport(), error: null });
  // The goal is now `ab` but the preview was made for `a`, so making stays disabled. Deleting the
  // `b` enables it again without a new preview: the fields are compared by value, and having been
  // edited is not enough to spoil a preview.
  expect(await enabled()).toEqual([true, false]);
  await goal.press('Backspace');
  expect(await enabled()).toEqual([true, true]);
  await button('만들기').click();
  await answerRun(oru, projectReport({ created: true, firstIssue: 2, preview: [] }));
  expect(await form().getByRole('status').innerText()).toContain('만들었습니다: kim/web-shop');
  // Making uses the preview up; another project needs another preview.
  expect(await enabled()).toEqual([true, false]);
  await button('새 폴더에서 세션 열기').click();
  // The report named the folder as `./web-shop`, but a session is opened with an absolute path.
  expect((await lastRequest(oru, 'session.create')).cwd).toMatch(/^\/.*\/web-shop$/);
  expect(await form().count()).toBe(0);
});

test('another host is read while the form keeps what was typed; an old answer is nobody’s', async () => {
  const hosts = ['one.test', 'two.test'];
  await typeCommand(oru, '/workflow new');
  // With two hosts and none chosen there is no account to read yet, so the rest of the form stays
  // hidden.
  await answerOptions(oru, projectOptions({ hosts, host: '' }));
  expect(await nameField().isVisible()).toBe(false);
  const host = form().getByLabel('GitLab 호스트');
  await host.selectOption('one.test');
  await answerOptions(oru, projectOptions({ hosts, host: 'one.test' }));
  await nameField().fill('shop');
  await host.selectOption('two.test');
  // Kept before the host changes again: from then on `lastRequest` would return the newer request.
  const first = await lastRequest(oru, 'workflow.options');
  await host.selectOption('one.test');
  const old = projectOptions({ hosts, host: 'two.test', user: 'lee' });
  // The late answer is for `two.test`, while the form waits for `one.test`. It must change
  // nothing, so the reading line stays and the user `lee` never appears.
  await oru.say({ type: 'workflow.formOptions', requestId: first.requestId, options: old });
  expect(await form().innerText()).toContain('GitLab 계정과 그룹을 읽는 중…');
  await answerOptions(oru, projectOptions({ hosts, host: 'one.test' }));
  expect(await form().innerText()).toContain('one.test · kim');
  expect(await nameField().inputValue()).toBe('shop');

  // A run is heard to its end all the same.
  await button('미리보기').click();
  const { requestId } = await lastRequest(oru, 'workflow.create');
  // The host changes between the preview's request and its report. The report is still shown, but
  // it describes `one.test`, so making remains disabled.
  await host.selectOption('two.test');
  await answerOptions(oru, projectOptions({ hosts, host: 'two.test' }));
  await oru.say({ type: 'workflow.report', requestId, report: projectReport(), error: null });
  expect(await form().getByRole('status').innerText()).toContain('미리보기입니다');
  expect(await enabled()).toEqual([true, false]);
});

test('a field that is being written in outlives all that changes around it', async () => {
  await typeCommand(oru, '/workflow new');
  await answerOptions(oru);
  const name = nameField();
  const element = await name.elementHandle();
  await name.fill('shp');
  await button('미리보기').click();
  // The click moved the focus to the button, so it is brought back before the caret is placed.
  // Home and two steps right put it between `sh` and `p`.
  await name.focus();
  await oru.page.keyboard.press('Home');
  await oru.page.keyboard.press('ArrowRight');
  await oru.page.keyboard.press('ArrowRight');
  await answerRun(oru);
  // Typed after the report has redrawn the form: `shop` comes out only if the caret kept its
  // place. At the end of the field the letter would have given `shpo`.
  await oru.page.keyboard.type('o');
  expect(await name.inputValue()).toBe('shop');
  // Compares the element itself, so a new field with the same text and focus would not pass.
  expect(await element!.evaluate(field => field === document.activeElement)).toBe(true);
});

test('what becomes of a project whose form was closed is told in its session', async () => {
  const { page } = oru;
  // Leaves the making unanswered and closes the form. The preview has been answered by then, so
  // the id returned is that of the making.
  const create = async (name: string) => {
    await typeCommand(oru, `/workflow new ${name}`);
    await answerOptions(oru);
    await button('미리보기').click();
    await answerRun(oru);
    await button('만들기').click();
    await page.keyboard.press('Escape');
    return (await lastRequest(oru, 'workflow.create')).requestId;
  };
  const told = () => page.locator('#messages').innerText();
  const first = await create('one');
  expect(await told()).toContain('새 프로젝트를 계속 만들고 있습니다');
  // This one gets no report at all; it is still open when the engine stops at the end of the test.
  await create('two');
  const results = [
    { validator: 'glab', status: 'passed' as const, findings: [] },
    { validator: 'labels', status: 'failed' as const, findings: [{ code: 'x', message: 'closed' }] },
  ];
  const report = projectReport({ status: 'failed', created: true, results, next: 'setup labels' });
  // The user has gone on to another session meanwhile.
  await oru.say(shown(sessionView('b')));
  await oru.say({ type: 'workflow.report', requestId: first, report, error: null });
  // The report belongs to the session that started the project, so the one now in view must not
  // show it.
  expect(await told()).not.toContain('labels');
  await oru.say(shown(sessionView('a')));
  // The dot does not match a line break, so the failed check has to follow on the very next line.
  expect(await told()).toMatch(/도중에 멈췄습니다\..*\n✗ labels: closed\n다음: setup labels/);
  await oru.engineState({ kind: 'stopped', code: 1 });
  expect(await told()).toContain('/workflow doctor ./two');
});

test('an engine that stops leaves the form usable', async () => {
  const stop = () => oru.engineState({ kind: 'stopped', code: 1 });
  const told = () => form().innerText();
  await typeCommand(oru, '/workflow new shop');
  await answerOptions(oru);
  await button('미리보기').click();
  await answerRun(oru);
  await button('만들기').click();
  // The making is cut off with its outcome unknown, so the form points to `doctor` and wants a new
  // preview before anything can be made.
  await stop();
  expect(await told()).toContain('확인하세요: /workflow doctor ./shop');
  expect(await enabled()).toEqual([true, false]);
  await button('미리보기').click();
  expect(await told()).toContain('실행하지 못했습니다: 엔진이 멈췄습니다');
  await oru.engineState({ kind: 'ready', protocol: 67 });
  await button('미리보기').click();
  await answerRun(oru);
  expect(await enabled()).toEqual([true, true]);
  await oru.page.keyboard.press('Escape');

  await typeCommand(oru, '/workflow new');
  // Here the engine stops while the options are still being read. Retrying sends a new request,
  // and that is the one answered below.
  await stop();
  expect(await told()).toContain('엔진이 멈췄습니다. oru를 다시 시작하세요');
  await oru.engineState({ kind: 'ready', protocol: 67 });
  await button('다시 시도').click();
  await answerOptions(oru);
  expect(await nameField().isVisible()).toBe(true);
});
