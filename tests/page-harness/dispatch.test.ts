/*
 * Tests how the page works with other sessions: the inbox, messages, groups, roles, new devices
 * and runs that others ask for. What the page wants from the service goes out as a request;
 * serveDispatch answers it and returns it, so one step both checks the call and lets the dialog go
 * on. runs and serveDispatch read from the same list and empty it, so their order decides what a
 * check sees. Each test starts with sessions a and b listed and a on show.
 */
import { beforeEach, expect, test } from 'vitest';
import { waiting } from '../../testing/waiting.ts';
import {
  dispatchAnswers,
  dispatchSession,
  dispatchState,
  inboxMessage,
  serveDispatch,
} from './dispatch-fixtures.ts';
import { pageForEachTest } from './each-test.ts';
import { session, sessionView, shown, showSessions, usage } from './fixtures.ts';

const oru = pageForEachTest();
beforeEach(() => showSessions(oru, 'a', 'b'));

const dialog = () => oru.page.locator('#dispatch-dialog');
const button = (name: string) => dialog().getByRole('button', { name, exact: true });
/**
 * Reading the runs also throws away calls to the service that nobody has answered yet.
 */
const runs = async () => (await oru.requests()).filter(({ type }) => type === 'run.start');
/**
 * fill replaces what stood in the box, so a draft from an earlier step does not mix with the text.
 */
const type = async (text: string) => {
  await oru.page.fill('#prompt', text);
  await oru.page.press('#prompt', 'Enter');
};

test('without a session that others can see there is nothing but the reason', async () => {
  // No dispatch state was told yet, which gives the general reason. The next state has
  // sessionRemote false, and the reason becomes the setting that is switched off.
  await type('/inbox');
  expect(await oru.page.locator('#app-alert').innerText()).toContain('oru-dispatch 세션이 없습니다');
  await oru.page.keyboard.press('Escape');
  await oru.say(dispatchState({ session: null, sessionRemote: false }));
  for (const command of ['/workgroup', '/inbox', '/dispatch']) {
    await type(command);
    expect(await oru.page.locator('#app-alert').innerText()).toContain(
      '"다른 PC 세션 연동"이 꺼져 있습니다. 설정의 일반 탭에서 켜세요',
    );
    await oru.page.keyboard.press('Escape');
  }
  // The key must not open the dialog either when the commands may not.
  await oru.page.keyboard.press('Control+Shift+D');
  expect([await dialog().count(), await oru.page.locator('.status-chip.dispatch').count()]).toEqual([0, 0]);
  // What another session of this computer has written can be read all the same.
  await oru.say(dispatchState({ session: null, unread: 1 }));
  await oru.page.locator('.status-chip.unread', { hasText: '요청 1건' }).click();
  await serveDispatch(oru);
  await dialog().getByRole('option').first().dblclick();
  expect(await serveDispatch(oru)).toMatchObject([{ call: 'read', id: 'm1' }]);
});

