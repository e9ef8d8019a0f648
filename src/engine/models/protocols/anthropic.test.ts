/*
 * Checks both directions of the Anthropic protocol: the request made from a conversation, and the
 * answer put together from stream lines. Request tests go through `ask`, which starts from an
 * empty conversation, and stream tests through `read`, which feeds a new reader and hands back
 * what it showed and its result. No server is involved.
 */
import { expect, test } from 'vitest';
import type { ContentBlock, ModelInfo, ModelMessage, ModelRequest } from '../types.ts';
import { AnthropicStreamReader, anthropicRequest } from './anthropic.ts';

const model: ModelInfo = {
  id: 'sonnet',
  baseUrl: 'http://host/',
  protocol: 'anthropic',
  key: null,
  own: true,
};
/**
 * `more` is spread last, so a test can replace the empty system text and messages.
 */
const ask = (more: Partial<ModelRequest> = {}) =>
  anthropicRequest(model, 'k', { system: '', messages: [], ...more });

test('a request names only what was set', () => {
  // The model's address ends with a slash, which must not be doubled in the request's address.
  expect(ask()).toMatchObject({
    url: 'http://host/v1/messages',
    headers: { Accept: 'text/event-stream', 'anthropic-version': '2023-06-01', 'x-api-key': 'k' },
  });
  // `toEqual` fails on any additional field, which `toMatchObject` would let pass. A `maxTokens`
  // of 0 counts as not set and gives the default, and the reasoning setting leaves no trace in the
  // body.
  expect(ask({ maxTokens: 0, reasoning: { off: true, effort: null } }).body).toEqual({
    model: 'sonnet',
    max_tokens: 64_000,
    messages: [],
    stream: true,
    cache_control: { type: 'ephemeral' },
  });
  const parameters = { type: 'object' };
  const full = ask({
    system: 'be brief',
    maxTokens: 9,
    temperature: 0,
    tools: [{ name: 'Read', description: 'reads', parameters }],
  });
  // A temperature of 0 is a set value and has to be sent; a test for truthiness would lose it.
  expect(full.body).toMatchObject({
    system: 'be brief',
    max_tokens: 9,
    temperature: 0,
    tools: [{ name: 'Read', description: 'reads', input_schema: parameters }],
  });
});

// The first message holds only unsigned thinking and disappears as a whole, and the second loses
// its blank text. In the third the results move to the front, while results and other blocks each
// keep their own order. The assistant message left is then the first one sent, with nothing before
// it to mark, so the expected blocks carry no `cache_control`.
test('messages are converted block by block, tool results first, empty ones left out', () => {
  const image: ContentBlock = { type: 'image', media_type: 'image/png', data: 'AAAA' };
  const { messages } = ask({
    messages: [
      { role: 'assistant', content: [{ type: 'thinking', text: 'unsigned' }] },
      {
        role: 'assistant',
        content: [
          { type: 'thinking', text: 'signed', signature: 's' },
          { type: 'redacted_thinking', data: 'r' },
          { type: 'text', text: '\n' },
          { type: 'tool_use', id: 'a', name: 'Read', input: { path: 'x' } },
        ],
      },
      {
        role: 'user',
        content: [
          { type: 'text', text: 'look' },
          { type: 'tool_result', tool_use_id: 'a', content: 'one' },
          image,
          { type: 'tool_result', tool_use_id: 'b', content: 'two', is_error: true },
        ],
      },
    ],
  }).body;
  expect(messages).toEqual([
    {
      role: 'assistant',
      content: [
        { type: 'thinking', thinking: 'signed', signature: 's' },
        { type: 'redacted_thinking', data: 'r' },
        { type: 'tool_use', id: 'a', name: 'Read', input: { path: 'x' } },
      ],
    },
    {
      role: 'user',
      content: [
        { type: 'tool_result', tool_use_id: 'a', content: 'one' },
        { type: 'tool_result', tool_use_id: 'b', content: 'two', is_error: true },
        { type: 'text', text: 'look' },
        { type: 'image', source: { type: 'base64', media_type: 'image/png', data: 'AAAA' } },
      ],
    },
  ]);
});

