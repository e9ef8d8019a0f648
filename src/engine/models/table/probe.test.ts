import { expect, test } from 'vitest';
import { probeOllamaContext, probeOllamaVision } from './ollama-probe.ts';
import { probeModelList } from './probe.ts';
import { providerPresets, rowFromProbe } from './provider-presets.ts';

/** Answers by path; a number is a status, a text no JSON. */
function server(answers: { [path: string]: unknown }) {
  const seen: { url: string; headers: Headers }[] = [];
  const fetchImpl = async (url: URL | string, init?: RequestInit) => {
    seen.push({ url: String(url), headers: new Headers(init?.headers) });
    // Only the path is looked up, so a query such as `?limit=1000` does not change the answer.
    const answer = answers[new URL(url).pathname];
    // A path without an answer behaves like a server that cannot be reached.
    if (answer === undefined) throw new Error('refused');
    // This body never delivers anything and never ends, so code that waited for the text of an
    // error answer would hang the test.
    if (typeof answer === 'number') return new Response(new ReadableStream(), { status: answer });
    return new Response(typeof answer === 'string' ? answer : JSON.stringify(answer));
  };
  return { seen, fetch: fetchImpl as typeof fetch };
}

test('asks each protocol in its own way', async () => {
  // Each list mixes good entries with faulty ones: an empty id and a bare 5 are dropped, 9.5 is
  // cut to 9, and a `context_length` that is no number gives way to `context_window`. An empty
  // `name` falls back to `model`.
  const { seen, fetch } = server({
    '/v1/models': { data: [{ id: 'c', max_input_tokens: 9.5, capabilities: ['vision'] }, { id: '' }, 5] },
    '/x/models': {
      data: [{ id: 'o', context_length: 'x', context_window: 8, supports_vision: false }, { id: 'p' }],
    },
    '/api/tags': { models: [{ name: 'l' }, { name: '', model: 'q' }, {}] },
  });
  expect(await probeModelList('anthropic', ' HTTP://h/ ', null, fetch)).toEqual([
    { id: 'c', contextWindow: 9, vision: true },
  ]);
  expect(await probeModelList('openai', 'http://h/x', 'k', fetch)).toEqual([
    { id: 'o', contextWindow: 8, vision: false },
    { id: 'p', contextWindow: null, vision: null },
  ]);
  expect((await probeModelList('ollama', 'http://h', null, fetch)).map(({ id }) => id)).toEqual(['l', 'q']);
  const [anthropic, openai, ollama] = seen.map(({ headers }) => headers);
  // Without a key the anthropic request still carries an empty `x-api-key`, whereas the ollama one
  // has no `authorization` header at all.
  expect([anthropic?.get('x-api-key'), anthropic?.get('anthropic-version')]).toEqual(['', '2023-06-01']);
  expect([openai?.get('authorization'), ollama?.get('authorization')]).toEqual(['Bearer k', null]);
});

// A 403 normally means a refused key, but with an HTML body it has to be reported as a web page in
// the way.
test.each<[string, () => Promise<Response>, RegExp]>([
  [
    'a filter',
    async () => new Response('<html>', { status: 403, headers: { 'content-type': 'text/html' } }),
    /^모델 대신 웹페이지가 .*\(h answered HTTP 403\)$/,
  ],
  [
    'a certificate that has run out',
    async () => {
      // Node's `fetch` hides the reason in `cause`: its code decides the kind of failure, and its
      // message `old` ends up in the text.
      throw new TypeError('fetch failed', {
        cause: Object.assign(new Error('old'), { code: 'CERT_HAS_EXPIRED' }),
      });
    },
    /^서버의 인증서를 .*\(h: old\)$/,
  ],
])('%s is no wrong key and no wrong address', async (_, answer, message) => {
  await expect(probeModelList('openai', 'https://h', 'k', answer)).rejects.toThrow(message);
});

test('all pages of a long list are read', async () => {
  const asked: string[] = [];
  const fetch = async (url: URL | string) => {
    const { search } = new URL(url);
    asked.push(search);
    // Only the first answer announces more, so a probe that ignored `has_more` would ask a third
    // time.
    const first = asked.length === 1;
    return Response.json({ data: [{ id: first ? 'a' : 'b' }], has_more: first, last_id: first ? 'a' : 'b' });
  };
  const found = await probeModelList('anthropic', 'http://h', 'k', fetch as typeof globalThis.fetch);
  expect(found.map(({ id }) => id)).toEqual(['a', 'b']);
  expect(asked).toEqual(['?limit=1000', '?limit=1000&after_id=a']);
});

