/*
 * Checks the request for an OpenAI-compatible service and the reading of its event stream. The
 * helper ask builds a request with a fixed model and key. On the reading side, piece wraps a delta
 * as the service would, part does so for a fragment of a tool call, and read sends such chunks
 * through a new reader. As read also asks for the result, a throw from a line or from the result
 * looks the same to a test.
 */
import { expect, test } from 'vitest';
import type { ModelInfo, ModelRequest } from '../types.ts';
import { OpenAiStreamReader, openAiRequest } from './openai.ts';

/**
 * Two slashes at the end and a remote name that differs from the id: the address must lose the
 * slashes, and the body must carry 'gpt', not 'mine'.
 */
const model: ModelInfo = { id: 'mine', remote: 'gpt', baseUrl: 'http://host/v1//', key: null, own: true };
const ask = (more: Partial<ModelRequest> = {}) =>
  openAiRequest(model, 'k', { system: '', messages: [], ...more });

test('a request names only what was set', () => {
  expect(ask()).toMatchObject({
    url: 'http://host/v1/chat/completions',
    headers: { Accept: 'text/event-stream', Authorization: 'Bearer k' },
  });
  const bare = { model: 'gpt', messages: [], stream: true, stream_options: { include_usage: true } };
  // Reasoning that is neither off nor given an effort adds nothing; toEqual would fail on an extra
  // member with a value.
  expect(ask({ reasoning: { off: false, effort: null } }).body).toEqual(bare);
  const parameters = { type: 'object' };
  // Off is set together with an effort to show which wins: the body says 'none', not 'high'.
  const full = ask({
    system: 'be brief',
    maxTokens: 9,
    temperature: 0.5,
    reasoning: { off: true, effort: 'high' },
    tools: [{ name: 'Read', description: 'reads', parameters }],
  });
  expect(full.body).toEqual({
    ...bare,
    messages: [{ role: 'system', content: 'be brief' }],
    tools: [{ type: 'function', function: { name: 'Read', description: 'reads', parameters } }],
    max_tokens: 9,
    temperature: 0.5,
    reasoning_effort: 'none',
  });
});

test('a message becomes what its roles are, and those of one role become one', () => {
  // The thinking block has no from, so it does not count as the service's own and is not sent
  // back. The text after the tool call joins the text before it, since a message has one content
  // beside its calls.
  const { messages } = ask({
    messages: [
      {
        role: 'assistant',
        content: [
          { type: 'thinking', text: 'hm' },
          { type: 'text', text: 'a' },
          { type: 'tool_use', id: 'c', name: 'Read', input: { path: 'x' } },
          { type: 'text', text: 'b' },
        ],
      },
      {
        role: 'user',
        content: [
          { type: 'text', text: 'one' },
          { type: 'tool_result', tool_use_id: 'c', content: 'gone', is_error: true },
          { type: 'text', text: 'two' },
        ],
      },
      {
        role: 'user',
        content: [
          { type: 'text', text: 'one' },
          { type: 'image', media_type: 'image/png', data: 'AAAA' },
          { type: 'text', text: 'two' },
        ],
      },
    ],
  }).body;
  // The failed result goes out as plain 'gone', without the 'Error: ' that the Ollama request
  // adds. The first user message alone would be the string 'one\n\ntwo'; the next one has an image
  // and is a list of parts. Merging the two turns the string into a part as well, which makes
  // four.
  expect(messages).toEqual([
    {
      role: 'assistant',
      content: 'ab',
      tool_calls: [{ id: 'c', type: 'function', function: { name: 'Read', arguments: '{"path":"x"}' } }],
    },
    { role: 'tool', tool_call_id: 'c', content: 'gone' },
    {
      role: 'user',
      content: [
        { type: 'text', text: 'one\n\ntwo' },
        { type: 'text', text: 'one' },
        { type: 'image_url', image_url: { url: 'data:image/png;base64,AAAA' } },
        { type: 'text', text: 'two' },
      ],
    },
  ]);
});

/**
 * Strings go in as they are, for comments, torn data and the end mark. Objects become data lines
 * with a trailing '\r', as left over when a stream with CRLF is split at '\n'.
 */
function read(...chunks: (object | string)[]) {
  const shown: string[] = [];
  const reader = new OpenAiStreamReader({
    onText: piece => shown.push(piece),
    onThinking: piece => shown.push(`(${piece})`),
  });
  for (const chunk of chunks)
    reader.line(typeof chunk === 'string' ? chunk : `data: ${JSON.stringify(chunk)}\r`);
  return { reader, shown, result: reader.result() };
}
const piece = (delta: object, finish_reason: string | null = null) => ({
  choices: [{ delta, finish_reason }],
});

