/*
 * Types slash commands into the page and checks its answers, the text left in the prompt box and
 * the requests it sends. The test plays the engine: oru.say, oru.run and oru.engineState hand the
 * page what an engine would tell it, and asked reads what the page wanted in return. A fake clock
 * stands in for waiting, so a loop comes round when a test runs the clock forward. Runs stay open
 * until a test ends them with oru.run, and many cases rest on a run that is still open.
 */
import { beforeEach, expect, test } from 'vitest';
import type { PageRequest } from '../../src/shared/messages/page-requests.ts';
import type { UpdatePhase } from '../../src/shared/messages/update.ts';
import { pageForEachTest } from './each-test.ts';
import { account, lost, model, models, session, sessionView, shown, showSessions } from './fixtures.ts';

const oru = pageForEachTest();
beforeEach(async () => {
  // Before the page's own timers begin: the time of a loop passes when the test says so.
  await oru.page.clock.install();
  // The reload lets the page's scripts start under the installed clock. The sessions come after
  // it, and the requests made on the way are read away last, so that a test finds just its own.
  await oru.page.reload();
  await showSessions(oru, 'a', 'b');
  await oru.requests();
});

/**
 * Reading takes the requests away: a second call gives what came since the first, so an empty list
 * means that nothing new was asked. Requests of other types are taken too and dropped by the
 * filter. Whoever needs two types from the same stretch has to read oru.requests() once by
 * himself.
 */
const asked = async <T extends PageRequest['type']>(type: T) =>
  (await oru.requests()).filter(request => request.type === type) as Extract<PageRequest, { type: T }>[];
const type = async (text: string) => {
  await oru.page.fill('#prompt', text);
  await oru.page.press('#prompt', 'Enter');
};
/** What the page answers to a command. */
const answer = async () => {
  // Reading the text waits for the alert to appear. Waiting until it is gone again keeps the next
  // call from reading the old answer.
  const alert = oru.page.locator('#app-alert');
  const text = await alert.locator('.app-alert-text').innerText();
  await oru.page.keyboard.press('Escape');
  await alert.waitFor({ state: 'detached' });
  return text;
};
const transcript = () => oru.page.locator('#messages').innerText();

