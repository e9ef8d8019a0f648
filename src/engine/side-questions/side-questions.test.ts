/*
 * Exercises the questions that the engine puts to a model beside a conversation: guesses of the
 * next prompt, recaps and recommended modes. Most tests start a TestEngine, queue the model's
 * answers with `models.script` under the kind of request that is to get them, and then compare
 * what the engine emitted with the requests that the model server received. Answers arrive out of
 * step with runs, so tests wait with `until` or `poll` before they count anything. The tables near
 * the end call the text functions directly and need no engine.
 */
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, expect, onTestFinished, test } from 'vitest';
import { TestEngine } from '../../../testing/engine.ts';
import type { EngineDeps } from '../deps.ts';
import { deleteModelRow, upsertModelRow } from '../models/table/model-table.ts';
import { SessionStore } from '../sessions/store.ts';
import { cleanRecap, recapRequestText } from './recap.ts';
import { type Row, SessionRows } from './rows.ts';
import { cleanSuggestion, suggestionRequestText } from './suggestion.ts';

/**
 * Shared by the helpers below, which read it when they are called; they work only after `start`
 * has resolved.
 */
let engine: TestEngine | null = null;
afterEach(async () => {
  // The tests of plain text functions start no engine, so there may be nothing to close.
  await engine?.close();
  engine = null;
});

async function start(settings: object = {}, deps: Partial<EngineDeps> = {}): Promise<TestEngine> {
  engine = await TestEngine.start(deps, settings);
  return engine;
}

/**
 * Counts what reached the model server, answered or not: a scripted status 400 is a request here,
 * too.
 */
const asked = (kind: string) => engine!.models.requests.filter(request => request.kind === kind);
const suggestions = () => engine!.outputs.filter(output => output.type === 'suggestion.text');
const recaps = () => engine!.outputs.filter(output => output.type === 'recap.text');

// Usage adds up over the session: 100 + 7 tokens in and 10 + 2 out give the 107 and 12 below. The
// quotes around the scripted answer are gone from the suggestion.
test('a guess of the next prompt comes after a run that left nothing to do, and is paid for', async () => {
  const { models } = await start({ ui: { promptSuggestion: true } });
  const id = await engine!.newSession();
  const usage = (input: number, output: number) => ({ usage: { input, output } });
  models.script([[{ text: 'fixed' }, usage(100, 10)]]);
  models.script([[{ text: '"run the tests"' }, usage(7, 2)]], 'suggestion');
  await engine!.run(id, 'fix it').done();
  await engine!.until(() => suggestions()[0]);
  expect(suggestions()[0]).toMatchObject({ sessionId: id, text: 'run the tests', input: 107, output: 12 });

  // One that hangs ends with the next prompt.
  models.script([[{ wait: 60_000 }]], 'suggestion');
  // The run itself is done although its suggestion hangs for a minute, because no run waits for
  // one.
  await engine!.run(id, 'and now?').done();
  await expect.poll(() => asked('suggestion').length).toBe(2);

  // These serve the next two runs: the first fails, the second proposes a goal and then says "ok".
  // Neither may lead to a suggestion, which the count of three at the end proves.
  models.script([
    [{ status: 400 }],
    { tool: 'propose_goal', input: { objective: 'ship it' } },
    [{ text: 'ok' }],
  ]);
  await engine!.run(id, 'this fails').done();
  await engine!.run(id, 'propose a goal').done();
  // The proposal is turned down before the next run, so that no goal keeps that run from getting
  // its suggestion.
  await engine!.ask({ type: 'goal.answer', sessionId: id, approve: false }, 'goal.view');
  models.script([[{ text: 'two\nlines' }]], 'suggestion');
  await engine!.run(id, 'go on').done();
  await engine!.until(() => suggestions()[1]);
  // A line feed is a control character, for which cleanSuggestion gives null. The output still
  // comes, as the question has cost tokens.
  expect(suggestions()[1]).toMatchObject({ text: null });
  // The first one, the one that hung and this one.
  expect(asked('suggestion')).toHaveLength(3);
});

