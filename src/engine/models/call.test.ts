/*
 * Drives callModel through refusals, odd answers and stopped calls, and checks both what is sent
 * and what comes back. There are two doubles: server, a fetch that lets a judge accept or refuse
 * each request and records it, and the practice server, which has an address of its own and
 * answers from a script. Many tests make the same call twice: what was learned from a refusal has
 * to shorten the second one. That knowledge outlives a call and goes by model, so a test that
 * counts requests may be thrown off by a model id that another test has used.
 */
import { expect, onTestFinished, test, vi } from 'vitest';
import { startModelServer } from '../../../practice/model-server/server.ts';
import { callModel } from './call.ts';
import { isContextOverflow } from './failures.ts';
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
/**
 * No protocol is set. The tests that leave it so see fields such as reasoning_effort and image_url
 * in the body; the others name one in more.
 */
const row = (more: Partial<ModelInfo> = {}): ModelInfo => ({
  id: 'm',
  baseUrl: 'http://host',
  key: 'old',
  own: true,
  ...more,
});
/**
 * Asks for no reasoning, which goes out as reasoning_effort "none": a field that the judges below
 * can refuse.
 */
const request: ModelRequest = { system: '', messages: [], reasoning: { off: true, effort: null } };

test.each([
  ['anthropic', ''],
  ['openai', '/v1'],
  ['ollama', ''],
] as const)('a conversation with tools goes through in the protocol "%s"', async (protocol, path) => {
  const service = await startModelServer({ instant: true });
  try {
    const input = { path: '읽기.md' };
    // One list for each request: the first answer ends in a tool call, the second is given to its
    // result.
    service.script([
      [{ torn: true }, { thinking: '먼저 읽자' }, { text: '읽겠습니다' }, { tool: 'Read', input }],
      [{ text: '다 읽었습니다' }],
    ]);
    const model = row({ id: 'practice-1', baseUrl: service.url + path, protocol });
    const tools = [{ name: 'Read', description: 'reads a file', parameters: { type: 'object' } }];
    const messages: ModelMessage[] = [{ role: 'user', content: [{ type: 'text', text: '읽어 줘' }] }];
    // Reads messages when called, so the second call sends what is pushed in between.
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
    // Thoughts signed elsewhere do not survive: of the two requests, the second carries none of
    // them.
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
    // The fourth message held nothing but a thought and is gone, so "c" follows the tool result at
    // once.
    const [, call, answer, next] = service.requests[1]?.body.messages ?? [];
    // The call and its result have to change their id alike, or the result would belong to no
    // call.
    expect(call.content).toMatchObject([{ type: 'tool_use', id: 'functions_Read_0' }]);
    expect(answer.content).toMatchObject([{ tool_use_id: 'functions_Read_0' }]);
    expect(next.content).toEqual([{ type: 'text', text: 'c' }]);
  } finally {
    await service.close();
  }
});

test('a refused reasoning field is left out at once, and from then on for that model and address', async () => {
  // The refusal spells the field with a capital, so its name has to be found whatever the case.
  const { requests, fetchImpl } = server(({ body }) =>
    'reasoning_effort' in body ? [400, 'Unsupported parameter: Reasoning_effort'] : null,
  );
  const efforts = () => requests.splice(0).map(({ body }) => body.reasoning_effort);
  await callModel(row(), request, { fetchImpl });
  expect(efforts()).toEqual(['none', undefined]);
  await callModel(row(), request, { fetchImpl });
  expect(efforts()).toEqual([undefined]);
  // With another remote the model counts as a new one, and the field is tried again.
  await callModel(row({ remote: 'other' }), request, { fetchImpl });
  expect(efforts()).toEqual(['none', undefined]);
});

