/*
 * Tests the dialogs, work rows, status line and keys of a session by driving the page from both
 * sides: clicks and keys as the user, messages as the engine. A test feeds messages with oru.say
 * or oru.run, acts on the page, and then compares what is shown and which requests were sent.
 * Reading the requests empties their list, so a check sees what was sent since the last read, and
 * a read whose result is dropped serves to clear it. Each test starts with sessions a and b listed
 * and a on show.
 */
import { beforeEach, expect, test } from 'vitest';
import type { PageOutput } from '../../src/shared/messages/engine-outputs.ts';
import type { GoalView } from '../../src/shared/messages/views.ts';
import { contextReport, goalView, liveSubagent, proposedGoal, statusReport } from './dialog-fixtures.ts';
import { dispatchState } from './dispatch-fixtures.ts';
import { pageForEachTest } from './each-test.ts';
import { sessionView, shown, showSessions, usage } from './fixtures.ts';

const oru = pageForEachTest();
beforeEach(() => showSessions(oru, 'a', 'b'));

/**
 * The default session a is the one on show; pass b for news of a goal that is out of sight.
 */
const goal = (view: GoalView, sessionId = 'a'): PageOutput => ({
  type: 'goal.view',
  sessionId,
  view,
  line: null,
});
const row = () => oru.page.locator('#work-rows');
/**
 * This empties the whole list, also of kinds not asked for: reading goal.answer throws away a
 * run.start sent before it. Ask for several kinds in one call when the absence of one of them
 * matters too.
 */
const asked = async (...kinds: string[]) => (await oru.requests()).filter(({ type }) => kinds.includes(type));
const answers = () => asked('goal.answer');

test('a proposed goal opens a dialog once, but never over what somebody writes', async () => {
  const { page } = oru;
  const dialog = page.locator('#goal-proposal-dialog');
  await page.fill('#prompt', '이제');
  await oru.say(goal(proposedGoal()));
  // insertText goes to whatever has the focus, so the words arriving in the box prove that the
  // proposal did not take the focus away.
  await page.keyboard.insertText(' 테스트도');
  expect([await page.inputValue('#prompt'), await dialog.count()]).toEqual(['이제 테스트도', 0]);
  // The dialog that was held back can still be opened from the work row.
  await row().getByRole('button', { name: '답하기…' }).click();
  // Closing the dialog with Escape counts as a refusal and sends approve: false, unlike typing on,
  // which answers nothing.
  await page.keyboard.press('Escape');
  expect(await answers()).toEqual([{ type: 'goal.answer', sessionId: 'a', approve: false }]);
  // A view with pending null ends the proposal and empties the row, so the second half starts from
  // nothing.
  await oru.say(goal({ record: null, pending: null, blockerKind: '' }));
  expect(await row().innerText()).toBe('');

  // Who begins to write just as it opens writes on in the prompt box, and has answered nothing.
  await page.fill('#prompt', '');
  // The prompt box is empty now, so the dialog opens by itself, with the focus on the button that
  // refuses.
  await oru.say(goal(proposedGoal()));
  expect(await page.evaluate(() => document.activeElement?.textContent)).toBe('거절');
  // The space matters, because it presses a focused button. The first letter has to close the
  // dialog and move to the prompt box, so that the space after it is text and not a refusal.
  await page.keyboard.type('a b');
  expect([await page.inputValue('#prompt'), await dialog.count()]).toEqual(['a b', 0]);
  await row().getByRole('button', { name: '답하기…' }).click();
  await page.getByRole('button', { name: '승인하고 시작' }).click();
  // Exactly one answer since the last read: this also proves that the typing above refused
  // nothing.
  expect(await answers()).toEqual([{ type: 'goal.answer', sessionId: 'a', approve: true }]);
});

