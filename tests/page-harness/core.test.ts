/*
 * Plays the engine and the servers to a real page: a test says messages to the page through `oru`,
 * types and clicks as a user would, and then compares the transcript, the prompt box and the
 * requests that the page made. All tests share `oru`, and most begin with `showSessions`, after
 * which the first session named is the one on screen. Reading the requests uses them up, so that a
 * later read yields what has come since; the order of the reads is therefore part of what a test
 * says. Runs are moved along by events under the `runId` that came with the page's own
 * `run.start`. Most tests are about one rule: a prompt is sent, waits, or comes back to the box of
 * its own session, and is neither lost nor sent twice.
 */
import { expect, test } from 'vitest';
import type { WaitingPrompt } from '../../src/shared/messages/fields.ts';
import type { PageRequest } from '../../src/shared/messages/page-requests.ts';
import type { RunEvent } from '../../src/shared/messages/run-events.ts';
import type { OfferedModel, ViewItem } from '../../src/shared/messages/views.ts';
import { waiting } from '../../testing/waiting.ts';
import { pageForEachTest } from './each-test.ts';
import { dice, EngineAtWork, strangers, wordsIn } from './engine-at-work.ts';
import {
  account,
  lost,
  model,
  models,
  session,
  sessionView,
  shown,
  showSessions,
  usage,
} from './fixtures.ts';

const oru = pageForEachTest();

/**
 * Whatever else was asked since the last read is dropped here, so a test that also wants, say, a
 * `prompts.withdraw` must read `oru.requests()` itself and filter that one result.
 */
const runs = async () =>
  (await oru.requests()).filter(
    (request): request is Extract<PageRequest, { type: 'run.start' }> => request.type === 'run.start',
  );
/**
 * Leaves the requests unread. Use it instead of `send` when the Enter is expected to cause
 * something other than a `run.start`.
 */
const command = async (text: string) => {
  await oru.page.fill('#prompt', text);
  await oru.page.press('#prompt', 'Enter');
};
/**
 * The `!` only quiets the type checker: with a run still going in the session the text is queued
 * and the result is undefined, so a few callers below ignore it.
 */
const send = async (text: string) => {
  await command(text);
  const [run] = await runs();
  return run!;
};
const transcript = () => oru.page.locator('.transcript').innerText();

// The number is the seed, and it stands in the test's name, so a failing sequence can be played
// again by running that one case.
test.each([1, 2, 3])(
  'ten sessions at work keep apart, and nothing written is lost, whatever comes when: %i',
  async seed => {
    const { page } = oru;
    const ids = Array.from({ length: 10 }, (_, at) => `s${at}`);
    const random = dice(seed);
    // The engine gets the same generator that picks the steps, so one more draw anywhere changes
    // what a seed plays from there on.
    const engine = new EngineAtWork(oru, ids, random);
    await showSessions(oru, ...ids);
    await oru.say(models(model('practice-1'), model('practice-2'), model('practice-3')));
    // Uses `at`, which is declared further down. That works because the first call comes after the
    // declaration; an earlier call would throw a ReferenceError.
    const choose = async (id: string) => {
      await page.click(`[data-key=${id}]`);
      at = id;
    };
    const typed = new Map(ids.map(id => [id, [] as string[]]));
    // Leaves nine of the ten ids, which is why the step below draws from `ids.length - 1`; a
    // switch thus goes to a session other than the chosen one.
    const others = (one: string) => ids.filter(id => id !== one);
    let at = '';
    await choose(ids[1]!);
    await engine.answer();
    for (let step = 0; step < 300; step += 1) {
      // Ten equal chances: one each for switching, writing, sending and taking back, two (4 and 5)
      // for a single answer of the engine, and four (6 to 9) for progress in a session that need
      // not be the one on screen.
      const kind = random.below(10);
      if (kind === 0) await choose(others(at)[random.below(ids.length - 1)]!);
      else if (kind === 1) {
        const word = engine.word(at);
        // Booked under the session that was chosen last, even if the page has not been given its
        // view yet. The final check thus also covers what is typed while a session is on its way.
        typed.get(at)!.push(word);
        // The caret may stand anywhere after a switch or a returned prompt. At the end, and with a
        // blank after it, the new word cannot split or join another one.
        await page.press('#prompt', 'Control+End');
        await page.keyboard.type(`${word} `);
      } else if (kind === 2) await page.press('#prompt', random.chance(0.2) ? 'Control+Enter' : 'Enter');
      else if (kind === 3) {
        // Without waiting prompts it would bring one of the history, from whatever session.
        const queue = page.locator(`.chat:has(#chat-folder[title$="/${at}"]) .queue-line`);
        // The folder in the locator has to be that of the chosen session. While another one is
        // still drawn the count is 0 and the step does nothing.
        if ((await queue.count()) > 0) await page.press('#prompt', 'ArrowUp');
      } else if (kind < 6) await engine.answer(1);
      else await engine.goOn(engine.sessions.get(ids[random.below(ids.length)]!)!);
    }
    await engine.answer();
    for (const id of ids) {
      const { cwd, model, mode, run } = engine.sessions.get(id)!;
      await choose(id);
      await engine.answer();
      // A word may by now be with the engine alone, waiting behind a run, so its queue counts as a
      // place where the word is kept.
      const queue = run?.queue.map(({ text }) => text).join(' ') ?? '';
      const seen = `${await transcript()} ${await page.inputValue('#prompt')} ${await page.innerText('#queue-list')}`;
      // Looks at the page's text without the engine's queue: a foreign word there means that two
      // sessions were mixed up.
      expect(strangers(id, seen)).toEqual([]);
      // `arrayContaining` ignores order, repeats and extra words, so this finds losses and nothing
      // else; a word that stands both in the transcript and in the box passes.
      expect(wordsIn(`${seen} ${queue}`)).toEqual(expect.arrayContaining(typed.get(id)!));
      expect(await page.getAttribute('#chat-folder', 'title')).toContain(cwd);
      expect([await page.inputValue('#chat-model'), await page.inputValue('#chat-mode')]).toEqual([
        model,
        mode,
      ]);
    }
  },
);

