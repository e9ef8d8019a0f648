/*
 * Checks what a phone is sent about a session, and which answers it may give, by calling the
 * shaping code directly, without a socket. Conversation records go through remoteEventBody,
 * capEventBody and remoteHistory, which drop, reshape and shorten them; tool output and approval
 * inputs have cutters of their own. OutputFollower and OpenQuestions keep state between calls, so
 * the order of calls matters in their tests.
 */
import { expect, test } from 'vitest';
import { capEventBody, remoteEventBody, remoteHistory } from './event-bodies.ts';
import { capApprovalInput, OpenQuestions } from './questions.ts';
import { newToolOutput, OutputFollower, plainToolOutput } from './tool-output.ts';

test('a phone gets the records that are the conversation, without what is only for the model', () => {
  const blocks = [
    { type: 'thinking', thinking: 'Hm', signature: 'x' },
    { type: 'redacted_thinking', data: 'x' },
    { type: 'text', text: 'Hi' },
  ];
  // Only the signature goes from this block, while the redacted one is dropped whole.
  const thinking = { type: 'thinking', thinking: 'Hm' };
  const cases: [object, object | null][] = [
    [{ type: 'header', format_version: 1 }, null],
    [{ type: 'permission', payload: {} }, null],
    [{ type: 'dispatch_name', payload: {} }, null],
    [
      { type: 'assistant', uuid: '1', blocks },
      { uuid: '1', role: 'assistant', blocks: [thinking, blocks[2]] },
    ],
    [{ type: 'system/init', model: 'm', cwd: '/' }, { init: { model: 'm', cwd: '/' } }],
    [
      { type: 'compact', compact_messages: [{ blocks }], payload: { trigger: 'overflow' } },
      { compact: { trigger: 'overflow', messages: 1 } },
    ],
    [{ type: 'compact', compact_trigger: 'auto' }, { compact: { trigger: 'auto', messages: null } }],
    [{ type: 'result', result: {} }, { result: {} }],
  ];
  for (const [record, body] of cases) {
    const { type } = record as { type: string };
    expect(remoteEventBody({ ...record })).toEqual(body && { type, ...body });
  }
});

test('a long history keeps its newest part', () => {
  const record = (uuid: number, length: number) => ({ type: 'goal', uuid, text: 'x'.repeat(length) });
  const small = remoteHistory(Array.from({ length: 3_000 }, (_, at) => record(at, 1)));
  // The limit on the count applies here: of 0 to 2,999 the newest 2,500 stay, so the first is 500.
  expect([small.length, JSON.parse(small[0]!).uuid, JSON.parse(small.at(-1)!).uuid]).toEqual([
    2_500, 500, 2_999,
  ]);
  const large = remoteHistory(Array.from({ length: 9 }, (_, at) => record(at, 1_000_000)));
  // Each record takes a little over 1,000,000 bytes, which one event may have. Six fit into the
  // 6,291,456 bytes of a history and a seventh does not, so 0 to 2 are left out.
  expect(large.map(text => JSON.parse(text).uuid)).toEqual([3, 4, 5, 6, 7, 8]);
  // With no picture to take out, the second attempt is as long as the first, so only the short
  // form fits. JSON drops its undefined timestamp.
  expect(JSON.parse(capEventBody(record(1, 2_000_000)))).toEqual({ type: 'goal', uuid: 1, truncated: true });
});

test('of a prompt with a large picture the words arrive', () => {
  const question = { type: 'text', text: '이 화면이 왜 이래?' };
  const prompt = (data: string) => {
    const image = { type: 'image', media_type: 'image/png', data };
    return JSON.parse(capEventBody({ type: 'user', uuid: '1', blocks: [question, image] }));
  };
  expect(prompt('x').blocks[1]).toMatchObject({ type: 'image' });
  const { uuid, blocks } = prompt('x'.repeat(2_000_000));
  expect([uuid, ...blocks]).toEqual([
    '1',
    question,
    { type: 'text', text: expect.stringMatching(/^\[image/) },
  ]);
});

test('output is told once, as text', () => {
  expect(plainToolOutput('\x1b[31ma\x1b[0m\r\nb\rc\x1b]0;title\x07')).toBe('a\nbc');
  // Where the end of `before` is the beginning of `now`, only the rest is new: 'aab' and 'abc'
  // share 'ab', which leaves 'c'. Without such an overlap all of `now` is new.
  for (const [before, now, fresh] of [
    ['', 'abc', 'abc'],
    ['abc', 'abcd', 'd'],
    ['abc', 'bcd', 'd'],
    ['aab', 'abc', 'c'],
    ['abc', 'xyz', 'xyz'],
    ['abc', '', ''],
  ] as const) {
    expect(newToolOutput(before, now), `${before} ${now}`).toBe(fresh);
  }
  const output = new OutputFollower();
  // One follower sees all three tails in turn. An escape sequence that is still incomplete is held
  // back, so its pieces never show up as text.
  expect(['a\x1b[3', 'a\x1b[31mb', 'a\x1b[31mb\x1b'].map(tail => output.next(tail))).toEqual(['a', 'b', '']);
});

test('a long input is cut, text by text, or left out', () => {
  const input = { path: 'a', content: 'x'.repeat(70_000) };
  expect(capApprovalInput(input)).toEqual({ path: 'a', content: `${'x'.repeat(4_096)}… (cut)` });
  // Each text is below 4,096 characters, so cutting them one by one saves nothing of the 80,000.
  expect(capApprovalInput({ list: Array(20).fill('x'.repeat(4_000)) })).toEqual({ cut: true });
  expect(capApprovalInput({ path: 'a' })).toEqual({ path: 'a' });
});

test('a phone may answer what holds for the session, and hears of every answer in those words', () => {
  const call = { type: 'tool_use' as const, id: 'c', name: 'Write', input: {} };
  const rules = ['Write(a/**)', 'Write(b/**)'];
  const questions = new OpenQuestions();
  const asked = [null, rules].map((grants, at) =>
    questions.add('s', { requestId: `${at}`, call, reason: null, grants }),
  );
  expect(asked).toMatchObject([
    { options: ['deny', 'once'], session_scope: [] },
    { options: ['deny', 'once', 'session'], session_scope: rules },
  ]);
  expect(questions.answerFrom('s', { approval_id: '0', answer: 'session' })).toBeNull();
  // The refused answer above must leave the question open, or there would be nothing to close
  // here.
  expect(questions.close('0', 'deny')).toEqual({ approval_id: '0', answer: 'deny', by: 'tui' });
  expect(questions.close('1', 'always-project')).toMatchObject({ answer: 'session', by: 'tui' });
});
