/*
 * Runs a `ModelCatalog` on a real settings file in a temporary directory, with keys, environment
 * and model server replaced by fakes. Most tests feed it the same model table and the same account
 * models, whose ids and addresses partly collide, and then read the merged list back through
 * `settings`. The account is passed to `setAccount` before the list is read, because its kind
 * decides whether the table counts at all. The other tests cover window detection and the search
 * for a key by address or id.
 */
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { AccountModel } from '../../../shared/messages/host-records.ts';
import { pickModel } from '../../settings/engine-settings.ts';
import { ModelCatalog, type ModelCatalogDeps } from './model-catalog.ts';

let dataDir: string;
beforeEach(() => {
  dataDir = mkdtempSync(join(tmpdir(), 'oru-catalog-'));
});
afterEach(() => rmSync(dataDir, { recursive: true }));

/**
 * The settings file is written before the catalog is built. `deps` is spread last, so a test can
 * replace any default.
 */
function catalog(settings: object, deps: Partial<ModelCatalogDeps> = {}) {
  writeFileSync(join(dataDir, 'settings.json'), JSON.stringify(settings));
  return new ModelCatalog({
    dataDir,
    devModels: false,
    env: {},
    managedFile: null,
    // Unless a test brings its own fetch, detection gets a failed answer and no request leaves the
    // machine.
    modelFetch: async () => new Response('', { status: 500 }),
    changed: () => {},
    ...deps,
  });
}

const server = (id: string, baseUrl = 'http://account/'): AccountModel => ({
  id,
  baseUrl,
  endpoint: 'http://keys',
  protocol: 'openai',
  contextWindow: null,
});
/**
 * `same` differs from the account's address only in case and the final slash, so the two count as
 * one server. `clash` shares just its id with an account model, and `bad` has no scheme.
 */
const table = [
  {
    id: 'same',
    provider: 'anthropic',
    base_url: 'HTTP://account',
    pricing: { in: 1, out: 2 },
    context_window: 7,
  },
  { id: 'clash', provider: 'ollama', base_url: 'http://mine/', context_window: 32_768, key: 'k' },
  { id: 'bad', provider: 'openai', base_url: 'mine' },
];
/**
 * The second `only` has another address but the same id, and adds no second entry to the list.
 */
const account = [server('same'), server('clash'), server('only'), server('only', 'http://twice')];

// An unknown kind of server is treated like an organisation: the table is ignored, even with
// `devModels` on in the organisation's case.
test.each([
  ['signed out', false, null, false, []],
  ['signed out, development', false, null, true, ['same', 'clash']],
  ['an organisation', true, 'organization', true, ['same', 'clash', 'only']],
  ['a server of unknown kind', true, null, false, ['same', 'clash', 'only']],
  ['a personal account', true, 'personal', false, ['same', 'clash', 'oru/clash', 'only']],
] as const)('%s', (_, signedIn, kind, devModels, ids) => {
  const models = catalog({ models: table }, { devModels });
  const record = {
    models: signedIn ? account : [],
    defaultModel: signedIn ? 'clash' : null,
    signedIn,
    server: kind,
  };
  const notice = models.setAccount(record);
  const { settings } = models.settings(null);
  expect(settings.models.map(({ id }) => id)).toEqual(ids);

  const personal = kind === 'personal';
  const own = personal || (!signedIn && devModels);
  // The broken row is reported only where the table is in use.
  expect(settings.modelErrors).toEqual(
    own ? ['모델 표: model bad: base_url must start with http:// or https://'] : [],
  );
  // The account's default follows its model through the renaming, so `clash` becomes `oru/clash`
  // and does not select the table's row.
  expect(settings.model).toBe(personal ? 'oru/clash' : signedIn ? 'clash' : undefined);
  expect(notice).toEqual(personal ? expect.stringMatching(/로그인 키로 씁니다: same$/) : null);
  // The same record a second time brings no second notice.
  expect(models.setAccount(record)).toBe(null);
});