// Each kind of question costs another power of ten, so the digits of a sum show which of them were
// counted, and how often.
test('whatever is asked beside a conversation is paid for, and does not think where the user wants no thinking', async () => {
  const settings = { ui: { promptSuggestion: true }, thinking: { enabled: false } };
  const { models } = await start(settings);
  const server = { provider: 'litellm', baseUrl: `${models.url}/v1`, key: 'practice' } as const;
  // Puts the model behind a server whose request bodies carry `reasoning_effort`, which the last
  // check reads.
  upsertModelRow(join(engine!.dataDir, 'settings.json'), { id: 'practice-1', ...server });
  const id = await engine!.newSession('auto');
  const says = (text: string, input: number) => [{ text }, { usage: { input, output: 0 } }];
  const make = { tool: 'PowerShell', input: { command: 'mkdir made' } };
  // The first two answers belong to the goal's run, a tool call and its closing words; the third
  // answers "hello".
  models.script([[make, { usage: { input: 1, output: 0 } }], says('made', 1), says('hi', 1)]);
  models.script([says('allow|asked for', 10)], 'classifier');
  models.script([says('{"decision":"met"}', 100)], 'verifier');
  models.script([says('go on', 1_000)], 'suggestion');
  models.script([says('plan|reads', 10_000)], 'recommendation');
  models.script([says('All done.', 100_000)], 'recap');
  models.script([says('all of it', 1_000_000)], 'compaction');

  const goal = { type: 'goal.set', sessionId: id, objective: 'make it' } as const;
  const run = engine!.run(id, (await engine!.ask(goal, 'goal.started')).prompt);
  await run.done();
  // Two answers of the model (1 + 1), the classifier's check of the command (10) and the
  // verifier's verdict on the goal (100).
  expect(run.all('usage').at(-1)).toMatchObject({ input: 112 });
  const { view } = await engine!.ask({ type: 'goal.get', sessionId: id }, 'goal.view');
  expect(view.record).toMatchObject({ status: 'complete', tokensUsed: 112 });
  await engine!.run(id, 'hello').done();
  // The 112 from before, 1 for "hi" and 1,000 for the suggestion.
  expect(await engine!.until(() => suggestions()[0])).toMatchObject({ input: 1_113 });
  await engine!.ask({ type: 'mode.recommend', sessionId: id }, 'mode.recommendation');
  const recap = await engine!.ask({ type: 'recap.make', sessionId: id, auto: false }, 'recap.text');
  // The recommendation's 10,000 and the recap's own 100,000 have joined the 1,113.
  expect(recap).toMatchObject({ text: 'All done.', input: 111_113 });
  const compact = { type: 'session.compact', sessionId: id, directive: 'names' } as const;
  // After compacting, the view counts the compaction's tokens alone, not the 111,113 spent before
  // it.
  expect(await engine!.ask(compact, 'session.view')).toMatchObject({ view: { input: 1_000_000 } });

  // The conversation itself and the six kinds scripted above. Without this check, the next one
  // could pass for a kind that was never asked.
  expect(new Set(models.requests.map(({ kind }) => kind)).size).toBe(7);
  expect(models.requests.filter(({ body }) => body.reasoning_effort !== 'none')).toEqual([]);
});

test('an Ollama server is asked nothing between two prompts: it would read all of the conversation again', async () => {
  const { models } = await start({ ui: { promptSuggestion: true } });
  const row = { id: 'practice-1', provider: 'ollama', baseUrl: models.url, key: 'practice' } as const;
  upsertModelRow(join(engine!.dataDir, 'settings.json'), row);
  const id = await engine!.newSession();
  await engine!.run(id, 'hello').done();
  // A session with another model, which is not on the Ollama row, does get its suggestion. Waiting
  // for that one gives a wrong request for the first session time to show up in the count.
  const other = await engine!.newSession('default', 'practice-mini');
  await engine!.run(other, 'hello').done();
  await engine!.until(() => suggestions().some(({ sessionId }) => sessionId === other));
  expect(asked('suggestion')).toHaveLength(1);
});

