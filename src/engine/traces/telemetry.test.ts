/*
 * Runs a whole engine with scripted model answers against a local collector and checks which spans
 * arrive and what they tell. The collector is started before each test, while the engine is
 * started by the run helper with the settings that the test needs. Spans are sent in the
 * background, so most checks poll the collector rather than read it once. The last tests call the
 * trace and the error words directly.
 */
import { existsSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { startTraceCollector, type TraceCollector } from '../../../practice/trace-collector/server.ts';
import { TestEngine } from '../../../testing/engine.ts';
import type { EngineDeps } from '../deps.ts';
import { errorKindOf, RunTrace, relayTraceOptions } from './run-trace.ts';

/**
 * Set by run and not in beforeEach, because the dependencies and settings differ from test to
 * test. Helpers that use it need run to have been awaited.
 */
let engine: TestEngine;
let collector: TraceCollector;
beforeEach(async () => {
  collector = await startTraceCollector();
});
// The engine is closed first, as it is the one that sends to the collector.
afterEach(async () => {
  await engine.close();
  await collector.close();
});

/**
 * Given as env, this replaces the environment of the process in the search for keys.
 */
const keys = { PATH: process.env.PATH, LANGFUSE_PUBLIC_KEY: 'pk', LANGFUSE_SECRET_KEY: 'sk' };
/**
 * A function, because the address of the collector is not known before beforeEach has run. Further
 * fields land beside the host.
 */
const langfuse = (more: object = {}) => ({
  telemetry: { enabled: true, langfuse: { host: collector.url, ...more } },
});

/**
 * Tells the running engine of an account whose service is the collector, unless another address is
 * given.
 */
function signIn(server: 'personal' | 'organization', apiUrl: string | null = collector.url): void {
  const type = 'host.account';
  const known = { models: [], defaultModel: null, signedIn: true, serverName: null };
  engine.controller.setAccount({ type, ...known, server, apiUrl });
}

/**
 * One entry for each model call: the first asks for a file, the second ends the run with text.
 */
const answer = [{ tool: 'Read', input: { file_path: 'secret.txt' } }, { text: 'the answer is 42' }];

/**
 * The file is what the scripted Read finds, so "treasure" in a span means that tool output was
 * told. The short retry time keeps refused sends from slowing the tests down.
 */
async function run(deps: Partial<EngineDeps>, settings: object) {
  engine = await TestEngine.start({ telemetryRetryMs: 1, ...deps }, settings);
  writeFileSync(join(engine.folder, 'secret.txt'), 'the treasure lies here');
}

/**
 * Takes the first span without a parent, so after two runs it still gives a root that came first.
 */
const root = () => collector.spans.find(({ parentSpanId }) => !parentSpanId);
/**
 * The provisional root carries no subtype, so polling for one waits for the final root. The caller
 * adds the matcher and awaits it.
 */
const finished = () => expect.poll(() => root()?.attributes['langfuse.trace.metadata.subtype']);

test('by default nothing that was said or read goes to a server of the user', async () => {
  await run({ env: keys }, langfuse());
  // The refusal quotes the prompt, which must not get out by way of the error text.
  const refusal = { status: 400, message: 'I will not answer "where is the gold?"' };
  // The last two entries belong to the second run. The path looks like an error word: errorKindOf
  // would take my_secret from any message that quotes it, whereas the redacted way cannot.
  engine.models.script([...answer, [{ tool: 'Read', input: { file_path: 'a my_secret: x' } }], [refusal]]);
  const id = await engine.newSession();
  await engine.run(id, 'where is the gold?').done();
  await finished().toBe('success');
  // Whether there are prepare spans depends on timing, so they may stand among these.
  expect(collector.spans.map(({ name }) => name)).toEqual(
    expect.arrayContaining(['run', 'model', 'Read', 'model']),
  );
  await engine.run(id, 'and now?').done();
  await expect
    .poll(() => collector.spans.map(({ attributes }) => attributes['langfuse.trace.metadata.subtype']))
    .toContain('error');
  // Searches the spans of both runs as a whole, with names, inputs and status messages.
  const sent = JSON.stringify(collector.spans);
  for (const told of ['gold', 'treasure', 'answer is', 'secret']) expect(sent).not.toContain(told);
  expect(root()!.authorization).toBe(`Basic ${Buffer.from('pk:sk').toString('base64')}`);
});

test('a run that is stopped arrives whole, also when the collector is busy at first', async () => {
  await run({ env: keys }, langfuse({ send_prompts: true, redact_tool_output: false }));
  // The first answers go to the root that only shows that the run has begun.
  collector.fail(503, 503, 503);
  // The long wait keeps the second answer open, so the cancel meets a run that has said half of
  // it.
  engine.models.script([answer[0]!, [{ text: 'half' }, { wait: 60_000 }]]);
  const stopped = engine.run(await engine.newSession(), 'where is the gold?');
  await stopped.until('text');
  engine.controller.handle({ type: 'run.cancel', runId: stopped.id });
  await stopped.done();
  await finished().toBe('cancelled');
  const read = collector.spans.find(({ name }) => name === 'Read')!;
  expect(read.attributes['langfuse.observation.output']).toContain('treasure');
  expect(root()!.name).toBe('where is the gold?');
  expect(root()!.attributes['langfuse.observation.input']).toBe('where is the gold?');
  // A span without a user would add undefined to the set, so a single entry means that each span
  // names the same one.
  const users = new Set(collector.spans.map(({ attributes }) => attributes['user.id']));
  expect([...users]).toEqual([expect.any(String)]);
});

test('a run waits neither for its keys nor for its collector, and still arrives whole and in order', async () => {
  let give = (_key: string) => {};
  // Stays open until give is called, which holds up the target of the trace for as long as the
  // test likes.
  const key = new Promise<string>(resolve => {
    give = resolve;
  });
  // Both Langfuse keys hang on the same promise. The environment holds none, so the engine has to
  // ask here.
  const get = async (name: string) => (name.startsWith('langfuse') ? key : null);
  await run({ env: { PATH: keys.PATH }, secrets: { get, set: async () => {} } }, langfuse());
  engine.models.script(answer);
  await engine.run(await engine.newSession(), 'where is the gold?').done();
  // The run is over although its keys are still awaited, and nothing can have been sent without
  // them.
  expect(collector.spans).toEqual([]);
  // What shows that the run has begun may not come after what tells how it ended.
  collector.fail(503);
  give('key');
  await finished().toBe('success');
  const [first, ...children] = collector.spans;
  // Nanoseconds since 1970 have 19 digits, more than a number holds exactly.
  const ends = children.map(({ endTimeUnixNano }) => BigInt(endTimeUnixNano));
  expect(children.map(({ name }) => name).filter(name => name !== 'prepare')).toEqual([
    'model',
    'Read',
    'model',
  ]);
  // The provisional root ends where the run starts, so this fails if that one is left standing
  // instead of the final root.
  expect(ends.every(end => end <= BigInt(first!.endTimeUnixNano))).toBe(true);
});

test('a personal account sends to its service once the user was told, and any setting ends that', async () => {
  const token = async () => 'token-1';
  // No telemetry settings at all: that is what makes a personal account send by default.
  await run({ requestToken: token }, {});
  signIn('personal');
  engine.models.script(answer);
  const id = await engine.newSession();
  await engine.run(id, 'one').done();
  await expect.poll(root).toMatchObject({ name: 'oru-windows run', authorization: 'Bearer token-1' });
  await engine.run(id, 'two').done();
  // Two runs but one notice, since the marker file in the data folder remembers that the user was
  // told.
  const notices = engine.outputs.filter(({ type }) => type === 'session.notice');
  expect(notices).toHaveLength(1);
  expect(existsSync(join(engine.dataDir, 'telemetry-notice'))).toBe(true);

  const key = ['telemetry', 'enabled'];
  const { view } = await engine.ask({ type: 'settings.set', cwd: null, key, value: false }, 'telemetry.view');
  expect(view).toMatchObject({ service: false, now: '보내지 않음', layers: { enabled: 'user' } });
  // Nor does it begin again when the last of them is removed.
  const removed = await engine.ask({ type: 'settings.set', cwd: null, key, value: null }, 'telemetry.view');
  expect(removed.view).toMatchObject({ service: false, layers: { enabled: 'user' } });
  // An organization's account is looked at before any settings, so it sends although the user
  // layer still says off.
  signIn('organization');
  const organised = await engine.ask({ type: 'telemetry.get', cwd: null }, 'telemetry.view');
  expect(organised.view).toMatchObject({ org: true, now: 'oru-api로 보냄' });
});

test('a prompt that a hook refuses is not told either', async () => {
  // The hook ends with 2 when it finds the word in the prompt, and lets other prompts pass.
  const hooks = { UserPromptSubmit: [{ command: '! grep -q gold || exit 2' }] };
  await run({ env: keys }, { ...langfuse({ send_prompts: true }), hooks });
  const id = await engine.newSession();
  expect(await engine.run(id, 'where is the gold?').done()).toMatchObject({ refused: true });
  await engine.run(id, 'go').done();
  // Waits for the root of the second run, so that the missing word does not just mean that nothing
  // has arrived yet.
  await finished().toBe('success');
  await engine.controller.closeServers(2_000);
  expect(JSON.stringify(collector.spans)).not.toContain('gold');
});

// At the end of a run its target is asked for again and compared with the one it began with.
// Switching off leaves no target and send_prompts changes the options, so the spans are held back;
// maxTurns touches neither.
test.each<[what: string, key: string[], value: unknown, sent: boolean]>([
  ['usage records', ['telemetry', 'enabled'], false, false],
  ['what they may tell', ['telemetry', 'langfuse', 'send_prompts'], false, false],
  ['something else', ['maxTurns'], 50, true],
])('what is sent of a run in which the user has changed %s', async (_, name, value, sent) => {
  await run({ env: keys }, langfuse({ send_prompts: true }));
  // The second answer stays open until a root has reached the collector, so the run cannot end
  // before its beginning was shown.
  engine.models.script([answer[0]!, [{ text: 'where it lies' }, { until: expect.poll(root).toBeTruthy() }]]);
  const asked = engine.run(await engine.newSession(), 'go');
  await asked.until('text');
  engine.controller.handle({ type: 'settings.set', cwd: null, key: name, value });
  await asked.done();
  await engine.controller.closeServers(2_000);
  expect(JSON.stringify(collector.spans).includes('where it lies')).toBe(sent);
});

test.each<[string, object, string]>([
  [
    'without keys',
    { enabled: true },
    '보내지 않음 — Langfuse 키가 없습니다: 공개 키(환경 변수 LANGFUSE_PUBLIC_KEY 또는 자격 증명 관리자), 비밀 키(환경 변수 LANGFUSE_SECRET_KEY 또는 자격 증명 관리자)',
  ],
  [
    'to no web address',
    { enabled: true, langfuse: { host: 'ftp://a' } },
    '보내지 않음 — telemetry.langfuse.host가 http(s) 주소가 아닙니다',
  ],
  [
    'with another identity',
    { langfuse: { identity: 'both' } },
    '보내지 않음 — telemetry: telemetry.langfuse.identity must be one of plain|hash|none, got "both"',
  ],
])('the settings tell why nothing is sent %s', async (_how, telemetry, now) => {
  // An empty environment is still an environment: keys set on the machine that runs the tests are
  // not looked at.
  await run({ env: {} }, { telemetry });
  const { view } = await engine.ask({ type: 'telemetry.get', cwd: null }, 'telemetry.view');
  expect(view.now).toBe(now);
});

test.each([
  ['langfuse', { 'cache_read.input_tokens': 6, 'cache_creation.input_tokens': 2 }],
  ['relay', { cache_read_input_tokens: 6 }],
] as const)('%s hears of cached tokens under the names that it knows', (shape, cached) => {
  // Needs no engine. Starting at 0 with calls that start at 0 leaves no gap, so no prepare span
  // gets between the two model spans.
  const trace = new RunTrace('s', 'p', { ...relayTraceOptions, shape }, 0);
  const usage = { input: 10, output: 1, cacheRead: 6, cacheWrite: 2 };
  const model = { id: 'm', baseUrl: '', key: null, own: true };
  const whole = { blocks: [], usage, finishReason: null, complete: true };
  // The second answer is a failed call with usage, whose tokens have to be told just the same.
  for (const answer of [whole, { error: 'cut', usage }])
    trace.modelCalled({ model, started: 0, firstPiece: null, answer });
  // The first span is the root, which is left out here.
  const [, ...sent] = trace.spans().map(({ attributes }) => {
    const named = Object.entries(attributes).filter(([name]) => name.startsWith('gen_ai.usage.cache'));
    return Object.fromEntries(named.map(([name, value]) => [name.replace('gen_ai.usage.', ''), value]));
  });
  expect(sent).toEqual([cached, cached]);
});

// One row for each way to a word: before a colon, after "error: ", by a known phrase, and the
// fallback.
test.each([
  ['Error: read_failed: x', 'read_failed'],
  ['error: oops happened', 'oops'],
  ['The file was not found', 'not_found'],
  ['whatever', 'error'],
])('%s counts as %s', (output, kind) => expect(errorKindOf(output)).toBe(kind));
