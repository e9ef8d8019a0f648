/*
 * Runs the search tool and its providers against a local practice server, from the raw setting to
 * the text that the model reads. `server.fail` lines up failures for the next requests; after them
 * the server answers as usual. The transport has a clock that stands still and a pause that only
 * notes its length, so rate limits cost no real time. Most cases go through `configured` and
 * `search`, which turns a thrown error into text, so success and failure are compared in the same
 * way.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { type SearchServer, startSearchServer } from '../../../../practice/search/server.ts';
import type { ToolContext } from '../types.ts';
import { newSearchBudget } from './search-config.ts';
import { BraveSearchProvider, TavilySearchProvider } from './search-providers.ts';
import { retryWait, type SearchTransport } from './search-request.ts';
import { type webSearchTool, webSearchToolFromConfig } from './search-tool.ts';

/**
 * Server, list of waits and transport are made anew for each test, so a test may replace
 * `transport.fetch` without touching the next.
 */
let server: SearchServer;
let waits: number[];
let transport: SearchTransport;
beforeEach(async () => {
  server = await startSearchServer();
  waits = [];
  transport = {
    fetch,
    // Returns at once and only records how long the code wanted to wait.
    sleep: async ms => void waits.push(ms),
    // As no time passes on this clock, the time left in a chain stays at the full 30 seconds for
    // each tool.
    now: () => 0,
    userAgent: 'test',
  };
});
afterEach(() => server.close());

/**
 * Its controller is never aborted, so no case here is a cancelled search.
 */
const context = { signal: new AbortController().signal } as ToolContext;
const search = (tool: ReturnType<typeof webSearchTool>, query = 'oru') =>
  tool.run({ query }, context).catch(error => `failed: ${(error as Error).message}`);

/**
 * `stored` answers with the same key for any name. The relay points at the practice server, so a
 * setting without a provider reaches it with the key 'account'.
 */
function configured(settings: unknown, env: NodeJS.ProcessEnv = {}, stored: string | null = null) {
  return webSearchToolFromConfig({
    settings: settings as object,
    keys: { env, stored: async () => stored },
    relay: { baseUrl: server.url, key: async () => 'account' },
    budget: newSearchBudget(),
    transport,
  });
}

test('nothing set up: the relay of the sign-in server answers with the account key', async () => {
  expect(await search(configured(undefined))).toBe(
    '(via tavily)\n1. About oru\n   https://example.com/oru\n   What is known of oru.\n',
  );
  // One request shows that the chain ended with its first tool, and the path shows that '/v1' was
  // added to the address.
  expect(server.requests).toEqual([{ path: '/v1/search/tavily', key: 'account' }]);
  // An empty result is an answer, so it reads as a plain sentence without a line on the tool used.
  expect(await search(configured({ tool: 'searxng' }), 'nothing')).toBe('No results for "nothing".');
});

// Both classes take the server's address as their third argument in place of their usual origin.
// The query has a space and letters outside ASCII, so its encoding is tested on the way out and
// back.
test('both services answer in their own form', async () => {
  for (const Provider of [BraveSearchProvider, TavilySearchProvider]) {
    const provider = new Provider('secret', transport, server.url);
    const results = await provider.search('가 나', 5, context.signal);
    expect(results).toEqual([
      {
        title: 'About 가 나',
        url: 'https://example.com/%EA%B0%80%20%EB%82%98',
        snippet: expect.stringMatching(/^What is known of 가 나(\.| <here>\.)$/),
      },
    ]);
  }
  expect(server.requests.map(({ key }) => key)).toEqual(['secret', 'secret']);
});

/**
 * Given as the stored key. The providers chosen by name use it, while the cases with only `tool`
 * go to the relay with the account's key.
 */
const ownKey = 'search-0123456789';
const gateway = (message: string) => ({ error: { message, type: 'None', param: 'None', code: '500' } });
/**
 * Status 500 on purpose: the missing tool has to be recognised by the wording alone.
 */
const missing = { status: 500, body: gateway('Search tool x not found in router.search_tools') };
/**
 * Status 422 with this code must be told as a wrong key, not as a bad query.
 */
const invalid = { status: 422, body: { error: { code: 'SUBSCRIPTION_TOKEN_INVALID', detail: 'No.' } } };

// Columns are the name, the setting, the query, the failures lined up, and a part of the expected
// text. The first two rows line up no failure, so the refusal of 401 characters is the server's
// own. In the last row only the first tool fails, and the answer has to come from 'y'.
test.each<[string, unknown, string, { status: number; body: object }[], string]>([
  [
    'a query that is too long',
    { provider: 'brave' },
    'x'.repeat(401),
    [],
    'failed: websearch: brave: String should have at most 400 characters',
  ],
  [
    'one for the other service',
    { provider: 'tavily' },
    'x'.repeat(401),
    [],
    'failed: websearch: tavily: Query is too long. Max query length is 400 characters.',
  ],
  [
    'a wrong key',
    { provider: 'brave' },
    'a',
    [invalid],
    'failed: websearch: brave: invalid API key (HTTP 422)',
  ],
  [
    'a refusal that repeats the key',
    { provider: 'brave' },
    'a',
    [{ status: 400, body: { detail: `${ownKey} may not search` } }],
    'failed: websearch: brave: *** may not search',
  ],
  [
    'a gateway without the tool',
    { tool: 'x' },
    'a',
    [missing],
    'has no search tool "x" (needs LiteLLM 1.78.7+',
  ],
  [
    'a gateway without any tool',
    { tool: ['x', 'y'] },
    'a',
    [missing, missing],
    'has none of the search tools x, y (needs LiteLLM 1.78.7+',
  ],
  [
    'a gateway whose own key has ended, for one of its tools',
    { tool: ['x', 'y'] },
    'a',
    [{ status: 401, body: gateway('litellm.AuthenticationError: expired') }],
    '(via y)',
  ],
])('%s is told as the service tells it', async (_what, settings, query, failures, told) => {
  // A provider built from settings calls its real origin, so each request is sent to the practice
  // server with path and query unchanged. The real `fetch` is taken first, or the replacement
  // would call itself.
  const real = transport.fetch;
  transport.fetch = (address, init) => {
    const { pathname, search: question } = new URL(String(address));
    return real(server.url + pathname + question, init);
  };
  server.fail(...failures);
  expect(
    await search(configured({ max_per_session: 9, ...(settings as object) }, {}, ownKey), query),
  ).toContain(told);
});

