/*
 * Drives a page by feeding it messages with `oru.say` and reading back the requests it makes with
 * `oru.requests()`, to check how input from a phone is run, refused, held back or moved to another
 * model. `oru.run` plays the events of a run that the page has started. The tests rely on
 * `oru.requests()` handing over what has come since the last call, so a bare `await
 * oru.requests()` empties the list before the step that matters. Both sessions, 'a' and 'b', are
 * set up anew before each test.
 */
import { beforeEach, expect, test } from 'vitest';
import { waiting } from '../../testing/waiting.ts';
import { pageForEachTest } from './each-test.ts';
import { lost, model, models, sessionView, shown, showSessions } from './fixtures.ts';

const oru = pageForEachTest();
beforeEach(async () => {
  await showSessions(oru, 'a', 'b');
  // What the page asks for while it shows the sessions is dropped here; otherwise it would turn up
  // in the first answer a test reads.
  await oru.requests();
});

/** A command from a phone, and what comes of it. */
async function command(text: string, sessionId = 'a') {
  // With `view: null` the message carries no state of the session, and without `unasked` it
  // differs from the prompts sent further down.
  await oru.say({ type: 'remote.input', sessionId, text, view: null });
  return (await oru.requests()).map(request =>
    request.type === 'remote.notice' ? `${request.sessionId}: ${request.text}` : request.type,
  );
}

test('a command from a phone is carried out in sight, and answered on the phone', async () => {
  const { page } = oru;
  await page.fill('#prompt', 'half a sentence');
  expect(await command('/compact')).toContain('session.compact');
  // Ends the compaction begun above as a failure with no session to follow it, so the commands
  // after it still go to 'a'.
  await oru.say({ type: 'session.continued', from: 'a', to: null, cause: 'compact', error: 'x' });
  await oru.requests();
  expect(await command('/model nobody')).toEqual([
    expect.stringMatching(/^a: remote: not sent — 모르는 모델: nobody/),
  ]);
  expect(await command('/recap')).toEqual(['recap.make']);
  expect(await command('/persona off')).toEqual(['persona.set']);
  expect(await command('!')).toEqual([expect.stringContaining('셸 명령: ! 뒤에')]);
  expect(await command('!ls')).toEqual(['shell.run']);
  // The first `!ls` was never reported as finished, so the second is refused with a notice instead
  // of a second `shell.run`.
  expect(await command('!ls')).toEqual([expect.stringContaining('실행이 끝난 뒤에')]);
  expect(await page.locator('dialog').count()).toBe(0);
  // Commands from the phone must not pass through the prompt box: what the user had half typed is
  // still there after all of them.
  expect(await page.inputValue('#prompt')).toBe('half a sentence');

  // The user has gone on to another session, or has a window open.
  await oru.say(shown(sessionView('b')));
  await oru.requests();
  const recap = { auto: false, text: '잘 됩니다', reason: null, input: 0, output: 0 };
  await oru.say(
    { type: 'recap.text', sessionId: 'a', ...recap },
    { type: 'persona.view', sessionId: 'a', name: '', text: '없음' },
  );
  // Takes the text of whatever request has one, not just of notices, so a stray extra answer would
  // fail the comparison below.
  const heard = (await oru.requests()).flatMap(request => ('text' in request ? [request.text] : []));
  expect(heard).toEqual(['※ recap: 잘 됩니다', '없음']);
  expect(await page.locator('dialog').count()).toBe(0);
  expect(await command('/clear')).toEqual(['a: remote: not sent — the session is not open on the PC']);
  await page.click('#settings-open');
  // Drops what opening the settings asks for, so that the refusal of `/clear` stands alone in the
  // next answer.
  await oru.requests();
  expect(await command('/clear', 'b')).toEqual([
    'b: remote: a window is open on the PC — close it there first',
  ]);
});

