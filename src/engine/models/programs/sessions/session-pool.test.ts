/*
 * Tests the pool with scripted programs: how many were started, what each was sent and which are
 * dead show whether a conversation went on or began anew. `ask` sends a conversation through the
 * pool with `starter`, which files its programs in `programs` in the order of their start. Each
 * test gets a new pool and an empty list; afterwards the pool is shut down, and every listed
 * program must be dead.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { CliInterrupted, WrapperError } from '../../errors.ts';
import type { ContentBlock, ModelMessage, ModelRequest } from '../../types.ts';
import { callProgram } from '../program-call.ts';
import type { CliSession, CliTurn, ToolAnswer, TurnOptions } from './cli-session.ts';
import { type SessionStarter, unlessAborted } from './session-lives.ts';
import { WrappedCliPool } from './session-pool.ts';

/** A program that does what the test says. */
class Program implements CliSession {
  readonly sent: (string | readonly ToolAnswer[])[] = [];
  /**
   * The turns still to come, one array of blocks each; once they run out, `turn` hangs until its
   * signal fires.
   */
  readonly says: ContentBlock[][] = [];
  dead = false;
  writing = false;
  tools = 'same';
  interrupt = vi.fn(async () => {});
  sameTools = () => this.tools === 'same';
  sendText = (text: string) => this.send(text);
  answer = (answers: readonly ToolAnswer[]) => this.send(answers);
  async kill() {
    this.dead = true;
  }
  turn(_: TurnOptions, signal: AbortSignal): Promise<CliTurn> {
    const blocks = this.says.shift();
    if (blocks) return Promise.resolve({ blocks, usage: { input: 1, output: 1 } });
    return new Promise((_, reject) =>
      signal.addEventListener('abort', () => reject(new CliInterrupted([text('half')]))),
    );
  }
  private send(what: string | readonly ToolAnswer[]) {
    if (this.dead) throw new WrapperError('the CLI is not running');
    this.sent.push(what);
  }
}

let pool: WrappedCliPool;
let programs: Program[];
const starter: SessionStarter = async () => {
  const program = new Program();
  programs.push(program);
  program.says.push([text('one')], [text('two')], [text('three')]);
  return program;
};
beforeEach(() => {
  pool = new WrappedCliPool();
  programs = [];
});
afterEach(async () => {
  await pool.shutdown();
  expect(programs.every(({ dead }) => dead)).toBe(true);
  vi.useRealTimers();
});

const text = (words: string) => ({ type: 'text', text: words }) as const;
const user = (...words: string[]): ModelMessage => ({ role: 'user', content: words.map(text) });
const said = (...content: ContentBlock[]): ModelMessage => ({ role: 'assistant', content });
const results = (...content: ContentBlock[]): ModelMessage => ({ role: 'user', content });
const call = (id: string): ContentBlock => ({ type: 'tool_use', id, name: 'Read', input: {} });
const result = (id: string): ContentBlock => ({ type: 'tool_result', tool_use_id: id, content: id });
const tools = [{ name: 'Read', description: '', parameters: {} }];
const going = new AbortController().signal;

const ask = (messages: ModelMessage[], more: Partial<ModelRequest> = {}, signal = going) =>
  pool.stream('key', { system: 's', messages, tools, ...more }, starter, {}, signal);

const begun = [user('a'), said(text('one'))];

// After the first call the pool has seen two messages, `a` and `one`. When `b` follows the same
// two, the same program gets `b` alone. A different second message, other instructions or a list
// of one message, shorter than what was seen, needs a second program.
test.each<[string, ModelMessage[], Partial<ModelRequest>, number]>([
  ['the next prompt', [...begun, user('b')], {}, 1],
  ['a changed answer', [user('a'), said(text('other')), user('b')], {}, 2],
  ['other instructions', [...begun, user('b')], { system: 'new' }, 2],
  ['a shorter conversation', [user('b')], {}, 2],
])('after %s there are programs: %#', async (_, messages, more, count) => {
  await ask([user('a')]);
  await ask(messages, more);
  expect(programs.length).toBe(count);
  if (count === 1) expect(programs[0]!.sent).toEqual(['a', 'b']);
});