test('a received request goes with the next prompt of the user, as material', async () => {
  const { page } = oru;
  await oru.say(dispatchState({ unread: 2 }));
  await page.locator('.status-chip.unread').click();
  await serveDispatch(oru);
  // Whoever only looks marks nothing as read.
  await dialog().getByRole('option').first().click();
  expect(await serveDispatch(oru)).toEqual([]);
  await button('읽기').click();
  expect(await serveDispatch(oru)).toMatchObject([{ call: 'read', id: 'm1' }]);
  // Attaching sends nothing. It puts a line above the prompt box and the focus into it, ready for
  // the instruction.
  await button('이 요청으로 지시하기').click();
  expect(await page.locator('#work-rows').innerText()).toContain('받은 요청 첨부: 결제 모듈');
  expect(await page.evaluate(() => document.activeElement?.id)).toBe('prompt');

  // The work of a goal is none of the user's prompts.
  await oru.requests();
  await oru.say({ type: 'goal.started', sessionId: 'a', prompt: 'A Goal is now active. Work.' });
  const [goal] = await runs();
  expect(goal).toMatchObject({ prompt: 'A Goal is now active. Work.' });
  // Nor is what another session has asked for while that run went on.
  const received = '<dispatch-request id="x">\ntitle: 시험\n\n</dispatch-request>\n\n해 주세요';
  const later = waiting('저녁에 볼게', 'phone');
  // The queue message tells the page what still waits, and the done after it hands that over: the
  // first item begins the next run, and the rest goes along in queued.
  await oru.run(
    (goal as { runId: string }).runId,
    { kind: 'queue', items: [waiting(received, 'other'), later] },
    { kind: 'done', reason: 'success', error: null },
  );
  const [waited] = (await runs()) as { runId: string }[];
  // The prompt is exactly what the other session wrote, without the attached request, and unasked
  // names where it came from.
  expect(waited).toMatchObject({ prompt: received, unasked: 'other', queued: [later] });
  await oru.run(
    waited!.runId,
    { kind: 'queue', items: [] },
    { kind: 'done', reason: 'success', error: null },
  );
  await type('확인해 줘');
  const [run] = (await runs()) as { runId: string; prompt: string }[];
  // The request comes first, then an empty line, then the user's words. The anchors at both ends
  // rule out anything else in the prompt.
  expect(run!.prompt).toMatch(/^<dispatch-request id="m1" [\s\S]*\n<\/dispatch-request>\n\n확인해 줘$/);
  // The transcript shows the title of the request instead of the whole block that the engine gets.
  expect(await page.locator('.msg.user').last().innerText()).toBe(
    '받은 요청: 결제 모듈 테스트를 돌려 주세요\n\n확인해 줘',
  );
  // Sending uses the attachment up, so the next prompt would go without it.
  expect(await page.locator('#work-rows').innerText()).toBe('');

  // What the engine did not take is there again as it was.
  await oru.run(run!.runId, { kind: 'done', reason: 'error', error: 'busy', refused: true });
  expect(await page.inputValue('#prompt')).toBe('확인해 줘');
  expect(await page.locator('#work-rows').innerText()).toContain('받은 요청 첨부');
  await oru.say(shown(sessionView('b')));
  expect(await page.locator('#work-rows').innerText()).toBe('');
});

test('a request that nobody has signed is marked as such, in the list and when it is read', async () => {
  await oru.say(dispatchState({ unread: 1 }));
  await oru.page.locator('.status-chip.unread').click();
  // One field differs from the ordinary message, whose e2e is "verified".
  const clear = inboxMessage('m1', { e2e: 'unsealed' });
  // The list and the opened message are drawn from two replies, so the mark has to be in both.
  const answers = { inbox: { unread: 1, messages: [clear] }, read: { ...clear, body: '확인해 주세요.' } };
  await serveDispatch(oru, answers);
  expect(await dialog().getByRole('option').innerText()).toContain('암호화되지 않음');
  await dialog().getByRole('option').dblclick();
  await serveDispatch(oru, answers);
  expect(await dialog().innerText()).toMatch(
    /암호화되지 않음\(누가 썼는지 확인할 수 없음\)[\s\S]*확인해 주세요\./,
  );
});

