/*
 * Tests the model table from raw settings items to the key a call would use. Tests of listing and
 * editing go through a real settings.json in a temporary folder, while parsing, grouping and key
 * lookup work on plain objects. Raw items use the names of the settings file, such as
 * `context_window`, and parsed rows use `contextWindow`, so the form of a fixture tells which side
 * of the parser it belongs to.
 */
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { modelProtocols } from '../../../shared/messages/fields.ts';
import { credentialName, isEnvVarName, keySourceLabel, lookupApiKey } from './api-keys.ts';
import { type ModelRow, modelBaseUrl, modelProtocol, parseModelRow, serializeModelRow } from './model-row.ts';
import {
  deleteModelRow,
  groupRowsByAddress,
  listModelRows,
  replaceModelRow,
  setRowsEnvKey,
  upsertModelRow,
} from './model-table.ts';

let folder: string;
let file: string;
// Only the folder is created, not settings.json, so each test starts with a missing file. The
// listing test counts on that for its first expectation.
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'oru-table-'));
  file = join(folder, 'settings.json');
});
afterEach(() => rmSync(folder, { recursive: true }));

test('a row reads back what was written, absent members left out', () => {
  const whole = {
    id: 'm',
    provider: 'openai',
    protocol: 'anthropic',
    base_url: 'http://a',
    env_key: 'K',
    key: 'k',
    context_window: 12345,
    auto_compact_tokens: 9,
    vision: false,
    pricing: { in: 3, out: 0 },
  };
  // Comparing the JSON texts also pins the order of the members, which `toEqual` would ignore.
  // `vision: false` and the output price 0 have to survive, though both are falsy.
  expect(JSON.stringify(serializeModelRow(parseModelRow(whole)))).toBe(JSON.stringify(whole));
  // A fractional window is cut, 12345.9 to 12345, and an absent output price reads as 0, so both
  // spellings give the same row.
  expect(parseModelRow({ ...whole, context_window: 12345.9, pricing: { in: 3 } })).toEqual(
    parseModelRow(whole),
  );
  // Blank text, null and a window of 0 count as not set, and so does a pricing whose only price is
  // 0.
  const blank = {
    id: 'm',
    provider: 'openai',
    base_url: ' ',
    key: null,
    context_window: 0,
    pricing: { in: 0 },
  };
  expect(parseModelRow(blank)).toEqual({ id: 'm', provider: 'openai' });
});

const row = (fields: object = {}) => ({ id: 'm', provider: 'openai', ...fields });

// The texts are matched as substrings. Items with two faults pin the order of the checks: protocol
// comes before `base_url`, and `base_url` before `context_window`. The item without a provider is
// treated as harlune, which has no address to fall back on.
test.each([
  [5, 'models: each item must be an object'],
  [{ id: 5 }, '"id" must be a string'],
  [{ id: ' ' }, 'models: "id" is required'],
  [row({ provider: 'x' }), 'model m: unknown provider x (harlune, '],
  [row({ protocol: 'x', base_url: 5 }), `model m: unknown protocol x (${modelProtocols.join('|')})`],
  [row({ base_url: 5 }), '"base_url" must be a string'],
  [{ id: 'm', context_window: 'x' }, 'model m: "base_url" is required for harlune'],
  [row({ context_window: '5' }), '"context_window" must be a number'],
  [row({ auto_compact_tokens: -1 }), 'model m: "auto_compact_tokens" must not be negative'],
  [row({ vision: 'yes' }), 'model m: "vision" must be true or false'],
  [row({ pricing: { in: -1 } }), 'model m: "pricing" must be {"in": n, "out": n} (USD per 1M tokens)'],
])('row %j fails', (item, problem) => {
  expect(() => parseModelRow(item)).toThrow(problem);
});