const says = (role: ModelMessage['role'], ...texts: string[]): ModelMessage => ({
  role,
  content: texts.map(text => ({ type: 'text', text })),
});
/**
 * One answer with a call for each result, and the user message that brings the results. The ids
 * start at 0 in every pair and so repeat within a conversation, which does not matter for the
 * marks tested here.
 */
const calls = (...results: string[]): ModelMessage[] => {
  const ids = results.map((_, at) => `${at}`);
  return [
    { role: 'assistant', content: ids.map(id => ({ type: 'tool_use', id, name: 'Read', input: {} })) },
    {
      role: 'user',
      content: ids.map((id, at) => ({ type: 'tool_result', tool_use_id: id, content: results[at]! })),
    },
  ];
};
const first = says('user', 'context', 'go');

// The last column lists the content of the blocks that carry a mark. With `first`, a call with
// result a and one with result b, the last answer is the second call, and the block before it is
// a. In the row with the stopped answer, the unsigned thinking is dropped before marks are set, so
// the answer that counts is the one that called a tool, and the mark falls on "go".
test.each<[what: string, ModelMessage[], marked: string[]]>([
  ['its only text', [says('user', 'go')], []],
  ['the context of a first prompt', [first], ['context']],
  ['what came before an answer, however many calls that has made', [first, ...calls('a', 'b', 'c')], ['go']],
  ['what came before the last answer', [first, ...calls('a'), ...calls('b')], ['a']],
  ['no empty result', [first, ...calls('a', 'b', ''), ...calls('c')], ['b']],
  [
    'what came before an answer that was stopped while it thought',
    [
      first,
      ...calls('a'),
      { role: 'assistant', content: [{ type: 'thinking', text: 'hm' }] },
      says('user', 'b'),
    ],
    ['go'],
  ],
  [
    'all but the last piece of a text',
    [{ role: 'user', content: [{ type: 'text', text: 'abc', pieces: ['a', 'b', 'c'] }] }],
    ['b'],
  ],
])('beside the end of a request the service is to know again %s', (_, messages, marked) => {
  const { cache_control: end, messages: sent } = ask({ messages }).body;
  const blocks = (
    sent as { content: { text?: string; content?: string; cache_control?: object }[] }[]
  ).flatMap(({ content }) => content);
  // The mark on the request itself is there in every row, also where no block has one.
  expect(end).toEqual({ type: 'ephemeral' });
  // A text block is named by its text, a tool result by its content.
  expect(blocks.flatMap(block => (block.cache_control ? [block.text ?? block.content] : []))).toEqual(marked);
});

/**
 * Objects become data lines with a carriage return at the end, which the reader has to cope with;
 * strings go in as they are, for lines that hold no event. Thinking is put in brackets, so that
 * one list shows both kinds and their order.
 */
function read(...events: (object | string)[]) {
  const shown: string[] = [];
  const reader = new AnthropicStreamReader({
    onText: piece => shown.push(piece),
    onThinking: piece => shown.push(`(${piece})`),
  });
  for (const event of events) {
    reader.line(typeof event === 'string' ? event : `data: ${JSON.stringify(event)}\r`);
  }
  // `result` is called here, so an error it throws, such as a refusal, comes out of `read` itself.
  return { reader, shown, result: reader.result() };
}
const start = (index: number, content_block: object) => ({
  type: 'content_block_start',
  index,
  content_block,
});
const delta = (index: number, more: object) => ({ type: 'content_block_delta', index, delta: more });
const stop = (index: number) => ({ type: 'content_block_stop', index });
/**
 * Its 42 output tokens replace the count given at the start of the message; they are not added to
 * it.
 */
const ended = { type: 'message_delta', delta: { stop_reason: 'tool_use' }, usage: { output_tokens: 42 } };

