/*
 * Checks the practice model server from two sides. The first tests go through callModel, the
 * engine's own client, and look at what it makes of scripted answers, failures and broken streams.
 * The others send plain requests with fetch and look at the status and text that come back, above
 * all where the server refuses. A test starts its own server through start, and the shared
 * variable lets the helpers find its address.
 */
import { afterEach, expect, test } from 'vitest';
import { callModel } from '../../src/engine/models/call.ts';
import type { ModelMessage, ModelRequest } from '../../src/engine/models/types.ts';
import { type ModelProtocol, modelProtocols } from '../../src/shared/messages/fields.ts';
import { type ModelServer, type ModelServerOptions, startModelServer } from './server.ts';
import type { Step } from './steps.ts';

/**
 * Set by start, which has to run before ask or send, as both read the address from it.
 */
let server: ModelServer;
// Also runs after the test that closes its server itself, so a second close has to be harmless.
afterEach(() => server.close());

const start = async (options: ModelServerOptions = {}) => {
  // The options come last, so a test can override instant as well.
  server = await startModelServer({ instant: true, ...options });
};

const tools = ['Read', 'Glob'].map(name => ({ name, description: '', parameters: { type: 'object' } }));
const user = (text: string): ModelMessage => ({ role: 'user', content: [{ type: 'text', text }] });

/**
 * Whatever a test gives in request replaces the defaults, messages and tools included.
 */
const ask = (
  protocol: ModelProtocol,
  request: Partial<ModelRequest> = {},
  onText?: (piece: string) => void,
) =>
  callModel(
    { id: 'practice-1', baseUrl: server.url, protocol, key: 'practice', own: true },
    { system: '', messages: [user('go')], tools, ...request },
    { onText },
  );

test.each(modelProtocols)('%s: a script is played whole, however the bytes are torn', async protocol => {
  await start();
  // A flat list is divided into answers: the text "over" after the two calls is already the second
  // one. The input of Glob is a string that breaks off in the middle of its JSON, which the client
  // should hand on as it came instead of failing.
  server.script([
    { torn: true },
    { thinking: '어디 보자, 파일이 둘이네' },
    { text: '**안녕**, 세상 👋\n' },
    { tool: 'Read', input: { file_path: '한글 이름.md' }, id: 'one' },
    { tool: 'Glob', input: '{"pattern": "*', id: 'two' },
    { text: 'over' },
  ]);
  const pieces: string[] = [];
  const first = await ask(protocol, {}, piece => pieces.push(piece));
  // The signature of the thinking is not compared here, since toMatchObject looks only at the
  // fields that are named.
  expect(first).toMatchObject({
    complete: true,
    finishReason: protocol === 'anthropic' ? 'tool_use' : 'tool_calls',
    usage: { input: expect.any(Number), output: expect.any(Number) },
    blocks: [
      { type: 'thinking', text: '어디 보자, 파일이 둘이네' },
      { type: 'text', text: '**안녕**, 세상 👋\n' },
      { type: 'tool_use', id: 'one', name: 'Read', input: { file_path: '한글 이름.md' } },
      { type: 'tool_use', id: 'two', name: 'Glob', input: { _raw_arguments: '{"pattern": "*' } },
    ],
  });
  // More than one piece shows that the text was passed on while it arrived and not in one go at
  // the end.
  expect(pieces.length).toBeGreaterThan(1);

  // Both calls need a result, or the strict checks tested below would refuse the next request. The
  // blocks of the first answer go back unchanged for the same reason: a thinking block with a
  // foreign signature is turned down.
  const results = ['one', 'two'].map(id => ({ type: 'tool_result' as const, tool_use_id: id, content: 'x' }));
  const messages: ModelMessage[] = [
    user('go'),
    { role: 'assistant', content: first.blocks },
    { role: 'user', content: results },
  ];
  // Equal and not just matching, so nothing of the first answer may turn up again in the second.
  expect((await ask(protocol, { messages })).blocks).toEqual([{ type: 'text', text: 'over' }]);
});

/**
 * Steps of one answer and the fields the error must have. A refusal before the stream has streamed
 * false, and the 3 given as a number comes back as the text "3". Once text has arrived, streamed
 * is true and partial keeps what came.
 */