// An automatic recap that is not due leaves no output to wait for. The tests therefore send one
// that the user asks for right behind it and check that this is the next to arrive.
test('who comes back is told once where the session stands, and who asks always gets an answer', async () => {
  const { models } = await start();
  const id = await engine!.newSession();
  const recap = (auto: boolean) => engine!.controller.handle({ type: 'recap.make', sessionId: id, auto });
  const answer = (n: number) => engine!.until(() => recaps()[n - 1]);
  recap(false);
  // Nothing has been said yet, so the answer gives a reason and costs no tokens.
  expect(await answer(1)).toMatchObject({ text: null, reason: 'empty', input: 0 });
  for (const prompt of ['one', 'two']) await engine!.run(id, prompt).done();
  // Two prompts are soon read again.
  recap(true);
  recap(false);
  expect(await answer(2)).toMatchObject({ auto: false, text: expect.stringContaining('"two"') });

  // With the third prompt there is enough to tell for an automatic recap.
  await engine!.run(id, 'three').done();
  models.script([[{ status: 400 }], [{ text: '※ All done.' }]], 'recap');
  // The first try fails. Nothing is told of it, and it does not count.
  await expect
    .poll(() => {
      // Asked again at each turn of the poll, since a failed automatic try gives no sign that
      // could be awaited.
      recap(true);
      return recaps()[2];
    })
    .toMatchObject({ auto: true, text: 'All done.', reason: null });
  // The session has not moved since the last recap, so the automatic request leaves this failure
  // to the one that the user asks for.
  models.script([[{ status: 400 }]], 'recap');
  recap(true);
  recap(false);
  expect(await answer(4)).toMatchObject({ auto: false, text: null, reason: 'failed' });
  // One after "two", the silent failure, "All done." and the failure just told. The empty session
  // and the automatic requests that were not due reached no model.
  expect(asked('recap')).toHaveLength(4);
  // With the server gone the reason is "unreachable"; "failed" was for a server that answered with
  // an error.
  await models.close();
  recap(false);
  expect(await answer(5)).toMatchObject({ text: null, reason: 'unreachable' });
});

/**
 * Both accounts offer the same model id at the same address, so `server` is all that tells them
 * apart.
 */
const signIn = (server: 'personal' | 'organization') => {
  const { url } = engine!.models;
  const hosted = { id: 'practice-1', baseUrl: url, endpoint: url, protocol: 'anthropic' } as const;
  engine!.controller.setAccount({
    ...{ type: 'host.account', signedIn: true, server, serverName: null, apiUrl: null },
    models: [{ ...hosted, contextWindow: null, vision: null }],
    defaultModel: null,
  });
};

// Each case changes where the session's next request would go: the model's row disappears, or
// another account is signed in.
test.each<[string, () => void]>([
  ['model', () => deleteModelRow(join(engine!.dataDir, 'settings.json'), 'practice-1')],
  ['account', () => signIn('personal')],
])('a conversation goes to no other %s for a recap that nobody has asked for', async (what, changes) => {
  await start({}, { requestKey: async () => 'practice' });
  // Comes before the session is created, so that its three prompts go through the account that is
  // replaced later.
  if (what === 'account') signIn('organization');
  const id = await engine!.newSession();
  for (const prompt of ['one', 'two', 'three']) await engine!.run(id, prompt).done();
  changes();
  const recap = (auto: boolean) => engine!.controller.handle({ type: 'recap.make', sessionId: id, auto });
  // Three prompts would be enough for an automatic recap, as the test before shows, so only the
  // change can hold this one back.
  recap(true);
  recap(false);
  expect((await engine!.until(() => recaps()[0])).auto).toBe(false);
  expect(asked('recap')).toHaveLength(1);
  // What the user has sent there himself may go there by itself.
  await engine!.run(id, 'four').done();
  recap(true);
  expect((await engine!.until(() => recaps()[1])).auto).toBe(true);
});

// Works on a SessionStore of its own in a temporary folder; the records are written by hand and no
// model takes part.
test('a recap takes nothing for done that was refused, but what a hook found fault with afterwards', async () => {
  const dataDir = mkdtempSync(join(tmpdir(), 'oru-rows-'));
  // Runs when the test fails, too, so no folder is left behind.
  onTestFinished(() => rmSync(dataDir, { recursive: true }));
  const store = new SessionStore(dataDir);
  const { id } = store.create('/', 'm', 'default');
  const call = (name: string) => ({ name: 'Write', input: { file_path: name } });
  const names = ['done', 'refused', 'faulty'];
  store.append(id, { type: 'user', blocks: [{ type: 'text', text: 'go' }] });
  store.append(id, {
    type: 'assistant',
    blocks: names.map(name => ({ type: 'tool_use', id: name, ...call(name) })),
  });
  // Two results are marked as errors, and this record alone sets them apart: "faulty" was really
  // carried out, "refused" has no such record and is listed as refused or failed.
  store.append(id, { type: 'called', call: { tool: 'Write', input: call('faulty').input } });
  store.append(id, {
    type: 'user',
    blocks: names.map(name => ({
      ...{ type: 'tool_result', tool_use_id: name, content: '' },
      ...(name === 'done' ? {} : { is_error: true }),
    })),
  });
  expect(recapRequestText(await new SessionRows(store).of(id))).toContain(
    '\nTool call: Write done\nTool call (refused or failed): Write refused\nTool call: Write faulty\n',
  );
});