/** The network may be back, so that the page asks at once. */
const online = () => oru.page.evaluate(() => window.dispatchEvent(new Event('online')));
const asked = async () => (await oru.requests()).filter(({ type }) => type === 'model.reach');
/** The server of the model is there again. */
const reached = async () => {
  // Without a prompt that waits for this model the page starts nothing and the result is empty;
  // many tests use that to show that nothing waits any more.
  await oru.say({ type: 'model.reached', model: 'practice-1' });
  return runs();
};

test('a prompt that no service has read goes out again when the server of its model is back', async () => {
  await showSessions(oru, 'a', 'b');
  const first = await send('첫 질문');
  // The first run has not ended yet, so there is nothing to send again although the server reports
  // itself.
  expect(await reached()).toEqual([]);
  await oru.run(first.runId, lost);
  expect(await transcript()).toContain('대기 중 (1건)');
  expect(await oru.page.locator('#prompt').getAttribute('placeholder')).toContain('대기 중 (1건)');
  // The first round uses up the request it finds, so the second passes only if the page asks once
  // more by itself. One pass would not show that it keeps asking.
  for (let time = 0; time < 2; time += 1)
    await expect.poll(asked, { timeout: 10_000 }).toEqual([{ type: 'model.reach', model: 'practice-1' }]);
  // It was in another mode when the prompt was written, and the user need not look.
  await oru.page.selectOption('#chat-mode', 'plan');
  // Session `a` is out of sight from here on, so what goes out again does so without its chat
  // being drawn; the mode chosen just before must still be used.
  await oru.say(shown(sessionView('b')));
  const [again] = await reached();
  // The repeat is bound to the service for which the prompt was written and names the prompt it
  // repeats.
  const forNobodyElse = { resendOf: first.id, service: 'personal' };
  expect(again).toMatchObject({ prompt: '첫 질문', ...forNobodyElse, mode: 'plan', hidden: true });
  // The repeat is on its way now, so a second report of the same server must not start another
  // one.
  expect(await reached()).toEqual([]);
  await oru.run(again!.runId, lost);
  await oru.say(shown(sessionView('a')));
  const [third] = await reached();
  // Still the id of the very first prompt, not that of the second attempt: however often it is
  // repeated, the chain has one origin.
  expect(third).toMatchObject({ resendOf: first.id });
  expect(await transcript()).not.toContain('자동으로 한 번');
  // What may have been read is never sent again by itself.
  await oru.run(third!.runId, { kind: 'done', reason: 'error', error: '끊김', errorKind: 'timeout' });
  expect(await transcript()).toContain('서버가 메시지를 받았는지 알 수 없습니다');
  expect(await reached()).toEqual([]);
  // Nor does the next message bring it along by itself; whoever was not looking reads why.
  const { runId: uncertain } = await send('송금해 줘');
  // This one waits behind the run and was never sent. When the run ends with a timeout it goes
  // into the box of `a`, not into a new run.
  await oru.run(uncertain, { kind: 'queue', items: [waiting('이것도')] });
  await oru.say(shown(sessionView('b')));
  await oru.run(uncertain, { kind: 'done', reason: 'error', error: '끊김', errorKind: 'timeout' });
  await oru.say(shown(sessionView('a')));
  expect([await runs(), await written()]).toEqual([[], '이것도']);
  expect(await transcript()).toContain('서버가 메시지를 받았는지 알 수 없습니다');
  // In the middle of its work nobody asks that any more.
  const { runId } = await send('다음 질문');
  // The usage shows that the model was already at work, so the same broken connection is now told
  // as an interruption of work and not as a prompt that waits.
  await oru.run(runId, usage);
  await oru.run(runId, { kind: 'done', reason: 'error', error: '끊김', errorKind: 'connection' });
  expect(await transcript()).toMatch(/끊김\s+여기까지 한 일은 대화에 있습니다/);
});