test('a loop runs at once, waits for the run, and goes on in a session out of sight', async () => {
  const { page } = oru;
  await type('/loop 5m 상태를 알려 줘');
  expect(await answer()).toBe('루프 1: 매 5분 · 7일 뒤 또는 oru를 끝낼 때 끝 · 상태를 알려 줘');
  const [first] = await asked('run.start');
  expect(first).toMatchObject({ prompt: '상태를 알려 줘', sessionId: 'a' });
  // Two rounds of five minutes come due in these twelve, and the first run is still open. Neither
  // may start a second run beside it.
  await page.clock.runFor('12:00');
  expect(await asked('run.start')).toEqual([]);
  expect(await transcript()).toMatch(/loop #1 has waited since \d\d:\d\d: 실행 중 — it runs when that ends/);
  await oru.run(first!.runId, { kind: 'done', reason: 'success', error: null });
  // The round that waited starts within six seconds of the end of the run, without another five
  // minutes of waiting.
  await page.clock.runFor('00:06');
  const [second] = await asked('run.start');
  expect(second?.prompt).toBe('상태를 알려 줘');
  await oru.run(second!.runId, { kind: 'done', reason: 'success', error: null });

  // From here on session a is out of sight. Its loop now goes by way of the engine: the page sends
  // loop.deliver, and starts the run when remote.input brings the text back with the view of a.
  await oru.say(shown(sessionView('b')));
  // Five minutes for the round, and six seconds for the page to notice that it is due.
  await page.clock.runFor('05:06');
  expect(await asked('loop.deliver')).toEqual([
    { type: 'loop.deliver', sessionId: 'a', text: '상태를 알려 줘' },
  ]);
  // The engine gives it back with the session, where a run begins that nobody sees.
  await oru.say({ type: 'remote.input', sessionId: 'a', text: '상태를 알려 줘', view: sessionView('a') });
  expect(await asked('run.start')).toMatchObject([
    { sessionId: 'a', hidden: true, prompt: '상태를 알려 줘' },
  ]);
  // The transcript in sight is that of b, which must show nothing of the hidden run in a.
  expect(await transcript()).not.toContain('상태를 알려 줘');
  // The next one waits in there.
  await page.clock.runFor('05:06');
  expect(await asked('loop.deliver')).toMatchObject([{ sessionId: 'a' }]);
});

test('a loop whose last prompt waits for the connection does not pile up behind it', async () => {
  const { page } = oru;
  await type('/loop 1m 상태를 알려 줘');
  await answer();
  const [first] = await asked('run.start');
  await oru.run(first!.runId, lost);
  // Two rounds come due here while the first prompt still waits to be sent again, and neither adds
  // a run.
  await page.clock.runFor('02:30');
  expect(await asked('run.start')).toEqual([]);
  // The same must hold out of sight, where a round would show as loop.deliver.
  await oru.say(shown(sessionView('b')));
  await page.clock.runFor('02:30');
  expect(await asked('loop.deliver')).toEqual([]);
  // The prompt that waited goes out when its model can be reached, though b is the session in
  // sight.
  await oru.say({ type: 'model.reached', model: 'practice-1' });
  const [again] = await asked('run.start');
  expect(again?.prompt).toBe('상태를 알려 줘');
  await oru.run(again!.runId, { kind: 'done', reason: 'success', error: null });
  // With that run done the loop is free again: one minute and six seconds later its next round is
  // delivered.
  await page.clock.runFor('01:06');
  expect(await asked('loop.deliver')).not.toEqual([]);
});

test('no loop or request out of sight goes on with another model by itself', async () => {
  await type('/loop 1m 상태를 알려 줘');
  await answer();
  const [first] = await asked('run.start');
  await oru.run(first!.runId, { kind: 'done', reason: 'success', error: null });
  // The list of models now has other alone, while session a still names practice-1.
  await oru.say(shown(sessionView('b')), models(model('other')));
  // The mark unasked tells a round of a loop from a request that somebody made.
  const round = { type: 'remote.input', sessionId: 'a', text: '상태를 알려 줘', unasked: 'loop' } as const;
  for (let n = 0; n < 2; n += 1) await oru.say({ ...round, view: sessionView('a') });
  // Without the mark this is a request of somebody's, and it is held back just the same.
  await oru.say({ type: 'remote.input', sessionId: 'a', text: '부탁합니다', view: sessionView('a') });
  expect(await asked('run.start')).toEqual([]);
  await oru.say(shown(sessionView('a')));
  // Two rounds were turned down, but the note about it may stand there once only.
  expect((await transcript()).match(/루프를 실행하지 않았습니다/g)).toHaveLength(1);
  expect(await transcript()).toContain('이제 없는 practice-1 대신 other');
  // A look at it is no yes.
  await oru.page.clock.runFor('01:06');
  // Even with other as the model in its view, the session does not run the round.
  await oru.say(shown(sessionView('b')), { ...round, view: sessionView('a', [], { model: 'other' }) });
  expect(await asked('run.start')).toEqual([]);
  await oru.say(shown(sessionView('a', [], { model: 'other' })));
  // A prompt that the user types himself while other is the model counts as his consent. After
  // that run the loop goes on with other.
  await type('계속해');
  const [next] = await asked('run.start');
  await oru.run(next!.runId, { kind: 'done', reason: 'success', error: null });
  await oru.page.clock.runFor('01:06');
  expect(await asked('run.start')).toMatchObject([{ prompt: '상태를 알려 줘', model: 'other' }]);
});

test('a loop that ends takes its waiting round along', async () => {
  await type('/loop 1m 상태를 알려 줘');
  await answer();
  const [first] = await asked('run.start');
  await oru.run(first!.runId, lost);
  // The lost prompt is still waiting at this point. Ending the loop has to drop it, or
  // model.reached would send it after all.
  await type('/loop stop');
  await answer();
  await oru.say({ type: 'model.reached', model: 'practice-1' });
  expect(await asked('run.start')).toEqual([]);
  expect(await transcript()).not.toContain('자동으로 한 번');
});

test('who types on while an answer stands there writes in the prompt box', async () => {
  const { page } = oru;
  await type('/loop 1h /model');
  // The keys must be typed while the answer is open; without this wait they could come before it.
  await page.locator('#app-alert', { hasText: '매 1시간' }).waitFor();
  // These keys are aimed at no field, so the page itself has to lead them to the prompt box.
  await page.keyboard.type('/loop stop');
  expect(await page.inputValue('#prompt')).toBe('/loop stop');
  await page.keyboard.press('Enter');
  expect(await answer()).toContain('루프 1개를 끝냈습니다');
});

test('an orchestrator takes its turns from the engine until nobody is left in its groups', async () => {
  const { page } = oru;
  await type('/workgroup loop 5m');
  await answer();
  // Although a is in sight, its turns are asked of the engine with loop.deliver and not started as
  // runs. The first is asked for at once, the next after five minutes.
  const turn = { type: 'loop.deliver', sessionId: 'a', text: '/workgroup tick' };
  expect(await asked('loop.deliver')).toEqual([turn]);
  await page.clock.runFor('05:06');
  expect(await asked('loop.deliver')).toEqual([turn]);
  // The command only asks for the end. Turns keep coming until the engine reports workgroup.ended,
  // as the round after this one shows.
  await type('/workgroup end');
  expect(await asked('workgroup.command')).toMatchObject([{ sub: 'end' }]);
  await page.clock.runFor('05:06');
  expect(await asked('loop.deliver')).toEqual([turn]);
  await oru.say({ type: 'workgroup.ended', sessionId: 'a' });
  expect(await transcript()).toContain('오케스트레이터 루프도 끝냈습니다');
  await page.clock.runFor('05:06');
  expect(await asked('loop.deliver')).toEqual([]);
});

// A row holds a part of the expected answer, the command, and sometimes a command to give before
// it. The long ones pass their limits: 4,001 characters where 4,000 are allowed, 16,001 where
// 16,000 are, and 400 times the 11 characters of a member make 4,400.
test.each([
  ['이름이 너무 깁니다', `/persona ${'x'.repeat(65)}`],
  ['적은 내용이 너무 깁니다', `/workgroup create --back ${'tester=./a '.repeat(400)}`],
  ['사용법: /goal', '/goal 모든 테스트가 통과한다'],
  ['사용법: /workgroup', '/workgroup creat --back tester=./a'],
  ['사용법: /dispatch', '/dispatch send 빌드가 끝났습니다'],
  ['압축하거나 지우는 동안', '/goal set 모든 테스트가 통과한다', '/compact'],
  ['4,000자까지', `/compact ${'x'.repeat(4_001)}`],
  ['끝난 뒤 하세요', '/compact 바꾼 파일만 남기세요', '/compact'],
  ['16,000자까지', `/loop 5m ${'가'.repeat(16_001)}`],
  ['루프 안에서는', '/loop /loop 5m x'],
])('a command that is refused with "%s" stays in the box', async (said, command, before = '') => {
  // The test never finishes this first /compact, so the command that follows meets a session that
  // is still being compacted.
  if (before) await type(before);
  await type(command);
  expect(await answer()).toContain(said);
  expect(await oru.page.inputValue('#prompt')).toBe(command);
  expect(await asked('goal.set')).toEqual([]);
});

test('a sentence that begins with a command that ends something goes to the model with Alt+Enter', async () => {
  const { page } = oru;
  const text = '/clear 버튼을 눌러도 반응이 없어요';
  await type(text);
  // Enter does neither of the two things: the sentence stays in the box, and no session is
  // cleared. The transcript names the key that sends it as it is.
  expect([await page.inputValue('#prompt'), await asked('session.clear')]).toEqual([text, []]);
  expect(await transcript()).toContain('Alt+Enter');
  await page.keyboard.press('Alt+Enter');
  expect(await asked('run.start')).toMatchObject([{ prompt: text }]);
});

test('loops are listed, and ended one by one', async () => {
  const { page } = oru;
  await type('/loop 1h /model');
  await answer();
  await type('/loop 2h /help');
  await answer();
  // What a loop has to say stands in nobody's way.
  expect(await transcript()).toContain('루프 1: 모델: practice-1');
  await type('/loop');
  const dialog = page.locator('#loop-dialog');
  // The button that stops all loops is counted among these, so two loops make three buttons.
  const rows = dialog.locator('section button');
  expect(await rows.allInnerTexts()).toEqual([
    '1. 매 1시간 · 다음 60분 뒤 · /model',
    '2. 매 2시간 · 다음 120분 뒤 · /help',
    '모두 중지',
  ]);
  // A set with one value means that all the buttons begin at the same left edge.
  const lefts = await rows.evaluateAll(buttons => buttons.map(row => row.getBoundingClientRect().left));
  expect(new Set(lefts).size).toBe(1);
  // Enter ends the loop whose button has the focus. Three buttons become one, because the button
  // for stopping all goes as well when a single loop is left.
  await page.keyboard.press('Enter');
  expect(await rows.count()).toBe(1);
  // Ending the last loop closes the dialog without a further key.
  await page.keyboard.press('Enter');
  await dialog.waitFor({ state: 'detached' });
  await type('/loop list');
  expect(await answer()).toBe('이 세션에 루프가 없습니다');
});

test('a loop ends with its session', async () => {
  const { page } = oru;
  // Ten loops reach the limit, and it counts across sessions: the next one is refused in b, which
  // has none of its own.
  for (const _time of Array(10).keys()) {
    await type('/loop 1h /model');
    await answer();
  }
  await oru.say(shown(sessionView('b')));
  await type('/loop 5m x');
  expect(await answer()).toContain('10개까지');
  await page.locator('#session-list [role=option]', { hasText: '세션 a' }).click({ button: 'right' });
  await page.getByRole('menuitem', { name: '세션 지우기…' }).click();
  await page.getByRole('button', { name: '휴지통으로 옮기기' }).click();
  // This list no longer has session a. Its ten loops are gone with it, so the command refused
  // before is now accepted.
  await oru.say({ type: 'sessions.rows', sessions: [session('b', '세션 b', { open: true, openOrder: 0 })] });
  await type('/loop 5m x');
  expect(await answer()).toContain('매 5분');
});

test.each([
  ['an update that could not be installed', false],
  ['a restart', true],
])('after %s the next start has the loops of before: %s', async (_, restarts) => {
  const { page } = oru;
  await type('/loop 1h /model');
  await answer();
  const tell = (phase: UpdatePhase) => oru.update({ current: '1.4.0', moveLabel: null, phase, notice: null });
  await tell({ kind: 'working', text: '내려받는 중…' });
  // A failed update means that no restart follows, so the reload after it must not bring the loops
  // back.
  if (!restarts) await tell({ kind: 'failed', text: '내려받지 못했습니다' });
  await page.reload();
  const told = page.locator('#app-alert', { hasText: '루프 1개' });
  if (!restarts) {
    // The engine is made ready first, since loops.reopen is sent only then; an empty list before
    // that would prove nothing.
    await oru.engineState({ kind: 'ready', protocol: 67 });
    expect([await told.count(), await asked('loops.reopen')]).toEqual([0, []]);
    return;
  }
  // The page tells of the loop before the engine is ready, and asks for the sessions to be
  // reopened after.
  await told.waitFor();
  await oru.engineState({ kind: 'ready', protocol: 67 });
  expect(await asked('loops.reopen')).toEqual([{ type: 'loops.reopen', sessionIds: ['a'] }]);
});

test('commands about the application wait until nothing runs', async () => {
  const { page } = oru;
  await type('질문');
  const [run] = await asked('run.start');
  // The run goes on in a session out of sight, and still bars commands that concern the whole
  // application.
  await oru.say(shown(sessionView('b')));
  for (const [command, answer] of [
    ['/restart', '실행이 끝난 뒤 하세요'],
    ['/logout', '실행 중에는 쓸 수 없습니다'],
  ] as const) {
    await type(command);
    expect(await page.locator('#app-alert').innerText()).toContain(answer);
    await page.keyboard.press('Escape');
  }
  await oru.run(run!.runId, { kind: 'done', reason: 'success', error: null });
  await type('/login');
  await page.locator('#settings[open]').waitFor();
});

test('the mode that asks nothing is confirmed first, and can be barred', async () => {
  const { page } = oru;
  const mode = page.locator('#chat-mode');
  // Sets window.yolo in the page, which decides how the question about this mode is answered.
  // Inside this test the name hides the answer that reads alerts.
  const answer = (value: string) => page.evaluate(given => Object.assign(window, { yolo: given }), value);
  // Nothing has been answered yet, so the choice falls back to default and no request goes out.
  await mode.selectOption('bypassPermissions');
  expect([await mode.inputValue(), await asked('session.update')]).toEqual(['default', []]);
  await answer('remember');
  await mode.selectOption('bypassPermissions');
  await page.waitForFunction(
    () => document.querySelector<HTMLSelectElement>('#chat-mode')!.value !== 'default',
  );
  // Read once and by hand, because the order of two types matters: the acceptance is stored before
  // the session changes its mode.
  const requests = (await oru.requests()).filter(({ type }) => /^s(ession|ettings)\./.test(type));
  expect(requests).toEqual([
    { type: 'settings.set', cwd: null, key: ['bypassPermissionsAccepted'], value: true },
    { type: 'session.update', sessionId: 'a', mode: 'bypassPermissions' },
  ]);
  await oru.say(shown(sessionView('b', [], { yoloBlocked: true })));
  expect(await mode.locator('option[value=bypassPermissions]').isDisabled()).toBe(true);
});

// The last column is what stays in the prompt box: the unknown command remains there, while the
// known ones leave it empty even when they are answered with a complaint. Capitals make no
// difference to a command.
test.each([
  ['/nosuch thing', /^알 수 없는 명령: \/nosuch\n\n명령 .+:\n\/help — 명령 목록\n/, '/nosuch thing'],
  ['/MODEL', /^모델: practice-1\n쓸 수 있는 모델: practice-1\n바꾸려면 \/model <id>$/, ''],
  ['/model other', /^모르는 모델: other\n쓸 수 있는 모델: practice-1$/, ''],
  ['/goal set', /^사용법: \/goal set <목표>$/, ''],
  ['/resume', /왼쪽 목록에서 고르세요/, ''],
  ['/resume nosuch', /^그런 세션이 없습니다: nosuch$/, ''],
  ['/vim', /터미널 UI 전용/, ''],
])('%s is answered', async (command, said, left) => {
  await type(command);
  expect(await answer()).toMatch(said);
  expect(await oru.page.inputValue('#prompt')).toBe(left);
  expect(await asked('run.start')).toEqual([]);
});

test('what a loop repeats never lands in the prompt box, and follows a conversation that is compacted', async () => {
  const { page } = oru;
  await type('/loop 5m 상태를 알려 줘');
  await answer();
  await page.fill('#prompt', '쓰던 글');
  const [run] = await asked('run.start');
  // The prompt of the refused run came from a loop, so it must not replace what the user is
  // writing.
  await oru.run(run!.runId, { kind: 'done', reason: 'error', error: '세션을 쓸 수 없습니다', refused: true });
  expect(await transcript()).toContain('세션을 쓸 수 없습니다');
  expect(await page.inputValue('#prompt')).toBe('쓰던 글');

  await type('/compact');
  // A round comes due during the compaction and waits, first in sight and then, with b shown, out
  // of sight.
  await page.clock.runFor('05:06');
  expect(await asked('run.start')).toEqual([]);
  await oru.say(shown(sessionView('b')));
  await page.clock.runFor('05:06');
  expect(await asked('loop.deliver')).toEqual([]);
  const continued = { type: 'session.continued', cause: 'compact', error: null, warning: null } as const;
  // The conversation goes on as c. The loop moves there with its waiting round, which is delivered
  // within six seconds and not after another five minutes.
  await oru.say({ ...continued, from: 'a', to: 'c' });
  await page.clock.runFor('00:06');
  expect(await asked('loop.deliver')).toMatchObject([{ sessionId: 'c', text: '상태를 알려 줘' }]);
});

test('without a model a banner says why, and commands can still be given', async () => {
  const { page } = oru;
  const banner = page.locator('#signin-banner');
  expect(await banner.isVisible()).toBe(false);
  await oru.account(account('signedIn', { modelsUnreachable: true }));
  // An empty list of models, together with an account that is signed in but cannot reach them,
  // brings up the banner.
  await oru.say(models());
  expect(await banner.innerText()).toContain('서버에 연결할 수 없습니다.');
  await page.click('#signin-go');
  await page.locator('dialog .account').waitFor();
  await page.keyboard.press('Escape');

  await type('/version');
  await page.locator('dialog[open]').waitFor();
  await page.keyboard.press('Escape');
  await type('안녕');
  expect(await transcript()).toContain('쓸 수 있는 모델이 없습니다.');
  // The message is kept in the box and starts no run, so the same text can be sent with Enter once
  // a model is there.
  expect([await page.inputValue('#prompt'), await asked('run.start')]).toEqual(['안녕', []]);

  await oru.account(account('signedIn'));
  await oru.say(models(model('practice-1')));
  expect(await banner.isVisible()).toBe(false);
  await page.press('#prompt', 'Enter');
  expect(await asked('run.start')).toMatchObject([{ prompt: '안녕' }]);
});
