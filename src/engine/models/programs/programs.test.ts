/*
 * Drives `callModel` from end to end against installed practice programs, with the same tests for
 * all three. The prompt itself carries a script of what the program is to say or do, while
 * `setCodingProgram` sets how the program behaves as a whole. The tests share one pool of running
 * programs, so after each test the pool is shut down and its temporary folder must be empty.
 */
import { mkdtempSync, readdirSync, renameSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import {
  afterAll,
  afterEach,
  beforeAll,
  beforeEach,
  describe,
  expect,
  onTestFinished,
  test,
  vi,
} from 'vitest';
import { installCodingProgram, setCodingProgram } from '../../../../practice/coding-programs/install.ts';
import { callModel, warmModel } from '../call.ts';
import type { ContentBlock, ModelInfo, ModelMessage, ModelUsage } from '../types.ts';
import { wrappedCliPool } from './program-call.ts';

const programs = ['claude', 'codex', 'copilot'] as const;
type Program = (typeof programs)[number];

const folder = mkdtempSync(join(tmpdir(), 'oru-programs-'));
/**
 * Only the start of a name: each test adds its own random ending.
 */
const temporary = join(folder, 'temporary');
const files = {} as { [name in Program]: string };
beforeAll(async () => {
  for (const name of programs) files[name] = await installCodingProgram(folder, name);
});
beforeEach(() => {
  // An empty folder for each test, so that whatever a session leaves behind can be counted
  // afterwards.
  vi.stubEnv('TMPDIR', mkdtempSync(`${temporary}-`));
  // Undoes what the test before has set, such as a broken or signed-out program.
  for (const name of programs) setCodingProgram(files[name], {});
});
afterEach(async () => {
  // Has to come before the look at the folder, since a session that still runs keeps its files
  // there.
  await wrappedCliPool.shutdown();
  expect(readdirSync(process.env.TMPDIR!)).toEqual([]);
});
afterAll(() => {
  vi.unstubAllEnvs();
  rmSync(folder, { recursive: true, force: true });
});

function modelOf(name: Program): ModelInfo {
  const shared = { id: name, baseUrl: '', key: null, own: false };
  const launch = { path: files[name], directory: folder, env: process.env };
  // Claude is described by `cli`; the other two by `wrapper`, which also names a model server and
  // gets its key from a function.
  if (name === 'claude') return { ...shared, cli: { ...launch, alias: '' } };
  const server = { model: 'm"1', base: 'http://127.0.0.1:9', key: async () => 'secret' };
  return { ...shared, wrapper: { ...launch, ...server, name } };
}

const tools = ['Read', 'Glob'].map(name => ({ name, description: name, parameters: { type: 'object' } }));
const user = (...texts: string[]): ModelMessage => ({
  role: 'user',
  content: texts.map(text => ({ type: 'text', text })),
});
/**
 * The steps are played in order and may span several calls: after a tool step the rest waits for
 * the result.
 */
const plays = (...steps: object[]) => `practice:${JSON.stringify(steps)}`;

/** A conversation that grows as a run's does. */
class Talk {
  readonly messages: ModelMessage[] = [];
  /**
   * Pieces of all answers in the order they were streamed, including those of an answer that was
   * stopped.
   */
  readonly heard: string[] = [];
  cost = 0;
  private readonly model: ModelInfo;

  constructor(name: Program) {
    this.model = modelOf(name);
  }

  async ask(message: ModelMessage, signal?: AbortSignal): Promise<ContentBlock[]> {
    // Stays even when the call fails, so after a stop two user messages follow each other.
    this.messages.push(message);
    const onText = (piece: string) => this.heard.push(piece);
    // A copy, since the list grows while earlier requests may still be held.
    const request = { system: 'Be brief.', messages: [...this.messages], tools };
    const onUsage = ({ cost = 0 }: ModelUsage) => {
      this.cost += cost;
    };
    const { blocks } = await callModel(this.model, request, { signal, onText, onUsage });
    // Reached only when the call succeeds; a stopped answer does not enter the conversation.
    this.messages.push({ role: 'assistant', content: blocks });
    return blocks;
  }
}

/**
 * Texts are matched to the tool calls by position, so there must be at least one for each call.
 */
const results = (blocks: ContentBlock[], ...texts: string[]): ModelMessage => ({
  role: 'user',
  content: blocks
    .filter(block => block.type === 'tool_use')
    .map(({ id }, at) => ({ type: 'tool_result', tool_use_id: id, content: texts[at]! })),
});

describe.each(programs)('%s', name => {
  test('answers, calls tools and goes on in the same program', async () => {
    const talk = new Talk(name);
    const script = plays(
      { text: '읽어 볼게요.' },
      { tool: 'Read', input: { file_path: 'a.md' } },
      { text: '다 읽었습니다.' },
    );
    const calls = await talk.ask(user(script));
    // Matched loosely because the id of the tool call is not known beforehand.
    expect(calls).toMatchObject([
      { type: 'text', text: '읽어 볼게요.' },
      { type: 'tool_use', name: 'Read', input: { file_path: 'a.md' } },
    ]);
    expect(await talk.ask(results(calls, 'the text'))).toEqual([{ type: 'text', text: '다 읽었습니다.' }]);
    await talk.ask(user(plays({ text: 'again' })));
    // Each text appears once, so a whole message is not told again after its pieces.
    expect(talk.heard.join('')).toBe('읽어 볼게요.다 읽었습니다.again');
    // Three calls, yet one program: the tool result and the new prompt both went to the one
    // already running.
    expect(wrappedCliPool.count).toBe(1);
  });

  test('a stop keeps what was said, and the program goes on', async () => {
    const talk = new Talk(name);
    const stop = new AbortController();
    // Not awaited yet, so that the test can stop it. The wait of 600,000 ms is far longer than the
    // test, which leaves the stop as the only way out.
    const slow = talk.ask(user(plays({ text: 'so far' }, { wait: 600_000 }, { text: 'never' })), stop.signal);
    // A stop before this text was heard could leave nothing to keep in `partial`.
    await vi.waitFor(() => expect(talk.heard.join('')).toBe('so far'));
    stop.abort();
    await expect(slow).rejects.toMatchObject({
      message: 'interrupted',
      aborted: true,
      partial: [{ type: 'text', text: 'so far' }],
    });
    expect(await talk.ask(user(plays({ text: 'next' })))).toMatchObject([{ text: 'next' }]);
    // The stop ended the answer but not the program, which also took the next prompt.
    expect(wrappedCliPool.count).toBe(1);
    // Only one of them says what it costs, and a stopped answer costs a cent.
    expect(talk.cost).toBeCloseTo(name === 'claude' ? 0.01 : 0);
  });

  test('one that is just being started ends with all others', async () => {
    // Returns while the program is still starting; the folder that appears next is the sign that
    // the start is under way.
    warmModel(modelOf(name), { system: 'Be brief.', messages: [], tools });
    // Looks every millisecond, to catch the start before it is finished.
    await vi.waitFor(() => expect(readdirSync(process.env.TMPDIR!).length).toBe(1), { interval: 1 });
    await wrappedCliPool.shutdown();
    expect(readdirSync(process.env.TMPDIR!)).toEqual([]);
  });

  test('one that breaks or fails says so, and the next prompt works', async () => {
    // A new conversation each time, so no failure is carried into the next prompt as history.
    const asked = (text: string) => new Talk(name).ask(user(text));
    await expect(asked(plays({ error: 'overloaded' }))).rejects.toThrow(`${name} wrapper: overloaded`);
    setCodingProgram(files[name], { broken: 'no space left' });
    await expect(asked('hello')).rejects.toThrow(/CLI stopped: error: no space left$/);
    // From here on the program itself works again, and the next failure comes from the script
    // alone.
    setCodingProgram(files[name], {});
    await expect(asked(plays({ cut: true }))).rejects.toThrow('CLI stopped');
    // A line that is no record is passed over and does not reach the answer.
    expect(await asked(plays({ raw: 'a word of its log' }, { text: 'well' }))).toMatchObject([
      { text: 'well' },
    ]);
  });

  test('one that writes without end, or is gone, ends in one clear sentence', async () => {
    const asked = () => new Talk(name).ask(user('hello'));
    setCodingProgram(files[name], { floods: true, silent: true });
    // The pattern allows no line break in the reason, so the flood itself cannot have leaked into
    // the message.
    await expect(asked()).rejects.toThrow(/CLI stopped: [^\n]+; the session was ended$/);
    renameSync(files[name], `${files[name]}.away`);
    // Registered before the check, so the program is back in place for later tests even if the
    // check fails.
    onTestFinished(() => renameSync(`${files[name]}.away`, files[name]));
    // ENOENT is the system's word for a file that does not exist; the start itself fails here.
    await expect(asked()).rejects.toThrow(/^\w+ wrapper: .*ENOENT$/);
  });
});

test('a program that is signed out ends in one clear sentence', async () => {
  setCodingProgram(files.claude, { signedOut: true });
  // Both the state and the way to sign in must be in the message, on one line, since the dot
  // matches no line break.
  await expect(new Talk('claude').ask(user('hello'))).rejects.toThrow(
    /로그인되어 있지 않습니다.*로그인할 수 있습니다\)$/,
  );
});
