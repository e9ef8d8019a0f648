/*
 * Drives whole runs against a scripted model server to check how long they wait when the service
 * is busy, out of reach or out of quota, and what becomes of prompts and sessions meanwhile.
 * Scripts line up the answers for each kind of request: turns, classifier and compaction. Several
 * tests replace rateLimitSleep with a function that notes the milliseconds and returns at once, so
 * minutes of patience cost no real time and can be summed. Connection failures come from
 * modelFetch or requestKey instead. All tests share one engine variable, which each must assign
 * before the hook closes it.
 */
import { afterEach, expect, test, vi } from 'vitest';
import type { Answer } from '../../../practice/model-server/steps.ts';
import { TestEngine } from '../../../testing/engine.ts';
import { sleepyMachine } from '../../../testing/sleep.ts';

let engine: TestEngine;
afterEach(() => engine.close());

const look: Answer = [{ tool: 'Glob', input: { pattern: '*' } }];
/**
 * Has the shape in which Node's fetch reports a host that cannot be resolved: the code sits on the
 * cause, not on the error itself.
 */
const lost: typeof fetch = async () => {
  throw new TypeError('fetch failed', { cause: Object.assign(new Error('no host'), { code: 'ENOTFOUND' }) });
};

const aside = {
  subagent_name: 'general-purpose',
  prompt: 'look',
  description: 'x',
  run_in_background: false,
};

// `waits` says how often the patience is spent in full. The subagent uses up its half minute and
// then its run does the same, so a total of 50 to 60 seconds is divided by 2 before it is
// compared.
test.each<[string, before: Answer[], waits: number]>([
  ['a run', [], 1],
  ['a subagent, and then its run,', [[{ tool: 'Agent', input: aside }]], 2],
])('%s asks for half a minute when the connection is gone in the middle', async (_, before, waits) => {
  let modelFetch = fetch;
  let waited = 0;
  engine = await TestEngine.start({
    // The variable is read anew at each call, so replacing it in the middle of a run takes effect
    // with the next request.
    modelFetch: (...call) => modelFetch(...call),
    rateLimitSleep: async ms => {
      waited += ms;
    },
  });
  const id = await engine.newSession('bypassPermissions');
  // Runs when the server comes to this answer: the answer itself still arrives, and every request
  // after it is lost.
  const last = () => {
    modelFetch = lost;
    return look;
  };
  engine.models.script([...before, last]);
  const run = engine.run(id, 'go');
  expect(await run.done()).toMatchObject({ reason: 'error', errorKind: 'connection' });
  expect(waited / waits).toBeGreaterThan(25_000);
  expect(waited / waits).toBeLessThanOrEqual(30_000);
  // The list has to match in length, too, so the subagent's own waiting must not add a second
  // notice.
  expect(run.all('notice')).toMatchObject([{ text: expect.stringContaining('30초가 지나면 멈춥니다') }]);
});

const busy: Answer = [{ status: 429 }];
const command: Answer = [{ tool: 'PowerShell', input: { command: 'touch new', description: 'x' } }];
const tooLong: Answer = [{ status: 400, message: 'prompt is too long' }];
const done: Answer = [{ text: 'done' }];
const often = Array(9).fill(busy);
/**
 * The text speaks of a daily limit, but the service asks for only 3 seconds, and the run has to
 * wait rather than give up.
 */
const soon = { status: 429, message: 'Limit 100000 tokens per day, used 99999', retryAfter: 3 };
/**
 * The message also mentions 24 hours and a day, which must not make an hourly limit look like one
 * that lasts longer.
 */
const hourly = {
  status: 429,
  message: 'GPT-5 hourly limit: 15 per hour, 5/hour per key. Open 24 hours a day',
};
/**
 * Status 418 is only a marker between script and test: the modelFetch below turns it into a lost
 * connection.
 */
const gone = Array(3).fill([{ status: 418 }]);