test('an answer is put together in the order of its blocks', () => {
  // The blocks start in the order 0, 2, 3, 4, 5, 1, so only sorting by index gives the expected
  // answer. Block 2 alone is closed; the rest are taken from the blocks still open. The first line
  // has no data prefix and must be skipped, as parsing it would fail.
  const { reader, shown, result } = read(
    'event: message_start{',
    {
      type: 'message_start',
      message: {
        usage: {
          input_tokens: 10,
          cache_creation_input_tokens: 5,
          cache_read_input_tokens: 100,
          output_tokens: 1,
        },
      },
    },
    start(0, { type: 'thinking', thinking: '', signature: '' }),
    delta(0, { type: 'thinking_delta', thinking: 'hm' }),
    delta(0, { type: 'signature_delta', signature: 'sig' }),
    start(2, { type: 'tool_use', id: 'a', name: 'Read' }),
    delta(2, { type: 'input_json_delta', partial_json: '{"path":' }),
    delta(2, { type: 'input_json_delta', partial_json: '"x"}' }),
    stop(2),
    { type: 'ping' },
    start(3, { type: 'tool_use', id: 'b', name: 'List' }),
    start(4, { type: 'tool_use', id: 'c', name: 'Bash' }),
    delta(4, { type: 'input_json_delta', partial_json: '["ls"]' }),
    start(5, { type: 'server_tool_use' }),
    start(1, { type: 'text', text: '' }),
    delta(1, { type: 'text_delta', text: '안녕' }),
    delta(9, { type: 'text_delta', text: 'for no block' }),
    ended,
    { type: 'message_stop' },
  );
  expect(shown).toEqual(['(hm)', '안녕']);
  expect(reader.done).toBe(true);
  // Only the thinking and the text count as partial; the three calls are left out.
  expect(reader.partial()).toEqual(result.blocks.slice(0, 2));
  // The input is 10 + 5 + 100 = 115 tokens, cached ones included. A call that got no input has an
  // empty object, and one whose input is an array keeps it as raw text. The block of an unknown
  // type and the delta for block 9, which was never started, leave nothing behind.
  expect(result).toEqual({
    blocks: [
      { type: 'thinking', text: 'hm', signature: 'sig' },
      { type: 'text', text: '안녕' },
      { type: 'tool_use', id: 'a', name: 'Read', input: { path: 'x' } },
      { type: 'tool_use', id: 'b', name: 'List', input: {} },
      { type: 'tool_use', id: 'c', name: 'Bash', input: { _raw_arguments: '["ls"]' } },
    ],
    usage: { input: 115, output: 42, cacheRead: 100, cacheWrite: 5 },
    finishReason: 'tool_use',
    complete: true,
  });
});

// No `message_stop` is sent in either case: the stop reason alone makes the difference between a
// finished answer and one that broke off.
test('an answer is complete once the model has said why it stopped', () => {
  const text = [start(0, { type: 'text', text: '' }), delta(0, { type: 'text_delta', text: 'half' })];
  expect(read(...text).result).toMatchObject({ complete: false, blocks: [{ text: 'half' }] });
  expect(read(...text, ended).result.complete).toBe(true);
});

// The rows take away the error's message, then its type as well, to show what stands in for each.
// The last is a line whose JSON breaks off.
test.each([
  [{ type: 'error', error: { type: 'overloaded_error', message: 'busy' } }, 'overloaded_error: busy'],
  [{ type: 'error', error: { type: 'overloaded_error' } }, 'overloaded_error: provider error'],
  [{ type: 'error' }, 'error: provider error'],
  ['data: {"type":', 'unreadable stream event: {"type":'],
])('%j ends the call', (event, message) => {
  // The status is null because the failure arrives inside the stream and not as an HTTP status.
  expect(() => read(event)).toThrow(
    expect.objectContaining({ name: 'ProviderError', message, status: null }),
  );
});

test('a refusal is told with its explanation, and keeps what was said before', () => {
  const text = [start(0, { type: 'text', text: '' }), delta(0, { type: 'text_delta', text: 'half' })];
  const refusal = { stop_reason: 'refusal', stop_details: { explanation: 'Not this.' } };
  // The refusal is thrown by `result`, after all lines were read, so the text that came before it
  // can travel along in `partial`.
  expect(() => read(...text, { type: 'message_delta', delta: refusal })).toThrow(
    expect.objectContaining({
      message: expect.stringMatching(/^모델이 답하기를 거절했습니다.*: Not this\.$/),
      partial: [{ type: 'text', text: 'half' }],
    }),
  );
});