test('an attached request belongs to the draft of its session, like the text', async () => {
  const { page } = oru;
  const banner = () => page.locator('#work-rows').innerText();
  // The order is fixed: the unread count brings up the chip, the chip opens the list, and reading
  // an entry offers the button that attaches it. The parameter changes the second reply only; the
  // list comes from the defaults.
  const attach = async (answers = dispatchAnswers) => {
    await oru.say(dispatchState({ unread: 1 }));
    await page.locator('.status-chip.unread').click();
    await serveDispatch(oru);
    await dialog().getByRole('option').first().dblclick();
    await serveDispatch(oru, answers);
    await button('이 요청으로 지시하기').click();
  };
  await attach();
  await oru.say(shown(sessionView('b')));
  expect(await banner()).toBe('');
  // What is told of the session before may come late.
  await oru.say(shown(sessionView('a')), dispatchState({ session: null }));
  expect(await banner()).toContain('받은 요청 첨부: 결제 모듈');
  // A reload forgets what was in memory, so the banner afterwards proves that the attachment was
  // stored.
  await page.reload();
  await showSessions(oru, 'a', 'b');
  expect(await banner()).toContain('받은 요청 첨부: 결제 모듈');

  // Refused while the user looks at another session, or read by nobody when the window ends.
  for (const end of ['refused', 'unread'] as const) {
    await type('확인해 줘');
    const [run] = (await runs()) as { runId: string; prompt: string }[];
    expect(run!.prompt).toContain('<dispatch-request id="m1"');
    await oru.say(shown(sessionView('b')));
    if (end === 'refused')
      await oru.run(run!.runId, { kind: 'done', reason: 'error', error: 'busy', refused: true });
    else await page.reload().then(() => showSessions(oru, 'b', 'a'));
    expect(await banner()).toBe('');
    await oru.say(shown(sessionView('a')));
    expect([await page.inputValue('#prompt'), await banner()]).toEqual([
      '확인해 줘',
      expect.stringContaining('받은 요청 첨부: 결제 모듈'),
    ]);
  }

  // Another one was attached behind it when the window ended: one stands above the box, the other can be found.
  await type('확인해 줘');
  // The list still shows m1, but the reply to the reading is m2, so a second request is attached
  // while the first is on its way with an unanswered prompt.
  await attach({ ...dispatchAnswers, read: inboxMessage('m2', { title: '배포 일정' }) });
  await page.reload();
  await showSessions(oru, 'a');
  // Both want the one place above the box after the reload. The newer one gets it, and a line in
  // the messages names the other.
  await expect.poll(banner).toContain('받은 요청 첨부: 배포 일정');
  expect(await page.locator('#messages').innerText()).toContain('"결제 모듈');
  await type('/inbox');
  // The service returns an empty inbox, so the entry awaited below can only come from what the
  // page has kept.
  await serveDispatch(oru, { inbox: { unread: 0, messages: [] } });
  await dialog()
    .getByRole('option', { name: /결제 모듈/ })
    .waitFor();
});

test('no message leaves its attached request behind in a run', async () => {
  const { page } = oru;
  await type('일하기');
  const [run] = (await runs()) as { runId: string }[];
  await oru.say(dispatchState({ unread: 1 }));
  await page.locator('.status-chip.unread').click();
  await serveDispatch(oru);
  await dialog().getByRole('option').first().dblclick();
  await serveDispatch(oru);
  await button('이 요청으로 지시하기').click();
  await type('확인해 줘');
  // With a request attached, Enter during a run sends nothing at all: the text stays in the box
  // and no request goes out.
  expect([await page.inputValue('#prompt'), await oru.requests()]).toEqual(['확인해 줘', []]);
  // Nor does it go with one that has waited there before.
  await oru.run(run!.runId, { kind: 'queue', items: [waiting('다음 일')] });
  await oru.run(run!.runId, { kind: 'done', reason: 'error', error: '안 됩니다' });
  const [next] = (await runs()) as { runId: string; prompt: string }[];
  expect(next!.prompt).toBe('다음 일');
  // Control+Enter takes the text during the run as well. Once that run ends as interrupted, the
  // waiting text begins the next one with the request in front of it.
  await page.press('#prompt', 'Control+Enter');
  await oru.run(next!.runId, { kind: 'queue', items: [waiting('확인해 줘')] });
  await oru.run(next!.runId, { kind: 'done', reason: 'interrupted', error: null });
  expect(await runs()).toMatchObject([{ prompt: expect.stringContaining('<dispatch-request id="m1"') }]);
});