type Sides = { [kind in 'classifier' | 'compaction']?: Answer[] };
// `told` is the number of waiting notices the user gets, and `sides` scripts the requests that are
// not turns. In the last case the refusal of a prompt that is too long brings on the summary, and
// it is the summary that meets the busy service.
test.each<[what: string, told: number, turns: Answer[], sides?: Sides]>([
  ['a run', 1, [look, ...often, done]],
  ['a run whose day has room again soon', 1, [look, ...Array(9).fill([soon]), done]],
  ['a run whose hour is full', 1, [look, ...Array(9).fill([hourly]), done]],
  ['a run whose service is then gone for a moment', 1, [look, ...often, ...gone, done]],
  ['a run whose gateway then reaches nobody', 1, [look, ...often, ...Array(3).fill([{ status: 502 }]), done]],
  ['a subagent at its beginning', 0, [[{ tool: 'Agent', input: aside }], ...often, done, done]],
  ['a judge', 1, [command, done], { classifier: often }],
  ['a summary', 1, [look, tooLong, done], { compaction: often }],
])('in the middle of its work %s outlasts a busy service', async (_, told, turns, sides = {}) => {
  engine = await TestEngine.start({
    modelFetch: async (...call) => {
      const response = await fetch(...call);
      return response.status === 418 ? lost(...call) : response;
    },
  });
  const id = await engine.newSession('auto');
  // Runs before anything is scripted, so the session already has a finished exchange when the case
  // itself begins.
  await engine.run(id, 'long '.repeat(500)).done();
  engine.models.script(turns);
  engine.models.script(sides.classifier ?? [], 'classifier');
  engine.models.script(sides.compaction ?? [], 'compaction');
  const run = engine.run(id, 'go');
  expect(await run.done()).toMatchObject({ reason: 'success' });
  const notices = run.all('notice').filter(({ text }) => /바빠 기다립니다.*10분이/.test(text));
  expect(notices).toHaveLength(told);
  // Nothing that is said in a subagent reaches the user.
  expect(JSON.stringify(engine.outputs).includes('"tool":"모델 서비스를 기다리는 중"')).toBe(told === 0);
});

test('a busy service is given up after ten minutes, and two sessions never ask in step', async () => {
  const waits: number[] = [];
  engine = await TestEngine.start({ rateLimitSleep: async ms => void waits.push(ms) });
  const runs: number[][] = [];
  for (let session = 0; session < 2; session += 1) {
    const id = await engine.newSession();
    // Forty refusals are more than ten minutes of waiting can use up, so it is the patience that
    // ends the run and not the script.
    engine.models.script([look, ...Array(40).fill(busy)]);
    expect(await engine.run(id, 'go').done()).toMatchObject({
      error: expect.stringContaining('사용량 한도'),
    });
    // Empties the shared list while handing over its content, so the second session's waits are
    // not mixed with the first's.
    runs.push(waits.splice(0));
  }
  const [first, second] = runs as [number[], number[]];
  const waited = first.reduce((sum, ms) => sum + ms);
  // What its calls took counts, too.
  expect(waited).toBeGreaterThan(570_000);
  expect(waited).toBeLessThan(640_000);
  // Compares the waits pair by pair: a single equal one among the first nine would mean that both
  // sessions ask at the same moment.
  expect(first.slice(0, 9).every((ms, at) => ms !== second[at])).toBe(true);
});

test('a service that is busy for hours is given up, also where a summary is due before each turn', async () => {
  let waited = 0;
  const rateLimitSleep = async (ms: number) => {
    waited += ms;
  };
  engine = await TestEngine.start({ rateLimitSleep }, { autoCompact: { tokens: 20_000 } });
  const id = await engine.newSession('bypassPermissions');
  await engine.run(id, 'long '.repeat(3_000)).done();
  // The reported 30,000 tokens lie above the limit of 20,000 set for compaction, so a summary is
  // due before the next turn. Both kinds of request then find the service busy, and the bound
  // below leaves room for ten minutes each and 80 seconds more.
  engine.models.script([[...look, { usage: { input: 30_000 } }], ...Array(90).fill(busy)]);
  engine.models.script(Array(90).fill(busy), 'compaction');
  expect(await engine.run(id, 'go').done()).toMatchObject({ error: expect.stringContaining('사용량 한도') });
  // Once for the summary, and once for the turn.
  expect(waited).toBeLessThan(1_280_000);
});