test('resolves each kind of model for its call', async () => {
  // The fake key spells out its arguments, so the result shows which endpoint was asked and which
  // stale key was handed over.
  const requestKey = vi.fn(async (endpoint: string, stale: string | null) => `${endpoint} ${stale}`);
  const cli = { path: '/claude', alias: '', label: '', note: '' };
  const wrapper = { name: 'codex', path: '/codex', model: 'q', base: 'http://o', rowId: 'clash' } as const;
  const program = { row: null, baseUrl: '' };
  const models = catalog(
    { models: table, model: 'clash', auto_memory: { enabled: true } },
    {
      requestKey,
      remoteGuard: () => true,
      // The second program takes the id of a table row and gets no entry of its own: the list ends
      // after six models.
      commandLineModels: () => [
        { ...program, id: 'cli', protocol: 'anthropic', cli },
        { ...program, id: 'clash', protocol: 'anthropic', cli },
        { ...program, id: 'wrapped', protocol: 'ollama', wrapper },
      ],
    },
  );
  models.setAccount({ models: account, defaultModel: null, signedIn: true, server: 'personal' });
  const { settings } = models.settings(dataDir);
  const [same, clash, renamed, only, claude, codex, ...rest] = settings.models;
  expect(rest).toEqual([]);

  expect(same).toMatchObject({ own: false, priceIn: 1, contextWindow: 7, windowSource: 'table' });
  expect(same?.baseUrl).toBe('http://account/');
  expect(await same?.getKey?.()).toBe('http://keys null');
  expect(await same?.renewKey?.('old')).toBe('http://keys old');
  // The window of an own Ollama row is also passed on as `numCtx`.
  expect(clash).toMatchObject({ baseUrl: 'http://mine', protocol: 'ollama', numCtx: 32_768, own: true });
  expect(renamed).toMatchObject({ id: 'oru/clash', remote: 'clash', own: false });
  expect(only?.numCtx).toBe(undefined);
  // `callModel` sends requests without tools to `side`, so a command-line model needs one.
  expect(claude).toMatchObject({
    contextWindow: 200_000,
    vision: false,
    cli: { directory: dataDir },
    side: { id: 'same' },
  });
  expect(codex).toMatchObject({ wrapper: { directory: dataDir }, side: { id: 'q', baseUrl: 'http://o' } });
  // The wrapper has no key itself; its `rowId` leads to the table row `clash` and that row's key.
  expect(await codex?.wrapper?.key()).toBe('k');
  // A run that the user has begun with one account goes on with no key of another.
  models.setAccount({ models: account, defaultModel: null, signedIn: true, server: 'organization' });
  await expect(same?.getKey?.()).rejects.toThrow('다른 계정');

  expect(settings.autoMemory).toBe(false);
  // Both no id and an unknown one fall back to the model chosen in the settings.
  expect([pickModel(settings)?.id, pickModel(settings, 'only')?.id, pickModel(settings, 'gone')?.id]).toEqual(
    ['clash', 'only', 'clash'],
  );
});

test('learns from the Ollama server what the table leaves open', async () => {
  let size = 4_096;
  let asked = 0;
  const modelFetch = async (url: string) => {
    asked += 1;
    if (url.endsWith('/api/ps')) return Response.json({ models: [{ name: 'm', context_length: size }] });
    return Response.json({ capabilities: ['vision'] });
  };
  const changed = vi.fn();
  const models = catalog(
    { models: [{ id: 'm', provider: 'ollama' }] },
    { devModels: true, changed, modelFetch: modelFetch as typeof fetch },
  );
  models.detectWindow('m');
  // Asking again while the first detection is running starts nothing new: two requests in all, one
  // for the loaded size and one for the capabilities.
  models.detectWindow('m', true);
  await vi.waitFor(() => expect(changed).toHaveBeenCalledTimes(1));
  const known = () => models.settings(null).settings.models[0];
  expect(known()).toMatchObject({ contextWindow: 4_096, windowSource: 'ollamaLoaded', vision: true });
  expect(known()).not.toHaveProperty('numCtx');
  expect(asked).toBe(2);

  size = 8_192;
  // A known window is not asked for again unless the second argument forces it.
  models.detectWindow('m');
  expect(asked).toBe(2);
  models.detectWindow('m', true);
  await vi.waitFor(() => expect(known()?.contextWindow).toBe(8_192));
  // Setting the account drops what was learnt, so the window is open again.
  models.setAccount({ models: [], defaultModel: null, signedIn: false, server: null });
  expect(known()).not.toHaveProperty('contextWindow');
});

test('finds the key of an address, in the table or not', async () => {
  const models = catalog({ models: table }, { env: { NEW: 'n' } });
  const preset = { provider: 'openai', protocol: 'openai', envKey: 'NEW' } as const;
  expect(await models.keyForAddress(preset, ' http://MINE ')).toBe('k');
  // No row has this address, so the key comes from the variable named by `envKey`.
  expect(await models.keyForAddress(preset, 'http://new/')).toBe('n');
  expect(await models.keyForAddress({ ...preset, envKey: null }, 'http://new')).toBe(null);
  expect(await models.ollamaKey('clash')).toBe('k');
  expect(await models.ollamaKey('same')).toBe(null);
});