test('a server that is started anew may take images and more tools: that they were refused is soon forgotten', async () => {
  let takes = false;
  // The order of the judge gives the counts below. The first call meets three refusals, for
  // temperature, image and tools, and is accepted as the fourth request. A quarter of an hour
  // later the temperature is still left out, so only two refusals and three requests remain.
  const { requests, fetchImpl } = server(({ body }) => {
    if ('temperature' in body) return [400, 'temperature is not supported'];
    if (takes) return null;
    if (JSON.stringify(body).includes('image_url')) return [500, 'image input is not supported'];
    return (body.tools as object[]).length > 1 ? [400, 'too many tools, the maximum is 1'] : null;
  });
  const image = { type: 'image', media_type: 'image/png', data: 'AAAA' } as const;
  const whole: ModelRequest = {
    system: '',
    messages: [{ role: 'user', content: [image] }],
    tools: ['a', 'b'].map(name => ({ name, description: '', parameters: {} })),
    temperature: 0,
  };
  const model = row({ id: 'started anew' });
  /** How many requests it took, and whether the last one was whole, but for the temperature. */
  const ask = async () => {
    await callModel(model, whole, { fetchImpl });
    const sent = requests.splice(0);
    const { body } = sent.at(-1)!;
    expect(body).not.toHaveProperty('temperature');
    return [sent.length, JSON.stringify(body).includes('image_url') && (body.tools as object[]).length === 2];
  };
  expect([await ask(), await ask()]).toEqual([
    [4, false],
    [1, false],
  ]);
  vi.useFakeTimers({ toFake: ['Date'] });
  onTestFinished(() => void vi.useRealTimers());
  const later = () => vi.setSystemTime(Date.now() + 15 * 60_000);
  later();
  expect([await ask(), await ask()]).toEqual([
    [3, false],
    [1, false],
  ]);
  takes = true;
  later();
  expect(await ask()).toEqual([1, true]);
});