test('a proposed goal takes no click that was meant for what it covers', async () => {
  const { page } = oru;
  await page.clock.install();
  // A frozen clock gives the test control over the time between the opening of the dialog and the
  // click. pauseAt can only move forwards from the installed time, hence a moment one minute
  // ahead.
  await page.clock.pauseAt(Date.now() + 60_000);
  await oru.say(goal(proposedGoal()));
  const approve = page.getByRole('button', { name: '승인하고 시작' });
  // No time has passed since the dialog opened, so this click is swallowed. After 300 ms the same
  // click on the same button answers.
  await approve.click();
  expect(await answers()).toEqual([]);
  await page.clock.runFor(300);
  await approve.click();
  expect(await answers()).toEqual([{ type: 'goal.answer', sessionId: 'a', approve: true }]);
});

test('a goal that is proposed out of sight shows at its session until it is answered', async () => {
  const waiting = oru.page.getByRole('img', { name: '승인 대기' });
  // Session a is on show while the proposal belongs to b, so it is the mark at the session that
  // tells of it, until a view with pending null takes the mark away.
  await oru.say(goal(proposedGoal(), 'b'));
  expect(await waiting.count()).toBe(1);
  await oru.say(goal({ record: null, pending: null, blockerKind: '' }, 'b'));
  expect(await waiting.count()).toBe(0);
});

test.each(['a run', 'a compaction'])('during %s a goal is neither set nor cleared', async what => {
  const { page } = oru;
  await oru.say(goal(goalView()));
  // Both cases begin from the prompt box, and the test never ends what it began, so the page stays
  // busy up to the last check.
  await page.fill('#prompt', what === 'a run' ? 'go' : '/compact');
  await page.press('#prompt', 'Enter');
  await page.keyboard.press('Control+Shift+G');
  // With an objective in the field, an empty text cannot be the reason why the button that sets
  // the goal is disabled.
  await page.keyboard.type('another');
  const dialog = page.locator('#goal-dialog');
  for (const name of ['지우기', '다시 시작', '목표 바꾸고 시작']) {
    expect(await dialog.getByRole('button', { name }).isDisabled(), name).toBe(true);
  }
  await page.keyboard.press('Escape');
  // The typed commands must not lead around the disabled buttons.
  for (const command of ['/goal clear', '/goal set another']) {
    await page.fill('#prompt', command);
    await page.press('#prompt', 'Enter');
    await page.keyboard.press('Escape');
  }
  // This is the first read of the test, so it covers the dialog and both commands at once.
  expect(await asked('goal.clear', 'goal.set')).toEqual([]);
});

test('the run of a goal begins in the shown session only, and no run that goes on is stopped for it', async () => {
  const prompt = 'A Goal is now active. Work.';
  const start = (sessionId: string) => oru.say({ type: 'goal.started', sessionId, prompt });
  await start('a');
  // Both kinds are read together: the one run.start also shows that no goal.pause went out with
  // it.
  expect(await asked('run.start', 'goal.pause')).toMatchObject([{ type: 'run.start', prompt }]);
  expect(await oru.page.locator('.transcript').innerText()).toContain('목표 자율 실행을 시작합니다');
  // The run of the first start still goes on. A second start for the same session neither begins
  // another run nor pauses the goal.
  await start('a');
  expect(await asked('run.start', 'goal.pause')).toEqual([]);
  // Session b is not on show, so the page begins no run for it and sends goal.pause instead, with
  // a line that says why nothing started.
  await start('b');
  expect(await asked('run.start', 'goal.pause')).toEqual([{ type: 'goal.pause', sessionId: 'b' }]);
  expect(await oru.page.locator('.goal-failed').innerText()).toContain('지금 시작할 수 없습니다');
});

test('a goal on which nobody can work any more offers no button to stop it', async () => {
  const stop = row().getByRole('button', { name: '멈춤' });
  await oru.say(goal(goalView({ status: 'active' })));
  expect(await stop.count()).toBe(1);
  // The view of the goal still says active; the engine alone has changed. The button therefore
  // depends on both.
  await oru.engineState({ kind: 'stopped', code: 1 });
  expect(await stop.count()).toBe(0);
});