/** A model of the user's own may have the name of another one. */
const elsewhere = { group: 'own', service: 'http://elsewhere' } as const;

// Each function runs while two prompts, '하나' and '둘', wait in session `a`. Whatever it does, the
// test below expects both to be withdrawn and put back into the box, so a new case must leave the
// session that inherits them on screen.
test.each<[string, () => Promise<void>]>([
  [
    'somebody else signs in',
    async () => {
      await oru.account(account('signedIn', { user: 'kim' }));
      await oru.account(account('signedIn', { user: 'lee' }));
    },
  ],
  [
    'it has waited for too long',
    async () => {
      // Moves only what `Date.now` tells in the page, by ten minutes; timers keep their own pace.
      // That is why the `online` event has to follow, to make the page look at the time.
      await oru.page.evaluate(later => {
        const { now } = Date;
        Date.now = () => now() + later;
      }, 600_000);
      await online();
    },
  ],
  [
    'the conversation is cleared',
    async () => {
      await command('/clear');
      const continued = { type: 'session.continued', from: 'a', to: 'a', cause: 'clear' } as const;
      await oru.say({ ...continued, error: null, warning: null }, shown(sessionView('a')));
    },
  ],
  [
    'the conversation is compacted',
    async () => {
      await command('/compact');
      const continued = { type: 'session.continued', from: 'a', to: 'a2', cause: 'compact' } as const;
      // The conversation goes on under another id, so the box that is read afterwards belongs to
      // `a2`, and the prompts must have moved there with it.
      await oru.say({ ...continued, error: null, warning: null }, shown(sessionView('a2')));
    },
  ],
  [
    'the conversation cannot be compacted',
    async () => {
      await command('/compact');
      const continued = { type: 'session.continued', from: 'a', to: null, cause: 'compact' } as const;
      await oru.say({ ...continued, error: '안 됩니다', warning: null });
    },
  ],
  [
    'another model is chosen',
    async () => {
      // The model has to be on offer before it can be picked, and `practice-1` stays on the list
      // so that the choice alone is what brings the prompts back.
      await oru.say(models(model('practice-1'), model('other')));
      await oru.page.selectOption('#chat-model', 'other');
    },
  ],
  [
    'another model is chosen with a command',
    async () => {
      await oru.say(models(model('practice-1'), model('other')));
      await command('/model other');
    },
  ],
  ['it is wanted back', () => oru.page.press('#prompt', 'ArrowUp')],
  [
    'its model is gone',
    async () => {
      await oru.say(models(model('other')));
    },
  ],
  [
    'its model is one of another server now',
    async () => {
      // The name is still offered, but by another service. Comparing names alone would send the
      // prompts to a server they were not written for.
      await oru.say(models(model('practice-1', elsewhere)));
      expect(await transcript()).toContain('practice-1은(는) 이제 http://elsewhere의 모델입니다');
    },
  ],
  [
    'the session is closed',
    async () => {
      await oru.say({ type: 'session.closed', sessionId: 'a' }, shown(sessionView('a')));
    },
  ],
  [
    'the engine has nothing to send again',
    async () => {
      // This read uses up all requests so far, so the withdrawal that the test looks for has to
      // come after the engine's refusal.
      const [again] = await reached();
      await oru.run(again!.runId, { kind: 'done', reason: 'error', error: 'resend refused', refused: true });
    },
  ],
  [
    'the user stops it as it is sent again',
    async () => {
      const [again] = await reached();
      await oru.run(again!.runId, usage, { kind: 'done', reason: 'interrupted', error: null });
    },
  ],
  [
    'the user stops the next one before the model answers',
    async () => {
      // '셋' was interrupted without the mark `unsent`, so it does not come back itself; the box is
      // to hold just the two that waited before it.
      await oru.run((await send('셋')).runId, { kind: 'done', reason: 'interrupted', error: null });
    },
  ],
])('a prompt that is not sent again comes back to its box: %s', async (_why, happens) => {
  await showSessions(oru, 'a', 'b');
  const ids: unknown[] = [];
  for (const text of ['하나', '둘']) {
    const { runId, id } = await send(text);
    ids.push(id);
    await oru.run(runId, lost);
  }
  expect(await oru.page.getAttribute('#prompt', 'placeholder')).toContain('대기 중 (2건)');
  await happens();
  // Whoever deletes it there does not want it sent with his next one.
  const changes = ['prompts.withdraw', 'session.compact', 'session.clear'];
  // Clearing and compacting are looked for as well, so that the first hit proves the order: the
  // prompts are withdrawn before the conversation is changed.
  const [first] = (await oru.requests()).filter(({ type }) => changes.includes(type));
  expect(first).toMatchObject({ type: 'prompts.withdraw', ids });
  // In the order in which they were written, one to a line.
  expect(await written()).toBe('하나\n둘');
  expect(await transcript()).toContain('입력창으로 되돌렸습니다.');
  expect(await transcript()).not.toContain('자동으로 한 번');
  // With the box emptied, a later start could only come from a prompt that the page still kept
  // waiting somewhere else.
  await oru.page.fill('#prompt', '');
  expect(await reached()).toEqual([]);
});