// With `hasContext` the first block of the first user message stays out of its digest, so `context
// 1` and `context 2` compare equal, while `changed` in place of `a` does not.
test('the context in front of the first prompt may change, what follows may not', async () => {
  await ask([user('context 1', 'a')], { hasContext: true });
  await ask([user('context 2', 'a'), said(text('one')), user('b')], { hasContext: true });
  expect(programs[0]!.sent).toEqual(['context 1\n\na', 'b']);
  await ask([user('context 2', 'changed'), said(text('one')), user('b')], { hasContext: true });
  expect(programs.length).toBe(2);
});

// The conversation already holds a call `x`, so the program's new `x` becomes `x_2` there, while
// `y` stays. On the way back `x_2` turns into `x` again. `y` got no result, so it is answered with
// an error, which also carries `hurry`.
test('results go back under the ids that the program knows, with what was said beside them', async () => {
  const old = [user('a'), said(call('x')), results(result('x')), said(text('ok'))];
  const conversation = [...old, user('b')];
  const asked = ask(conversation);
  await vi.waitFor(() => expect(programs.length).toBe(1));
  const { blocks } = await asked;
  expect(blocks).toEqual([text('one')]);
  // `one` is already taken from the queue, so this replaces `two`, the answer to `c`.
  programs[0]!.says[0] = [call('x'), call('y')];
  const next = [...conversation, said(...blocks), user('c')];
  const turn = await ask(next);
  expect(turn.blocks).toEqual([call('x_2'), call('y')]);
  await ask([...next, said(...turn.blocks), results(result('x_2'), text('hurry'))]);
  expect(programs[0]!.sent.at(-1)).toEqual([
    { id: 'x', content: 'x_2', isError: false },
    {
      id: 'y',
      content: 'oru did not run this tool call\n\n<user-message>\nhurry\n</user-message>',
      isError: true,
    },
  ]);
});

// After `b` the program has four messages, more than the three that the copy brings, so `c` needs
// a second program.
test('of a session and its copy the first to go on keeps the program', async () => {
  await ask([user('a')]);
  await ask([...begun, user('b')]);
  await ask([...begun, user('c')]);
  expect(programs.map(({ sent }) => sent.length)).toEqual([2, 1]);
});

test.each([
  ['confirms', 1],
  ['does not confirm', 2],
] as const)('a stopped program that %s: programs in the end', async (how, count) => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  await ask([user('a')]);
  const [program] = programs;
  program!.says.length = 0;
  if (how === 'does not confirm') program!.interrupt.mockReturnValue(new Promise(() => {}));
  const stop = new AbortController();
  const stopped = ask([...begun, user('b')], {}, stop.signal);
  await vi.waitFor(() => expect(program!.sent.length).toBe(2));
  stop.abort();
  await expect(stopped).rejects.toMatchObject({ message: 'interrupted', partial: [text('half')] });
  program!.says.push([text('on')]);
  const next = ask([...begun, user('b'), said(text('half')), user('c')]);
  // As long as the pool waits for a confirmation. Without one it then ends the program, and `next`
  // starts a second; after a confirmed stop `next` goes on with the first.
  await vi.advanceTimersByTimeAsync(2_000);
  await next;
  expect(programs.length).toBe(count);
});

test('a spare serves the first call, and one for another model takes its place', async () => {
  const request = { system: 's', messages: [], tools };
  pool.warm('key', request, starter);
  pool.warm('key', request, starter);
  await ask([user('a')]);
  expect(programs.length).toBe(1);
  pool.warm('key', request, starter);
  // Comes before the new spare for `key` has arrived: its start is aborted, but `starter` ignores
  // the signal, so the program still arrives and is ended at once.
  pool.warm('other', request, starter);
  await vi.waitFor(() => expect(programs.map(({ dead }) => dead)).toEqual([false, true, false]));
  expect(pool.count).toBe(2);
});