test('what is typed as a goal outlives the news of the old one and the dialog, in its own session', async () => {
  const { page } = oru;
  await page.keyboard.press('Control+Shift+G');
  await page.keyboard.type('first');
  // News of a goal arrives in the middle of typing and must neither replace the text nor close the
  // dialog.
  await oru.say(goal(goalView()));
  // Home sets the caret before "first". If the next view redrew the field and lost the caret, "the
  // " would land elsewhere and the objective sent at the end would not read "the first".
  await page.keyboard.press('Home');
  await oru.say(goal(goalView({ turnCount: 8 })));
  await page.keyboard.type('the ');
  await page.keyboard.press('Escape');
  // The unsent text belongs to session a: the dialog opened in b starts empty, and the text is
  // back after the return to a.
  await oru.say(shown(sessionView('b')));
  await page.keyboard.press('Control+Shift+G');
  expect(await page.locator('#goal-dialog textarea').inputValue()).toBe('');
  await page.keyboard.press('Escape');
  await oru.say(shown(sessionView('a')));
  await oru.say(goal(goalView()));
  await page.keyboard.press('Control+Shift+G');
  // Clears the list, so that the exact comparison below sees nothing but what the button sends.
  await oru.requests();
  await page.getByRole('button', { name: '목표 바꾸고 시작' }).click();
  expect(await oru.requests()).toEqual([{ type: 'goal.set', sessionId: 'a', objective: 'the first' }]);
});

test('a goal that is too long for the engine is refused aloud', async () => {
  const { page } = oru;
  // One character more than the 8,000 that the alert names. The command stays in the box, so the
  // text can be shortened instead of written again.
  const command = `/goal set ${'x'.repeat(8_001)}`;
  await page.fill('#prompt', command);
  await page.press('#prompt', 'Enter');
  expect(await asked('goal.set')).toEqual([]);
  expect(await page.locator('#app-alert').innerText()).toContain('8,000자');
  expect(await page.inputValue('#prompt')).toBe(command);
});

test('a compaction is stopped without an error, and takes nobody out of another session', async () => {
  const { page } = oru;
  // The two outcomes of a compaction: to is null and error says why it came to nothing, or to
  // names the session that goes on and error is null.
  const continued = (to: string | null, error: string | null) =>
    oru.say({ type: 'session.continued', from: 'a', to, cause: 'compact', error });
  // Hands back the session.compact requests since the last read: one when the command was taken,
  // none while a compaction is already under way.
  const compact = async (directive: string) => {
    await page.fill('#prompt', `/compact ${directive}`);
    await page.press('#prompt', 'Enter');
    return asked('session.compact');
  };
  expect(await compact('keep the plan')).toHaveLength(1);
  expect(await compact('again')).toEqual([]);
  await page.keyboard.press('Escape');
  await page.fill('#prompt', '');
  await row().getByRole('button', { name: '멈추기' }).click();
  // A compaction has no run id of its own here; it is cancelled under the id of its session.
  expect(await asked('run.cancel')).toEqual([{ type: 'run.cancel', runId: 'a' }]);
  // The same kind of message ends both a stopped and a failed compaction. After the user's own
  // stop its text becomes a notice, while the failure further down, which nobody asked for,
  // becomes an error.
  await continued(null, '대화 압축을 멈췄습니다');
  expect(await page.locator('.msg.notice').innerText()).toBe('대화 압축을 멈췄습니다');
  expect(await row().innerText()).toBe('');

  // One that fails is told where it was asked for.
  await compact('keep the names');
  await oru.say(shown(sessionView('b')));
  await continued(null, '압축하지 못했습니다');
  expect(await page.locator('.msg.error').count()).toBe(0);
  await oru.say(shown(sessionView('a')));
  expect(await page.locator('.msg.error').innerText()).toBe('압축하지 못했습니다');
  // After a failure the command is back in the prompt box of its session, ready to be sent again.
  expect(await page.inputValue('#prompt')).toBe('/compact keep the names');

  // With nothing behind the command the directive is sent as null, not as an empty text.
  expect(await compact('')).toMatchObject([{ directive: null }]);
  await oru.say(shown(sessionView('b')));
  // The compaction of a ends while the user is in b. The first view of the new session that
  // follows is not opened, so the title stays that of b; the next view of the same session is.
  await continued('new', null);
  await oru.say(shown(sessionView('new')));
  expect(await page.locator('#chat-title').innerText()).toBe('세션 b');
  await oru.say(shown(sessionView('new')));
  expect(await page.locator('.transcript').innerText()).toContain('압축했습니다');
});