test('a prompt that was stopped while its service was busy does not go out with the next one', async () => {
  await showSessions(oru, 'a');
  const { runId, id } = await send('모두 지워 줘');
  // `unsent` makes the difference: an interrupted prompt without it stays in the conversation,
  // this one is withdrawn and goes back into the box.
  await oru.run(runId, { kind: 'done', reason: 'interrupted', error: null, unsent: true });
  expect(await oru.requests()).toContainEqual({ type: 'prompts.withdraw', sessionId: 'a', ids: [id] });
  expect(await written()).toBe('모두 지워 줘');
  // Once it is drawn again, nothing else tells it from those that the agent knows.
  await oru.say(shown(sessionView('a', [{ kind: 'user', text: '모두 지워 줘' }, { kind: 'unsent' }])));
  expect(await transcript()).toContain('보내지 않은 메시지입니다. 에이전트는 읽지 않았습니다.');
});

test.each([
  ['the list of an account is not whole', models(model('other'))],
  [
    "the user's own cannot be read",
    { ...models(model('practice-1', elsewhere)), settingsUnreadable: 'settings.json' },
  ],
])('a session keeps its model while %s', async (_, rows) => {
  await showSessions(oru, 'a', 'b');
  // `modelsAway` marks the list as incomplete, so that a missing or differing `practice-1` is no
  // reason to move the session to another model. Once the full list has come, no notice about a
  // change may appear either.
  await oru.say({ ...rows, modelsAway: true }, shown(sessionView('b', [], { service: 'personal' })));
  const run = await send('첫 질문');
  expect(run).toMatchObject({ model: 'practice-1' });
  await oru.run(run.runId, { kind: 'done', reason: 'error', error: '실행하지 않습니다', refused: true });
  await oru.say(models(model('practice-1')));
  expect(await transcript()).not.toContain('모델 목록이');
});

test.each([
  ['model', model('other')],
  ['server', model('practice-1', elsewhere)],
])('what waits behind a run goes to no other %s than it was written for', async (_, offered) => {
  await showSessions(oru, 'a');
  const { runId } = await send('첫 질문');
  await oru.run(runId, { kind: 'queue', items: [waiting('다음 질문')] });
  // The offer changes while the run is still going. At its end the waiting prompt no longer fits
  // and goes to the box, even though the run itself was a success.
  await oru.say(models(offered));
  await oru.run(runId, { kind: 'done', reason: 'success', error: null });
  expect([await runs(), await written()]).toEqual([[], '다음 질문']);
});

test('a session stays with the model of its account when one of the same name is added', async () => {
  await showSessions(oru, 'a');
  // The user's own model now holds the plain name and that of the account has got a prefix. The
  // session follows the service, not the name.
  await oru.say(models(model('practice-1', elsewhere), model('oru/practice-1')));
  expect(await transcript()).toContain('이제 oru/practice-1(이)라는 이름입니다');
  expect(await send('첫 질문')).toMatchObject({ model: 'oru/practice-1' });
});

test.each<[what: string, offered: OfferedModel[], told: string, model: string]>([
  ['is of either', [model('practice-1', { service: 'organization' })], '', 'practice-1'],
  [
    'stays with the account',
    [model('practice-1', elsewhere), model('oru/practice-1')],
    '모델 목록이 바뀌었습니다: 이 세션의 practice-1 모델은 이제 oru/practice-1(이)라는 이름입니다.',
    'oru/practice-1',
  ],
])('a session from when both accounts had one name %s', async (_, offered, told, now) => {
  await showSessions(oru, 'a');
  await oru.say(models(...offered), shown(sessionView('old', [], { service: 'login' })));
  // Compares the whole transcript, so an empty `told` demands that the page says nothing at all.
  expect(await transcript()).toBe(told);
  expect(await send('첫 질문')).toMatchObject({ model: now });
});

