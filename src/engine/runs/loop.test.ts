/*
 * Runs prompts against a scripted model server and checks how the turn loop ends, counts its turns
 * and recovers from failures. Each test puts its own engine into the shared `engine`, which is
 * closed afterwards, and scripts the answers that the coming requests get. What happened is then
 * read from two sides: the events of the run, and the messages in the last turn's request, which
 * show what the model is told of earlier failures.
 */
import { renameSync } from 'node:fs';
import { join } from 'node:path';
import { afterEach, expect, test } from 'vitest';
import type { Answer } from '../../../practice/model-server/steps.ts';
import { TestEngine } from '../../../testing/engine.ts';
import { upsertModelRow } from '../models/table/model-table.ts';

let engine: TestEngine;
afterEach(() => engine.close());

/**
 * Requests of another kind are passed over, so that the body is that of a conversation turn.
 */
const lastRequest = () => engine.models.requests.findLast(({ kind }) => kind === 'turn')!.body;
const half = { text: 'half an answer' };

// In the second row the half-written `Read` call must vanish: kept without a result, it would
// leave the conversation with an open call.
test.each<[how: string, answer: Answer]>([
  ['loses its connection', [half, { cut: true }]],
  ['ends in the middle of a call', [half, { tool: 'Read', input: '{"file_pa' }, { cut: 'end' }]],
  ['fails', [half, { error: 'overloaded_error' }]],
])('an answer that %s keeps what the user has read of it', async (_, answer) => {
  engine = await TestEngine.start();
  const id = await engine.newSession();
  engine.models.script([answer, { text: 'the rest' }]);
  expect(await engine.run(id, 'go').done()).toMatchObject({ reason: 'error' });
  expect(await engine.run(id, 'continue').done()).toMatchObject({ reason: 'success' });
  const said = { role: 'assistant', content: [{ type: 'text', text: half.text }] };
  // Index 0 is the prompt "go", so index 1 is the broken answer.
  expect(lastRequest().messages[1]).toEqual(said);
  // After a restart the session has to come from what was recorded, which must hold the same
  // partial answer.
  engine.restart();
  await engine.run(id, 'and now?').done();
  expect(lastRequest().messages[1]).toEqual(said);
});

const call: Answer = [{ tool: 'Glob', input: { pattern: '*' } }];
const busy: Answer = [{ status: 429 }];
const tooLong: Answer = [{ status: 400, message: 'prompt is too long' }];

// A failed request that is sent again takes its turn back, so `turns` counts answers and not
// requests: busy, call, busy, call, busy, ok is six requests but 3 turns. Those three refusals do
// not add up to a failure either, because a whole answer comes between them.
test.each<[string, Answer[], turns: number, end: object]>([
  ['is busy three times before it answers', [busy, busy, busy], 1, { error: /사용량 한도/ }],
  ['is busy before each answer', [busy, call, busy, call, busy, [{ text: 'ok' }]], 3, { reason: /success/ }],
  [
    'has too much to do, and says so in its stream',
    [[{ status: 529 }], [{ error: 'overloaded_error' }], [{ text: 'ok' }]],
    1,
    { reason: /success/ },
  ],
  [
    'has an empty balance, of which it tells once',
    [[{ status: 429, code: 'insufficient_quota', message: 'You exceeded your current quota.' }]],
    1,
    { error: /충전하거나 다른 모델을 고르세요 \(HTTP 429: You exceeded your current quota\.\)$/ },
  ],
  [
    'is overloaded for long',
    Array(3).fill([{ status: 503 }]),
    1,
    { error: /서비스가 지금 바쁩니다.*: HTTP 503/ },
  ],
  [
    'fails',
    [[{ status: 500, message: 'no template' }]],
    1,
    { error: /문제가 생겼습니다.*\(HTTP 500: no template\)$/ },
  ],
  ['finds the conversation too long once', [call, tooLong, [{ text: 'ok' }]], 2, { reason: /success/ }],
  ['finds it too long again later', [tooLong, call, tooLong, [{ text: 'ok' }]], 2, { reason: /success/ }],
  ['finds it too long still', [call, tooLong, tooLong], 2, { error: /^컨텍스트 한도.*prompt is too long/ }],
  ['calls tools without end', [call, call, call, [{ text: 'late' }]], 3, { error: /^stopped after 3 turns/ }],
])('when the service %s', async (_, answers, turns, end) => {
  engine = await TestEngine.start({}, { maxTurns: 3 });
  const id = await engine.newSession();
  // An answered prompt has to stand before the scripted part. With nothing but user messages in
  // the session, a short one that overflows is taken for a window too small for the instructions,
  // and is not compacted.
  await engine.run(id, 'long '.repeat(500)).done();
  engine.models.script(answers);
  const run = engine.run(id, 'go');
  const done = await run.done();
  for (const [field, text] of Object.entries(end)) expect(done[field as 'error']).toMatch(text);
  expect(run.all('result')[0]!.turns).toBe(turns);
  // What is still too long after a compaction is not compacted again.
  const compacted = answers.filter((answer, at) => answer === tooLong && answers[at - 1] !== tooLong);
  // For tooLong, call, tooLong, ok this expects 2, as the whole answer between them allows another
  // forced compaction; for call, tooLong, tooLong it expects 1. The comparison is by identity, so
  // rows must use the shared `tooLong`.
  expect(run.all('compact')).toHaveLength(compacted.length);
});