test('what is written while a run waits is made to fit the model', async () => {
  let run: ReturnType<TestEngine['run']>;
  const log = { id: 'log', text: 'line '.repeat(30_000), unasked: null };
  const rateLimitSleep = async () => {
    // The exact count lets the text in during one wait only. It has 150,000 characters and joins a
    // run that is already under way, after its first request was made.
    if (engine.models.requests.length === 3)
      engine.controller.handle({ type: 'run.queue', runId: run.id, op: 'add', ...log });
  };
  engine = await TestEngine.start({ rateLimitSleep }, { autoCompact: { tokens: 20_000 } });
  engine.models.script([look, ...often, done]);
  run = engine.run(await engine.newSession(), 'go');
  expect(await run.done()).toMatchObject({ reason: 'success' });
  expect(run.all('queued_prompt')).toHaveLength(1);
  // The last request as a whole is shorter than the queued text alone, so the text cannot have
  // been sent in full.
  expect(JSON.stringify(engine.models.requests.at(-1)).length).toBeLessThan(log.text.length);
});

// Each case words a long quota differently: by a retry time, a message or an error code. All of
// them must be told from a service that is merely busy.
test.each([
  { retryAfter: 20_000 },
  { message: 'Rate limit exceeded: free-models-per-day' },
  { message: 'Quota exceeded: GenerateRequestsPerDayPerProjectPerModel-FreeTier' },
  { code: 'monthly_budget_exceeded' },
  { message: 'You have reached your weekly usage limit' },
  { message: 'Limit 100 requests per week, used 100' },
  { message: 'Usage limit reached for 5 hours' },
])('no run waits ten minutes for a quota that is used up for longer: %o', async words => {
  const waits: number[] = [];
  engine = await TestEngine.start({ rateLimitSleep: async ms => void waits.push(ms) });
  engine.models.script([look, ...Array(40).fill([{ status: 429, ...words }])]);
  const run = engine.run(await engine.newSession(), 'go');
  expect(await run.done()).toMatchObject({ error: expect.stringContaining('사용량 한도') });
  // Two waits are still made, then the run ends although the script holds many more refusals.
  expect(waits).toHaveLength(2);
});

test('a key that cannot be had for want of a connection is a lost connection', async () => {
  // Here the failed connection shows only in the message; there is no cause with a code as in
  // `lost`.
  const away = () => Promise.reject(new Error('cannot reach oru-api: sign-in failed: fetch failed'));
  const given = async () => 'practice';
  const keys: (() => Promise<string>)[] = [];
  // Each request for a key takes the next entry, and an empty list gives a valid key. The tests
  // below therefore decide by the list alone which request fails.
  engine = await TestEngine.start({ requestKey: () => (keys.shift() ?? given)() });
  const hosted = {
    id: 'practice-1',
    endpoint: 'x',
    baseUrl: engine.models.url,
    protocol: 'anthropic',
  } as const;
  engine.controller.setAccount({
    ...{ type: 'host.account', signedIn: true, server: 'personal', serverName: null, apiUrl: null },
    ...{ models: [{ ...hosted, contextWindow: null, vision: null }], defaultModel: null },
  });
  const id = await engine.newSession();

  // A prompt that was just typed waits in the page until both servers are there.
  keys.push(away);
  const first = { reason: 'error', unsent: true, errorKind: 'connection' };
  expect(await engine.run(id, 'good morning', { id: 'r1' }).done()).toMatchObject(first);
  const reach = { type: 'model.reach', model: 'practice-1' } as const;
  keys.push(away);
  engine.controller.handle(reach);
  // An empty list proves that the key was asked for. The question after it is a round trip that
  // gives a wrong `model.reached` time to show up.
  await expect.poll(() => keys).toEqual([]);
  await engine.ask({ type: 'sessions.list' }, 'sessions.rows');
  expect(engine.outputs.some(({ type }) => type === 'model.reached')).toBe(false);
  await engine.ask(reach, 'model.reached');

  engine.models.script([look, done]);
  // The first turn gets its key and the next two attempts do not. Since the run is already at
  // work, it tries again instead of handing the prompt back as unsent.
  keys.push(given, away, away);
  const again = engine.run(id, 'good morning', { resendOf: 'r1' });
  expect(await again.done()).toMatchObject({ reason: 'success' });

  const { prompt } = await engine.ask(
    { type: 'goal.set', sessionId: id, objective: 'count' },
    'goal.started',
  );
  engine.models.script([look, done]);
  // The run of a goal has to outlast twenty lost keys in a row.
  keys.push(given, ...Array(20).fill(away));
  expect(await engine.run(id, prompt).done()).toMatchObject({ reason: 'success' });

  // This key never comes, so the run can end only if cancelling does not wait for it.
  keys.push(() => new Promise(() => {}));
  const stopped = engine.run(id, 'go');
  await expect.poll(() => keys).toEqual([]);
  engine.controller.handle({ type: 'run.cancel', runId: stopped.id });
  expect(await stopped.done()).toMatchObject({ reason: 'interrupted' });
});