test('a session whose model went while another was shown says so before anything is sent', async () => {
  await showSessions(oru, 'a', 'b');
  await oru.say(models(model('practice-1', { service: 'organization' })));
  expect(await transcript()).toContain('이제 조직 계정의 모델입니다');
  // The list changes while `b` is on screen; `a` must notice it when it is shown again, with no
  // message of its own about it.
  await oru.say(shown(sessionView('b')), models(model('practice-1', elsewhere)), shown(sessionView('a')));
  expect(await transcript()).toContain('이제 http://elsewhere의 모델입니다');
  // Another window has shown it last.
  await oru.say(shown(sessionView('c', [], { service: 'login' })));
  expect(await transcript()).toContain('이제 http://elsewhere의 모델입니다');
  await oru.say(models(model('other')), shown(sessionView('b')));
  expect(await transcript()).toContain('이제 없는 practice-1 대신 other');
  expect(await send('첫 질문')).toMatchObject({ sessionId: 'b', model: 'other' });
});

test('the first prompt of a goal waits like any other, but belongs into no box', async () => {
  await showSessions(oru, 'a');
  const prompt = 'A Goal is now active. Work on it.';
  // The page sends this prompt by itself, with nobody typing, so its run is found with `runs` and
  // not with `send`.
  await oru.say({ type: 'goal.started', sessionId: 'a', prompt });
  const [first] = await runs();
  await oru.run(first!.runId, lost);
  const [again] = await reached();
  expect(again).toMatchObject({ prompt, resendOf: first!.id });
  await oru.run(again!.runId, lost);
  const view = { record: null, pending: null, blockerKind: '' };
  // The goal is gone while its prompt waits. Nobody typed that text, so it is dropped rather than
  // put into the box.
  await oru.say({ type: 'goal.view', sessionId: 'a', view, line: null });
  expect([await reached(), await written()]).toEqual([[], '']);
});

test('a goal whose first prompt waits begins also when the user has written something after it', async () => {
  await showSessions(oru, 'a');
  await oru.say({ type: 'goal.started', sessionId: 'a', prompt: 'A Goal is now active. Work on it.' });
  const [first] = await runs();
  await oru.run(first!.runId, lost);
  await oru.run((await send('하나 더')).runId, lost);
  // The later prompt is the one that goes out. The goal's own text is not sent again; the goal is
  // taken up with one `goal.resume` when this run has succeeded.
  const [again] = await reached();
  expect(again?.prompt).toBe('하나 더');
  await oru.run(again!.runId, { kind: 'done', reason: 'success', error: null });
  expect((await oru.requests()).filter(({ type }) => type === 'goal.resume')).toHaveLength(1);
});

test.each([
  ['waits', '하나'],
  ['is being sent again', '하나'],
  ['has just been answered', ''],
])('a prompt that %s when the window ends is in its box or in the conversation', async (state, text) => {
  await showSessions(oru, 'a', 'b');
  const { runId, id } = await send('하나');
  await oru.run(runId, lost);
  const row: ViewItem = { kind: 'user', text: '하나' };
  if (state !== 'waits') expect(await reached()).toHaveLength(1);
  // The id in the record, not the text, tells that the prompt was written down. In the other two
  // states the row has the same words but no id, and the prompt still comes back.
  if (state === 'has just been answered') row.id = id!;
  await oru.say(shown(sessionView('b')));
  await oru.page.reload();
  // `b` comes first now and is on screen, so the first look at the box shows that nothing of `a`
  // turns up there.
  await showSessions(oru, 'b', 'a');
  expect(await written()).toBe('');
  await oru.page.fill('#prompt', '둘');
  await oru.say(shown(sessionView('a', [row])));
  await expect.poll(written).toBe(text);
  const withdrawn = (await oru.requests()).filter(({ type }) => type === 'prompts.withdraw');
  expect(withdrawn).toMatchObject(text ? [{ sessionId: 'a', ids: [id] }] : []);
});

test.each([
  ['stopped by the user', 'byHand'],
  ['stopped from elsewhere', 'elsewhere'],
  ['stopped to send at once what waits', 'now'],
  ['stopped from elsewhere, after a message for which it had not to be stopped', 'later'],
] as const)('what waits in a run that is %s', async (_what, how) => {
  const { page } = oru;
  await showSessions(oru, 'a');
  const { runId } = await send('일');
  // A loop may give the very same words.
  const loop = { ...waiting('다음 일', 'loop'), id: 'loop' };
  // This message is taken up by the run before anything is stopped. The page must then forget that
  // wish, or the later stop from elsewhere would pass for one of its own and start what waits.
  if (how === 'later') {
    await page.fill('#prompt', '먼저');
    await page.press('#prompt', 'Control+Enter');
    const now = (await oru.requests()).find(({ type }) => type === 'run.queue') as WaitingPrompt;
    await oru.run(runId, { kind: 'queued_prompt', id: now.id, text: now.text });
  }
  await oru.run(runId, usage, { kind: 'queue', items: [waiting('다음 일'), loop] });
  await page.fill('#prompt', '쓰던 글');
  if (how === 'byHand') await page.click('#send');
  if (how === 'now') await page.press('#prompt', 'Control+Enter');
  // It may have come to its end by itself just then.
  const reason = how === 'byHand' ? 'success' : 'interrupted';
  await oru.run(runId, { kind: 'done', reason, error: null });
  expect((await runs()).map(({ prompt }) => prompt)).toEqual(how === 'now' ? ['다음 일'] : []);
  // What waited stands before the draft, and it stands there once: the loop's item with the same
  // words does not get into the box.
  expect(await written()).toBe(how === 'now' ? '' : '다음 일\n쓰던 글');
});