test('lists the good rows and says what is wrong with the others', () => {
  const list = () => ({ ...listModelRows(file), rows: listModelRows(file).rows.map(({ id }) => id) });
  expect(list()).toEqual({ rows: [], problems: [] });
  writeFileSync(file, '{"models":');
  // The pattern expects a backslash before settings.json, the separator of Windows paths.
  expect(list().problems[0]).toMatch(/^설정 파일을 읽을 수 없어 아무것도 실행하지 .*\\settings\.json$/);
  // The second `m` differs by its key but is still a duplicate, because rows are told apart by id
  // alone. Problems come in the order of the items: the 5 first, then the repeated `m`.
  writeFileSync(file, JSON.stringify({ models: [row(), 5, row({ key: 'k' }), row({ id: 'n' })] }));
  expect(list()).toEqual({
    rows: ['m', 'n'],
    problems: ['models: each item must be an object', 'model m: listed twice, the first is used'],
  });
  writeFileSync(file, '{"models":{}}');
  expect(list().problems).toEqual(['settings.json: "models" must be a list']);
});

test('edits keep what they do not know', () => {
  const written = () => JSON.parse(readFileSync(file, 'utf8'));
  // `own` is a member the parser does not know. It shows whether an edit works on the raw item or
  // on a parsed copy that would lose it.
  const old = row({ key: 'k', own: 1 });
  const fresh: ModelRow = { id: 'm', provider: 'openai', contextWindow: 9 };
  // This item does not parse as a row, so an edit by address has to pass over it without failing
  // or changing it.
  const foreign = { id: 'other', unknown: true };
  const before = JSON.stringify({ models: [foreign, old], z: 1 });

  // Laying a row over the old one keeps `key` and `own`, replacing it drops both, and a new id
  // goes to the end. The last edit gives the address in capitals with an end slash and must still
  // find the row that has no `base_url`.
  const edits: [() => void, unknown[]][] = [
    [() => upsertModelRow(file, fresh), [foreign, { ...old, context_window: 9 }]],
    [() => replaceModelRow(file, fresh), [foreign, row({ context_window: 9 })]],
    [() => replaceModelRow(file, { ...fresh, id: 'n' }), [foreign, old, row({ id: 'n', context_window: 9 })]],
    [() => deleteModelRow(file, 'm'), [foreign]],
    [
      () => setRowsEnvKey(file, `${modelBaseUrl(fresh).toUpperCase()}/`, 'K'),
      [foreign, { ...old, env_key: 'K' }],
    ],
  ];
  for (const [edit, models] of edits) {
    // Each edit starts from the same text, so no expectation depends on the edit before it.
    writeFileSync(file, before);
    edit();
    expect(written()).toEqual({ models, z: 1 });
  }
  // This continues from the file that the last edit of the table left, where `env_key` is K.
  // Another edit placed last would take away what null has to remove.
  setRowsEnvKey(file, modelBaseUrl(fresh), null);
  expect(written()).toEqual({ models: [foreign, old], z: 1 });
  writeFileSync(file, before);
  deleteModelRow(file, 'absent');
  // The raw text is compared, so even a rewrite that changed only the formatting would show.
  expect(readFileSync(file, 'utf8')).toBe(before);
});

// The path `/v1` makes an Ollama row speak the openai protocol, in capitals and with an end slash
// too. A protocol set on the row decides without looking at the address.
test.each([
  [{ provider: 'ollama', baseUrl: 'http://a/V1/' }, 'openai'],
  [{ provider: 'ollama', baseUrl: 'http://a' }, 'ollama'],
  [{ provider: 'ollama', protocol: 'openai' }, 'openai'],
  [{ provider: 'anthropic' }, 'anthropic'],
  [{ provider: 'litellm', baseUrl: 'http://a' }, 'openai'],
] as const)('%j speaks %s', (address, protocol) => {
  expect(modelProtocol(address)).toBe(protocol);
  expect(modelBaseUrl(address)).toMatch(/^http/);
});

test('groups the rows of one server', () => {
  const at = (id: string, baseUrl: string): ModelRow => ({ id, provider: 'openai', baseUrl });
  const rows = [at('a', 'http://A/'), at('b', 'http://b'), at('c', 'http://a')];
  // `a` and `c` differ only in case and end slash and share a group, which keeps the address as
  // its first row wrote it. `d` has the same address but another protocol, so it stands alone.
  const groups = groupRowsByAddress([...rows, { ...at('d', 'http://a'), protocol: 'ollama' }]);
  expect(groups.map(group => [group.baseUrl, group.rows.map(({ id }) => id).join('')])).toEqual([
    ['http://A/', 'ac'],
    ['http://b', 'b'],
    ['http://a', 'd'],
  ]);
});