test('what a summary shall keep is not lost when a run begins while it is written', async () => {
  const { page } = oru;
  await page.keyboard.press('Control+Shift+K');
  await page.keyboard.type('the plan');
  // The run begins by itself while the dialog is open and the text is half done.
  await oru.say({ type: 'goal.started', sessionId: 'a', prompt: 'A Goal is now active. Work.' });
  // The id is needed to end the run later, and the read clears the list for the check after it.
  const [run] = (await oru.requests()).filter(request => request.type === 'run.start');
  const compact = page.getByRole('button', { name: '압축', exact: true });
  // During the run the click is refused inside the dialog, which stays open and keeps its text.
  await compact.click();
  expect(await page.getByRole('alert').innerText()).toContain('실행이 끝난 뒤에');
  await oru.run(run!.runId, { kind: 'done', reason: 'success', error: null });
  // The end of the run does not send the refused compaction by itself; the user has to click
  // again.
  expect(await asked('session.compact')).toEqual([]);
  await compact.click();
  expect(await asked('session.compact')).toMatchObject([{ sessionId: 'a', directive: 'the plan' }]);
});

test('what a summary shall keep outlives the dialog in its own session, and the draft behind it keeps its caret', async () => {
  const { page } = oru;
  const field = page.locator('#compact-dialog textarea');
  await page.focus('#prompt');
  await page.keyboard.type('다음은');
  await page.keyboard.press('Control+Shift+K');
  await page.keyboard.type('the plan');
  await page.keyboard.press('Escape');
  // Typing straight after Escape works only if the focus and the caret return to the end of the
  // draft, which then reads on without a gap.
  await page.keyboard.type(' 시험');
  expect(await page.inputValue('#prompt')).toBe('다음은 시험');
  await oru.say(shown(sessionView('b')));
  await page.keyboard.press('Control+Shift+K');
  expect(await field.inputValue()).toBe('');
  await page.keyboard.press('Escape');
  await oru.say(shown(sessionView('a')));
  await page.keyboard.press('Control+Shift+K');
  // The restored text comes with the caret at its end: "the plan" and " only" make the directive
  // "the plan only".
  await page.keyboard.type(' only');
  await page.getByRole('button', { name: '압축', exact: true }).click();
  expect(await asked('session.compact')).toMatchObject([{ sessionId: 'a', directive: 'the plan only' }]);
  // Once sent, the directive is no draft any more. The field is empty even though this compaction
  // failed.
  await oru.say({ type: 'session.continued', from: 'a', to: null, cause: 'compact', error: 'x' });
  await page.keyboard.press('Control+Shift+K');
  expect(await field.inputValue()).toBe('');
});

test('the key that clears a conversation works neither in a dialog nor in a terminal', async () => {
  const { page } = oru;
  // Counts the clears that this one press has sent, because reading the requests empties the list.
  const clears = async () => {
    await page.keyboard.press('Control+Shift+L');
    return (await asked('session.clear')).length;
  };
  await page.keyboard.press('Control+Alt+I');
  expect(await clears()).toBe(0);
  await page.keyboard.press('Escape');
  await page.click('#terminal-toggle');
  expect(await clears()).toBe(0);
  // The second click closes the terminal. Here the key does clear, which shows that the two zeros
  // before came from the dialog and the terminal and not from a dead key.
  await page.click('#terminal-toggle');
  expect(await clears()).toBe(1);
});