test('a request that was read and closed is opened again from the list, without the service', async () => {
  const { page } = oru;
  await oru.say(dispatchState({ unread: 1 }));
  await page.keyboard.press('Control+Shift+M');
  await serveDispatch(oru);
  await dialog().getByRole('option').first().dblclick();
  await serveDispatch(oru);
  await button('닫기').click();
  // Without a session and with an empty inbox from the service, the list under the heading for
  // read requests must come from the page.
  await oru.say(dispatchState({ session: null }));
  await type('/inbox');
  await serveDispatch(oru, { inbox: { unread: 0, messages: [] } });
  expect(await dialog().innerText()).toMatch(/안 읽은 요청이 없습니다\.\s+── 읽은 요청/);
  await dialog()
    .getByRole('option', { name: /결제 모듈/ })
    .dblclick();
  // Opening the kept request makes no call, and yet its body is there.
  expect(await serveDispatch(oru)).toEqual([]);
  expect(await dialog().innerText()).toContain('다음을 확인해 주세요.');
  await button('이 요청으로 지시하기').click();
  expect(await page.locator('#work-rows').innerText()).toContain('받은 요청 첨부: 결제 모듈');
  // It was addressed to this session only.
  await oru.say(shown(sessionView('b')), dispatchState());
  await type('/inbox');
  await serveDispatch(oru, { inbox: { unread: 0, messages: [] } });
  expect(await dialog().getByRole('option').count()).toBe(0);
});

test('another session is written to with the keyboard alone, and what went wrong loses no text', async () => {
  const { page } = oru;
  await oru.say(dispatchState());
  await page.keyboard.press('Control+Shift+D');
  await serveDispatch(oru);
  await dialog()
    .getByRole('option', { name: /tester/ })
    .focus();
  // Enter on a session moves on to the text field, so what is typed next lands there without a
  // click.
  await page.keyboard.press('Enter');
  // The first line becomes the title and the rest the body, as the expected call shows.
  await page.keyboard.type('검토\n부탁합니다');
  await page.keyboard.press('Control+Enter');
  const send = {
    call: 'send',
    to: { clientKind: 'oru-windows', sessionId: 's2' },
    title: '검토',
    body: '부탁합니다',
  };
  expect(await serveDispatch(oru, { send: new Error('<b>없음</b>\u202e') })).toMatchObject([send]);
  expect(await dialog().innerText()).toContain('보내지 못했습니다: <b>없음</b>\\u202e');
  expect(await dialog().locator('textarea').inputValue()).toBe('검토\n부탁합니다');
  await page.keyboard.press('Control+Enter');
  // Here it is unknown whether the message arrived, so the status repeats the text as it is and
  // does not claim that it was not sent.
  await serveDispatch(oru, { send: new Error('도착했는지 알 수 없습니다. 끊김') });
  expect(await dialog().getByRole('status').innerText()).toBe('도착했는지 알 수 없습니다. 끊김');
  await page.keyboard.press('Control+Enter');
  await serveDispatch(oru);
  expect(await dialog().innerText()).toContain('보냈습니다: tester');
  // Success empties the field; the two failures before it left the text in place.
  expect(await dialog().locator('textarea').inputValue()).toBe('');
  // What fails once the dialog is closed is said all the same.
  await page.keyboard.type('검토');
  await page.keyboard.press('Control+Enter');
  await page.keyboard.press('Escape');
  // The dialog is closed when the answer comes, so the failure goes to the alert of the page, and
  // the text waits in the field for the next opening.
  await serveDispatch(oru, { send: new Error('끊김') });
  expect(await page.locator('#app-alert').innerText()).toContain('보내지 못했습니다: 끊김');
  await page.keyboard.press('Escape');
  await page.keyboard.press('Control+Shift+D');
  expect(await dialog().locator('textarea').inputValue()).toBe('검토');
  // The session was taken back by the service, as at a sign-out.
  await oru.say(dispatchState({ session: null }));
  // Losing the session closes the open dialog by itself.
  await dialog().waitFor({ state: 'detached' });
});

test('its keys lead from one view to the other, and leave the one that is there as it is', async () => {
  const { page } = oru;
  await oru.say(dispatchState());
  // Both keys are pressed before anything is answered, so replies for the first view may come when
  // the second is already there.
  await page.keyboard.press('Control+Shift+M');
  await page.keyboard.press('Control+Shift+D');
  await serveDispatch(oru);
  // Two sessions in the default list have no name, hence first().
  await dialog().getByRole('option', { name: '이름 없음' }).first().click();
  // The key of the view that is open must not build it anew: the chosen session and the focus
  // remain, and the next letters reach the text field.
  await page.keyboard.press('Control+Shift+D');
  await page.keyboard.type('검토');
  expect(await dialog().locator('textarea').inputValue()).toBe('검토');
  await page.keyboard.press('Control+Shift+M');
  expect(await dialog().getByRole('heading').first().innerText()).toBe('받은 요청');
  // Any other dialog keeps them out.
  await page.keyboard.press('Escape');
  await page.keyboard.press('Control+,');
  await page.keyboard.press('Control+Shift+D');
  expect(await dialog().count()).toBe(0);
});