// "hi" is shorter than the instructions and tools and below the 1,000 tokens of `shortPrompt`, so
// cutting it would be in vain and the error speaks of the server's window. The longer prompts are
// worth a compaction, although they too are the first message.
test.each<[what: string, prompt: string, end: object, compacted: number]>([
  ['a word', 'hi', { error: expect.stringMatching(/^모델 서버의 컨텍스트가 지침과 도구만으로/) }, 0],
  ['two pages', 'long '.repeat(2_000), { reason: 'success' }, 1],
  ['a book', 'long '.repeat(20_000), { reason: 'success' }, 1],
])('a local server has no room for %s', async (_, prompt, end, compacted) => {
  engine = await TestEngine.start();
  const message = 'Cannot truncate prompt with n_keep (7012) >= n_ctx (4096)';
  engine.models.script([{ status: 400, message }, { text: 'ok' }]);
  const run = engine.run(await engine.newSession(), prompt);
  expect(await run.done()).toMatchObject(end);
  expect(run.all('compact')).toHaveLength(compacted);
  expect(run.all('notice')).toHaveLength(2 * compacted);
});

// Being busy is looked at before overflow, so the 429 leads to waiting and the same turn is sent
// again.
test('a service that is asked too often may speak of tokens: the conversation stays as it is', async () => {
  engine = await TestEngine.start();
  const id = await engine.newSession();
  engine.models.script([
    [{ text: 'word '.repeat(500) }],
    { status: 429, message: 'Too many tokens, please wait before trying again.' },
    { text: 'at last' },
  ]);
  // Leaves a conversation long enough to compact, so that the empty list below means something.
  await engine.run(id, 'long '.repeat(500)).done();
  const run = engine.run(id, 'go');
  expect(await run.done()).toMatchObject({ reason: 'success' });
  expect(run.all('compact')).toEqual([]);
});

// The cut answer still ends in success. It marks the session's last call as full, and the next run
// reads that mark before its first request.
test('an answer that the window had no room for is told, and makes room before the next', async () => {
  engine = await TestEngine.start();
  const id = await engine.newSession();
  await engine.run(id, 'long '.repeat(500)).done();
  engine.models.script([[{ text: 'half' }, { stop: 'model_context_window_exceeded' }], { text: 'all' }]);
  const cut = engine.run(id, 'go');
  expect(await cut.done()).toMatchObject({ reason: 'success' });
  expect(cut.all('notice')).toMatchObject([{ text: expect.stringContaining('응답이 잘렸습니다') }]);
  const next = engine.run(id, 'go on');
  expect(await next.done()).toMatchObject({ reason: 'success' });
  expect(next.events.findIndex(({ kind }) => kind === 'compact')).toBeLessThan(
    next.events.findIndex(({ kind }) => kind === 'text'),
  );
  // Needed beside the comparison above: without a compaction, `findIndex` would give -1 and still
  // be less.
  expect(next.all('compact')).toHaveLength(1);
});