const failures: [Step[], object][] = [
  [[{ status: 429, retryAfter: 3 }], { status: 429, retryAfter: '3', streamed: false }],
  [[{ status: 529 }], { status: 529, body: expect.stringContaining('overloaded_error') }],
  [
    [{ text: 'so far' }, { error: 'overloaded_error', message: 'busy' }],
    { message: 'overloaded_error: busy', streamed: true, partial: [{ type: 'text', text: 'so far' }] },
  ],
  [[{ text: 'so far' }, { cut: true }], { streamed: true, partial: [{ type: 'text', text: 'so far' }] }],
  [[{ raw: 'data: {"type"' }], { message: 'unreadable stream event: {"type"' }],
];

test.each(failures)('%j fails the call', async (steps, expected) => {
  await start();
  // The inner list keeps the steps together as a single answer.
  server.script([steps]);
  await expect(ask('anthropic')).rejects.toMatchObject(expected);
});

test('an answer can end without its last events, and nobody has to wait for a slow one', async () => {
  await start();
  // With cut: 'end' the call succeeds and only says that it is not complete, whereas cut: true in
  // the table above makes it fail.
  server.script([
    [{ text: 'so far' }, { cut: 'end' }],
    [{ text: 'so' }, { wait: 600_000 }],
  ]);
  expect(await ask('anthropic')).toMatchObject({ complete: false, blocks: [{ text: 'so far' }] });
  let begun = () => {};
  // Resolves with the first piece of text, because begun is handed to ask as its onText.
  const streaming = new Promise<void>(resolve => {
    begun = resolve;
  });
  // The expectation is attached before anything is awaited. Otherwise the call could be rejected
  // by the close while nobody handles it.
  const slow = expect(ask('anthropic', {}, begun)).rejects.toMatchObject({ streamed: true });
  // Closing any earlier could end the call before its first text, and streamed would not be true.
  await streaming;
  // Has to come back without sitting out the long wait of the scripted answer.
  await server.close();
  await slow;
});

/**
 * Sends a request past the client, so that malformed ones get through as well. Without a body it
 * is a GET. The headers that /v1/messages needs are filled in, but a test can override them, for
 * example with an empty key.
 */
async function send(path: string, body?: unknown, headers: { [name: string]: string } = {}) {
  const response = await fetch(server.url + path, {
    method: body === undefined ? 'GET' : 'POST',
    headers:
      path === '/v1/messages' ? { 'x-api-key': 'k', 'anthropic-version': '2023-06-01', ...headers } : headers,
    body: body === undefined ? null : JSON.stringify(body),
  });
  return { status: response.status, text: await response.text() };
}

const call = (id: string) => ({ type: 'tool_use', id, name: 'Read', input: {} });
const result = (id: string) => ({ type: 'tool_result', tool_use_id: id, content: 'x' });
/**
 * Roles alternate by position, beginning with the user: turns('a', 'b', 'c') is user, assistant,
 * user. Dropping the first message therefore gives a conversation that an assistant opens.
 */
const turns = (...contents: unknown[]) => ({
  messages: contents.map((content, at) => ({ role: at % 2 === 0 ? 'user' : 'assistant', content })),
});

