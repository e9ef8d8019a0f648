import { expect, test } from 'vitest';
import { startModelServer } from '../../../practice/model-server/server.ts';
import { callModel } from './call.ts';
import type { ModelInfo, ModelMessage, ModelRequest } from './types.ts';

type Sent = { key: string | null; body: { [name: string]: unknown } };

/** A server that judges each request; null accepts it. */
function server(judge: (sent: Sent) => [status: number, body: string] | null) {
  const requests: Sent[] = [];
  const fetchImpl: typeof fetch = async (input, init) => {
    const key = new Headers(init?.headers).get('authorization')?.replace('Bearer ', '') ?? null;
    const sent = { key, body: JSON.parse(String(init?.body)) };
    requests.push(sent);
    const end = String(input).endsWith('/v1/messages') ? '{"type":"message_stop"}' : '[DONE]';
    const [status, body] = judge(sent) ?? [200, `data: ${end}\n\n`];
    return new Response(body, { status });
  };
  return { requests, fetchImpl };
}
const row = (more: Partial<ModelInfo> = {}): ModelInfo => ({
  id: 'm',
  baseUrl: 'http://host',
  key: 'old',
  own: true,
  ...more,
});
const request: ModelRequest = { system: '', messages: [], reasoning: { off: true, effort: null } };

test.each([
  ['anthropic', ''],
  ['openai', '/v1'],
  ['ollama', ''],
] as const)('a conversation with tools goes through in the protocol "%s"', async (protocol, path) => {
  const service = await startModelServer({ instant: true });
  try {
    const input = { path: '읽기.md' };
    service.script([
      [{ torn: true }, { thinking: '먼저 읽자' }, { text: '읽겠습니다' }, { tool: 'Read', input }],
      [{ text: '다 읽었습니다' }],
    ]);
    const model = row({ id: 'practice-1', baseUrl: service.url + path, protocol });
    const tools = [{ name: 'Read', description: 'reads a file', parameters: { type: 'object' } }];
    const messages: ModelMessage[] = [{ role: 'user', content: [{ type: 'text', text: '읽어 줘' }] }];
    const ask = () => callModel(model, { system: 'be brief', messages, tools });

    const { blocks, complete } = await ask();
    expect({ blocks, complete }).toMatchObject({
      blocks: [{ text: '먼저 읽자' }, { text: '읽겠습니다' }, { type: 'tool_use', name: 'Read', input }],
      complete: true,
    });
    const id = blocks.flatMap(block => (block.type === 'tool_use' ? block.id : [])).join();
    messages.push({ role: 'assistant', content: blocks });
    messages.push({ role: 'user', content: [{ type: 'tool_result', tool_use_id: id, content: '# 글' }] });
    expect(await ask()).toMatchObject({ blocks: [{ text: '다 읽었습니다' }], complete: true });
  } finally {
    await service.close();
  }
});

test('a conversation goes on with another service, and after a stop in the middle', async () => {
  const service = await startModelServer({ instant: true });
  try {
    const model = row({ id: 'practice-1', baseUrl: service.url, protocol: 'anthropic' });
    const thought = { type: 'thinking', text: 'hm', signature: 'of another service' } as const;
    const used = { type: 'tool_use', id: 'functions.Read:0', name: 'Read', input: {} } as const;
    const messages: ModelMessage[] = [
      { role: 'user', content: [{ type: 'text', text: 'a' }] },
      { role: 'assistant', content: [thought, used] },
      { role: 'user', content: [{ type: 'tool_result', tool_use_id: used.id, content: 'b' }] },
      { role: 'assistant', content: [thought] },
      { role: 'user', content: [{ type: 'text', text: 'c' }] },
    ];
    expect(await callModel(model, { system: '', messages })).toMatchObject({ complete: true });
    expect(service.requests).toHaveLength(2);
    const [, call, answer, next] = service.requests[1]?.body.messages ?? [];
    expect(call.content).toMatchObject([{ type: 'tool_use', id: 'functions_Read_0' }]);
    expect(answer.content).toMatchObject([{ tool_use_id: 'functions_Read_0' }]);
    expect(next.content).toEqual([{ type: 'text', text: 'c' }]);
  } finally {
    await service.close();
  }
});

test('a refused reasoning field is left out at once, and from then on for that model and address', async () => {
  const { requests, fetchImpl } = server(({ body }) =>
    'reasoning_effort' in body ? [400, 'Unsupported parameter: Reasoning_effort'] : null,
  );
  const efforts = () => requests.splice(0).map(({ body }) => body.reasoning_effort);
  await callModel(row(), request, { fetchImpl });
  expect(efforts()).toEqual(['none', undefined]);
  await callModel(row(), request, { fetchImpl });
  expect(efforts()).toEqual([undefined]);
  await callModel(row({ remote: 'other' }), request, { fetchImpl });
  expect(efforts()).toEqual(['none', undefined]);
});