test('the status dialog says what is missing and what to do, and copies what it shows', async () => {
  const { page } = oru;
  // The overrides give the report a problem or a gap in several places at once. The settings
  // problem carries a key and a password, so the copied text can be checked for hiding both.
  const report = {
    ...statusReport,
    modelProblem: '모델 목록에 없습니다',
    settingsProblems: ['MCP 서버 db: serve --api-key abc1 postgresql://kim:pw@db/prod'],
    instructions: [],
    telemetry: null,
    permissions: [{ tool: 'Edit', decision: 'ask', response: 'unavailable', n: 2 }],
  };
  await oru.engineState({ kind: 'starting' });
  await page.keyboard.press('Control+Alt+I');
  await expect.poll(() => asked('status.report')).toHaveLength(1);
  // An engine that is only starting answers nothing: it is asked again.
  await oru.engineState({ kind: 'ready', protocol: 67 });
  // Each attempt of the poll empties the list, so it passes at the read that finds the repeated
  // request. The first one was already taken by the poll before.
  await expect.poll(() => asked('status.report')).toHaveLength(1);
  await oru.say(dispatchState(), { type: 'status.view', data: report });
  await page.getByRole('button', { name: '글로 복사' }).click();
  await page.keyboard.press('Escape');
  // The copied text is pasted into the prompt box and sent, so that it can be read from the
  // run.start request.
  await page.press('#prompt', 'Control+v');
  await page.press('#prompt', 'Enter');
  const [run] = (await oru.requests()).filter(request => request.type === 'run.start');
  const lines = run!.prompt.split('\n');
  expect(lines[0]).toBe('상태');
  // Further lines and their order are left open. The one permission entry, asked twice with the
  // response unavailable, gives 2 asked, 0 approved, 0 refused and 2 that could not be asked; with
  // nothing answered the rate is a dash. The key and the password come out as ***, while the user
  // name and the host stay readable.
  expect(lines).toEqual(
    expect.arrayContaining([
      '  로그인: 로그인하지 않음',
      '  권한 판정: 허용 0, 거절 0, 물음 2(승인 0, 거절 0, 물을 수 없음 2) · 승인율 — (답한 물음 없음)',
      '  컨텍스트: 12,345 / 100,000 토큰 (12%)',
      '  dispatch: agent planner · workspace web-shop',
      '  ✗ 로그인: 계정 메뉴에서 로그인하세요',
      '  ✗ 모델 practice-1: 모델 목록에 없습니다',
      '  ✗ MCP issues: 연결 실패: connect ECONNREFUSED 10.0.4.12:443',
      '  ✗ 설정: MCP 서버 db: serve --api-key *** postgresql://kim:***@db/prod',
      '  ✓ 사용 기록: 보내지 않음',
    ]),
  );
});

test('a text that is longer than the window is read on from the buttons below it', async () => {
  const { page } = oru;
  // A window this low leaves part of the report below the edge, which the first check of isSeen
  // confirms.
  await page.setViewportSize({ width: 900, height: 560 });
  await page.keyboard.press('Control+Alt+I');
  await expect.poll(() => asked('status.report')).toHaveLength(1);
  await oru.say({ type: 'status.view', data: statusReport });
  const last = page.getByText('메모리 목록');
  // The box is measured from the top of the window, so in a height of 560 a value under 500 means
  // that the line was scrolled into sight.
  const isSeen = async () => (await last.boundingBox())!.y < 500;
  expect(await isSeen()).toBe(false);
  // Nothing is clicked before: the keys must scroll the text although the focus is not in it.
  for (const key of ['PageDown', 'ArrowDown', 'PageDown']) await page.keyboard.press(key);
  await expect.poll(isSeen).toBe(true);
});

// Each row changes some fields of the common report and lists texts that must then appear. The
// empty change takes the report as it is; window: null stands for a context size that is not
// known.
test.each([
  [{}, ['158,400 토큰 (컨텍스트의 79%)', '약 2,500 토큰, 파일 2개', '곧 자동 압축합니다', '$4.3362']],
  [
    { window: null, own: true, cost: null, instructions: { count: 0, bytes: 0 } },
    ['모름. 모델 탭에서', '모르는 컨텍스트 크기를 128K로 보고 85%', '없음', '가격(USD, 100만 토큰당)'],
  ],
  [{ reported: true, cost: 0.5 }, ['≈$0.5000 (claude CLI가']],
])('a context report with %j is put into words', async (changes, texts) => {
  const { page } = oru;
  await page.locator('#chat-status button').first().click();
  const report = { ...contextReport, ...changes };
  // A report for session b must not fill the dialog of a, which goes on loading until its own
  // arrives.
  await oru.say({ type: 'context.view', sessionId: 'b', report, error: null });
  const dialog = page.locator('#context-dialog');
  expect(await dialog.innerText()).toContain('불러오는 중…');
  await oru.say({ type: 'context.view', sessionId: 'a', report, error: null });
  for (const text of texts) expect(await dialog.innerText()).toContain(text);
});