test.each([
  'qwen3-32b is not a multimodal model',
  "for 'role:user' the following must be satisfied[('messages.0.content' : value must be a string)]",
])('a model that answers a picture with "%s" gets the rest, and the user is told', async text => {
  const { requests, fetchImpl } = server(({ body }) =>
    JSON.stringify(body).includes('image_url') ? [400, text] : null,
  );
  const told: string[] = [];
  const image = { type: 'image', media_type: 'image/png', data: 'AAAA' } as const;
  const messages: ModelMessage[] = [{ role: 'user', content: [{ type: 'text', text: 'a' }, image] }];
  const options = { fetchImpl, onNotice: (notice: string) => told.push(notice) };
  // The text serves as the id too, so the second case does not profit from what the first one
  // learned.
  await callModel(row({ id: text }), { system: '', messages }, options);
  // The picture leaves a line of text in its place, and the content is one string, as the second
  // refusal demands.
  expect(requests[1]!.body.messages).toMatchObject([{ content: expect.stringMatching(/^a\n\n\[image om/) }]);
  expect(told).toEqual(['이 모델은 이미지를 받지 않아 이미지 1개를 빼고 보냈습니다']);
});

// The column most is the number of images the server takes; -1 refuses even a request without
// images. Halving rounds down: from 10 to 5, 2, 1 and 0. The last row is also a 413, but its body
// speaks of a rate limit, and it is sent only once.
test.each<[string, number, string, most: number, sent: number[]]>([
  ['much', 413, '<h1>413 Request Entity Too Large</h1>', 3, [10, 5, 2]],
  ['many', 400, 'Too much media: 0 document pages + 10 images > 4', 4, [10, 5, 2]],
  ['many for a small server', 400, 'At most 1 image(s) may be provided in one prompt.', 1, [10, 5, 2, 1]],
  ['much without any', 413, 'Request exceeds the maximum size', -1, [10, 5, 2, 1, 0]],
  // In a minute it takes them.
  ['much for this minute', 413, '{"error":{"type":"rate_limit_error"}}', -1, [10]],
])('images that are too %s are halved where that helps', async (what, status, text, most, sent) => {
  const count = (body: object) => JSON.stringify(body).split('"image_url":').length - 1;
  const { requests, fetchImpl } = server(({ body }) => (count(body) > most ? [status, text] : null));
  const images = [...Array(10)].map(
    () => ({ type: 'image', media_type: 'image/png', data: 'AAAA' }) as const,
  );
  const told: string[] = [];
  const options = { fetchImpl, onNotice: (notice: string) => told.push(notice) };
  const ask = () =>
    callModel(row({ id: what }), { system: '', messages: [{ role: 'user', content: images }] }, options);
  const counts = () => requests.splice(0).map(({ body }) => count(body));
  if (most < 0) {
    // Now a shorter conversation may help.
    expect(isContextOverflow(await ask().catch(error => error))).toBe(true);
    expect(counts()).toEqual(sent);
    return;
  }
  await ask();
  expect(counts()).toEqual(sent);
  expect(told.at(-1)).toContain(`이미지 중 ${10 - sent.at(-1)!}개를 빼고`);
  await ask();
  // The number that went through is where the next call starts.
  expect(counts()).toEqual(sent.slice(-1));
});

// The middle column is what the server looks for in the data: "largest?!" finds one image, "?!"
// two and "!" all three. A complaint about size takes out the longest data first, the others the
// newest image. In the fourth row each image is left out alone, which gives 2 three times, before
// two go together and 1 is left.
test.each<[string, refused: string, sent: number[]]>([
  ['image.source.base64: image exceeds 5 MB maximum: 5316740 bytes > 5242880 bytes', 'largest?!', [3, 2]],
  ['Could not process image', 'new?!', [3, 2]],
  ['You uploaded an unsupported image.', 'largest?!', [3, 2, 2]],
  // Each one alone was not the only one.
  ['Unable to process image', '?!', [3, 2, 2, 2, 1]],
  // It takes none.
  ['Unable to process input image', '!', [3, 2, 2, 2, 1, 0]],
])(
  'of the images of a conversation only that one is left out that is refused with "%s"',
  async (text, refused, sent) => {
    const count = (body: object) => JSON.stringify(body).split('"image_url":').length - 1;
    const { requests, fetchImpl } = server(({ body }) =>
      JSON.stringify(body).includes(refused) ? [400, text] : null,
    );
    const told: string[] = [];
    const options = { fetchImpl, onNotice: (notice: string) => told.push(notice), conversation: {} };
    const ask = async (images: string[]) => {
      const content = images.map(data => ({ type: 'image', media_type: 'image/png', data }) as const);
      const messages: ModelMessage[] = [{ role: 'user', content }];
      const again = async () => {
        await callModel(row({ id: text }), { system: '', messages }, options);
        return requests.splice(0).map(({ body }) => count(body));
      };
      return [await again(), await again()];
    };
    // The second call goes straight to the count that worked.
    expect(await ask(['old!', 'largest?!', 'new?!'])).toEqual([sent, sent.slice(-1)]);
    expect(new Set(told)).toEqual(new Set([expect.stringContaining('받지 않는 이미지를 빼고')]));
    // What was refused were those images, not images as such: new ones all go out, even after the
    // row where none was left.
    expect(await ask(['a', 'b', 'c'])).toEqual([[3], [3]]);
  },
);

// With 10 images just the refused one is missing; with 20, two others go along with it.
test.each([
  [10, 9],
  [20, 17],
])('of %i images an old one that is refused takes few others with it: %i are left', async (count, left) => {
  const { requests, fetchImpl } = server(({ body }) =>
    JSON.stringify(body).includes('1!') ? [400, 'Could not process image'] : null,
  );
  const content = [...Array(count).keys()].map(
    at => ({ type: 'image', media_type: 'image/png', data: at === 1 ? '1!' : `${at}` }) as const,
  );
  const messages: ModelMessage[] = [{ role: 'user', content }];
  await callModel(row({ id: `of ${count}` }), { system: '', messages }, { fetchImpl });
  expect(JSON.stringify(requests.at(-1)!.body).split('"image_url":').length - 1).toBe(left);
});

// The word that points to reasoning comes from the name of the model. Leaving the field out does
// not help, so nothing is remembered and the second call starts with "none" again.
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
  // The text would fit a refusal of the field, but the status, or a protocol that did not send it,
  // rules that out.
  const { requests, fetchImpl } = server(() => [status, 'thinking']);
  await expect(callModel(row(more), request, { fetchImpl })).rejects.toThrow(`HTTP ${status}: thinking`);
  expect(requests).toHaveLength(1);
});