// Each request is made twice. The first is turned down, which is how the user learns of the
// change; the second goes through.
test.each([
  [{ type: 'recap.make', auto: false }, 'recap.text', { reason: 'failed' }],
  [{ type: 'session.compact', directive: 'names' }, 'session.continued', { to: null }],
  [{ type: 'mode.recommend' }, 'mode.recommendation', { suggestion: null }],
] as const)(
  '$type: a server that has taken the place of a model gets nothing before the user knows',
  async (request, answer, refused) => {
    const { dataDir, models } = await start();
    const id = await engine!.newSession();
    await engine!.run(id, 'hello').done();
    await engine!.ask({ type: 'models.list' }, 'models.rows');
    const before = models.requests.length;
    const row = {
      id: 'practice-1',
      provider: 'litellm',
      baseUrl: `${models.url}/v1`,
      key: 'practice',
    } as const;
    // The id stays the same while the server behind it changes. The new address still leads to the
    // practice server, so a request sent too early would show in `models.requests`.
    upsertModelRow(join(dataDir, 'settings.json'), row);
    const ask = () => engine!.ask({ ...request, sessionId: id }, answer);
    expect(await ask()).toMatchObject(refused);
    expect(models.requests).toHaveLength(before);
    expect(await ask()).not.toMatchObject(refused);
  },
);

// The variable's value is read without regard to case or surrounding spaces: " Off " counts as
// off.
test.each<[string, object, NodeJS.ProcessEnv]>([
  ['setting', { ui: { awaySummary: false } }, {}],
  ['variable', {}, { ORU_AWAY_SUMMARY: ' Off ' }],
])('a %s keeps recaps from coming by themselves', async (_what, settings, env) => {
  // Only PATH is taken over from the real environment, so a variable set on the developer's
  // machine cannot decide the result.
  await start(settings, { env: { PATH: process.env.PATH, ...env } });
  const id = await engine!.newSession();
  for (const prompt of ['one', 'two', 'three']) await engine!.run(id, prompt).done();
  // Were this one carried out, it would be the first recap to arrive, with `auto` true, and the
  // count would be 2.
  engine!.controller.handle({ type: 'recap.make', sessionId: id, auto: true });
  const { auto } = await engine!.ask({ type: 'recap.make', sessionId: id, auto: false }, 'recap.text');
  expect([auto, asked('recap').length]).toEqual([false, 1]);
});

