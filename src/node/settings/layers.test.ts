/*
 * Checks how the settings files of several layers become one configuration, by writing real files
 * into a temporary folder and loading them. Each test goes through `load`, which writes the layers
 * it is given, records the agreement to the folder's settings and then calls `loadLayeredConfig`.
 * Files from an earlier `load` in the same test stay on disk, and the tests on torn and replaced
 * files build on that. One table covers what merges, the other what is left out and with which
 * message.
 */
import { mkdirSync, mkdtempSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { agreeToSettings } from '../../../testing/agree.ts';
import { layerOf, loadLayeredConfig, sessionRemoteSetting } from './layers.ts';
import { localConfigPath, projectConfigPath } from './paths.ts';

let folder: string;
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'oru-layers-'));
});
afterEach(() => rmSync(folder, { recursive: true }));

/**
 * A layer left out gets no file from that call. One given as null does get a file, with the text
 * "null" in it.
 */
type Layers = { user?: unknown; project?: unknown; local?: unknown; managed?: unknown };

/** A text is written as it stands, anything else as JSON. */
function load(layers: Layers) {
  const files = {
    user: join(folder, 'settings.json'),
    project: projectConfigPath(folder),
    local: localConfigPath(folder),
    managed: join(folder, 'managed.json'),
  };
  for (const [layer, value] of Object.entries(layers)) {
    const file = files[layer as keyof Layers];
    mkdirSync(dirname(file), { recursive: true });
    // Raw text lets a case hold what `JSON.stringify` would not give: a byte order mark, JSON cut
    // short, or a "__proto__" key, which in an object literal would set the prototype instead.
    writeFileSync(file, typeof value === 'string' ? value : JSON.stringify(value));
  }
  // One folder serves as work folder and data directory, because `loadLayeredConfig` looks for
  // agreements beside the user file. Without this step, whatever `guardedEntries` finds in the
  // folder's files would be sifted out and reported in `problems`.
  agreeToSettings(folder, folder);
  return loadLayeredConfig(files.user, folder, files.managed);
}

const hook = (command: string) => ({ command });

// Each case gives a name, the layers and the merged result. Hooks are joined in the order managed,
// user, project, local, and equal JSON text keeps its first place: m, then a and b, then b and c
// give m, a, b, c. The `allow` lists are united before the managed file is read, so its list
// replaces theirs, while `ask` and `deny` are united after it and add up.
test.each<[string, Layers, unknown]>([
  ['nothing at all', {}, {}],
  ['blank and null files', { user: '\uFEFF \n', local: 'null' }, {}],
  [
    'records merge, lists and nulls replace',
    { user: { ui: { a: 1, thinking: [1] }, x: 1 }, project: { ui: { thinking: [2] } }, managed: { x: null } },
    { ui: { a: 1, thinking: [2] }, x: null },
  ],
  [
    'permission lists add up',
    {
      user: { permissions: { allow: ['Read'], ask: ['Edit'] } },
      local: { permissions: { allow: ['Read', 'Edit'] } },
    },
    { permissions: { allow: ['Read', 'Edit'], ask: ['Edit'] } },
  ],
  [
    'the administrator replaces what others allow, and adds to what they forbid',
    {
      user: { permissions: { allow: ['Read'], deny: ['Read(/a)'] } },
      local: { permissions: { allow: ['Edit'], ask: ['Write'] } },
      managed: { permissions: { allow: ['Grep'], ask: ['WebFetch'], deny: ['Read(/b)', 'Read(/a)'] } },
    },
    { permissions: { allow: ['Grep'], ask: ['Write', 'WebFetch'], deny: ['Read(/a)', 'Read(/b)'] } },
  ],
  [
    'no union with a list that is not all texts',
    { user: { permissions: { allow: ['Read'] } }, local: { permissions: { allow: [1, 'Edit'] } } },
    { permissions: { allow: [1, 'Edit'] } },
  ],
  [
    'a rule without a list around it, and no text that is none',
    {
      user: { permissions: { allow: 'Edit', ask: 'No rules', deny: 'Read(/a), Write' } },
      local: { permissions: { ask: '', deny: ' mcp__a' } },
      managed: { permissions: { ask: 'none', deny: ['Read(/b)'] } },
    },
    { permissions: { allow: 'Edit', ask: [], deny: ['Read(/a), Write', ' mcp__a', 'Read(/b)'] } },
  ],
  [
    'a broken list never takes back what the user forbids',
    {
      user: { permissions: { ask: ['Edit'], deny: ['Read(/a)'] } },
      local: { permissions: { ask: 'none', deny: [1, 'Read(/b)'] } },
    },
    { permissions: { ask: ['Edit'], deny: ['Read(/a)', 'Read(/b)'] } },
  ],
  [
    'nor do permissions that are no record',
    { user: { permissions: { allow: ['Read'], deny: ['Edit'] } }, local: { permissions: null } },
    { permissions: { deny: ['Edit'] } },
  ],
  [
    'hooks of every layer, the administrator first, each once',
    {
      user: { hooks: { Stop: [hook('a'), hook('b')] }, allowManagedHooksOnly: true },
      project: { hooks: { Stop: [hook('b'), hook('c')] } },
      managed: { hooks: { Stop: [hook('m')] } },
    },
    { hooks: { Stop: [hook('m'), hook('a'), hook('b'), hook('c')] } },
  ],
  [
    'only managed hooks',
    { user: { hooks: { Stop: [hook('a')] } }, managed: { allowManagedHooksOnly: true } },
    { allowManagedHooksOnly: true },
  ],
  [
    'a folder cannot blank out the hooks before it',
    {
      managed: { hooks: { Stop: [hook('m')] } },
      project: { hooks: { Stop: 5 } },
      local: { hooks: { Stop: [] } },
    },
    { hooks: { Stop: 5 } },
  ],
  [
    'names that reach into objects are dropped at any depth',
    {
      project:
        '{"__proto__":{"x":1},"ui":{"constructor":{"prototype":1},"thinking":[{"__proto__":2,"b":3}]}}',
    },
    { ui: { thinking: [{ b: 3 }] } },
  ],
])('merges %s', (_, layers, merged) => {
  const config = load(layers);
  // Strict equality also fails on a key left behind with the value undefined, so hooks that come
  // to nothing have to be deleted from the result.
  expect(config.merged).toStrictEqual(merged);
  expect(config.problems).toEqual([]);
});