test('after a failure or a stop the next call has nothing to do with a spare of before', async () => {
  const request = { system: 's', messages: [], tools };
  await ask([user('a')]);
  pool.warm('key', request, starter);
  await vi.waitFor(() => expect(pool.count).toBe(2));
  // The caller did not stop this call, so its failure also ends the spare under the same key.
  vi.spyOn(programs[0]!, 'turn').mockRejectedValue(new WrapperError('not logged in'));
  await expect(ask([...begun, user('b')])).rejects.toThrow('not logged in');
  expect(programs.map(({ dead }) => dead)).toEqual([true, true]);

  const hanging: SessionStarter = (_, signal) =>
    new Promise((_, reject) => signal!.addEventListener('abort', () => reject(signal!.reason)));
  pool.warm('key', request, hanging);
  const stop = new AbortController();
  const stopped = ask([user('c')], {}, stop.signal);
  // Lets the call get as far as waiting for the spare. An earlier abort would fail at the check
  // before that wait, and not in the handler that gives up the hanging start.
  await new Promise(setImmediate);
  stop.abort();
  await expect(stopped).rejects.toThrow('interrupted');
  expect(await ask([user('c')])).toMatchObject({ blocks: [text('one')] });
});

// Five pauses of 540,000 ms make 45 minutes in all and still complete, while pauses of 660,000 ms
// fail: silence counts, not the length of the turn, and a piece of text starts the count again.
test.each([
  ['writes for three quarters of an hour', 540_000, { complete: true }],
  ['is silent for eleven minutes', 660_000, { message: 'model call timed out' }],
])('a program that %s', async (_, pauseMs, end) => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'performance'] });
  const slow: SessionStarter = async () => {
    const program = new Program();
    programs.push(program);
    program.turn = async ({ onText }, signal) => {
      for (let piece = 0; piece < 5; piece += 1) {
        await unlessAborted(new Promise(resolve => setTimeout(resolve, pauseMs)), signal);
        onText?.('a');
      }
      return { blocks: [text('aaaaa')], usage: { input: 1, output: 1 } };
    };
    return program;
  };
  const program = { key: 'key', starter: slow, effort: null, sessions: pool };
  // A failure becomes a value here, so that both rows compare alike and no rejection goes
  // unhandled while the clock runs ahead.
  const outcome = callProgram(program, { system: 's', messages: [user('a')], tools }, {}).catch(
    error => error,
  );
  await vi.advanceTimersByTimeAsync(3_600_000);
  expect(await outcome).toMatchObject(end);
});

test('idle programs give way, those at work do not', async () => {
  const stop = new AbortController();
  const busy = Array.from({ length: 4 }, (_, at) => {
    const silent: SessionStarter = async () => {
      const program = new Program();
      programs.push(program);
      return program;
    };
    const request = { system: 's', messages: [user(`${at}`)] };
    return pool.stream('key', request, silent, {}, stop.signal).catch(() => {});
  });
  await vi.waitFor(() => expect(pool.count).toBe(4));
  // Four entries fill the pool, but all are at work, so none can be evicted and a fifth joins. `y`
  // then evicts the idle program of `x`, which leaves five again.
  await ask([user('x')]);
  expect(pool.count).toBe(5);
  await ask([user('y')]);
  expect(programs.map(({ dead }) => dead)).toEqual([false, false, false, false, true, false]);
  stop.abort();
  await Promise.all(busy);
});

test('the end waits for a program that is just being started, and lets nobody have it', async () => {
  let arrive = (_: CliSession) => {};
  const slow: SessionStarter = () =>
    new Promise(resolve => {
      arrive = resolve;
    });
  const late = pool.stream('key', { system: 's', messages: [user('a')] }, slow, {}, going);
  // Set up before the shutdown, so that the rejection already has a listener when it comes.
  const refused = expect(late).rejects.toThrow('프로그램이 꺼졌습니다');
  const program = new Program();
  programs.push(program);
  const unused = arrive;
  // `arrive` changes only when the starter is called; a shutdown before that would find no start
  // to wait for.
  await vi.waitFor(() => expect(arrive).not.toBe(unused));
  const ended = pool.shutdown();
  arrive(program);
  await ended;
  expect(program.dead).toBe(true);
  await refused;
  expect(pool.count).toBe(0);
});