test('a phone hears that its prompt waits for the connection, and nobody else takes it back', async () => {
  await oru.say({
    type: 'remote.input',
    sessionId: 'a',
    text: '안녕',
    unasked: 'phone',
    view: sessionView('a'),
  });
  const [run] = (await oru.requests()).filter(request => request.type === 'run.start');
  // The run loses its connection, which leaves the prompt waiting; the phone is told that it will
  // go out by itself later.
  await oru.run(run!.runId, lost);
  const heard = (await oru.requests()).flatMap(request =>
    request.type === 'remote.notice' ? [request] : [],
  );
  expect(heard).toMatchObject([{ sessionId: 'a', text: expect.stringContaining('연결되면 자동으로') }]);
  await oru.page.fill('#prompt', '하나');
  await oru.page.press('#prompt', 'Enter');
  const [typed] = (await oru.requests()).filter(request => request.type === 'run.start');
  await oru.run(typed!.runId, lost);
  await oru.page.press('#prompt', 'ArrowUp');
  expect(await oru.page.inputValue('#prompt')).toBe('하나');
  // Two prompts wait in 'a' by now, one from the phone and one typed here. ArrowUp withdraws the
  // typed one by its id and leaves the phone's alone.
  expect(await oru.requests()).toContainEqual({ type: 'prompts.withdraw', sessionId: 'a', ids: [typed!.id] });
});

const inBoxText = 'remote: not sent — it is in the prompt box on the PC';

test('a stop on a phone holds back what waits, and the phone hears where it lies', async () => {
  const say = (text: string) =>
    oru.say({ type: 'remote.input', sessionId: 'a', text, unasked: 'phone', view: sessionView('a') });
  // Despite the `!`, this gives undefined when no run has started, which the check after
  // `model.reached` depends on. It also uses up the other requests of that moment.
  const begun = async () => (await oru.requests()).find(request => request.type === 'run.start')!;
  const inBox = { type: 'remote.notice', sessionId: 'a', text: inBoxText };
  await say('모두 지워 줘');
  const deletes = await begun();
  await oru.run(deletes.runId, lost);
  await oru.requests();
  await oru.say({ type: 'remote.stop', sessionId: 'a' });
  const stopped = await oru.requests();
  expect(stopped).toContainEqual({ type: 'prompts.withdraw', sessionId: 'a', ids: [deletes.id] });
  expect(stopped).toContainEqual(inBox);
  // News that the model can be reached would set a waiting prompt going, so no run here shows that
  // the stop really took it out.
  await oru.say({ type: 'model.reached', model: 'practice-1' });
  expect(await begun()).toBeUndefined();
  expect(await oru.page.inputValue('#prompt')).toBe('모두 지워 줘');

  await say('정리해 줘');
  const { runId } = await begun();
  const before = waiting('그리고 알려 줘', 'phone');
  await oru.run(runId, { kind: 'queue', items: [before] });
  await oru.say({ type: 'remote.stop', sessionId: 'a' });
  expect(await oru.requests()).toContainEqual({ type: 'run.cancel', runId });
  // The queue now holds the item from before the stop and one that came after it. The stop covers
  // the first, which goes to the prompt box; '다른 일' is newer and starts a run of its own.
  await oru.run(
    runId,
    { kind: 'queue', items: [before, waiting('다른 일', 'phone')] },
    // Its service was busy until then.
    { kind: 'done', reason: 'interrupted', error: null, unsent: true },
  );
  const ended = await oru.requests();
  expect(ended).toContainEqual(inBox);
  expect(ended).toContainEqual(expect.objectContaining({ type: 'run.start', prompt: '다른 일' }));
  // What is put back goes in front of what the box already held: the interrupted prompt, then its
  // queued follower, then '모두 지워 줘' from the first stop.
  expect(await oru.page.inputValue('#prompt')).toMatch(/^정리해 줘\s+그리고 알려 줘\s+모두 지워 줘$/);
});

const elsewhere = { group: 'own', service: 'http://elsewhere' } as const;