test('sessions of this window are called as in its list, and the way to the others is there while one leads', async () => {
  const { page } = oru;
  // Session b is known to the window by its title and folder, and the service will list a session
  // with the same id.
  const sessions = [session('a', '나누기'), session('b', '결제 고치기', { cwd: '/일/결제' })];
  await oru.say({ type: 'sessions.rows', sessions });
  await page.setViewportSize({ width: 900, height: 700 });
  // Long names in a narrow window, together with the run started below, crowd the status line.
  await oru.say(dispatchState({ session: { agent: 'planner-of-the-web-shop', workspace: '' } }));
  await oru.say({ type: 'persona.view', sessionId: 'a', name: 'developer-backend-python', text: '' });
  await page.keyboard.press('Escape');
  await type('나눠 줘');
  const chip = page.locator('.status-chip.dispatch');
  const line = (await page.locator('#chat-status').boundingBox())!;
  // The top of the chip lies above the lower edge of the line, so it was not pushed out of it.
  expect((await chip.boundingBox())!.y).toBeLessThan(line.y + line.height);
  await chip.click();
  const own = dispatchSession('a', { workspace: '', isSelf: true });
  await serveDispatch(oru, { sessions: [own, dispatchSession('b', { workspace: '', persona: 'tester' })] });
  // The click is the check: it fails if no entry has this name, made of the title in the window,
  // the last part of the folder and the role.
  await dialog().getByRole('option', { name: '결제 고치기 · 결제 · 담당 tester' }).click();
});

test('whoever meets a new device is asked about it, before anything goes there', async () => {
  const { page } = oru;
  const newDevice = { id: 'pc3', code: '00001 22222 33333 44444', hasOtherKeys: false };
  const sessions = [dispatchSession('s3', { agent: 'laptop', newDevice })];
  // The call carries the code that was on show, not just the id of the device, so what is
  // confirmed is what the user could compare.
  const trust = { call: 'trust', device: 'pc3', code: newDevice.code };
  await oru.say(dispatchState());
  await page.keyboard.press('Control+Shift+D');
  await serveDispatch(oru, { sessions });
  expect(await dialog().innerText()).toContain('이 PC의 장치 코드: 10293 84756 56473 82910');
  await dialog()
    .getByRole('option', { name: /laptop/ })
    .click();
  expect(await dialog().getByRole('alert').innerText()).toMatch(
    /처음 보는 장치입니다.*00001 22222 33333 44444/s,
  );
  // Nothing can be written to the session before its device is trusted.
  expect(await dialog().locator('textarea').isDisabled()).toBe(true);
  await button('이 장치 믿기').click();
  // trust has no entry in the default answers and so succeeds with null.
  expect(await serveDispatch(oru)).toMatchObject([trust]);
  // After the trust the page asks for the sessions again. This list no longer has newDevice, which
  // takes the alert away and frees the text field.
  await serveDispatch(oru, { sessions: [dispatchSession('s3', { agent: 'laptop' })] });
  await dialog().locator('textarea').fill('검토');
  expect(await dialog().getByRole('alert').count()).toBe(0);

  await page.keyboard.press('Escape');
  await type('/workgroup');
  // The group view shows the sessions too, so the same new device must hold up the binding there.
  await serveDispatch(oru, { ...dispatchAnswers, sessions });
  await dialog()
    .getByRole('option', { name: /laptop/ })
    .click();
  expect(await button('고른 세션과 묶기').isDisabled()).toBe(true);
  await button('이 장치 믿기').click();
  expect(await serveDispatch(oru)).toMatchObject([trust]);
  await serveDispatch(oru, { ...dispatchAnswers, sessions: [dispatchSession('s3', { agent: 'laptop' })] });
  expect(await button('고른 세션과 묶기').isEnabled()).toBe(true);

  await page.keyboard.press('Escape');
  await type('/inbox');
  await serveDispatch(oru);
  await dialog().getByRole('option').first().dblclick();
  // With hasOtherKeys the question turns into a stronger warning, which tells the user to go on
  // only after a fresh installation.
  const changed = { ...newDevice, hasOtherKeys: true };
  await serveDispatch(oru, { read: inboxMessage('m1', { e2e: 'new device', newDevice: changed }) });
  expect(await dialog().innerText()).toContain('새로 설치한 것이 아니면 계속하지 마세요');
  expect(await dialog().innerText()).not.toContain('서명 확인');
  await button('이 장치 믿기').click();
  expect(await serveDispatch(oru)).toMatchObject([trust]);
  // No second reading was served: after the answer to trust, the open message itself changes to a
  // confirmed signature.
  expect(await dialog().innerText()).toContain('서명 확인');
});