test('the status line shows what a session costs, with a tenth for what came out of the cache', async () => {
  const { page } = oru;
  const cost = async () => /\$[\d.]+/.exec(await page.locator('#chat-status').innerText())?.[0];
  // cacheRead equals input, so the whole input came out of the cache and is charged at a tenth:
  // 1e6 tokens cost $0.3000, where the full price would be $3.
  const tokens = (input: number) => ({ input, output: 0, cacheRead: input });
  await oru.say(shown(sessionView('a', [], tokens(1e6))));
  expect(await cost()).toBe('$0.3000');
  // The counts replace the earlier ones instead of adding to them: 2e6 tokens give $0.6000, while
  // a sum with the first 1e6 would give $0.9000. The same holds for the recap and the run below.
  await oru.say({ type: 'suggestion.text', sessionId: 'a', text: null, ...tokens(2e6) });
  expect(await cost()).toBe('$0.6000');
  await oru.say({ type: 'recap.text', sessionId: 'a', auto: true, text: null, reason: null, ...tokens(3e6) });
  expect(await cost()).toBe('$0.9000');
  await page.fill('#prompt', 'go');
  await page.press('#prompt', 'Enter');
  const { runId } = (await oru.requests()).find(request => request.type === 'run.start')!;
  await oru.run(runId, { ...usage, ...tokens(4e6) });
  expect(await cost()).toBe('$1.2000');
});

test('a background task is stopped by the button of its own line, which stays while the line changes', async () => {
  const live = [liveSubagent('sub-1'), liveSubagent('0a1b2c3d', { background: true, tool: null })];
  const tell = (tokens: number) =>
    oru.say({
      type: 'subagents.live',
      sessionId: 'a',
      running: 1,
      live: live.map(run => ({ ...run, tokens })),
    });
  await tell(0);
  // focus fails when more than one button matches, so this also shows that the foreground run has
  // none.
  await row().getByRole('button').focus();
  await tell(5_000);
  // The token count has changed since the button got the focus. Enter reaches it only if the
  // redrawn line kept that very button.
  await oru.page.keyboard.press('Enter');
  expect(await asked('task.cancel')).toEqual([{ type: 'task.cancel', sessionId: 'a', taskId: '0a1b2c3d' }]);
  // 5,000 tokens are shown as 5K, and a run whose tool is null is said to be thinking. The s flag
  // lets the pattern cross the line break between the two rows.
  expect(await row().innerText()).toMatch(/Grep · 5K 토큰.*생각 중 · 5K 토큰/s);
  // The focused button goes away with its line, and the focus must land in the prompt box instead
  // of nowhere.
  await oru.say({ type: 'subagents.live', sessionId: 'a', running: 0, live: [] });
  expect(await oru.page.evaluate(() => document.activeElement?.id)).toBe('prompt');
});