test('a refusal that stays without the field was not about it', async () => {
  const { requests, fetchImpl } = server(() => [400, 'm-thinking: prompt is too long']);
  const model = row({ id: 'm-thinking' });
  for (let call = 0; call < 2; call += 1) {
    await expect(callModel(model, request, { fetchImpl })).rejects.toThrow('HTTP 400');
  }
  expect(requests.map(({ body }) => body.reasoning_effort)).toEqual(['none', undefined, 'none', undefined]);
});

test.each([
  ['another status', 500, {}],
  ['a protocol that sends no such field', 400, { protocol: 'anthropic' as const }],
])('%s is not tried again', async (_what, status, more) => {
  const { requests, fetchImpl } = server(() => [status, 'thinking']);
  await expect(callModel(row(more), request, { fetchImpl })).rejects.toThrow(`HTTP ${status}: thinking`);
  expect(requests).toHaveLength(1);
});

test('an answer limit that the service refuses is lowered at once, and from then on for that model', async () => {
  const { requests, fetchImpl } = server(({ body }) =>
    Number(body.max_tokens) > 8_192 ? [400, 'max_tokens: 64000 > 8192, which is the maximum for m'] : null,
  );
  const limits = () => requests.splice(0).map(({ body }) => body.max_tokens);
  const model = row({ protocol: 'anthropic', id: 'short' });
  await callModel(model, request, { fetchImpl });
  expect(limits()).toEqual([64_000, 8_192]);
  await callModel(model, request, { fetchImpl });
  await callModel(model, { ...request, maxTokens: 9 }, { fetchImpl });
  expect(limits()).toEqual([8_192, 9]);
});

test.each([
  [400, 'the valid range of max_tokens is [1, 8192]', 8_192],
  [400, '`max_tokens` (64,000) must be at most 32,000', 32_000],
  [400, 'model 4096: max_tokens is too large', null],
  [400, 'max_tokens: 64000 exceeds what is left of the context window of 32768', null],
  [400, 'input length and `max_tokens` exceed context limit: 50000 + 64000 > 100000', null],
  [422, 'max_tokens: 64000 > 8192', null],
])('a %i "%s" is answered with the limit %s', async (status, text, limit) => {
  const { requests, fetchImpl } = server(() => [status, text]);
  const model = row({ protocol: 'anthropic', id: text });
  await expect(callModel(model, request, { fetchImpl })).rejects.toThrow(`HTTP ${status}: ${text}`);
  const limits = requests.map(({ body }) => body.max_tokens);
  expect(limits).toEqual(limit === null ? [64_000] : [64_000, limit]);
});

test('a refused key is renewed once', async () => {
  const { requests, fetchImpl } = server(({ key }) => (key === 'new' ? null : [401, String(key)]));
  const tried = () => requests.splice(0).map(({ key }) => key);
  const stored = row({ renewKey: async stale => `${stale}` && 'new' });
  await callModel(stored, request, { fetchImpl });
  await callModel(stored, request, { fetchImpl });
  expect(tried()).toEqual(['old', 'new', 'new']);

  const cases: [Partial<ModelInfo>, string[]][] = [
    [{}, ['old']],
    [{ renewKey: async () => null }, ['old']],
    [{ renewKey: async stale => stale }, ['old']],
    [{ renewKey: () => Promise.reject(new Error('signed out')) }, ['old']],
    [{ renewKey: async () => 'newer' }, ['old', 'newer']],
    [{ getKey: async () => 'mine', renewKey: async stale => `${stale}2` }, ['mine', 'mine2']],
  ];
  for (const [more, keys] of cases) {
    await expect(callModel(row(more), request, { fetchImpl })).rejects.toThrow(`HTTP 401: ${keys.at(-1)}`);
    expect(tried()).toEqual(keys);
  }
});

test('calls without tools of a command-line model go to its side model', async () => {
  const { requests, fetchImpl } = server(() => null);
  const model = row({
    cli: { path: 'x', alias: 'x', directory: null, env: {} },
    side: row({ id: 'side' }),
  });
  await callModel(model, { ...request, tools: [] }, { fetchImpl });
  expect(requests).toMatchObject([{ body: { model: 'side' } }]);
  const tools = [{ name: 'Read', description: '', parameters: {} }];
  await expect(callModel(model, { ...request, tools }, { fetchImpl })).rejects.toMatchObject({
    name: 'ProviderError',
    message: 'claude wrapper: start: spawn x ENOENT',
  });
});