// Each row changes one thing in a request that is otherwise valid and names the complaint it
// should cause, or 200. A field set to undefined disappears from the JSON, which is how the rows
// with a missing field work.
test.each<[string, object, RegExp | 200]>([
  ['two user messages in a row', { messages: [...turns('a').messages, ...turns('b').messages] }, 200],
  ['a call with its result', turns('a', [call('1')], [result('1'), { type: 'text', text: 'b' }]), 200],
  ['no model', { model: undefined }, /model: Field required/],
  ['an unknown model', { model: 'other' }, /model: .*other/],
  ['no max_tokens', { max_tokens: undefined }, /max_tokens: Field required/],
  ['a huge max_tokens', { max_tokens: 1_000_000 }, /max_tokens: 1000000 > 64000/],
  ['no messages', { messages: [] }, /at least one message/],
  ['an assistant first', { messages: turns('a', 'b', 'c').messages.slice(1) }, /first message must use/],
  ['an empty message', turns('a', [], 'c'), /messages\.1: .*non-empty/],
  ['an empty text', turns([{ type: 'text', text: '' }]), /messages\.0\.content\.0: .*non-empty/],
  ['a blank text', turns([{ type: 'text', text: ' \n' }]), /non-whitespace/],
  ['a call without result', turns('a', [call('1')], 'b'), /without `tool_result` blocks.*: 1\./],
  ['one result of two', turns('a', [call('1'), call('2')], [result('1')]), /immediately after: 2\./],
  [
    'a result after text',
    turns('a', [call('1')], [{ type: 'text', text: 'b' }, result('1')]),
    /immediately after/,
  ],
  ['a late result', turns('a', [call('1')], 'b', 'c', [result('1')]), /without `tool_result` blocks/],
  ['a result without call', turns('a', 'b', [result('1')]), /unexpected `tool_use_id`/],
  [
    'two results of one call',
    turns('a', [call('1')], [result('1'), result('1')]),
    /unexpected `tool_use_id`/,
  ],
  ['an id used twice', turns('a', [call('1')], [result('1')], [call('1')], [result('1')]), /must be unique/],
  [
    'changed thinking',
    turns('a', [{ type: 'thinking', thinking: 'mine', signature: 'theirs' }], 'b'),
    /Invalid `signature`/,
  ],
  ['thinking at the end', turns('a', [{ type: 'redacted_thinking', data: 'x' }], 'b'), /final block/],
  ['an id with a dot', turns('a', [call('a.1')], [result('a.1')]), /id: String should match/],
  ['a tool name with a dot', { tools: [{ name: 'a.b', input_schema: { type: 'object' } }] }, /should match/],
])('strict about %s', async (_what, change, expected) => {
  await start();
  // The change is spread over this afterwards, so rows without messages of their own keep the
  // single message "a".
  const usual = { model: 'practice-1', max_tokens: 100, stream: true, ...turns('a') };
  const { status, text } = await send('/v1/messages', { ...usual, ...change });
  // The text serves as the message of the assertion, so a refusal that was not expected shows its
  // reason.
  if (expected === 200) return expect(status, text).toBe(200);
  expect(status).toBe(400);
  expect(JSON.parse(text)).toMatchObject({
    type: 'error',
    error: { type: 'invalid_request_error', message: expect.stringMatching(expected) },
  });
});

/**
 * The 8000 letters count as 2000 tokens, four to a token, so a window of 1999 is too small by just
 * one.
 */
const chat = {
  model: 'practice-mini',
  stream: true,
  messages: [{ role: 'user', content: 'a'.repeat(8000) }],
};
const messages = { ...chat, max_tokens: 9 };

// The columns are name, options, path, body, headers, status and pattern. The title prints the
// first three, which tells apart the rows that share a name but use another protocol.
test.each<[string, ModelServerOptions, string, unknown, { [name: string]: string }, number, RegExp]>([
  ['no key', {}, '/v1/messages', messages, { 'x-api-key': '' }, 401, /authentication_error/],
  [
    'another key',
    { key: 'new' },
    '/v1/chat/completions',
    chat,
    { authorization: 'Bearer old' },
    401,
    /invalid/,
  ],
  ['too long', { window: 1999 }, '/v1/messages', messages, {}, 400, /prompt is too long: 2000 tokens > 1999/],
  ['too long', { window: 1999 }, '/v1/chat/completions', chat, {}, 400, /context_length_exceeded/],
  ['too long', {}, '/api/chat', { ...chat, options: { num_ctx: 1999 } }, {}, 400, /available context size/],
  ['reasoning', {}, '/v1/chat/completions', { ...chat, reasoning_effort: 'low' }, {}, 400, /reasoning/],
  ['reasoning', {}, '/api/chat', { ...chat, think: 'low' }, {}, 400, /thinking/],
  ['another model', {}, '/api/chat', { ...chat, model: 'other' }, {}, 404, /not found/],
  [
    'a list',
    {},
    '/v1/models',
    undefined,
    { 'anthropic-version': '1', 'x-api-key': 'k' },
    200,
    /"first_id":"practice-1"/,
  ],
  ['a list', {}, '/v1/models', undefined, {}, 200, /"id":"practice-mini".*"context_length":32000/],
  ['a list', {}, '/api/tags', undefined, {}, 200, /"name":"practice-1:latest"/],
  ['nothing loaded', {}, '/api/ps', undefined, {}, 200, /^\{"models":\[\]\}$/],
  ['details', {}, '/api/show', { model: 'Practice-1:latest' }, {}, 200, /"vision".*num_ctx +200000/],
])('%s: %j %s', async (_what, options, path, body, headers, status, expected) => {
  await start(options);
  const answer = await send(path, body, headers);
  // The status is compared exactly and the text by its pattern, so a right message with a wrong
  // status fails too.
  expect(answer).toEqual({ status, text: expect.stringMatching(expected) });
});