// The limit of 2 is read from ' +2 '. The first search fails and costs nothing, the next two work,
// one of them with no results, and the fourth is turned away at 2/2.
test('only searches that worked use up the budget', async () => {
  const tool = configured({ tool: 'searxng' }, { ORU_WEB_SEARCH_MAX_PER_SESSION: ' +2 ' });
  server.fail({ status: 500 });
  expect(await search(tool)).toBe('failed: websearch: relay: HTTP 500 — continue without web search');
  await search(tool);
  await search(tool, 'nothing');
  expect(await search(tool)).toContain('Web search budget for this session is exhausted (2/2).');
});

// The first of three tools may take 30,000 / 3 = 10,000 ms. Moving the timers on by just that much
// ends its turn, and the second tool answers.
test('a tool that never answers leaves the others of its chain their time', async () => {
  // Only these two timers are faked, so the requests to the server still run for real.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  server.fail({ status: 0 });
  const found = search(configured(undefined));
  await vi.advanceTimersByTimeAsync(10_000);
  vi.useRealTimers();
  expect(await found).toContain('(via searxng)');
});

test('an answer out of all proportion does not fill the context', async () => {
  // The title is half a surrogate pair, which has to come out as the replacement character, and
  // the content is five times the limit of 4,000.
  const result = { title: '\ud83d', url: 'u', content: 'x'.repeat(20_000) };
  transport.fetch = async () => Response.json({ results: Array(100).fill(result) });
  // The service sends 100 results although 2 were asked for, so the cut on our side is what
  // counts.
  const found = await new TavilySearchProvider('secret', transport).search('a', 2, context.signal);
  expect(found).toEqual(Array(2).fill({ title: '\ufffd', url: 'u', snippet: 'x'.repeat(4_000) }));
  // 5,000,000 bytes are above the limit of 4,194,304, so this fails while reading, before any JSON
  // is parsed.
  transport.fetch = async () => new Response(new Uint8Array(5_000_000));
  const failing = new TavilySearchProvider('secret', transport).search('a', 2, context.signal);
  await expect(failing).rejects.toThrow('read response: response body exceeds 4194304 bytes');
});

test('a rate limit is waited out once, and then told', async () => {
  const tool = configured({ tool: 'searxng' });
  server.fail({ status: 429, headers: { 'retry-after': '120' } });
  expect(await search(tool)).toContain('1. About oru');
  // 120 seconds are cut to the longest wait, and a single entry shows that there was only one
  // pause.
  expect(waits).toEqual([30_000]);
  // Two in a row use up both attempts of a single tool, which ends in the quota message.
  server.fail({ status: 429 }, { status: 429 });
  expect(await search(tool)).toContain('quota or rate limit — do not retry now');
});

// Columns are the name, the setting, the environment, the stored key, the statuses lined up, and a
// part of the expected text. A fixed key stops at the first 401, so only tavily is listed, while
// 404, 500 and 403 let the chain run to its end. The rows without a status fail on the settings,
// before any request.
test.each<[string, unknown, NodeJS.ProcessEnv, string | null, number[], string]>([
  [
    'the account key is refused',
    { tool: 'a' },
    {},
    null,
    [401],
    'the search key was rejected — sign in again',
  ],
  [
    'a fixed key ends the chain',
    { provider: 'relay' },
    {},
    'own',
    [401],
    'no search tool answered (tavily: HTTP 401)',
  ],
  [
    'the chain goes on',
    undefined,
    {},
    null,
    [404, 500, 403],
    'no search tool answered (tavily: HTTP 404; searxng: HTTP 500; duckduckgo: HTTP 403)',
  ],
  [
    'no key',
    { provider: 'brave' },
    {},
    null,
    [],
    'brave provider requires an API key — set the BRAVE_API_KEY',
  ],
  ['an unknown name', { provider: 'other' }, {}, null, [], 'unknown provider "other"'],
  ['a text for settings', 'x', {}, null, [], 'websearch: web_search must be an object'],
])('%s', async (_name, settings, env, stored, statuses, problem) => {
  server.fail(...statuses.map(status => ({ status })));
  expect(await search(configured(settings, env, stored))).toContain(problem);
});

// The clock stands at 10,000 ms: a reset at second 12 leaves 12,000 - 10,000 = 2,000, and one in
// the past gives 0. The date form cannot be read and falls back to 5,000.
test.each([
  [{ 'retry-after': '3' }, 3_000],
  [{ 'x-ratelimit-reset': '12' }, 2_000],
  [{ 'x-ratelimit-reset': '-5' }, 0],
  [{ 'retry-after': 'Wed, 21 Oct 2015 07:28:00 GMT' }, 5_000],
])('%j waits %i ms', (headers, ms) => {
  expect(retryWait(new Headers(headers as Record<string, string>), 10_000)).toBe(ms);
});