test('what is half written to others is there again in the next window, until it was sent', async () => {
  const { page } = oru;
  // Escape closes the dialog of the step before, so that the command can be typed into the prompt
  // box.
  const open = async (command: string) => {
    await page.keyboard.press('Escape');
    await type(command);
    await serveDispatch(oru);
  };
  const again = async () => {
    await page.reload();
    await showSessions(oru, 'a', 'b');
    // The reloaded page knows nothing of the service, and the commands need a session, so the
    // state is told anew.
    await oru.say(dispatchState());
  };
  const text = () => dialog().locator('textarea');
  const title = () => dialog().getByPlaceholder('제목');
  await oru.say(dispatchState());
  await open('/dispatch');
  await dialog()
    .getByRole('option', { name: /tester/ })
    .click();
  await text().fill('검토\n부탁합니다');
  await open('/workgroup');
  await title().fill('시험');
  await text().fill('돌려 주세요');
  await again();
  await open('/workgroup');
  // Title and text of the group message were stored without being sent, and apart from the message
  // to a single session.
  expect([await title().inputValue(), await text().inputValue()]).toEqual(['시험', '돌려 주세요']);
  await button('그룹에 보내기').click();
  expect(await serveDispatch(oru)).toMatchObject([{ call: 'wgSend', title: '시험' }]);
  // Sending to the group uses up that draft alone; the one for the single session is still there.
  await open('/dispatch');
  expect(await text().inputValue()).toBe('검토\n부탁합니다');

  await again();
  // The sent draft must not return with a reload either.
  await open('/workgroup');
  expect([await title().inputValue(), await text().inputValue()]).toEqual(['', '']);
  // Compacted, the conversation goes on in another session, and with it what was meant to be sent from there.
  await oru.say({
    type: 'session.continued',
    from: 'a',
    to: 'c',
    cause: 'compact',
    error: null,
    warning: null,
  });
  await oru.say(shown(sessionView('c')), dispatchState());
  await open('/dispatch');
  expect(await text().inputValue()).toBe('검토\n부탁합니다');
  await page.keyboard.press('Escape');
  // The draft has moved to c and was not copied: the old session opens with an empty field.
  await oru.say(shown(sessionView('a')), dispatchState());
  await open('/dispatch');
  expect(await text().inputValue()).toBe('');
});