test('an answer limit that the service refuses is lowered at once, and from then on for that model', async () => {
  // A missing max_tokens becomes NaN, which is not greater than anything, so it would be accepted.
  const { requests, fetchImpl } = server(({ body }) =>
    Number(body.max_tokens) > 8_192 ? [400, 'max_tokens: 64000 > 8192, which is the maximum for m'] : null,
  );
  const limits = () => requests.splice(0).map(({ body }) => body.max_tokens);
  const model = row({ protocol: 'anthropic', id: 'short' });
  await callModel(model, request, { fetchImpl });
  expect(limits()).toEqual([64_000, 8_192]);
  await callModel(model, request, { fetchImpl });
  // A limit below the learned one is sent as it is.
  await callModel(model, { ...request, maxTokens: 9 }, { fetchImpl });
  expect(limits()).toEqual([8_192, 9]);
});

// The third value is the limit that can be read from the refusal. Of a range the upper end counts,
// and thousands may have commas. Null stands where a number belongs to something else, such as the
// name of the model or the context window, and where the status is not 400; then nothing is sent
// again.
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
  // The same object goes into both calls: the second starts with the new key.
  const stored = row({ renewKey: async stale => `${stale}` && 'new' });
  await callModel(stored, request, { fetchImpl });
  await callModel(stored, request, { fetchImpl });
  expect(tried()).toEqual(['old', 'new', 'new']);

  // There is no second try without a renewed key that differs: null, the same key or a failed
  // renewal leave it at one request. In the last row getKey goes before the stored key, and its
  // key is the one handed to renewKey.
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

test('when the key can only not be renewed for want of a connection, the call has reached nobody', async () => {
  const { fetchImpl } = server(() => [401, 'old']);
  const renewKey = () => Promise.reject(new Error('cannot reach oru-api: fetch failed'));
  // Unlike another failure to renew, such as "signed out" above, this one hides the 401: the error
  // has no status and says that the call was not sent.
  const lost = { message: expect.stringContaining('cannot reach'), status: null, unsent: true };
  await expect(callModel(row({ renewKey }), request, { fetchImpl })).rejects.toMatchObject(lost);
});

// The test runner tells of failures that nobody hears.
test('whoever has stopped before a call hears nothing of a key that cannot be had', async () => {
  const getKey = () => Promise.reject(new Error('cannot reach oru-api: fetch failed'));
  const stopped = callModel(row({ getKey }), request, { signal: AbortSignal.abort() });
  await expect(stopped).rejects.toMatchObject({ aborted: true });
});

// A key like "ollama" is also an ordinary word in the message and is left readable; the other is
// masked wherever it stands.
test.each([
  ['sk-proj-0123456789', 'HTTP 401: Wrong key ***, not ***; ollama is off'],
  ['ollama', 'HTTP 401: Wrong key ollama, not ollama; ollama is off'],
])('an error that repeats the key %s says "%s"', async (key, message) => {
  const text = JSON.stringify({ error: { message: `Wrong key ${key}, not ${key}; ollama is off` } });
  const { fetchImpl } = server(() => [401, text]);
  const error = await callModel(row({ key }), request, { fetchImpl }).catch(error => error);
  expect(error).toMatchObject({ message, body: expect.not.stringContaining('sk-proj') });
  // Only the beginning of a long one is kept, and it may end within the key.
  const long = server(() => [500, `${'x'.repeat(4_080)}${key}`]);
  // The padding of 4,080 letters puts the key at the end of the text, and what is left of it must
  // be masked too.
  await expect(callModel(row({ key }), request, long)).rejects.toThrow(/x(?:\*\*\*|ollama)$/);
});

