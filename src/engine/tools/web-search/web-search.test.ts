/*
 * Runs web search inside a test engine: one test searches through the gateway of a signed-in
 * account, the other reads the settings view and changes stored keys. A local practice server
 * plays the gateway and records the path and key of the requests it gets, while a Map plays the
 * secret store. Servers and engines are closed through onTestFinished, so a failed expectation
 * leaves none of them running.
 */
import { expect, onTestFinished, test } from 'vitest';
import { startSearchServer } from '../../../../practice/search/server.ts';
import { TestEngine } from '../../../../testing/engine.ts';
import type { AccountModels } from '../../../shared/messages/host-records.ts';
import type { EngineDeps } from '../../deps.ts';

async function start(settings: object, deps: Partial<EngineDeps> = {}) {
  const engine = await TestEngine.start(deps, settings);
  onTestFinished(() => engine.close());
  return engine;
}

/**
 * Null makes a signed-out account without models. An address goes into both baseUrl and endpoint,
 * so the key asked for the endpoint names the same gateway that the search reaches.
 */
function account(gateway: string | null): AccountModels {
  const model = { id: 'gateway-1', baseUrl: gateway ?? '', endpoint: gateway ?? '' };
  return {
    type: 'host.account',
    models: gateway === null ? [] : [model as AccountModels['models'][number]],
    defaultModel: null,
    signedIn: gateway !== null,
    server: gateway === null ? null : 'personal',
    serverName: null,
    apiUrl: null,
  };
}

const searching = 'practice: [{"tool":"WebSearch","input":{"query":"oru"}},{"text":"Done."}]';

test('whoever is signed in can search with nothing set up, as often as the session allows', async () => {
  const gateway = await startSearchServer();
  onTestFinished(() => gateway.close());
  const engine = await start(
    { web_search: { tool: 'searxng' } },
    { requestKey: async endpoint => `key of ${endpoint}`, env: { ORU_WEB_SEARCH_MAX_PER_SESSION: '1' } },
  );
  const session = await engine.newSession('bypassPermissions');
  const search = async () => {
    const run = engine.run(session, searching);
    await run.done();
    return run.all('tool_end')[0]?.preview;
  };
  engine.controller.setAccount(account(gateway.url));
  expect(await search()).toContain('1. About oru');
  expect(gateway.requests).toEqual([{ path: '/v1/search/searxng', key: `key of ${gateway.url}` }]);
  // The environment allows one search per session, so the second in the same session gets the
  // used-up notice as its result.
  expect(await search()).toContain('exhausted (1/1)');

  // Signing out takes the tool away. After signing in again, the same session can search once more
  // although its single search was spent.
  engine.controller.setAccount(account(null));
  expect(await search()).toBe('unknown tool: WebSearch');
  engine.controller.setAccount(account(gateway.url));
  expect(await search()).toContain('1. About oru');
});

test('the settings show where each key comes from, and keep the one typed in', async () => {
  const stored = new Map<string, string | null>([['websearch-tavily', 'kept']]);
  const secrets = {
    get: async (name: string) => stored.get(name) ?? null,
    set: async (name: string, value: string | null) => {
      // Writing the relay key fails on purpose, so that the messages for saving and for clearing
      // can both be seen below.
      if (name === 'websearch-relay') throw new Error('잠김');
      stored.set(name, value);
    },
  };
  const engine = await start(
    { web_search: { provider: 'brave', api_key: 'in the file', max_per_session: 7 } },
    { secrets, env: { BRAVE_API_KEY: 'from outside' } },
  );
  const ask = { cwd: engine.folder };
  expect(await engine.ask({ type: 'webSearch.get', ...ask }, 'webSearch.view')).toMatchObject({
    error: null,
    view: {
      problem: null,
      maxPerSession: 7,
      layers: { provider: 'user', base_url: null },
      summary: 'Brave Search',
      keys: {
        brave: { stored: false, label: '환경 변수 BRAVE_API_KEY' },
        tavily: { stored: true, label: '자격 증명 관리자' },
        relay: { stored: false, label: '설정 파일' },
      },
      envBudget: null,
    },
  });
  const set = (provider: 'tavily' | 'relay', key: string | null) =>
    engine.ask({ type: 'webSearch.setKey', ...ask, provider, key }, 'webSearch.view');
  expect((await set('tavily', ' new ')).error).toBeNull();
  expect(stored.get('websearch-tavily')).toBe('new');
  // A key that cannot be sent is refused before the store is written, so the earlier value stays.
  expect((await set('tavily', '새 키')).error).toContain('한글처럼 보낼 수 없는');
  expect(stored.get('websearch-tavily')).toBe('new');
  expect((await set('relay', 'new')).error).toBe('키를 저장하지 못했습니다: 잠김');
  expect((await set('relay', null)).error).toBe('키를 지우지 못했습니다: 잠김');
});