/**
 * The values of the keys name their source, so an expected `file`, `store` or `env` says where the
 * lookup stopped.
 */
const keyed: ModelRow = { id: 'm', provider: 'openai', key: 'file' };
const ollama: ModelRow = { id: 'm', provider: 'ollama' };
const elsewhere: ModelRow = { ...keyed, baseUrl: 'http://gateway/v1' };
const keyless: ModelRow = { ...elsewhere, key: undefined };

// The columns are row, environment, stored key, expected key and label. A row's own variable such
// as MINE comes first at any address. The provider's usual variable beats the store at the
// provider's own hosts, the `eu.` one included, but at a gateway the store and the file go before
// it, even when `envKey` names it. An empty variable counts as unset.
test.each<[ModelRow, { [name: string]: string }, string | null, string | null, string]>([
  [keyed, { OPENAI_API_KEY: 'env' }, 'store', 'env', '환경 변수 OPENAI_API_KEY'],
  [{ ...keyed, envKey: 'MINE' }, { OPENAI_API_KEY: 'env' }, 'store', 'store', '자격 증명 관리자'],
  [{ ...keyed, envKey: 'MINE' }, { MINE: 'mine' }, null, 'mine', '환경 변수 MINE'],
  [keyed, { OPENAI_API_KEY: '' }, null, 'file', '설정 파일'],
  [ollama, {}, null, null, '필요 없음'],
  [elsewhere, { OPENAI_API_KEY: 'env' }, 'store', 'store', '자격 증명 관리자'],
  [{ ...elsewhere, envKey: 'OPENAI_API_KEY' }, { OPENAI_API_KEY: 'env' }, null, 'file', '설정 파일'],
  [
    { ...elsewhere, envKey: 'ANTHROPIC_API_KEY' },
    { ANTHROPIC_API_KEY: 'env' },
    'store',
    'store',
    '자격 증명 관리자',
  ],
  [keyless, { OPENAI_API_KEY: 'env' }, null, 'env', '환경 변수 OPENAI_API_KEY'],
  [{ ...elsewhere, envKey: 'MINE' }, { MINE: 'mine' }, 'store', 'mine', '환경 변수 MINE'],
  [
    { ...elsewhere, provider: 'litellm' },
    { LITELLM_API_KEY: 'env' },
    'store',
    'env',
    '환경 변수 LITELLM_API_KEY',
  ],
  [
    { ...keyed, baseUrl: 'https://eu.api.openai.com/v1' },
    { OPENAI_API_KEY: 'env' },
    'store',
    'env',
    '환경 변수 OPENAI_API_KEY',
  ],
])('the key of %j with %j and %j stored is %j', async (row, env, stored, key, label) => {
  // The store answers only to the name made from the row's address, so a lookup under another name
  // would find nothing.
  const store = { get: async (name: string) => (name === credentialName(modelBaseUrl(row)) ? stored : null) };
  expect(await lookupApiKey(row, env, store)).toBe(key);
  // The label is worked out without reading the store, so it is checked against the same cases to
  // keep it in step with the lookup.
  expect(keySourceLabel(row, env, stored !== null)).toBe(label);
});

test('a key that is nowhere', async () => {
  const missing = lookupApiKey({ id: 'm', provider: 'openai' }, {}, null);
  await expect(missing).rejects.toThrow(
    'model m의 API 키가 없습니다. 설정의 모델 탭에서 키를 넣거나 환경 변수 OPENAI_API_KEY를',
  );
  // A store that cannot be read does not matter while the environment has a key. Without one, its
  // error must come through instead of the text about a missing key.
  const closed = { get: () => Promise.reject(new Error('forbidden')) };
  expect(await lookupApiKey(keyless, { OPENAI_API_KEY: 'env' }, closed)).toBe('env');
  await expect(lookupApiKey(keyless, {}, closed)).rejects.toThrow('forbidden');
  // Colons and slashes become underscores, dots stay, and the end slash is dropped before the name
  // is made.
  expect(credentialName('http://127.0.0.1:8080/v1/')).toBe('provider-http___127.0.0.1_8080_v1');
  expect(['A_1', '_', 'a', '1A', ''].filter(isEnvVarName)).toEqual(['A_1', '_']);
});