// Each row gives a way for the model to change while the prompt waits: the user picks another, or
// the list shrinks to one of another service.
test.each([
  [
    'chosen',
    async () => {
      await oru.page.fill('#prompt', '/model other');
      await oru.page.press('#prompt', 'Enter');
    },
  ],
  ['the only one left', () => oru.say(models(model('other', elsewhere)))],
])('what a phone has written for one service goes to no other one that is %s', async (_, change) => {
  await oru.say(models(model('practice-1'), model('other', elsewhere)));
  const prompt = { type: 'remote.input', sessionId: 'a', text: '모두 지워 줘', unasked: 'phone' } as const;
  await oru.say({ ...prompt, view: sessionView('a') });
  const run = (await oru.requests()).find(request => request.type === 'run.start')!;
  await oru.run(run.runId, lost);
  await oru.requests();
  await change();
  const requests = await oru.requests();
  expect(requests).toContainEqual({ type: 'prompts.withdraw', sessionId: 'a', ids: [run.id] });
  expect(requests).toContainEqual(expect.objectContaining({ type: 'remote.notice', text: inBoxText }));
  expect(await oru.page.inputValue('#prompt')).toBe('모두 지워 줘');
});

/**
 * The string is read as a regular expression, so `.*` stands for whatever the notice says between
 * the two fixed parts.
 */
const oneOf = (service: string) => expect.stringMatching(`not sent — .* of ${service} would answer`);

// The last column lists all the notices expected for three prompts in a row. With a change of
// service that is one, not three: the phone is told once, and the session then goes on with the
// offered model.
test.each([
  ['of the same service', model('other'), []],
  ['that has only another name', model('oru/practice-1'), []],
  ['of another service', model('other', elsewhere), [oneOf(elsewhere.service)]],
  ['of the same name elsewhere', model('practice-1', elsewhere), [oneOf(elsewhere.service)]],
  [
    'of the same name in another account',
    model('practice-1', { service: 'organization' }),
    [oneOf("the organization's account")],
  ],
])('a phone goes on with a model %s when its own has gone', async (_, offered, heard) => {
  await oru.say(models(offered));
  // One is shown, the other out of sight.
  for (const sessionId of ['a', 'b']) {
    await oru.requests();
    let view = sessionView(sessionId, [], { service: 'personal' });
    const told: string[] = [];
    for (const text of ['하나', '둘', '셋']) {
      await oru.say({ type: 'remote.input', sessionId, text, unasked: 'phone', view });
      for (const request of await oru.requests()) {
        if (request.type === 'remote.notice') told.push(request.text);
        if (request.type !== 'run.start') continue;
        expect(request).toMatchObject({ prompt: text, model: offered.id, service: offered.service });
        // The next message has to carry the model and service the session now runs on, as `view`
        // is what tells the page where the session stood.
        view = { ...view, model: offered.id, service: offered.service };
        // Finishes the run before the next prompt is sent, so that prompt meets an idle session.
        await oru.run(request.runId, { kind: 'done', reason: 'success', error: null });
      }
    }
    expect(told).toEqual(heard);
    expect(view.service).toBe(offered.service);
    // Its user has sent something there: what repeats goes on, too.
    await oru.say({ type: 'remote.input', sessionId, text: '넷', unasked: 'loop', view });
    expect((await oru.requests()).map(({ type }) => type)).toContain('run.start');
  }
  await oru.say(shown(sessionView('b')));
  const isTold = (await oru.page.locator('#messages').innerText()).includes(`대신 ${offered.id} 모델을`);
  // The page names the substitute when its id differs: 'oru/practice-1' is mentioned, while
  // 'practice-1' from another service or account is not.
  expect(isTold).toBe(offered.id !== 'practice-1');
});

test('the user sees that a phone takes part, and how it stands with them', async () => {
  const { page } = oru;
  const badge = page.locator('#status-remote');
  expect(await badge.isVisible()).toBe(false);
  await oru.say({ type: 'remote.guard' });
  expect(await badge.innerText()).toBe('원격');
  expect(await page.locator('#messages').innerText()).toContain('원격 기기가 입력했습니다.');

  await oru.say({ type: 'remote.state', line: '연결됨 · 올린 세션 2개', connected: true });
  // `toMatch` takes both kinds of answer: a string has to be contained in the alert, a pattern has
  // to match it.
  for (const [text, answer] of [
    ['/remote', '원격 제어: 연결됨 · 올린 세션 2개'],
    ['/remote pair', /oru remote pair로 합니다/],
  ] as const) {
    await page.fill('#prompt', text);
    await page.press('#prompt', 'Enter');
    expect(await page.locator('#app-alert').innerText()).toMatch(answer);
    await page.keyboard.press('Escape');
    await page.keyboard.press('Escape');
  }
});