test('sessions are bound to a group, and a request goes to one of its members', async () => {
  const { page } = oru;
  await oru.say(dispatchState());
  await type('/workgroup');
  await serveDispatch(oru);
  const runsAlone = '이 세션이 쉴 때 스스로 실행하고';
  expect(await dialog().innerText()).toContain(runsAlone);
  expect(await dialog().innerText()).toContain('담당이 없는 세션에서는 요청이 그 세션의 사용자를 기다립니다');
  const goOn = '나가도 이 세션이 시작한 담당은 계속 일하고';
  expect(await dialog().innerText()).toContain(goOn);
  await button('다시 불러오기').click();
  // The list is loaded again with leads false, and the sentence about roles this session has
  // started must go.
  await serveDispatch(oru, {
    ...dispatchAnswers,
    workgroups: { ...(dispatchAnswers.workgroups as object), leads: false },
  });
  expect(await dialog().innerText()).not.toContain(goOn);
  await button('자동 실행 끄기').click();
  // Turning the automatic runs off is answered with success, and the sentence about them
  // disappears from the open view.
  await serveDispatch(oru);
  expect(await dialog().innerText()).not.toContain(runsAlone);
  await dialog().locator('select').selectOption({ label: 'tester (tester)만' });
  // The blanks around the title are cut off before sending, as the expected call shows.
  await dialog().getByPlaceholder('제목').fill(' 시험 ');
  await dialog().locator('textarea').fill('돌려 주세요');
  await button('그룹에 보내기').click();
  expect(await serveDispatch(oru)).toMatchObject([
    { call: 'wgSend', id: 'g1', to: 'tester', title: '시험', body: '돌려 주세요' },
  ]);
  // The host would drop what is too long, and nobody would ever answer.
  const long = '가'.repeat(65_537);
  await dialog().getByPlaceholder('제목').fill('시험');
  await dialog().locator('textarea').fill(long);
  await button('그룹에 보내기').click();
  expect(await dialog().innerText()).toContain('보내지 못했습니다: 적은 내용이 너무 깁니다');
  // The page refuses the text itself and keeps it in the field, so nothing written is lost.
  expect(await dialog().locator('textarea').inputValue()).toBe(long);
  await button('이 PC 세션만 보기').click();
  // Of the four sessions, a is this one and cannot be bound to itself, and s4 is on pc2. That
  // leaves s2 and s3.
  expect(await dialog().getByRole('listbox', { name: '묶을 세션' }).getByRole('option').count()).toBe(2);
  for (const at of [0, 1]) {
    // Space marks an entry without dropping the one marked before, so both are sent as members.
    await dialog().getByRole('listbox', { name: '묶을 세션' }).getByRole('option').nth(at).press('Space');
  }
  await button('고른 세션과 묶기').click();
  const members = ['s2', 's3'].map(sessionId => ({ clientKind: 'oru-windows', sessionId }));
  expect(await serveDispatch(oru)).toMatchObject([{ call: 'wgCreate', members }]);
  // The group was made, but loading the view afterwards fails. The error must show instead of an
  // old list.
  await serveDispatch(oru, { ...dispatchAnswers, workgroups: new Error('끊김') });
  expect(await dialog().innerText()).toContain('끊김');
  await page.keyboard.press('Escape');
  // The command acts without the dialog: one call turns the automatic runs off, and the alert
  // confirms it.
  await type('/workgroup stop');
  expect(await serveDispatch(oru)).toMatchObject([{ call: 'wgAuto', on: false }]);
  expect(await page.locator('#app-alert').innerText()).toContain('자동 실행을 껐습니다');
});

test('requests of other sessions start runs out of sight, and never land in the prompt box', async () => {
  const { page } = oru;
  const request =
    '<dispatch-request id="x" kind="request" from="y">\ntitle: 시험\n\n</dispatch-request>\n\n해 주세요';
  await page.fill('#prompt', '쓰던 글');
  await oru.requests();
  // The request is for b while a is on show. It begins a run there at once, marked hidden, and the
  // view sent along describes the session it runs in.
  await oru.say({ type: 'remote.input', sessionId: 'b', text: request, view: sessionView('b') });
  const [run] = (await runs()) as { runId: string }[];
  expect(run).toMatchObject({ sessionId: 'b', prompt: request, hidden: true });
  await oru.run(run!.runId, { kind: 'done', reason: 'error', error: 'busy', refused: true });
  // It has waited behind what the user has said, and begins a run in its turn.
  await oru.page.fill('#prompt', '먼저');
  await oru.page.press('#prompt', 'Enter');
  const [first] = (await runs()) as { runId: string }[];
  await oru.run(first!.runId, usage, { kind: 'queue', items: [waiting(request, 'other')] });
  // There is nothing to take back.
  await page.press('#prompt', 'ArrowUp');
  // ArrowUp brings back the user's own last prompt and not the request of the other session that
  // waits in the queue.
  expect(await page.inputValue('#prompt')).toBe('먼저');
  await oru.run(first!.runId, { kind: 'done', reason: 'success', error: null });
  await page.fill('#prompt', '쓰던 글');
  // The waiting request began this run. Refused, it must not return to the box like a prompt of
  // the user, which would write over the draft.
  const [next] = (await runs()) as { runId: string }[];
  await oru.run(next!.runId, { kind: 'done', reason: 'error', error: 'busy', refused: true });
  expect(await page.inputValue('#prompt')).toBe('쓰던 글');

  await oru.say({ type: 'remote.input', sessionId: 'a', text: request, view: sessionView('a') });
  const [own] = (await runs()) as { runId: string }[];
  // queue_returned hands waiting items back. One that came from another session is not put into
  // the box, even in the session on show.
  await oru.run(
    own!.runId,
    { kind: 'queue_returned', items: [waiting(request, 'other')] },
    { kind: 'done', reason: 'error', error: 'busy', refused: true },
  );
  expect(await page.inputValue('#prompt')).toBe('쓰던 글');
  await oru.say(shown(sessionView('b')));
  // The refused run of b at the start has left nothing in the prompt box there either.
  expect(await page.inputValue('#prompt')).toBe('');
});