const stopped = { kind: 'done', reason: 'interrupted', error: null } as const;
/**
 * Meant for use after `done`: the prompts reach the page when their run is already over.
 */
const late = (item: WaitingPrompt): RunEvent => ({ kind: 'queue_returned', items: [item] });

// `sent` is the prompt '둘', written after the stop. `begun` lists the prompt of the next run and
// then those queued with it, and `left` is what the box of `a` holds in the end.
test.each<[string, (runId: string, sent: WaitingPrompt) => Promise<void>, begun: string[], left: string]>([
  [
    'starts the next run, also out of sight',
    async (runId, sent) => {
      await oru.say(shown(sessionView('b')));
      // Four sources, three ways: '둘' and the one from the phone go into the next run, '하나' from
      // before the stop returns to the box behind '일', and the loop's own is found in neither.
      const items = [waiting('하나'), sent, waiting('셋', 'loop'), waiting('넷', 'phone')];
      // No service had read its prompt, which comes back as well.
      await oru.run(runId, { kind: 'queue', items }, { ...stopped, unsent: true });
    },
    ['둘', '넷'],
    '일\n하나',
  ],
  [
    'starts the next run, also when this one was over by then',
    (runId, sent) => oru.run(runId, stopped, late(sent)),
    ['둘'],
    '하나',
  ],
  [
    'comes back after a second stop',
    async (runId, sent) => {
      await oru.page.click('#send');
      await oru.run(runId, { kind: 'queue', items: [waiting('하나'), sent] }, stopped);
    },
    [],
    '하나\n둘',
  ],
  [
    'comes back after an error',
    async (runId, sent) => {
      // After an error nothing starts, so the one from the phone comes to the box too. '둘' arrives
      // last but stands first, since late arrivals are put in front.
      const items = [waiting('하나'), waiting('셋', 'phone')];
      await oru.run(runId, { kind: 'queue', items }, { ...stopped, reason: 'error' }, late(sent));
    },
    [],
    '둘\n하나\n셋',
  ],
])('what is sent after a stop %s', async (_what, ends, begun, left) => {
  await showSessions(oru, 'a', 'b');
  const { runId } = await send('일');
  await oru.run(runId, { kind: 'queue', items: [waiting('하나')] });
  await oru.page.click('#send');
  // `send` would read and drop the `run.queue` that is needed next.
  await command('둘');
  const sent = (await oru.requests()).find(({ type }) => type === 'run.queue') as WaitingPrompt;
  await ends(runId, sent);
  const [next] = await runs();
  expect(next ? [next.prompt, ...(next.queued ?? []).map(({ text }) => text)] : []).toEqual(begun);
  // Written to the next run before `a` is shown. In the case where `a` is out of sight, the text
  // must be kept until it is drawn.
  if (next) await oru.run(next.runId, { kind: 'notice', text: '네.' });
  await oru.say(shown(sessionView('a')));
  expect(await written()).toBe(left);
  expect((await transcript()).includes('네.')).toBe(next !== undefined);
});

test('a run keeps its model; a session whose model is gone meanwhile goes on with another', async () => {
  await showSessions(oru, 'a');
  const { runId } = await send('질문');
  await oru.say(models(model('practice-2')));
  // A run that is going holds on to its model, and the choice shown stays with it; the change and
  // its notice come when the run is done.
  expect(await oru.page.inputValue('#chat-model')).toBe('practice-1');
  await oru.run(runId, usage, { kind: 'done', reason: 'success', error: null });
  expect(await oru.page.inputValue('#chat-model')).toBe('practice-2');
  expect(await transcript()).toContain('이제 없는 practice-1 대신 practice-2 모델을');
  expect(await send('다음')).toMatchObject({ model: 'practice-2' });
});

/**
 * Only asks for a session. The page shows it when the test says `shown`, and the gap between the
 * two is what several tests are about.
 */
const choose = (id: string) => oru.page.click(`[data-key=${id}]`);
const written = () => oru.page.inputValue('#prompt');
const begun = (sessionId: string): RunEvent => ({
  kind: 'session',
  sessionId,
  cwd: '/',
  model: '',
  mode: 'default',
});