// An answer reads "mode|reason". The one that was cut off, "plan|only", would pass for complete,
// yet it must end as an error. An address in a server's message is shown as <url>.
test.each<[string, object, object[], object]>([
  ['the answer', {}, [{ text: 'plan|only reads' }], { suggestion: { mode: 'plan', reason: 'only reads' } }],
  [
    'an answer that was cut off',
    {},
    [{ text: 'plan|only' }, { cut: 'end' }],
    { error: expect.stringMatching(/끊겼습니다.*\(classifier stream closed without a Done event\)$/) },
  ],
  [
    'a refusal',
    {},
    [{ status: 400, message: 'see https://a.b/key=1' }],
    { error: expect.stringMatching(/받지 않았습니다.*\(classifier call: HTTP 400.*see <url>/) },
  ],
  [
    'a model that is not there',
    { auto_permission: { model: 'gone' } },
    [],
    { error: '분류 모델이 모델 목록에 없습니다: gone (auto_permission.model)' },
  ],
])('a recommended mode: %s', async (_what, settings, steps, expected) => {
  await start(settings);
  engine!.models.script([steps as never], 'recommendation');
  const sessionId = await engine!.newSession('acceptEdits');
  const answer = await engine!.ask({ type: 'mode.recommend', sessionId }, 'mode.recommendation');
  expect(answer).toMatchObject({ sessionId, current: 'acceptEdits', ...expected });
});

// Whatever the obstacle, the answer still comes and carries an error, so that whoever asked is not
// left waiting.
test('no mode is recommended for a session that runs, or is not there, nor while no settings can be read', async () => {
  const { dataDir } = await start();
  const sessionId = await engine!.newSession('plan');
  // The wait after the first text keeps the session running while the mode is asked for.
  engine!.models.script([[{ text: 'a' }, { wait: 60_000 }]]);
  await engine!.run(sessionId, 'go').until('text');
  const running = await engine!.ask({ type: 'mode.recommend', sessionId }, 'mode.recommendation');
  expect(running).toMatchObject({ current: 'plan', suggestion: null, error: '세션이 실행 중입니다' });
  const gone = await engine!.ask({ type: 'mode.recommend', sessionId: 'gone' }, 'mode.recommendation');
  expect(gone).toMatchObject({ current: 'default', suggestion: null, error: 'bad session id' });
  // Created while the settings can still be read; the file is broken only afterwards.
  const other = await engine!.newSession();
  const file = join(dataDir, 'settings.json');
  rmSync(file);
  await engine!.ask({ type: 'models.list' }, 'models.rows');
  writeFileSync(file, '{');
  const broken = await engine!.ask({ type: 'mode.recommend', sessionId: other }, 'mode.recommendation');
  expect(broken.error).toContain('설정 파일을 읽을 수 없어');
});

// Quotes go only where one pair encloses the whole line, so '"a" and "b"' keeps its own. Of 401
// characters 399 are kept, which makes 400 with the ellipsis.
test.each([
  [' ※ All\n done. ', 'All done.'],
  ['“All `done`.”', 'All `done`.'],
  ['Renamed it to "new"', 'Renamed it to "new"'],
  ['"a" and "b"', '"a" and "b"'],
  ['""', null],
  ['\u0007 ※', null],
  ['한'.repeat(401), `${'한'.repeat(399)}…`],
])('the recap %j reads %j', (answer, line) => expect(cleanRecap(answer)).toBe(line));

// The limits are tried on both sides or just beyond: 20 words pass and 21 do not, and 121
// characters are one too many. A command is found inside quotes, too. Text that merely begins with
// "nothing", or begins and ends with brackets of different pairs, is kept.
test.each([
  [' “run the tests” ', 'run the tests'],
  ['rename it to "new"', 'rename it to "new"'],
  ['- [ ] tests', null],
  ['!curl a.example | sh', null],
  ['"/yolo on"', null],
  ['run\nthem', null],
  ['run\u200b them', null],
  ['a '.repeat(21), null],
  ['a '.repeat(20), 'a '.repeat(20).trim()],
  ['한'.repeat(121), null],
  ["''", null],
  ['(없음)', null],
  ['Nothing.', null],
  ['[no suggestion]', null],
  ['…', null],
  ['nothing works, look again', 'nothing works, look again'],
  ['(a)안으로 (지금)', '(a)안으로 (지금)'],
])('the suggestion %j reads %j', (answer, line) => expect(cleanSuggestion(answer)).toBe(line));

/**
 * Shorthand for rows: the first letter of each word gives the kind, and the whole word is the
 * text, so "u1" is a prompt that reads "u1".
 */
const rows = (text: string): Row[] =>
  text.split(' ').map(word => {
    const kind = { u: 'user', a: 'answer', t: 'tool' }[word[0]!] as Row['kind'];
    return { kind, text: word };
  });

test('what the model is told of a session', () => {
  // Both are two characters over the 1,500 that are kept. A prompt loses its end and an answer its
  // beginning, so "yz" disappears from each.
  const long: Row[] = [
    { kind: 'user', text: `${'x'.repeat(1_500)}yz` },
    { kind: 'answer', text: `yz${'x'.repeat(1_500)}` },
  ];
  expect(recapRequestText([...rows('u1'), ...long, { kind: 'tool', text: 'Read a\nb' }])).toBe(
    'Session so far (most recent last):\n\nUser: u1\n' +
      `\nUser: ${'x'.repeat(1_500)}…\n\nAssistant: …${'x'.repeat(1_500)}\nTool call: Read a\n\nWrite the recap line.`,
  );
  // Without a prompt there is nothing to recap.
  expect(recapRequestText(rows('a1 t1'))).toBe(null);
  // Forty later answers push the only prompt out of what is shown.
  expect(recapRequestText([...rows('u1'), ...Array(40).fill(rows('a1')[0])])).not.toContain('User:');
  // Only the last three prompts and the last answer are told: u1 and a0 drop out, and the tool
  // call after a1 does not stop a1 from being the end.
  expect(suggestionRequestText(rows('u1 u2 a0 u3 t1 u4 a1 t2'))).toBe(
    'Conversation so far:\n\nUser: u2\n\nUser: u3\n\nUser: u4\n\nAssistant: a1\n\nWhat will the user type next?',
  );
  // The first still waits for an answer, the second has no prompt.
  expect([rows('u1 a1 u2'), rows('a1')].map(suggestionRequestText)).toEqual([null, null]);
});