test('calls without tools of a command-line model go to its side model', async () => {
  const { requests, fetchImpl } = server(() => null);
  const model = row({
    cli: { path: 'x', alias: 'x', directory: null, env: {} },
    side: row({ id: 'side' }),
  });
  // An empty list counts as no tools. The later call with a tool starts the program "x" instead,
  // which does not exist, so the error names the failed start.
  await callModel(model, { ...request, tools: [] }, { fetchImpl });
  expect(requests).toMatchObject([{ body: { model: 'side' } }]);
  const tools = [{ name: 'Read', description: '', parameters: {} }];
  await expect(callModel(model, { ...request, tools }, { fetchImpl })).rejects.toMatchObject({
    name: 'ProviderError',
    message: 'claude wrapper: start: spawn x ENOENT',
  });
});

const said = (text: string): ModelMessage => ({ role: 'user', content: [{ type: 'text', text }] });
/**
 * Left out, properties is missing from the schema rather than empty; the tool Bare below depends
 * on it.
 */
const tool = (name: string, properties?: object, more: object = {}) => ({
  name,
  description: name,
  parameters: { type: 'object', ...(properties ? { properties } : {}), ...more },
});
const aside: Partial<ModelRequest> = {
  maxTokens: 99,
  temperature: 0,
  reasoning: { off: true, effort: null },
};
/**
 * These are 130 tools, with Agent as the last. Where 128 are taken, Agent is still there at index
 * 127, so two of the numbered ones have gone.
 */
const many = [...[...Array(129)].map((_, at) => tool(`mcp__a__${at}`, {})), tool('Agent', {})];

// The number is that of the requests in the first call: the 4 of the first row are three refusals
// and the request that is accepted. The second call has to manage with one. An undefined in the
// last column means that the field must be missing.
test.each<[string, Partial<ModelRequest>, requests: number, body: object]>([
  ['gpt-5', aside, 4, { max_completion_tokens: 99, temperature: undefined, reasoning_effort: 'minimal' }],
  ['gpt-5.6', { ...aside, tools: many.slice(0, 1) }, 3, { reasoning_effort: 'none', tools: [{}] }],
  ['gpt-4.1', aside, 1, { max_tokens: 99, temperature: 0, reasoning_effort: 'none' }],
  ['gpt-4.1', { tools: many }, 2, { tools: { length: 128, 127: { function: { name: 'Agent' } } } }],
  ['claude-haiku-4.5', { temperature: 0 }, 2, { max_tokens: 32_000, temperature: 0 }],
  ['claude-opus-4.7', aside, 2, { max_tokens: 99, temperature: undefined }],
  ['mistral-large', aside, 2, { stream_options: undefined, max_tokens: 99, temperature: 0 }],
  ['kimi-k2.5', aside, 2, { temperature: undefined }],
])('%s: what it refuses of %j is put right once and for all', async (id, more, count, body) => {
  const service = await startModelServer({ instant: true });
  try {
    const protocol = id.startsWith('claude') ? 'anthropic' : 'openai';
    const model = row({ id, baseUrl: service.url, protocol });
    const ask = () => callModel(model, { system: '', messages: [said('a')], ...more });
    await ask();
    expect(service.requests.splice(0)).toHaveLength(count);
    await ask();
    expect(service.requests).toHaveLength(1);
    // Only the fields that the table names are compared; one that was not sent becomes undefined
    // here.
    const sent = Object.keys(body).map(name => [name, service.requests[0]!.body[name]]);
    expect(Object.fromEntries(sent)).toMatchObject(body);
  } finally {
    await service.close();
  }
});

test('a service that takes no marks within messages gets none there', async () => {
  const { requests, fetchImpl } = server(({ body }) =>
    JSON.stringify(body.messages).includes('cache_control')
      ? [400, 'messages.0.content.0.cache_control: Extra inputs are not permitted']
      : null,
  );
  const messages = [said('a'), { ...said('b'), role: 'assistant' as const }, said('c')];
  for (let call = 0; call < 2; call += 1)
    await callModel(row({ protocol: 'anthropic' }), { system: '', messages }, { fetchImpl });
  const told = requests.map(({ body }) => JSON.stringify(body).split('cache_control').length - 1);
  // The first request has one mark in the messages and one elsewhere. After the refusal only the
  // latter stays, and the second call leaves the other out from the start.
  expect(told).toEqual([2, 1, 1]);
});

