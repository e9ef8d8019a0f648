/*
 * Checks what is sent to Ollama and how its streamed answer is read back. The helper ask fills in
 * a bare model and an empty conversation, so a test states just what it changes. The helper read
 * feeds a new reader line by line and then takes its result, so an error thrown by a line comes
 * out of read itself. Both callbacks write into one list, with thinking in brackets, which makes
 * the order of the pieces visible.
 */
import { expect, test } from 'vitest';
import type { ModelInfo, ModelRequest } from '../types.ts';
import { OllamaStreamReader, ollamaRequest } from './ollama.ts';

const model: ModelInfo = { id: 'qwen', baseUrl: 'http://host/', protocol: 'ollama', key: null, own: true };
/**
 * Fields in more replace those of the request, and fields in row replace those of the model.
 */
const ask = (more: Partial<ModelRequest> = {}, row: Partial<ModelInfo> = {}) =>
  ollamaRequest({ ...model, ...row }, null, { system: '', messages: [], ...more });

test('a request names only what was set', () => {
  // toMatchObject lets further members pass, so the check of the body's keys below is what proves
  // that options, think and tools are left out.
  expect(ask()).toMatchObject({
    url: 'http://host/api/chat',
    headers: { Accept: 'application/x-ndjson' },
    body: { model: 'qwen', messages: [], stream: true },
  });
  // The window that a server reported is not asked of it again.
  expect(Object.keys(ask({}, { contextWindow: 8_192 }).body)).toEqual(['model', 'messages', 'stream']);
  // Temperature 0 is a real setting and has to reach the options, whereas a missing one does not.
  const full = ask(
    { maxTokens: 9, temperature: 0, reasoning: { off: true, effort: null } },
    { numCtx: 4_096 },
  );
  expect(full.body).toMatchObject({
    options: { num_predict: 9, temperature: 0, num_ctx: 4_096 },
    think: false,
  });
  expect(ask({ reasoning: { off: false, effort: 'high' } }).body).toMatchObject({ think: 'high' });
});

test('tool results carry their tool, and come before the text of their message', () => {
  // The second result names a call that no assistant message made, so it goes out without
  // tool_name. The texts on both sides of the results end up in one user message after them.
  const { messages } = ask({
    messages: [
      {
        role: 'assistant',
        content: [
          { type: 'text', text: 'a' },
          { type: 'tool_use', id: 'c', name: 'Read', input: { path: 'x' } },
        ],
      },
      {
        role: 'user',
        content: [
          { type: 'text', text: 'one' },
          { type: 'tool_result', tool_use_id: 'c', content: 'gone', is_error: true },
          { type: 'tool_result', tool_use_id: 'unknown', content: 'fine' },
          { type: 'image', media_type: 'image/png', data: 'AAAA' },
          { type: 'text', text: 'two' },
        ],
      },
    ],
  }).body;
  expect(messages).toEqual([
    {
      role: 'assistant',
      content: 'a',
      tool_calls: [{ id: 'c', function: { name: 'Read', arguments: { path: 'x' } } }],
    },
    { role: 'tool', content: 'Error: gone', tool_call_id: 'c', tool_name: 'Read' },
    { role: 'tool', content: 'fine', tool_call_id: 'unknown' },
    { role: 'user', content: 'one\ntwo', images: ['AAAA'] },
  ]);
});

function read(...lines: (object | string)[]) {
  const shown: string[] = [];
  const reader = new OllamaStreamReader({
    onText: piece => shown.push(piece),
    onThinking: piece => shown.push(`(${piece})`),
  });
  for (const line of lines) reader.line(typeof line === 'string' ? line : JSON.stringify(line));
  return { reader, shown, result: reader.result() };
}
/** A model that repeats itself without end. */
const deep = JSON.parse(`${'{"a":'.repeat(200)}1${'}'.repeat(200)}`);
/**
 * The fields in more sit beside function, which is where an id belongs; without one the reader has
 * to make it up.
 */
const call = (more: object, args: unknown) => ({ ...more, function: { name: 'Read', arguments: args } });

test('an answer is put together from its lines', () => {
  // The lone '\r' is blank after trimming and is skipped. The arguments then come as a record, as
  // JSON text, as text that is no record, as null, and as a too deep value in both forms.
  const { reader, shown, result } = read(
    '\r',
    { message: { content: '안녕', thinking: 'hm' } },
    { message: { tool_calls: [call({ id: 'a' }, { path: 'x' }), call({}, '{"path":"y"}')] } },
    {
      message: {
        tool_calls: [call({}, '[1]'), call({}, null), call({}, deep), call({}, JSON.stringify(deep))],
      },
    },
    { done: true, done_reason: 'stop', prompt_eval_count: 1200, eval_count: 80 },
  );
  expect(shown).toEqual(['(hm)', '안녕']);
  expect(reader.partial()).toEqual(result.blocks.slice(0, 2));
  // Made-up ids count the calls already read: the second call finds one before it and becomes
  // call_1. The reason is 'tool_calls' although the last line said 'stop', because calls outrank
  // it.
  expect(result).toEqual({
    blocks: [
      { type: 'thinking', text: 'hm' },
      { type: 'text', text: '안녕' },
      { type: 'tool_use', id: 'a', name: 'Read', input: { path: 'x' } },
      { type: 'tool_use', id: 'call_1', name: 'Read', input: { path: 'y' } },
      { type: 'tool_use', id: 'call_2', name: 'Read', input: { _raw_arguments: '[1]' } },
      { type: 'tool_use', id: 'call_3', name: 'Read', input: {} },
      { type: 'tool_use', id: 'call_4', name: 'Read', input: { _raw_arguments: '{…}' } },
      { type: 'tool_use', id: 'call_5', name: 'Read', input: { _raw_arguments: JSON.stringify(deep) } },
    ],
    usage: { input: 1200, output: 80 },
    finishReason: 'tool_calls',
    complete: true,
  });
});

test('without its last line an answer is not complete', () => {
  const text = { message: { content: 'half' } };
  // Text alone does not end an answer; it takes a line with done set to true.
  expect(read(text).result).toMatchObject({ complete: false, finishReason: null });
  expect(read(text, { done: true, done_reason: 'length' }).result).toMatchObject({
    complete: true,
    finishReason: 'length',
  });
});

// The last row shows the cut at 200 characters: '<html>' takes 6, which leaves 194 of the 300 x.
test.each([
  [{ error: 'model not found' }, 'ollama: model not found'],
  ['[1]', 'unreadable stream line: [1]'],
  [`<html>${'x'.repeat(300)}`, `unreadable stream line: <html>${'x'.repeat(194)}`],
])('%j ends the call', (line, message) => {
  expect(() => read(line)).toThrow(expect.objectContaining({ name: 'ProviderError', message, status: null }));
});
