import { afterAll, afterEach, beforeAll, beforeEach, expect, test } from 'vitest';
import type { PageRequest } from '../../src/shared/messages/page-requests.ts';
import type { RunEvent } from '../../src/shared/messages/run-events.ts';
import { account, sessionView, shown, showSessions } from './fixtures.ts';
import { type Harness, type PageUnderTest, startHarness } from './harness.ts';

let harness: Harness;
let oru: PageUnderTest;
beforeAll(async () => {
  harness = await startHarness();
});
afterAll(() => harness.close());
beforeEach(async () => {
  oru = await harness.open();
});
afterEach(() => oru.close());

const runs = async () =>
  (await oru.requests()).filter(
    (request): request is Extract<PageRequest, { type: 'run.start' }> => request.type === 'run.start',
  );
const send = async (text: string) => {
  await oru.page.fill('#prompt', text);
  await oru.page.press('#prompt', 'Enter');
  const [run] = await runs();
  return run!;
};
const transcript = () => oru.page.locator('.transcript').innerText();

/** The same numbers each time, so that a failure can be looked at again. */
function numbers(seed: number): () => number {
  let state = seed;
  return () => {
    state = (state * 1_103_515_245 + 12_345) % 2_147_483_648;
    return state / 2_147_483_648;
  };
}

test('ten sessions at work keep apart, whatever comes in what order', async () => {
  const ids = Array.from({ length: 10 }, (_, at) => `s${at}`);
  await showSessions(oru, ids[0]!, ...ids.slice(1));
  const random = numbers(7);
  const expected = new Map(ids.map(id => [id, [] as string[]]));
  const running = new Map<string, string>();
  for (const id of ids) {
    await oru.say(shown(sessionView(id, [], { cwd: `/work/${id}` })));
    const run = await send(`질문 ${id}`);
    expect(run).toMatchObject({ sessionId: id, cwd: `/work/${id}` });
    running.set(id, run.runId);
    await oru.page.fill('#prompt', `초안 ${id}`);
  }
  const events: [string, RunEvent][] = [];
  for (let step = 0; step < 200; step += 1) {
    const id = ids[Math.floor(random() * ids.length)]!;
    const word = `${id}.${step}`;
    const kind = random();
    expected.get(id)!.push(word);
    if (kind < 0.5) events.push([id, { kind: 'text', delta: `${word} ` }]);
    else if (kind < 0.8) events.push([id, { kind: 'notice', text: word }]);
    else events.push([id, { kind: 'queued_prompt', text: word }]);
  }
  for (const [id, event] of events) await oru.run(running.get(id)!, event);
  for (const id of ids) {
    await oru.say(shown(sessionView(id, [], { cwd: `/work/${id}` })));
    const text = await transcript();
    const found = [...text.matchAll(/s\d\.\d+/g)].map(([word]) => word);
    // An answer goes on in its own place, so that only what is there counts here.
    expect(found.sort()).toEqual(expected.get(id)!.sort());
    expect(await oru.page.inputValue('#prompt')).toBe(`초안 ${id}`);
    expect(await oru.page.locator('#chat-folder').getAttribute('title')).toContain(`/work/${id}`);
  }
});

test('a prompt that no service has read goes out again when the connection is back', async () => {
  await showSessions(oru, 'a', 'b');
  const lost = {
    kind: 'done',
    reason: 'error',
    error: '연결 끊김',
    unsent: true,
    errorKind: 'connection',
  } as const;
  const first = await send('첫 질문');
  await oru.run(first.runId, lost);
  expect(await transcript()).toContain('대기 중 (1건)');
  expect(await oru.page.locator('#prompt').getAttribute('placeholder')).toContain('대기 중 (1건)');
  const online = () => oru.page.evaluate(() => window.dispatchEvent(new Event('online')));
  await online();
  const [again] = await runs();
  expect(again).toMatchObject({ prompt: '첫 질문', resendOf: first.requestId, requestId: first.requestId });
  expect((await transcript()).match(/첫 질문/g)).toHaveLength(1);
  // What may have been read is never sent again by itself.
  await oru.run(again!.runId, { kind: 'done', reason: 'error', error: '끊김', errorKind: 'timeout' });
  expect(await transcript()).toContain('서버가 메시지를 받았는지 알 수 없습니다');
  await online();
  expect(await runs()).toEqual([]);

  const second = await send('둘째');
  await oru.run(second.runId, lost);
  // Whoever signs in next must not send it.
  await oru.account(account('signedIn', { user: 'kim' }));
  await oru.account(account('signedIn', { user: 'lee' }));
  await online();
  expect(await runs()).toEqual([]);
  expect(await transcript()).toContain('1건을 보내지 않고 비웠습니다');
});