test('a background task that ends tells its id while a run goes on, and later when the agent hears of it', async () => {
  const ended = (status: 'completed' | 'cancelled' | 'failed', reason = '') => {
    const task = {
      task_id: '0a1b2c3d',
      subagent: 'general-purpose',
      description: '로그 세기',
      status,
      reason,
    };
    return oru.say({ type: 'task.line', sessionId: 'a', line: { type: 'task_updated', task } });
  };
  // One locator for both kinds of line returns them in the order of the page, so the order is
  // checked as well.
  const said = () => oru.page.locator('#messages .notice.task, #messages .task-failed').allInnerTexts();
  await oru.page.fill('#prompt', '세어 줘');
  await oru.page.press('#prompt', 'Enter');
  const { runId } = (await oru.requests()).find(request => request.type === 'run.start')!;
  await ended('completed', '세었습니다');
  await ended('cancelled', 'cancelled');
  // The outer words and parentheses of the reason are taken off, but the inner "(reset)" belongs
  // to the message and has to survive.
  await ended('failed', 'finished with error (연결이 끊겼습니다 (reset))');
  await oru.run(runId, { kind: 'done', reason: 'success', error: null });
  // The run has ended, so the line now says when the agent will hear of the result. The partial
  // result behind the semicolon, line break included, is left out.
  await ended('failed', 'finished with error (연결이 끊겼습니다 (reset)); partial result: 절반\n(3줄)');
  // A reason that is a known code is put into words: error_max_turns becomes the sentence about
  // the turn limit.
  await ended('failed', 'finished with error_max_turns (stopped after 30 turns)');
  const later = ' — 에이전트는 다음 메시지를 받을 때 결과도 받습니다';
  expect(await said()).toEqual([
    '✓ 작업 0a1b2c3d (general-purpose) 완료 — 로그 세기',
    '✗ 작업 0a1b2c3d (general-purpose) 취소됨 — 로그 세기',
    '✗ 작업 0a1b2c3d (general-purpose) 실패: 연결이 끊겼습니다 (reset) — 로그 세기',
    `✗ 백그라운드 작업 실패: 로그 세기 (연결이 끊겼습니다 (reset))${later}`,
    `✗ 백그라운드 작업 실패: 로그 세기 (턴 한도에 닿아 멈췄습니다)${later}`,
  ]);
});

test('a suggested prompt is taken with Tab, refused with Escape, and never shown to who writes', async () => {
  const { page } = oru;
  const suggest = () =>
    oru.say({ type: 'suggestion.text', sessionId: 'a', text: '커밋해 줘', input: 1, output: 1 });
  const offered = async () => (await page.getAttribute('#prompt', 'placeholder'))!.includes('커밋해 줘');
  await page.fill('#prompt', '그');
  // A suggestion that arrives while there is text in the box is dropped for good: emptying the box
  // afterwards does not bring it up.
  await suggest();
  await page.fill('#prompt', '');
  expect(await offered()).toBe(false);
  await suggest();
  expect(await offered()).toBe(true);
  await page.press('#prompt', 'Escape');
  // Escape does two things: the placeholder loses the text, and the engine is told with
  // suggestion.drop.
  expect([await offered(), await asked('suggestion.drop')]).toEqual([
    false,
    [{ type: 'suggestion.drop', sessionId: 'a' }],
  ]);
  await suggest();
  await page.press('#prompt', 'Tab');
  expect(await page.inputValue('#prompt')).toBe('커밋해 줘');
});

test('who was away for three minutes is told where the session stands when he comes back', async () => {
  const { page } = oru;
  // With a clock of its own the page can pass minutes at once.
  await page.clock.install();
  const window = (event: string) => page.evaluate(type => dispatchEvent(new Event(type)), event);
  const focused = (on: boolean) => page.evaluate(value => Object.assign(globalThis, { focused: value }), on);
  await window('blur');
  // 170 seconds are short of the three minutes, and the focus event ends this absence before it
  // counts.
  await page.clock.runFor(170_000);
  await window('focus');
  // He works in the page beside the chat, and leaves from there.
  await focused(true);
  await window('blur');
  // 200 seconds are more than three minutes, but the flag says that the user is still in the page
  // beside the chat, so they do not count.
  await page.clock.runFor(200_000);
  await focused(false);
  // The count starts when the flag goes false: 170 seconds ask for nothing, and the 10 seconds
  // after them make 180 and bring the one request.
  await page.clock.runFor(170_000);
  expect(await asked('recap.make')).toEqual([]);
  await page.clock.runFor(10_000);
  expect(await asked('recap.make')).toEqual([{ type: 'recap.make', sessionId: 'a', auto: true }]);
  // The recap arrives while the document reports no focus, so it is held back and appears with the
  // focus event.
  await page.evaluate(() => {
    document.hasFocus = () => false;
  });
  const recap = { auto: true, text: '테스트를 고치는 중입니다', reason: null, input: 1, output: 1 };
  await oru.say({ type: 'recap.text', sessionId: 'a', ...recap });
  expect(await page.locator('.transcript').innerText()).toBe('');
  await window('focus');
  expect(await page.locator('.transcript').innerText()).toBe('※ recap: 테스트를 고치는 중입니다');
});