test('the user is told when another model answers than the one that stood there', async () => {
  await showSessions(oru, 'a');
  await choose('a');
  // Gone before the session was opened: said before anything is sent.
  await oru.say(shown({ ...sessionView('a'), model: 'gone' }));
  expect(await transcript()).toContain('이제 없는 gone 대신 practice-1 모델을 씁니다');
  const { runId } = await send('안녕');
  // `here` is not on the list of models. The page has to believe the engine about who answers, and
  // show it in the choice as well.
  await oru.run(runId, { ...begun('a'), model: 'here' } as RunEvent);
  expect(await transcript()).toContain('이제 없는 practice-1 대신 here 모델을 씁니다');
  expect(await oru.page.inputValue('#chat-model')).toBe('here');
});

test('a message goes to the session that the user has chosen, or stays in the box until it is there', async () => {
  await showSessions(oru, 'a', 'b', 'c');
  await choose('b');
  await oru.page.fill('#prompt', '나에게');
  // `b` is chosen but not there yet. Sending now would give the text to `a`, which is still on
  // screen, so both keys must leave it in the box.
  for (const key of ['Enter', 'Control+Enter']) await oru.page.press('#prompt', key);
  expect(await runs()).toEqual([]);
  // One that was chosen before comes first.
  await choose('c');
  // A late view of `b` must not bring its text back, since the user has gone on to `c`; what is
  // typed next belongs to `c`.
  await oru.say(shown(sessionView('b')));
  expect(await written()).toBe('');
  await oru.page.fill('#prompt', '다에게');
  await oru.say(shown(sessionView('c')));
  expect(await send('다에게')).toMatchObject({ sessionId: 'c', prompt: '다에게' });
  await choose('b');
  await oru.say(shown(sessionView('b')));
  expect(await written()).toBe('나에게');
  // It was closed while it was read.
  await choose('a');
  await oru.say({ type: 'session.closed', sessionId: 'a' });
  // `a` can no longer come, so the page falls back to `b`, which is still on screen, and to the
  // text in its box.
  expect(await send('나에게')).toMatchObject({ sessionId: 'b' });
});

test('what the engine has not written down comes back when it dies, or with the next start', async () => {
  const { page } = oru;
  await showSessions(oru, 'a', 'b', 'c');
  const rows: { [id: string]: ViewItem[] } = {};
  // Without further events the run has begun but nothing is recorded, so no row is kept for the
  // id. With some, the prompt counts as written down and its row is given to the page after the
  // reload.
  const begin = async (id: string, ...events: RunEvent[]) => {
    await oru.say(shown(sessionView(id)));
    const run = await send(`${id} 첫째`);
    await oru.run(run.runId, begun(id), ...events);
    if (events.length > 0) rows[id] = [{ kind: 'user', id: run.id!, text: run.prompt }];
    return run.runId;
  };
  // A hook looks at the first one for a while; the others stand in their records.
  await begin('a');
  const run = await begin('b', usage);
  await oru.run(run, { kind: 'queue', items: [waiting('b 둘째')] });
  await begin('c', usage);
  // No queue event confirms this one, unlike 'b 둘째' above. The page has to remember it by itself,
  // together with the draft that follows.
  await send('c 둘째');
  await page.fill('#prompt', 'c 셋째');
  const expected = { a: 'a 첫째', b: 'b 둘째', c: 'c 둘째\nc 셋째' };

  await page.reload();
  // `d` is on screen first, so each of the three others is opened freshly and gets back what is
  // its own.
  await showSessions(oru, 'd', 'a', 'b', 'c');
  for (const [id, text] of Object.entries(expected)) {
    await oru.say(shown(sessionView(id, rows[id])));
    await expect.poll(written).toBe(text);
    await page.fill('#prompt', '');
  }

  await begin('a');
  await send('a 둘째');
  // The same loss without a reload: both the prompt that was not recorded and the one behind it
  // return at once.
  await oru.engineState({ kind: 'stopped', code: 1 });
  expect(await written()).toBe('a 첫째\na 둘째');
});

test('a session that one list leaves out keeps what was written there, until it is deleted', async () => {
  const { page } = oru;
  await showSessions(oru, 'a', 'b');
  const list = (...ids: string[]) =>
    oru.say({ type: 'sessions.rows', sessions: ids.map(id => session(id, `세션 ${id}`, { open: true })) });
  const back = async () => {
    await oru.say(shown(sessionView('a')));
    return written();
  };
  await page.fill('#prompt', '초안');
  await oru.say(shown(sessionView('b')));
  // A list without `a` may be a passing gap, so the draft has to survive it. After the deletion
  // below, the same list means that the draft is forgotten.
  await list('b');
  await list('a', 'b');
  expect(await back()).toBe('초안');
  await oru.say(shown(sessionView('b')));
  await page.click('[data-key=a]', { button: 'right' });
  await page.getByRole('menuitem', { name: '세션 지우기…' }).click();
  await page.getByRole('button', { name: '휴지통으로 옮기기' }).click();
  await list('b');
  expect(await back()).toBe('');
});