// The first two addresses are refused before any request, so their answers play no part. `[]` is
// valid JSON but no object, hence no model list. Of these cases only 403 may set `unauthorized`.
test.each([
  ['ftp://h', undefined, /^base_url은 http.* \(base_url must start with http:\/\/ or https:\/\/\)$/, false],
  ['http://h:x', undefined, /아닙니다 \(bad base_url: http:\/\/h:x\)$/, false],
  ['http://h:81', undefined, /^h:81 서버에 연결하지 못했습니다.*\(refused\)$/, false],
  ['http://h', 403, /^h 서버가 키를 받지 않았습니다.*\(h answered HTTP 403\)$/, true],
  ['http://h', 500, /^h 서버가 모델 목록을 주지 않았습니다.*\(h answered HTTP 500\)$/, false],
  ['http://h', '[]', /모델 목록이 아닙니다.*\(h: not a model list\)$/, false],
])('%s answering %j', async (address, answer, message, unauthorized) => {
  const { fetch } = server({ '/models': answer });
  await expect(probeModelList('openai', address, null, fetch)).rejects.toMatchObject({
    message: expect.stringMatching(message),
    unauthorized,
  });
});

// In turn: a running model wins and 4.5 is cut to 4; a status 500 from `/api/ps` still leads on to
// `/api/show`; a `num_ctx` of 0 is passed over and a local model's own length of 9 is not used; a
// cloud model, its suffix in any case, does use it.
test.each<[string, { [path: string]: unknown }, unknown]>([
  [
    'M',
    {
      '/api/ps': {
        models: [
          { name: 'x', context_length: 1 },
          { model: 'm:latest', context_length: 4.5 },
        ],
      },
    },
    [4, 'ollamaLoaded'],
  ],
  ['m', { '/api/ps': 500, '/api/show': { parameters: 'stop "a"\nnum_ctx   12\n' } }, [12, 'ollamaModelfile']],
  ['m', { '/api/show': { parameters: 'num_ctx 0', model_info: { 'a.context_length': 9 } } }, null],
  [
    'm:Cloud',
    { '/api/show': { model_info: { 'b.context_length': 8, 'a.context_length': 9 } } },
    [9, 'ollamaCloud'],
  ],
  ['m', {}, null],
])('the context size of %s', async (model, answers, expected) => {
  const found = await probeOllamaContext('http://h/', model, 'k', server(answers).fetch);
  expect(found && [found.size, found.source]).toEqual(expected);
});

test('whether an Ollama model sees', async () => {
  for (const [answer, vision] of [
    [{ capabilities: ['vision'] }, true],
    [{ capabilities: [] }, false],
    [{}, null],
    [500, null],
  ]) {
    expect(await probeOllamaVision('http://h', 'm', null, server({ '/api/show': answer }).fetch)).toBe(
      vision,
    );
  }
});

test('a found model takes over what the user set before', () => {
  // Index 2 is the `openai-compatible` preset and depends on the order of the presets. It has no
  // `envKey` of its own, so the K expected below can only come from the neighbour.
  const preset = providerPresets[2]!;
  const probed = { id: 'm', contextWindow: 5, vision: true };
  const before = {
    id: 'm',
    provider: 'openai',
    contextWindow: 9,
    vision: false,
    pricing: { in: 1, out: 2 },
  } as const;
  const neighbour = { id: 'n', provider: 'openai', baseUrl: 'http://H', envKey: 'K', key: 'k' } as const;
  const found = { id: 'm', provider: 'openai', protocol: 'openai', baseUrl: 'http://h' };
  expect(rowFromProbe('m', preset, 'http://h/ ', probed, [])).toEqual({
    ...found,
    contextWindow: 5,
    vision: true,
  });
  // What was set wins over what was probed, 9 over 5, and also `vision: false` over true.
  expect(rowFromProbe('m', preset, 'http://h/', probed, [before, neighbour])).toEqual({
    ...found,
    envKey: 'K',
    key: 'k',
    contextWindow: 9,
    vision: false,
    pricing: { in: 1, out: 2 },
  });
});
