/*
 * Drives the models tab through a running engine and a local model server, with a map in place of
 * the credential store. A test starts its engine with the environment and settings it needs, sends
 * edits and probes as the page would, and compares the answers with the settings file, the stored
 * keys and the requests that the server received. Server and store are new for each test, and
 * afterEach closes the engine that start assigned.
 */
import { readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { type ModelServer, startModelServer } from '../../../../practice/model-server/server.ts';
import { TestEngine } from '../../../../testing/engine.ts';
import type { AccountModels } from '../../../shared/messages/host-records.ts';
import type { ModelsEdit } from '../../../shared/messages/page-requests.ts';
import type { EngineDeps } from '../../deps.ts';

let engine: TestEngine;
let provider: ModelServer;
let stored: Map<string, string>;
/**
 * The methods look up `stored` when they are called, so this one object follows the new map that
 * beforeEach puts there.
 */
const secrets: EngineDeps['secrets'] = {
  get: async name => stored.get(name) ?? null,
  set: async (name, value) => {
    if (value === null) stored.delete(name);
    else stored.set(name, value);
  },
};

beforeEach(async () => {
  stored = new Map();
  // The server takes this key; the cases that send 'wrong' rely on its refusal.
  provider = await startModelServer({ key: 'right' });
});
afterEach(async () => {
  await engine.close();
  await provider.close();
});

/**
 * An empty environment is the default, so that keys set on the computer that runs the tests cannot
 * change a result. A test can still pass its own, since deps are spread last.
 */
const start = async (deps: Partial<EngineDeps> = {}, settings: object = {}) => {
  engine = await TestEngine.start({ env: {}, secrets, ...deps }, settings);
};
const edit = (change: ModelsEdit) =>
  engine.ask({ type: 'modelsTab.edit', selected: 'practice-1', edit: change }, 'modelsTab.view');
/**
 * Reads the file itself, with the names as they are stored (base_url, env_key), so a view that
 * only looks right does not pass.
 */
const table = () => JSON.parse(readFileSync(join(engine.dataDir, 'settings.json'), 'utf8')).models;

test('a provider is added, changed and removed, and its key is never told', async () => {
  await start();
  const baseUrl = `${provider.url}/`;
  const probe = {
    type: 'provider.probe',
    probeId: 'p',
    preset: 'anthropic',
    baseUrl,
    key: ' right ',
  } as const;
  // The blanks around the key must be trimmed, or the server would refuse it. The size check after
  // it proves that a probe stores no key.
  const { models, error } = await engine.ask(probe, 'provider.probed');
  expect([models!.map(({ id }) => id), error]).toEqual([['practice-1', 'practice-mini'], null]);
  expect(stored.size).toBe(0);

  const found = { id: 'practice-1', contextWindow: 9_000, vision: true };
  // The id arrives as ' mine ' and is saved as 'mine', and the slash at the end of the address is
  // gone in the view. Group 0 belongs to the practice models, so the new address is group 1.
  const added = await edit({ op: 'add', preset: 'anthropic', baseUrl, key: ' right ', id: ' mine ', found });
  expect(added).toMatchObject({ error: null, notice: '모델을 추가했습니다: mine' });
  expect(added.view.groups[1]).toMatchObject({
    baseUrl: provider.url,
    protocol: 'anthropic',
    keyLabel: '자격 증명 관리자',
    keyVariable: 'ANTHROPIC_API_KEY',
    storedKey: true,
    rows: [{ id: 'mine', contextWindow: 9_000, vision: true, pricing: null }],
  });
  // The list of the page follows.
  await engine.until(() => {
    // The list is sent only after the edit has its answer, so it has to be waited for; findLast
    // takes the newest one.
    const rows = engine.outputs.findLast(output => output.type === 'models.rows');
    return rows?.models.some(({ id }) => id === 'mine');
  });
  // The key of an address serves the next probe.
  expect((await engine.ask({ ...probe, key: null }, 'provider.probed')).models).toHaveLength(2);

  // Null clears a value and a price of zero on both sides counts as none, so three of the four
  // fields vanish from the row. The 500 is written to the file although the view leaves it out.
  const blank = { contextWindow: null, autoCompactTokens: 500, vision: null, pricing: { in: 0, out: 0 } };
  const replaced = await edit({ op: 'replace', id: 'mine', ...blank });
  expect(replaced.notice).toBe('모델을 고쳤습니다: mine');
  // So few do not count.
  expect(replaced.view.groups[1]!.rows[0]!.autoCompactTokens).toBe(null);
  expect(table()[2]).toEqual({
    id: 'mine',
    provider: 'anthropic',
    protocol: 'anthropic',
    base_url: provider.url,
    env_key: 'ANTHROPIC_API_KEY',
    auto_compact_tokens: 500,
  });
  expect((await edit({ op: 'env', baseUrl, name: 'MINE' })).view.groups[1]!.keyVariable).toBe('MINE');
  expect((await edit({ op: 'key', baseUrl, protocol: 'anthropic', key: null })).view.groups[1]).toMatchObject(
    {
      storedKey: false,
      keyLabel: '없음',
    },
  );
  expect((await edit({ op: 'remove', id: 'mine' })).view.groups).toHaveLength(1);
  // Searches all that was ever sent to the page, and the table, for the key, so a leak in any
  // earlier step fails here.
  expect(JSON.stringify([engine.outputs, table()])).not.toContain('right');
});

test('the key of one provider is not for the address of another', async () => {
  // The variables belong to known services, while the address asked below is the practice server.
  await start({
    env: { ANTHROPIC_API_KEY: 'theirs', OPENAI_API_KEY: 'theirs', LITELLM_API_KEY: 'gateway' },
  });
  const baseUrl = provider.url;
  const probe = { type: 'provider.probe', probeId: 'p', baseUrl, key: null } as const;
  for (const preset of ['anthropic', 'openai', 'openai-compatible']) {
    const { error } = await engine.ask({ ...probe, preset }, 'provider.probed');
    expect([preset, error]).toEqual([preset, expect.stringContaining('키가 비어 있습니다')]);
  }
  // The error text alone would not show whether a key had gone out; the recorded requests do.
  expect(JSON.stringify(provider.requests)).not.toContain('theirs');

  const add = { op: 'add', baseUrl, key: 'right', found: null } as const;
  const added = await edit({ ...add, preset: 'anthropic', id: 'mine' });
  expect([added.notice, added.view.groups[1]!.keyLabel]).toEqual([
    '모델을 추가했습니다: mine',
    '자격 증명 관리자',
  ]);
  const inUse = (name: string) => expect.stringContaining(`지금은 환경 변수 ${name}의 키를 씁니다`);
  const named = { op: 'env', baseUrl, name: 'ANTHROPIC_API_KEY' } as const;
  // A key has been stored with the add, so naming a variable changes nothing yet and the notice
  // has to say so.
  expect((await edit(named)).notice).toContain('자격 증명 관리자의 키를 먼저 씁니다');
  const removed = await edit({ op: 'key', baseUrl, protocol: 'anthropic', key: null });
  expect(removed.notice).toEqual(inUse('ANTHROPIC_API_KEY'));
  // The stored key is gone by now. The pattern ends right after the name, so a further note would
  // fail it.
  expect((await edit(named)).notice).toMatch(/정했습니다: ANTHROPIC_API_KEY$/);

  const atGateway = { ...add, baseUrl: `${baseUrl}/v1` };
  // The path /v1 makes this an address of its own, hence group 2. For this preset the variable is
  // used even though a key was saved in the same edit.
  const first = await edit({ ...atGateway, preset: 'litellm', id: 'first' });
  expect(first.notice).toEqual(inUse('LITELLM_API_KEY'));
  const usual = { op: 'env', baseUrl: atGateway.baseUrl, name: null } as const;
  await edit(usual);
  const second = await edit({ ...atGateway, preset: 'openai-compatible', key: null, id: 'second' });
  expect(second.view.groups[2]!.keyLabel).toBe('환경 변수 LITELLM_API_KEY');
  // With the default names back, the two rows at one address take their keys from different
  // places, and the label names both.
  expect((await edit(usual)).view.groups[2]!.keyLabel).toBe('환경 변수 LITELLM_API_KEY, 자격 증명 관리자');
});

test('a model that moves to another server leaves its old key behind', async () => {
  // The old row carries both a key and a variable name; neither may turn up in the row that takes
  // its id at the new address.
  const old = { id: 'mine', provider: 'openai', base_url: 'http://old', key: 'old-key', env_key: 'OLD' };
  await start({}, { models: [old] });
  await edit({ op: 'add', preset: 'ollama', baseUrl: 'http://new', key: null, id: 'mine', found: null });
  expect(table()[0]).toEqual({ id: 'mine', provider: 'ollama', protocol: 'ollama', base_url: 'http://new' });
});

const model = { endpoint: 'http://keys', baseUrl: 'http://a', protocol: 'openai' as const };
/**
 * The endpoint marks it as a model of the sign-in, which is what the tab counts under signIn.
 */
const served: AccountModels['models'] = [{ id: 'served', ...model, contextWindow: 5, vision: null }];

test('what a broken settings file keeps from being saved is said in Korean', async () => {
  await start();
  // JSON that is cut off cannot be read, so the edit has to fail instead of writing over it.
  writeFileSync(join(engine.dataDir, 'settings.json'), '{ "models": [');
  const { error } = await edit({ op: 'remove', id: 'practice-1' });
  expect(error).toMatch(/^설정을 저장하지 못했습니다: settings.json could not/);
});

// The columns are the account shown, signedIn, server, the number of sign-in models and the number
// of table groups.
test.each([
  ['signedOut', false, null, 0, 0],
  ['organization', true, 'organization', 1, 0],
  ['personal', true, 'personal', 1, 1],
] as const)(
  '%s: what the tab shows, and who may change it',
  async (account, signedIn, server, signIn, groups) => {
    // With devModels on, a signed-out user would count as personal and the first case could not be
    // refused.
    await start({ devModels: false });
    const about = {
      signedIn,
      server,
      serverName: signedIn ? '우리 조직' : null,
      apiUrl: null,
      defaultModel: null,
    };
    engine.controller.setAccount({ type: 'host.account', models: signedIn ? served : [], ...about });
    const { view, error } = await edit({ op: 'remove', id: 'practice-mini' });
    expect(view).toMatchObject({ account, accountName: about.serverName });
    // The groups column doubles as a flag: where the table is shown, the programs are too, and the
    // edit is allowed.
    expect([view.claude !== null, view.wrappers.length]).toEqual(groups ? [true, 2] : [false, 0]);
    expect([view.signIn.length, view.groups.length]).toEqual([signIn, groups]);
    const refusal = '개인 계정으로 로그인해야 provider를 추가할 수 있습니다';
    // The table starts with two rows: the allowed removal leaves one, a refused one leaves both.
    expect([error, table().length]).toEqual(groups ? [null, 1] : [refusal, 2]);
  },
);

/**
 * Ends at the colon because the port differs from run to run.
 */
const refused = '엔드포인트 확인에 실패해 키를 저장하지 않았습니다: 127.0.0.1:';
const none = { key: null, found: null };

test.each<[{ preset: string; baseUrl?: string; key?: string }, string]>([
  [{ preset: 'x' }, '알 수 없는 종류입니다: x'],
  [{ preset: 'openai', baseUrl: 'ftp://a' }, 'base_url은 http:// 또는 https://로 시작해야 합니다.'],
  [{ preset: 'ollama', baseUrl: `http://${'a'.repeat(394)}` }, '400자 이내여야 합니다'],
  [{ preset: 'openai' }, '키가 비어 있습니다. 키를 넣으세요.'],
  [{ preset: 'openai', key: 'wrong' }, refused],
  [{ preset: 'openai', key: '비밀 키' }, '키에 한글처럼 보낼 수 없는 글자가 있습니다'],
])('the probe %j fails with a text that does not hold the key', async (request, problem) => {
  await start();
  const probe = { type: 'provider.probe', probeId: 'p', baseUrl: `${provider.url}/v1`, key: null } as const;
  const { models, error } = await engine.ask({ ...probe, ...request }, 'provider.probed');
  expect([models, error]).toEqual([null, expect.stringContaining(problem)]);
  if (request.key) expect(error).not.toContain(request.key);
});

test.each<[ModelsEdit, string]>([
  [
    { op: 'add', preset: 'openai', baseUrl: 'a', id: 'm', ...none },
    'base_url은 http:// 또는 https://로 시작해야 합니다.',
  ],
  [
    { op: 'replace', id: 'm', contextWindow: 1, autoCompactTokens: null, vision: null, pricing: null },
    '모델 표에 없습니다: m',
  ],
  [
    { op: 'env', baseUrl: 'http://a', name: 'my_key' },
    '환경 변수 이름이 맞지 않습니다: my_key (대문자, 예: MY_API_KEY)',
  ],
  [{ op: 'key', baseUrl: 'http://127.0.0.1:1', protocol: 'openai', key: 'wrong' }, refused],
])('the edit %j changes nothing', async (change, problem) => {
  await start();
  const before = table();
  const { error, notice } = await edit(change);
  expect([error, notice]).toEqual([expect.stringContaining(problem), null]);
  // The file and the store are both compared, since an edit can write to either.
  expect([table(), stored.size]).toEqual([before, 0]);
});