test('an answer is put together from its pieces', () => {
  // The comment and the torn JSON must pass without an error. Where one delta has both
  // reasoning_content and reasoning, the first is used; reasoning counts when it stands alone.
  // Call 1 arrives before call 0, and the arguments of call 0 come in two pieces, the second with
  // an empty id that must not replace 'a'.
  const { reader, shown, result } = read(
    ': a comment',
    'data: {torn',
    piece({ role: 'assistant', content: '' }),
    piece({ reasoning_content: 'h', reasoning: 'ignored' }),
    piece({ reasoning: 'm' }),
    piece({ content: '안녕' }),
    piece({ tool_calls: [{ index: 1, function: { name: 'List', arguments: '' } }] }),
    piece({ tool_calls: [{ index: 0, id: 'a', function: { name: 'Read', arguments: '{"path"' } }] }),
    piece({ tool_calls: [{ index: 0, id: '', function: { arguments: ':"x"}' } }] }),
    piece({}, 'tool_calls'),
    {
      choices: [],
      usage: {
        prompt_tokens: 900,
        completion_tokens: 7,
        prompt_tokens_details: { cached_tokens: 0 },
        prompt_cache_hit_tokens: 300,
      },
    },
    { choices: [], usage: { completion_tokens: 8 } },
    'data: [DONE]\r',
  );
  expect(shown).toEqual(['(h)', '(m)', '안녕']);
  expect(reader.done).toBe(true);
  expect(reader.partial()).toEqual(result.blocks.slice(0, 2));
  // Calls are sorted by index, not by arrival, and the one without an id is named after its index.
  // Empty arguments become an empty record. The later usage changes the output to 8 but leaves the
  // input at 900, and the cache count is 300 although cached_tokens says 0.
  expect(result).toEqual({
    blocks: [
      { type: 'thinking', text: 'hm' },
      { type: 'text', text: '안녕' },
      { type: 'tool_use', id: 'a', name: 'Read', input: { path: 'x' } },
      { type: 'tool_use', id: 'call_1', name: 'List', input: {} },
    ],
    usage: { input: 900, output: 8, cacheRead: 300 },
    finishReason: 'tool_calls',
    complete: true,
  });
});

/**
 * JSON.stringify leaves out undefined members, so an undefined index, id or name is really absent
 * from the line.
 */
const part = (index: number | undefined, id: string | undefined, name?: string, input = '') =>
  piece({ tool_calls: [{ index, id, function: { name, arguments: input } }] });

// A new id starts a new call even under an index already in use, and a piece without an id
// continues the latest call. A repeated id and name must neither start another call nor be
// appended twice.
test.each([
  [
    'gives each call the same index',
    [part(0, 'a', 'Read', '{"x":1}'), part(0, 'b', 'Glob', '{"y":'), part(0, undefined, undefined, '2}')],
  ],
  [
    'repeats id and name in each piece',
    [part(0, 'a', 'Read', '{"x"'), part(0, 'a', 'Read', ':1}'), part(1, 'b', 'Glob', '{"y":2}')],
  ],
  [
    'counts no calls',
    [
      part(undefined, 'a', 'Read', '{"x":'),
      part(undefined, undefined, undefined, '1}'),
      part(undefined, 'b', 'Glob', '{"y":2}'),
    ],
  ],
])('a service that %s calls two tools', (_what, chunks) => {
  expect(read(...chunks).result.blocks).toEqual([
    { type: 'tool_use', id: 'a', name: 'Read', input: { x: 1 } },
    { type: 'tool_use', id: 'b', name: 'Glob', input: { y: 2 } },
  ]);
});

test('an answer in parts has its thinking and its text', () => {
  // Content can be a list of parts instead of a string, and the thinking part holds a list of its
  // own, two levels down.
  const thinking = [{ type: 'thinking', thinking: [{ type: 'text', text: 'hm' }] }];
  const { shown, result } = read(
    piece({ content: thinking }),
    piece({ content: [{ type: 'text', text: 'so' }] }),
  );
  expect(shown).toEqual(['(hm)', 'so']);
  expect(result.blocks).toEqual([
    { type: 'thinking', text: 'hm' },
    { type: 'text', text: 'so' },
  ]);
});

// The pieces of a refusal are joined and put after the message, giving 'I will not.' A
// content_filter end is a refusal too, even though text came before it.
test.each([
  [
    [piece({ refusal: 'I will ' }), piece({ refusal: 'not.' }, 'stop')],
    /^모델이 답하기를 거절했습니다.*: I will not\.$/,
  ],
  [[piece({ content: 'so' }, 'content_filter')], /거절했습니다.*요청하세요$/],
])('a refusal is none of the usual ends', (chunks, message) => {
  expect(() => read(...chunks)).toThrow(message);
});

// An empty finish reason is no end. A real reason or the [DONE] mark is enough without the other.
test.each([
  ['broken off', [piece({ content: 'a' }, '')], false],
  ['with a reason', [piece({ content: 'a' }, 'stop')], true],
  ['with the end mark alone', [piece({ content: 'a' }), 'data: [DONE]'], true],
])('an answer %s', (_what, chunks, complete) => {
  // Without a usage chunk the counts stay 0.
  expect(read(...chunks).result).toMatchObject({ complete, usage: { input: 0, output: 0 } });
});

// The label is the error's type, else its code, else 'error'. An error that is a plain string is
// itself the message, and an empty record gets 'provider error'.
test.each([
  [{ error: { type: 'server_error', message: 'overloaded' } }, 'server_error: overloaded'],
  [{ error: { code: 502, message: 'upstream' } }, '502: upstream'],
  [{ error: 'no memory' }, 'error: no memory'],
  [{ error: {} }, 'error: provider error'],
])('%j ends the call', (chunk, message) => {
  // The first chunk has error set to null, which must not end the call; the second one does.
  expect(() => read({ error: null }, chunk)).toThrow(
    expect.objectContaining({ name: 'ProviderError', message, status: null }),
  );
});
