/*
 * Tests autoCompact() against a practice model server and a session store in a temporary folder.
 * start() builds a session, a run and the dependencies for each test; the tests push messages,
 * call autoCompact() with a limit, and look at the outcome, the events and the messages. Many also
 * load the session again from its transcript, since what is in memory and what is on disk must
 * agree after a compaction. Failures are brought about by replacing `call` or `fireHook` in the
 * dependencies.
 */
import { mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { type ModelServer, startModelServer } from '../../../../practice/model-server/server.ts';
import { activeAutoCompactPoint } from '../../../shared/compaction-point.ts';
import type { RunEvent } from '../../../shared/messages/run-events.ts';
import { callModel } from '../../models/call.ts';
import { ProviderError } from '../../models/errors.ts';
import { isContextOverflow } from '../../models/failures.ts';
import type { ModelInfo, ModelMessage, ModelRequest } from '../../models/types.ts';
import type { RunState } from '../../runs/run-state.ts';
import { push } from '../../sessions/push.ts';
import { loadSessionState, newSessionState } from '../../sessions/state.ts';
import { SessionStore } from '../../sessions/store.ts';
import { ViewItems } from '../../sessions/view/view-items.ts';
import { withdraw } from '../../sessions/withdraw.ts';
import { engineSettingsDefaults } from '../../settings/parse-settings.ts';
import { compactionPlan } from '../compaction-plan.ts';
import { requestMessages } from '../request-messages.ts';
import { type AutoCompactDeps, autoCompact } from './auto-compact.ts';

let folder: string;
let server: ModelServer;
beforeEach(async () => {
  folder = mkdtempSync(join(tmpdir(), 'oru-compact-'));
  server = await startModelServer({ instant: true });
});
afterEach(async () => {
  rmSync(folder, { recursive: true });
  await server.close();
});

/**
 * Long instructions and a dozen tools take up tokens beside the messages, which a compaction has
 * to allow for.
 */
const system = 'You are a careful assistant. '.repeat(100);
const tools = Array.from({ length: 12 }, (_, n) => ({
  name: n === 0 ? 'Read' : `Tool${n}`,
  description: 'does something useful with a file or a folder. '.repeat(20),
  parameters: { type: 'object' },
}));

/**
 * Without a `contextWindow` in `model` the engine does not know the window, and only a refusal by
 * the server shows that it is full.
 */
function start(model: Partial<ModelInfo>) {
  const info: ModelInfo = {
    id: 'practice-mini',
    baseUrl: `${server.url}/v1`,
    protocol: 'openai',
    key: 'practice',
    own: true,
    ...model,
  };
  const store = new SessionStore(folder);
  const session = newSessionState(store, store.create(folder, info.id, 'default'));
  session.firstMessage = '<env>\nworking directory: /work\n</env>';
  // Holds only the fields that autoCompact() reads or sets. `lastCallTokens` starts at 9 so that
  // its reset to 0 can be seen.
  const run = { id: 'run', session, abort: new AbortController(), lastCallTokens: 9 } as RunState;
  const events: RunEvent[] = [];
  const deps: AutoCompactDeps = {
    call: (_run, model, request) => callModel(model, request),
    fireHook: async () => ({ blocked: false }),
    emit: (_run, event) => events.push(event),
  };
  return { info, store, session, run, events, deps, push: (message: ModelMessage) => push(session, message) };
}

const user = (text: string): ModelMessage => ({ role: 'user', content: [{ type: 'text', text }] });
/**
 * Gives one line for each count, marked with the turn so that results differ: words(2, 5) is
 * `5번째-0 answer` and `5번째-1 answer`.
 */
const words = (count: number, turn: number) =>
  Array.from({ length: count }, (_, n) => `${turn}번째-${n} answer`).join('\n');

/** Lines in the results of each answer's calls. 3,500 are most of the window, three times 1,800 more than it holds. */
const resultSizes = [[150], [750], [150], [3_500], [150], [1_800, 1_800, 1_800], [750]];

test.each([
  ['known', { contextWindow: 32_000 }, false],
  ['unknown', {}, true],
])(
  'a conversation outgrows a window of 32,000 tokens that is %s, and goes on',
  async (_name, model, refusals) => {
    const { info, store, session, run, events, deps, push } = start(model);
    const settings = engineSettingsDefaults();
    let refused = 0;
    push(user('Keep the file names in Korean. Read everything.'));
    // 30 turns go through the seven sizes four times and then take the first two again.
    for (let turn = 0; turn < 30; turn += 1) {
      const plan = compactionPlan(session, settings, info);
      await autoCompact(deps, run, info, activeAutoCompactPoint(plan, info.contextWindow ?? null)!, false);
      const sizes = resultSizes[turn % resultSizes.length]!;
      // A function, because the retry after a compaction must build its messages from the
      // shortened session.
      const request = (): ModelRequest => ({ system, tools, messages: requestMessages(session, info) });
      const calls = sizes.map((_, n) => ({
        tool: 'Read',
        input: { file_path: `${turn}-${n}.md` },
        id: `call-${turn}-${n}`,
      }));
      server.script([calls], 'turn');
      // Only an overflow may be answered with a forced compaction; any other error fails the test
      // and shows its message.
      const answer = await callModel(info, request()).catch(async error => {
        expect(isContextOverflow(error), error.message).toBe(true);
        refused += 1;
        // When forced, the size is not held against the limit, and the room is at most half of
        // what was refused. The 111,411 decides only whether the context size is handed on as
        // `reported`.
        expect(await autoCompact(deps, run, info, 111_411, true)).toBe('compacted');
        return callModel(info, request());
      });
      const { input, output } = answer.usage;
      // The answer is pushed just below and its tokens are in `output` already, so `from` points
      // past it, to the tool results.
      session.lastCall = { tokens: input + output, from: session.messages.length + 1 };
      push({ role: 'assistant', content: answer.blocks });
      push({
        role: 'user',
        content: sizes.map((size, n) => ({
          type: 'tool_result',
          tool_use_id: `call-${turn}-${n}`,
          content: words(size, turn),
        })),
      });
    }
    // A notice would mean that a compaction failed or that part of a waiting prompt was lost.
    expect(events.filter(event => event.kind === 'notice')).toEqual([]);
    expect(events.filter(event => event.kind === 'compact').length).toBeGreaterThan(3);
    // With the window known, compaction must come early enough that the server refuses nothing;
    // with it unknown, at least one refusal must have been survived.
    expect(refused > 0).toBe(refusals);
    expect(loadSessionState(store, session.meta.id).messages).toEqual(session.messages);
  },
);

test('whoever pastes more than the model can read hears what it does not get', async () => {
  const { info, run, events, deps, push } = start({ contextWindow: 32_000 });
  const notices = () => events.flatMap(event => (event.kind === 'notice' ? [event.text] : []));
  push(user('Hello.'));
  push({ role: 'assistant', content: [{ type: 'text', text: 'Hi.' }] });
  // 20,000 lines of 16 characters make 320,000, far more than the window takes.
  push(user('a line of a log\n'.repeat(20_000)));
  expect(await autoCompact(deps, run, info, 20_000, false)).toBe('compacted');
  expect(notices()).toEqual([expect.stringMatching(/가운데 [\d,]+자를 빼고/)]);
  push({ role: 'assistant', content: [{ type: 'text', text: 'Hm.' }] });
  push(user('Go on.'));
  // The long prompt has its answer by now. Only prompts still waiting are compared, here `Go on.`,
  // so shortening the old one again brings no second notice.
  await autoCompact(deps, run, info, 1, true);
  expect(notices()).toHaveLength(1);
  push({ role: 'assistant', content: [{ type: 'text', text: 'Hm.' }] });
  // The same text as before, but a new prompt that waits for an answer, so its loss is told again.
  push(user('a line of a log\n'.repeat(20_000)));
  await autoCompact(deps, run, info, 20_000, false);
  expect(notices()).toHaveLength(2);
});

test('cleared images make no room for the instructions and tools beside a conversation that is too long', async () => {
  const { info, session, run, events, deps, push } = start({ contextWindow: 8_000 });
  const image = { type: 'image', media_type: 'image/png', data: 'AAAA' } as const;
  // One turn of four calls with tiny results. The images lie in the same message as the results,
  // like those a tool has shown, so almost all the size is theirs.
  const shows = (images: number, turn: number) => {
    const calls = [0, 1, 2, 3].map(
      n => ({ type: 'tool_use', id: `${turn}-${n}`, name: 'Read', input: {} }) as const,
    );
    push({ role: 'assistant', content: calls });
    const results = calls.map(({ id }) => ({ type: 'tool_result', tool_use_id: id, content: 'x' }) as const);
    push({ role: 'user', content: [...results, ...Array(images).fill(image)] });
  };
  push(user('Look at them.'));
  shows(2, 1);
  // 3,000 of it are not the conversation's.
  session.lastCall = { tokens: 6_300, from: session.messages.length };
  shows(3, 2);
  // Of the limit of 6,800, about 3,000 go to what lies beside the messages, which leaves some
  // 3,800 for the conversation. Measured against the full 6,800, clearing images could seem
  // enough; against 3,800 the compaction has to go on to stage 2. The list matches only if no
  // notice was emitted.
  expect(await autoCompact(deps, run, info, 6_800, false)).toBe('compacted');
  expect(events).toMatchObject([{ kind: 'compact', stage: 2 }]);
});

test('however often a conversation is compacted, its transcript holds a photo of the user once', async () => {
  const { info, store, session, run, deps, push } = start({});
  const photo = { type: 'image', media_type: 'image/jpeg', data: 'PHOTO' } as const;
  push({ role: 'user', content: [{ type: 'text', text: 'Find this.' }, photo] });
  for (let turn = 0; turn < 9; turn += 1) {
    const id = `call-${turn}`;
    push({ role: 'assistant', content: [{ type: 'tool_use', id, name: 'Read', input: {} }] });
    push({ role: 'user', content: [{ type: 'tool_result', tool_use_id: id, content: words(50, turn) }] });
    // With a limit of 0 no size is below it, so every turn compacts without being forced.
    expect(await autoCompact(deps, run, info, 0, false)).toBe('compacted');
    // toContain() compares by identity here: the very same photo object must still be in the first
    // message.
    expect(session.messages[0]!.content).toContain(photo);
    expect(loadSessionState(store, session.meta.id).messages).toEqual(session.messages);
  }
  // Nine compactions have each written a record with the messages kept. The photo may still occur
  // only once in the file, while the loads above prove that it is found again.
  const transcript = readFileSync(join(store.dir, session.meta.id, 'transcript.jsonl'), 'utf8');
  expect(transcript.match(/PHOTO/g)).toHaveLength(1);
});

// The limit is 0 in both cases, so `forced` alone decides whether clearing old results is enough
// or a summary is made.
test.each([
  ['old results were cleared', false],
  ['it was summed up', true],
])('a prompt that waited while %s is still taken out of the conversation', async (_what, forced) => {
  const { info, store, session, run, deps, push } = start({});
  for (let turn = 0; turn < 6; turn += 1) {
    const id = `call-${turn}`;
    push({ role: 'assistant', content: [{ type: 'tool_use', id, name: 'Read', input: {} }] });
    push({ role: 'user', content: [{ type: 'tool_result', tool_use_id: id, content: words(50, turn) }] });
  }
  push({ ...user('not this'), id: 'W' });
  // The summary repeats everything the model was sent. Had the waiting prompt gone into that
  // request, its text would stay in the summary after withdraw() and fail the check below.
  const call: AutoCompactDeps['call'] = (_run, _model, { messages }) => answers(JSON.stringify(messages))();
  expect(await autoCompact({ ...deps, call }, run, info, 0, forced)).toBe('compacted');
  // Drawn anew, it speaks of a summary only where there is one.
  const drawn = new ViewItems();
  for (const record of store.read(session.meta.id)) drawn.add(record);
  // toStrictEqual() also tells a missing `summary` from one that is undefined.
  expect(drawn.items.at(-1)).toStrictEqual({ kind: 'compacted', ...(forced ? { summary: '' } : {}) });
  // Proves that compaction kept the prompt, so that its absence below is the work of withdraw().
  expect(JSON.stringify(session.messages)).toContain('not this');
  withdraw(session, ['W']);
  // The withdrawal must hold in memory and after replaying the transcript, and the last tool
  // result, words(1, 5), must survive both.
  for (const { messages } of [session, loadSessionState(store, session.meta.id)]) {
    expect(JSON.stringify(messages)).not.toContain('not this');
    expect(JSON.stringify(messages)).toContain(words(1, 5));
  }
});

/**
 * Makes a `call` that gives the same text whatever it is asked; `complete` set to false stands for
 * an answer that broke off.
 */
const answers =
  (text: string, complete = true) =>
  async () => ({
    blocks: [{ type: 'text' as const, text }],
    usage: { input: 1, output: 1 },
    finishReason: 'stop',
    complete,
  });
const failsWith = (message: string) => async () => {
  throw new Error(message);
};
const failed = '자동 압축에 실패해 그대로 계속합니다: ';

// Each row gives the replaced dependency, `forced`, the outcome and the notice. A failed call or
// summary ends as `unchanged` even when forced, whereas a hook's refusal is `vetoed` when forced.
// A null notice means that nothing is told and no failure is counted.
test.each([
  ['the call fails', { call: failsWith('x'.repeat(300)) }, false, 'unchanged', failed + 'x'.repeat(200)],
  [
    'the summary is empty',
    { call: answers(' ') },
    false,
    'unchanged',
    `${failed}the summary came back empty`,
  ],
  ['the summary breaks off', { call: answers('half', false) }, true, 'unchanged', /cut off$/],
  ['a hook blocks it', { fireHook: async () => ({ blocked: true }) }, false, 'unchanged', null],
  ['a hook blocks a forced one', { fireHook: async () => ({ blocked: true }) }, true, 'vetoed', null],
] as const)('nothing changes when %s', async (_name, broken, forced, outcome, notice) => {
  const { info, store, session, run, events, deps, push } = start({});
  for (const text of ['one', 'two', 'three']) push(user(text));
  // A copy, so that a change made to the session's own array would show.
  const before = [...session.messages];
  // The limit of 10 is low enough for the cases that are not forced to get past the size check.
  expect(await autoCompact({ ...deps, ...broken }, run, info, 10, forced)).toBe(outcome);
  expect(session).toMatchObject({ messages: before, compactFailures: notice ? 1 : 0 });
  expect(events).toEqual(notice ? [{ kind: 'notice', text: expect.stringMatching(notice) }] : []);
  // A failed attempt must not leave a compact record in the transcript either.
  expect(loadSessionState(store, session.meta.id).messages).toEqual(before);
});

test('three failures in a row, but for those of a busy service, end it for the session, a success starts the count anew, a stop is passed on', async () => {
  const { info, session, run, events, deps, push } = start({});
  const attempt = (call: AutoCompactDeps['call']) => autoCompact({ ...deps, call }, run, info, 10, false);
  for (const text of ['one', 'two', 'three']) push(user(text));
  const busy = async () => {
    throw new ProviderError('busy', { status: 503 });
  };
  // The count goes 1, 1, 2: the 503 in the middle neither adds to it nor resets it.
  for (const call of [failsWith('no'), busy, failsWith('no')]) await attempt(call);
  expect(session.compactFailures).toBe(2);
  expect(await attempt(answers('all of it'))).toBe('compacted');
  expect(run.lastCallTokens).toBe(0);
  // The success has set the count back to 0, so it takes three new failures to reach
  // maxCompactFailures.
  for (let n = 0; n < 3; n += 1) await attempt(failsWith('no'));
  expect(events.at(-1)).toMatchObject({
    kind: 'notice',
    text: expect.stringMatching(/^자동 압축이 연속 3번 .*\nno$/),
  });
  // autoCompact() does not look at `stopped` itself. It is the plan that turns the third failure
  // into no compaction point at all.
  expect(activeAutoCompactPoint(compactionPlan(session, engineSettingsDefaults(), info), null)).toBeNull();

  // After an abort the error goes on to the caller before anything is counted, so the count stays
  // at 3.
  run.abort.abort();
  await expect(attempt(failsWith('stopped'))).rejects.toThrow('stopped');
  expect(session.compactFailures).toBe(3);
});