/**
 * The key stands in the second server, so the message must name index 1. The token in the first
 * does not get a project file refused, since `unshareableKeys` does not search lists.
 */
const server = (key: string) => ({
  mcp_servers: [
    { name: 'a', headers: { token: 't' } },
    { name: 'b', [key]: 'x' },
  ],
});

// The expected paths are sorted, and a whole section is not searched further: `x.models` is listed
// without `x.models.key`, but `x.token` is followed by `x.token.key`. The nesting of 5,000 levels
// expects the message for errors other than `notJson` and `notOneObject`.
test.each<[Layers, string]>([
  [{ project: { permissions: {} } }, '둘 수 없는 키가 있습니다(permissions)'],
  [
    { project: { web_search: { api_key: 'k' }, x: { token: { key: 1 }, models: { key: 1 } } } },
    '(web_search.api_key, x.models, x.token, x.token.key)',
  ],
  [{ local: { remote: {} } }, 'config.local.json은 쓰지 않았습니다: remote는'],
  [{ project: { session_remote: true } }, 'config.json은 쓰지 않았습니다: session_remote는'],
  [{ local: server('auth') }, 'mcp_servers[1].auth는'],
  [{ project: server('auth_client_id') }, 'mcp_servers[1].auth_client_id는'],
  [{ local: server('tls_pin_sha256') }, 'mcp_servers[1].tls_pin_sha256은'],
  [{ user: [] }, '사용자 설정이 JSON 객체가 아니라 쓰지 않았습니다: '],
  [{ managed: '{"a":' }, '관리자 설정이 JSON 객체가 아니라 쓰지 않았습니다: '],
  [{ project: `${'{"a":'.repeat(5_000)}1${'}'.repeat(5_000)}` }, '프로젝트 설정을 읽지 못했습니다: '],
])('leaves out %j', (layers, problem) => {
  const config = load({ user: { kept: true }, ...layers });
  expect(config.problems).toEqual([expect.stringContaining(problem)]);
  // The rest of the configuration must survive a refused layer. Where the case breaks the user
  // file itself, it has replaced the `kept` setting, so nothing remains.
  expect(config.merged).toEqual('user' in layers ? {} : { kept: true });
});

test('a layer whose file cannot be read any more goes on holding; one whose file is gone does not', () => {
  const { merged } = load({
    user: { permissions: { deny: ['Read(/a)'] } },
    project: { hooks: { Stop: [hook('p')] } },
    local: { permissions: { deny: ['Read(/b)'] } },
    managed: { hooks: { Stop: [hook('m')] } },
  });
  // All four files were read once above, so each has last settings to fall back on. That is why a
  // blank managed file is a problem here, while the blank user file in the first table is not.
  const torn = load({ user: '', project: '{"hooks":{"St', local: '[]', managed: ' \n' });
  expect(torn.merged).toEqual(merged);
  expect(torn.problems).toEqual(Array(4).fill(expect.stringContaining('마지막으로 읽은 설정을 계속 씁니다')));
  // A deleted file ends its layer, unlike a broken one. The empty `load` writes nothing, so the
  // user file is still blank and its last rule, Read(/a), holds while Read(/b) goes.
  rmSync(localConfigPath(folder));
  expect(load({}).merged.permissions).toEqual({ deny: ['Read(/a)'] });
});

test('a layer whose file is taken away while it is replaced goes on holding', () => {
  const { merged } = load({ user: { permissions: { deny: ['Read'] } } });
  const file = join(folder, 'settings.json');
  renameSync(file, `${file}~`);
  // The other program gets its turn only while this one waits.
  const waiting = vi.spyOn(Atomics, 'wait').mockImplementationOnce(() => {
    // Only this callback puts the file back, so the load finds it again only if it waits through
    // `Atomics.wait` and then looks once more.
    renameSync(`${file}~`, file);
    return 'timed-out';
  });
  // Registered before the expectation, so the real `Atomics.wait` comes back even when that fails.
  onTestFinished(() => waiting.mockRestore());
  expect(load({})).toMatchObject({ merged, problems: [] });
});

test('tells which layer decides, and never asks a folder about other computers', () => {
  const config = load({
    user: { session_remote: true, ui: { thinking: 'expanded' } },
    local: { ui: { thinking: 'collapsed' } },
  });
  expect(layerOf(config, ['ui', 'thinking'])).toBe('local');
  // Only own keys count in `getKeyPath`, so a method inherited from Object.prototype is not taken
  // for a setting.
  expect(layerOf(config, ['ui', 'toString'])).toBe(null);
  expect(sessionRemoteSetting(config.layers)).toBe(true);
  // The first boolean decides, not the first true one, so the administrator's false beats the
  // user's true.
  expect(sessionRemoteSetting({ ...config.layers, managed: { session_remote: false } })).toBe(false);
});