test('prompts that come back late go to their own session', async () => {
  await showSessions(oru, 'a', 'b');
  const { runId } = await send('첫째');
  await oru.run(runId, begun('a'), usage, { kind: 'queue', items: [waiting('둘째')] });
  // He wants the second one back, and goes elsewhere.
  await oru.page.press('#prompt', 'ArrowUp');
  await choose('b');
  // The answer to ArrowUp comes when the user has already left, so '둘째' has to go to the box of
  // `a` and not to the chosen session.
  await oru.run(runId, { kind: 'queue_taken', items: [waiting('둘째')] }, { kind: 'queue', items: [] });
  await oru.say(shown(sessionView('b')));
  const done = { kind: 'done', reason: 'success', error: null } as const;
  await oru.run(runId, done, { kind: 'queue_returned', items: [waiting('셋째')] });
  expect(await written()).toBe('');
  await oru.say(shown(sessionView('a')));
  // '셋째' came back after '둘째' and yet stands before it, as late arrivals do in the stop test
  // above.
  expect(await written()).toBe('셋째\n둘째');
});

test('a prompt comes back to a session on its way, whose record held it when it was read', async () => {
  await showSessions(oru, 'a', 'b');
  const { runId, id } = await send('하나');
  await oru.run(runId, lost);
  const [again] = await reached();
  await oru.say(shown(sessionView('b')));
  await choose('a');
  await oru.run(again!.runId, usage, { kind: 'done', reason: 'error', error: '안 됩니다' });
  // A row with the prompt's id keeps the box empty after a reload. Here the run had failed before
  // this view came, and the text must come back in spite of the row.
  await oru.say(shown(sessionView('a', [{ kind: 'user', id: id!, text: '하나' }])));
  expect(await written()).toBe('하나');
});

test('a prompt comes back when others have taken its place among those that wait', async () => {
  const others = ['b', 'c', 'd', 'e', 'f'];
  await showSessions(oru, 'a', ...others);
  await oru.run((await send('하나')).runId, lost);
  const { runId } = await send('둘');
  // Five more sessions get a waiting prompt of their own before the second run of `a` ends, so by
  // then '하나' is the oldest of six.
  for (const id of others) {
    await oru.say(shown(sessionView(id)));
    await oru.run((await send(id)).runId, lost);
  }
  await oru.say(shown(sessionView('a')));
  await oru.run(runId, { kind: 'done', reason: 'interrupted', error: null });
  expect(await written()).toBe('하나');
});

test('a compacted conversation takes along what is being written, down to the syllable', async () => {
  await showSessions(oru, 'a', 'b');
  await send('/compact');
  await oru.page.fill('#prompt', '초안');
  // Puts the caret between the two syllables, so that the composed one lands in the middle of
  // '초안'.
  await oru.page.press('#prompt', 'ArrowLeft');
  // `fill` sets a finished text. An open composition of an input method needs the DevTools
  // protocol, which Playwright offers for Chromium alone.
  const keyboard = await oru.page.context().newCDPSession(oru.page);
  const compose = (text: string) =>
    keyboard.send('Input.imeSetComposition', { text, selectionStart: 1, selectionEnd: 1 });
  await compose('고');
  const continued = { type: 'session.continued', from: 'a', to: 'a2', cause: 'compact' } as const;
  await oru.say({ ...continued, error: null, warning: null }, shown(sessionView('a2')));
  // Replaces '고' only if the composition has survived the change from `a` to `a2`. Had the box
  // been rebuilt or refilled, the syllable would be added or lost instead.
  await compose('공');
  expect(await written()).toBe('초공안');
  await oru.say(shown(sessionView('a')));
  expect(await written()).toBe('');
});

test('a shell command goes on while another session is looked at, and its session shows what came of it', async () => {
  await showSessions(oru, 'a', 'b');
  await oru.page.fill('#prompt', '!make');
  await oru.page.press('#prompt', 'Enter');
  for (const id of ['b', 'a']) await oru.say(shown(sessionView(id)));
  expect(await transcript()).toContain('make');
  await oru.say({ type: 'shell.done', sessionId: 'a', command: 'make', output: 'all built', failed: false });
  // Exactly one match: the result must be drawn, but not a second time because the session was
  // left and opened again.
  expect((await transcript()).match(/all built/g)).toHaveLength(1);
});

test('a session that has left auto mode by itself says so, and goes on in the other one', async () => {
  await showSessions(oru, 'a');
  await oru.say(shown(sessionView('a', [], { mode: 'auto' })));
  await oru.say({ type: 'session.mode', sessionId: 'a', mode: 'default', text: 'auto 꺼짐' });
  expect(await transcript()).toContain('auto 꺼짐');
  expect(await send('이어서')).toMatchObject({ mode: 'default' });
});