test('a limit that went into thinking is no limit any more', async () => {
  const service = await startModelServer({ instant: true });
  try {
    // The first answer ends at its limit with nothing but a thought, so the question is asked
    // again without a limit; the caller gets the second answer alone.
    service.script([[{ thinking: 'hm' }, { stop: 'length' }], { text: 'allow|fine' }]);
    const model = row({ id: 'deepseek-v4', baseUrl: service.url });
    const { blocks } = await callModel(model, { system: '', messages: [said('a')], maxTokens: 9 });
    expect(blocks).toEqual([{ type: 'text', text: 'allow|fine' }]);
    expect(service.requests.map(({ body }) => body.max_tokens)).toEqual([9, undefined]);
  } finally {
    await service.close();
  }
});

test.each([
  ['anthropic', 'claude-haiku-4.5'],
  ['openai', 'gpt-4.1'],
] as const)(
  'in the protocol "%s" odd schemas of tools are sent as services take them',
  async (protocol, id) => {
    const service = await startModelServer({ instant: true });
    try {
      const list = { type: 'array' };
      // With its brackets replaced, "filter[id]" would become "filter_id_", which the other
      // property is already called. So it goes out as "filter_id__2", in the properties and in
      // required.
      const find = tool('Find', { 'filter[id]': list, filter_id_: {} }, { required: ['filter[id]'] });
      // The model answers in the names it was sent; the caller gets back its own.
      service.script([{ tool: 'Find', input: { filter_id__2: [1], filter_id_: 2 } }]);
      const model = row({ id, baseUrl: service.url, protocol });
      const messages = [said('a')];
      const ask = () => callModel(model, { system: '', messages, tools: [tool('Bare'), find], maxTokens: 9 });
      const { blocks } = await ask();
      expect(blocks).toMatchObject([{ input: { 'filter[id]': [1], filter_id_: 2 } }]);
      const [call] = blocks;
      const answer = { type: 'tool_result', tool_use_id: (call as { id: string }).id, content: 'x' } as const;
      messages.push({ role: 'assistant', content: blocks }, { role: 'user', content: [answer] });
      await ask();
      expect(service.requests).toHaveLength(2);
      // The conversation now holds the names of the caller, and they are changed again in the same
      // way when it is sent.
      expect(JSON.stringify(service.requests[1]!.body.messages)).toContain('filter_id__2');
      expect(JSON.stringify(service.requests[1]!.body.tools)).toContain('"required":["filter_id__2"]');
    } finally {
      await service.close();
    }
  },
);

// The numbers count from 0, so the 1 in the first two texts means Odd, the second of three tools.
test.each([
  ['by its number', 'tools.1.custom.input_schema: JSON schema is invalid'],
  [
    'by its number among others',
    '* GenerateContentRequest.tools[0].function_declarations[1].parameters: odd',
  ],
  ['by its name', "Invalid schema for function 'Odd': no."],
])('a tool that is refused %s stays out, and the user is told', async (how, text) => {
  const { requests, fetchImpl } = server(({ body }) =>
    JSON.stringify(body.tools).includes('Odd') ? [400, text] : null,
  );
  const told: string[] = [];
  const tools = ['Read', 'Odd', 'Glob'].map(name => tool(name, {}));
  const options = { fetchImpl, onNotice: (notice: string) => told.push(notice) };
  await callModel(row({ id: how }), { system: '', messages: [], tools }, options);
  expect(requests.map(({ body }) => (body.tools as []).length)).toEqual([3, 2]);
  expect(told).toEqual(['이 모델이 받지 않는 도구는 빼고 보냈습니다: Odd']);
  // With Odd as the only tool, the refusal reaches the caller.
  const only = { system: '', messages: [], tools: tools.slice(1, 2) };
  await expect(callModel(row({ id: `${how} alone` }), only, { fetchImpl })).rejects.toThrow('HTTP 400');
});