test('a busy judge of another service leaves the question to the user', async () => {
  engine = await TestEngine.start({}, { auto_permission: { model: 'practice-mini' } });
  const id = await engine.newSession('auto');
  engine.models.script([command]);
  engine.models.script(often, 'classifier');
  await engine.run(id, 'go').until('approval');
  // Nine refusals are scripted, but one is enough: with a model of its own for the judge, the user
  // is asked at once instead of after a wait.
  expect(engine.models.requests.filter(({ kind }) => kind === 'classifier')).toHaveLength(1);
});

test('what a judge has waited before it failed is not counted for the turn after the answer', async () => {
  sleepyMachine();
  engine = await TestEngine.start();
  const id = await engine.newSession('auto');
  engine.models.script([command, busy, done]);
  // The judge waits once for the busy service and then fails for another reason, which leaves the
  // call to the user.
  engine.models.script([busy, [{ status: 500 }]], 'classifier');
  const run = engine.run(id, 'go');
  const { requestId } = await run.until('approval');
  // Fifteen minutes are more than the ten a run will wait. If the judge's wait were still being
  // counted, the 429 after the answer would end the run.
  await vi.advanceTimersByTimeAsync(900_000);
  engine.controller.handle({ type: 'approval.answer', requestId, answer: 'once' });
  expect(await run.done()).toMatchObject({ reason: 'success' });
});

test('a round of a loop waits in the run that goes on, but not in one that waits for its service', async () => {
  const round = (text: string) =>
    engine.controller.handle({ type: 'loop.deliver', sessionId: id, text: `${text} round` });
  // Delivers a round during each wait for the service. None of these may appear among the queued
  // prompts, whereas the one delivered while the first answer was being made must.
  engine = await TestEngine.start({ rateLimitSleep: async () => round('late') });
  const id = await engine.newSession();
  const first = () => {
    round('first');
    return look;
  };
  engine.models.script([first, [{ status: 429 }], [{ status: 529 }], { text: 'ok' }]);
  const run = engine.run(id, 'go');
  expect(await run.done()).toMatchObject({ reason: 'success' });
  expect(run.all('queued_prompt')).toMatchObject([{ text: 'first round' }]);
});

test.each<[when: string, before: Answer[], unsent?: true]>([
  ['before its model has answered', [], true],
  ['later', [look]],
])(
  'a run that is stopped while its service is busy says whether its prompt was read: %s',
  async (_, before, unsent) => {
    // The first wait cancels the run, so it always stops while the service is busy.
    engine = await TestEngine.start({ rateLimitSleep: async () => engine.controller.cancelAll() });
    engine.models.script([...before, busy]);
    const id = await engine.newSession();
    const run = engine.run(id, '모두 지워 줘');
    expect(await run.done()).toEqual({
      ...{ kind: 'done', reason: 'interrupted', error: null },
      ...(unsent ? { unsent } : {}),
    });
    // The end of the program stops it, too, and then no page takes it back.
    engine.restart();
    await engine.run(id, 'hello').done();
    const { messages } = engine.models.requests.at(-1)!.body;
    // A prompt the model has answered stays in the conversation after the restart; one that was
    // never answered must be gone from the next request.
    expect(JSON.stringify(messages).includes('모두 지워 줘')).toBe(!unsent);
  },
);