test('a role is picked with the keys of the prompt box, which takes no letters meanwhile', async () => {
  const { page } = oru;
  await type('/persona');
  // Without a name the command asks with null; the view that answers with choices is what opens
  // the list.
  expect(await oru.requests()).toContainEqual({ type: 'persona.set', sessionId: 'a', name: null });
  const choices = [
    { name: 'tester', category: 'quality', description: 't' },
    { name: 'verifier', category: 'quality', description: 'v' },
    { name: 'orchestrator', category: 'lead', description: 'o' },
  ];
  const categories = [
    { id: 'lead', label: '지휘' },
    { id: 'quality', label: '품질' },
  ];
  // A suggested prompt waits until the keys are its own again.
  await oru.say({ type: 'suggestion.text', sessionId: 'a', text: '커밋해 줘', input: 1, output: 1 });
  expect(await page.getAttribute('#prompt', 'placeholder')).toContain('커밋해 줘');
  await oru.say({ type: 'persona.view', sessionId: 'a', name: 'tester', text: '', choices, categories });
  // The letter x is swallowed. Right and left cancel each other out, the first Enter goes into the
  // category, ArrowDown moves from tester to verifier, and the second Enter sets that role.
  for (const key of ['x', 'ArrowRight', 'ArrowLeft', 'Enter', 'ArrowDown', 'Enter'])
    await page.keyboard.press(key);
  expect(await page.inputValue('#prompt')).toBe('');
  expect(await oru.requests()).toContainEqual({ type: 'persona.set', sessionId: 'a', name: 'verifier' });
  expect(await page.locator('#persona-menu').isVisible()).toBe(false);
  // A view without choices reports the role that was set and opens no list; the status line takes
  // up the name.
  await oru.say({ type: 'persona.view', sessionId: 'a', name: 'verifier', text: '페르소나: verifier' });
  expect(await page.locator('#chat-status').innerText()).toContain('persona verifier');

  // Syllables come past the keys. Whoever writes them has left the list.
  await type('/persona');
  await oru.say({ type: 'persona.view', sessionId: 'a', name: 'tester', text: '', choices, categories });
  await page.locator('#persona-menu').waitFor();
  // Ordinary key presses cannot compose a syllable, so the input goes through the browser's
  // debugging protocol, as from an input method.
  const input = await page.context().newCDPSession(page);
  await input.send('Input.imeSetComposition', { text: '하', selectionStart: 1, selectionEnd: 1 });
  // The list closes as soon as the composition begins, before the syllable is finished.
  expect(await page.locator('#persona-menu').isVisible()).toBe(false);
  await input.send('Input.insertText', { text: '해' });
  // Clears the list, so that the run found below comes from the Enter that follows, which now
  // sends the prompt and picks no role.
  await oru.requests();
  await page.keyboard.press('Enter');
  expect(await oru.requests()).toContainEqual(expect.objectContaining({ type: 'run.start', prompt: '해' }));
});