// Two things decide together: the stop reason and whether the input parses. At "max_tokens" a
// whole input is still carried out, as the fourth row shows, while a broken one after "tool_use"
// is plain bad JSON.
test.each<[stop: string, input: string, told: RegExp]>([
  ['max_tokens', '{"file_path":"a.md","content":"long', /length limit.*nothing was done.*Write less at once/],
  ['length', '', /length limit/],
  ['model_context_window_exceeded', '{"file_path', /length limit/],
  ['max_tokens', '{"file_path":"a.md","content":"short"}', /^Created /],
  ['tool_use', '{"file_path', /not valid JSON/],
])('the model hears what became of a call after which it stopped for "%s": %s', async (stop, input, told) => {
  engine = await TestEngine.start();
  const id = await engine.newSession('acceptEdits');
  // Broken in each row, but never the last call of its answer, so it gets the ordinary JSON error
  // even where a limit was hit.
  const whole = { tool: 'Glob', input: '{"pattern' };
  engine.models.script([[whole, { tool: 'Write', input }, { stop }], [{ text: 'ok' }]]);
  await engine.run(id, 'go').done();
  const [first, last] = lastRequest().messages.at(-1).content;
  expect(first.content).toMatch(/not valid JSON/);
  expect(last.content).toMatch(told);
});

test.each(['the call', 'its result'])(
  'when %s cannot be written, the session can still go on',
  async what => {
    engine = await TestEngine.start();
    const id = await engine.newSession('bypassPermissions');
    const folder = join(engine.dataDir, 'sessions', id);
    const away = `${folder}.away`;
    const call = (command: string) => ({ tool: 'PowerShell', input: { command, description: 'x' } });
    // A function, so that the folder can be moved at the moment the model is asked.
    engine.models.script([
      () => {
        // Here the command itself moves the folder: the call is already recorded, and writing its
        // result fails.
        if (what !== 'the call') return [call(`mv "${folder}" "${away}"`)];
        renameSync(folder, away);
        return [call('true')];
      },
    ]);
    expect(await engine.run(id, 'go').done()).toMatchObject({ error: `session not found: ${id}` });
    renameSync(away, folder);
    // Works because `runLoop` closes the open call in the session's messages before it throws the
    // error on.
    expect(await engine.run(id, 'go on').done()).toMatchObject({ reason: 'success' });
  },
);

test.each(['anthropic', 'openai'] as const)(
  'an %s answer of nothing but thinking is not sent back',
  async provider => {
    engine = await TestEngine.start();
    const baseUrl = provider === 'openai' ? `${engine.models.url}/v1` : engine.models.url;
    upsertModelRow(join(engine.dataDir, 'settings.json'), { id: 'practice-1', provider, baseUrl });
    const id = await engine.newSession();
    // The first answer breaks off and the second is whole; both hold only thinking. The third
    // prompt gets an unscripted answer.
    engine.models.script([[{ thinking: 'well' }, { cut: 'end' }], [{ thinking: 'so' }]]);
    for (const prompt of ['one', 'two', 'three']) await engine.run(id, prompt).done();
    const answers = () => lastRequest().messages.filter(({ role }: { role: string }) => role === 'assistant');
    // The last request is the one for "three", sent before its own answer existed, so neither
    // earlier answer may appear.
    expect(answers()).toEqual([]);
    engine.restart();
    await engine.run(id, 'four').done();
    // The one answer is that to "three"; the restart must not bring back the other two.
    expect(answers()).toHaveLength(1);
  },
);

test('a stop while the Stop hook decides is a stop', async () => {
  engine = await TestEngine.start({}, { hooks: { Stop: [{ command: 'sleep 10' }] } });
  engine.models.script([{ text: 'done' }]);
  const run = engine.run(await engine.newSession(), 'go');
  // This event comes before the Stop hook is fired, so the cancel arrives while the hook sleeps or
  // just before it. The loop looks for a stop on both sides of the hook, and so does not report
  // success.
  await run.until('assistant_end');
  engine.controller.handle({ type: 'run.cancel', runId: run.id });
  expect(await run.done()).toEqual({ kind: 'done', reason: 'interrupted', error: null });
});
