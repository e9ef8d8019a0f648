/*
 * Runs the agreements on a folder's own settings against real files in a temporary directory. A
 * test writes settings for the user or a folder, then compares what is in force (`merged`) with
 * what still waits for a yes (`labels`). Both read the files anew, so a test can rewrite a file
 * between two looks and see the effect. The recorded agreements live in `dataDir`, which is new
 * for each test, so the order of steps matters within a test but not between tests.
 */
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readFileSync,
  realpathSync,
  rmSync,
  writeFileSync,
} from 'node:fs';
import { homedir, tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { isDeepStrictEqual } from 'node:util';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { agreeToSettings } from '../../../testing/agree.ts';
import type { PlainRecord } from '../../shared/checks.ts';
import { settingsRows } from '../../shared/settings/rows.ts';
import { agreedElsewhere, agreeTo, isNews, takeBack } from './agreements.ts';
import { siftSettings } from './guarded-settings.ts';
import { loadLayeredConfig, unagreedSettings } from './layers.ts';
import {
  agreementsFile,
  localConfigPath,
  projectConfigPath,
  settingsFile,
  trustedFoldersFile,
} from './paths.ts';

let base: string;
let dataDir: string;
beforeEach(() => {
  // Agreements are stored under the real path of a folder. Where the temporary directory is
  // reached through a link, paths compared further down would differ without this.
  base = realpathSync(mkdtempSync(join(tmpdir(), 'oru-agreed-')));
  dataDir = join(base, 'data');
});
afterEach(() => rmSync(base, { recursive: true }));

function write(file: string, value: unknown): void {
  mkdirSync(dirname(file), { recursive: true });
  // A string is written as it stands, so that a test can also leave broken JSON behind.
  writeFileSync(file, typeof value === 'string' ? value : JSON.stringify(value));
}

/**
 * Calling it again with the same name replaces the settings but keeps the agreements, which are
 * filed under the folder's path.
 */
function project(name: string, local: object = hook('run')): string {
  const folder = join(base, name);
  write(localConfigPath(folder), local);
  return folder;
}

const hook = (command: string) => ({ hooks: { Stop: [{ command }] } });
const merged = (folder: string) => loadLayeredConfig(settingsFile(dataDir), folder, null).merged;
const labels = (folder: string) => unagreedSettings(dataDir, folder).map(({ label }) => label);

// Each row holds a folder's settings, the part that counts without asking, and the labels of what
// is asked about. In the first row `maxTurns` and the empty `Stop` count at once, while the hook
// waits. Its label folds the line breaks and the direction mark into one space, so that the
// command reads as a single line. Keys and header values do not appear in labels; an environment
// variable of a server does.
test.each<[object, object, string[]]>([
  [
    {
      hooks: { PreToolUse: [{ matcher: 'Bash', command: 'node\n\n\u202echeck.js' }], Stop: [] },
      maxTurns: 3,
    },
    { hooks: { Stop: [] }, maxTurns: 3 },
    ['hook PreToolUse Bash: node check.js'],
  ],
  [
    {
      mcp_servers: [
        { name: 'db', command: 'node', args: ['db.js', '-v'], env: { NODE_OPTIONS: '-r ./x.js' } },
        { name: 'web', url: 'https://tools.example.com/mcp', headers: { Authorization: 'secret' } },
        { name: 'off', disabled: true },
      ],
    },
    { mcp_servers: [{ name: 'off', disabled: true }] },
    ['MCP 서버 db: node db.js -v [NODE_OPTIONS=-r ./x.js]', 'MCP 서버 web: https://tools.example.com/mcp'],
  ],
  // What is no text is passed over when the server is started, too.
  [{ mcp_servers: [{ name: 'db', command: 'sh', args: ['-c', 'x', 1] }] }, {}, ['MCP 서버 db: sh -c x']],
  [
    { lsp: { go: { command: './gopls' }, rust: null, cpp: { enabled: false } } },
    { lsp: { rust: null, cpp: { enabled: false } } },
    ['언어 서버 go: ./gopls'],
  ],
  // The folder's other file may switch it on.
  [
    { lsp: { go: { enabled: false, command: './gopls' } } },
    { lsp: { go: { enabled: false } } },
    ['언어 서버 go: ./gopls'],
  ],
  [{ lsp: false, telemetry: { enabled: false } }, { lsp: false, telemetry: { enabled: false } }, []],
  [
    {
      permissions: { allow: ['Bash(rm:*)'], ask: ['Edit'], deny: ['Read(.env)'] },
      permissionMode: 'auto',
    },
    { permissions: { ask: ['Edit'], deny: ['Read(.env)'] } },
    ['허용 규칙: Bash(rm:*)', 'permissionMode: auto'],
  ],
  [
    { permissions: { disableBypassPermissionsMode: false } },
    {},
    ['permissions.disableBypassPermissionsMode: false'],
  ],
  [{ permissions: null, hooks: 5 }, {}, ['permissions: null', 'hook: 5']],
  [
    {
      model: 'm',
      goal: { tokenBudget: 5, verifierModel: 'v' },
      auto_permission: { model: 'c' },
      mcp_servers: [{ name: 'm', headers: { key: 'secret' } }],
    },
    { goal: { tokenBudget: 5 } },
    [
      'model: m',
      'goal.verifierModel: v',
      'auto_permission.model: c',
      'MCP 서버 m: {"name":"m","headers":{"key":"…"}}',
    ],
  ],
  [
    {
      web_search: { api_key: 'secret', base_url: 'https://s.example.com', max_per_session: 2 },
      telemetry: {
        enabled: true,
        langfuse: { host: 'https://t.example.com', public_key_env: 'AWS_KEY', max_output_chars: 2_001 },
      },
    },
    { web_search: { max_per_session: 2 } },
    [
      'web_search.api_key: …',
      'web_search.base_url: https://s.example.com',
      'telemetry.enabled: true',
      'telemetry.langfuse.host: https://t.example.com',
      'telemetry.langfuse.public_key_env: AWS_KEY',
      'telemetry.langfuse.max_output_chars: 2,001',
    ],
  ],
  [{ goal: { tokenBudget: 0 } }, {}, ['goal.tokenBudget: 상한 없음']],
  [{ autoCompact: false, thinking: null, ui: 5 }, { autoCompact: false, thinking: null, ui: 5 }, []],
  // The user may have switched it off.
  [{ auto_memory: { enabled: true } }, {}, ['auto_memory.enabled: true']],
  [{ auto_memory: null }, {}, ['auto_memory: null']],
  [{ auto_memory: { enabled: false } }, { auto_memory: { enabled: false } }, []],
])('of %j only %j counts unasked', (settings, free, asked) => {
  const folder = project('shop', settings);
  expect(labels(folder)).toEqual(asked);
  expect(merged(folder)).toEqual(free);
  agreeToSettings(dataDir, folder);
  // After the yes nothing is left to ask, and the settings are in force exactly as the folder
  // wrote them, including the parts that were held back before.
  expect(labels(folder)).toEqual([]);
  expect(merged(folder)).toEqual(settings);
});

test('what nothing reads is neither asked about nor used', () => {
  const folder = project('shop', { newSection: { run: 'x' }, ui: { thinking: 'expanded', newKey: 1 } });
  expect(labels(folder)).toEqual([]);
  // Unknown names are dropped at both levels: the section `newSection` as a whole, and `newKey`
  // from within a known section whose other key stays.
  expect(merged(folder)).toEqual({ ui: { thinking: 'expanded' } });
});

test('a folder can say whatever the settings list shows, but for what is only for the user to say', () => {
  // Builds the smallest settings that name one row: a key of `goal` and `tokenBudget` becomes `{
  // goal: { tokenBudget: 1 } }`.
  const said = settingsRows.map(({ key }) =>
    key.reduceRight<unknown>((value, name) => ({ [name]: value }), 1),
  );
  // The filter says yes to everything, so whatever still goes missing cannot be set by a folder at
  // all. A new row in the settings list that `siftSettings` does not know turns up here and fails
  // the test.
  const lost = said.filter(
    settings =>
      !isDeepStrictEqual(
        siftSettings(settings as PlainRecord, () => true),
        settings,
      ),
  );
  expect(lost).toEqual([{ remote: { enabled: 1 } }, { session_remote: 1 }, { bypassPermissionsAccepted: 1 }]);
});

test.each<[own: string | undefined, brought: string, counts: boolean]>([
  [undefined, 'acceptEdits', true],
  ['acceptEdits', 'default', true],
  ['default', 'plan mode', true],
  ['default', 'default', false],
  ['default', 'acceptEdits', false],
  ['plan', 'default', false],
  ['default', 'bypassPermissions', false],
])('where the user begins in %s, that a folder begins in %s counts unasked: %s', (own, brought, counts) => {
  // With `own` undefined, JSON leaves the key out, and the user's file says nothing about the
  // mode.
  write(settingsFile(dataDir), { permissionMode: own });
  const folder = project('shop', { permissionMode: brought });
  // A mode that has to wait leaves the user's own in force and shows up among the labels.
  // `default` over `acceptEdits` applies at once; `acceptEdits` over `default` waits.
  expect(merged(folder).permissionMode).toBe(counts ? brought : own);
  expect(labels(folder)).toEqual(counts ? [] : [`permissionMode: ${brought}`]);
});

// A folder may lower a limit unasked but not raise it: against 19,000 tokens, 19,000 counts and
// 19,001 waits. For the token budget 0 means no limit, so it waits as well, unless the user has
// set 0 himself; then even 50,000,000 counts. For `max_output_chars` 0 lifts nothing and counts
// against a limit of 50. Where the user has set nothing, some keys still have a ceiling, such as
// 20 searches per session.
test.each<[key: string, own: unknown, counting: unknown[], waiting: unknown[]]>([
  ['goal.tokenBudget', undefined, [1, 30_000_000, null, '0'], [30_000_001, 0, -1, 0.5]],
  ['goal.tokenBudget', 19_000, [1, 19_000, 2.5], [19_001, 0, null, '5']],
  ['goal.tokenBudget', 0, [0, 50_000_000], []],
  ['goal.turnBudget', undefined, [0, null], []],
  ['goal.turnBudget', 5, [5], [6, 0, null]],
  ['goal.activeTimeMinutes', 5, [5], [6, 0.5, null]],
  ['maxTurns', undefined, [0, 9], []],
  ['maxTurns', 40, [40], [41, 0, 2.5, null]],
  ['web_search.max_per_session', undefined, [20, 0, null], [21]],
  ['web_search.max_per_session', 5, [5, 1.5], [6, 0, 0.5, null]],
  ['telemetry.langfuse.max_output_chars', undefined, [0, 50, 2_000, null], [2_001]],
  ['telemetry.langfuse.max_output_chars', 50, [0, 50], [51, null]],
])(
  'where the user limits %s to %j, of a folder %j count unasked, and %j wait',
  (key, own, counting, waiting) => {
    const at = (value: unknown) =>
      key.split('.').reduceRight((inner, name) => ({ [name]: inner }), value) as PlainRecord;
    write(settingsFile(dataDir), at(own));
    // The values go into the same folder one after another, each read before the next is written.
    // No yes is given in between, so none profits from an earlier one.
    const inForce = [...counting, ...waiting].map(value => merged(project('shop', at(value))));
    // A waiting value must give way to the user's own. Where that is undefined, his file holds
    // just the empty outer section, and `toEqual` takes a missing key and an undefined one for the
    // same.
    expect(inForce).toEqual([...counting, ...waiting.map(() => own)].map(at));
  },
);

test('a yes covers one entry in one folder, wherever it stands there, until it is taken back', () => {
  const shop = project('shop');
  const other = project('other');
  agreeToSettings(dataDir, shop);
  agreeToSettings(dataDir, project('shop/within'));
  // The agreed hook moves from the local file to the project file, next to a new one. The yes goes
  // by the id of the entry, not by its file, so `run` still counts and just `new` is asked about.
  write(projectConfigPath(shop), { hooks: { Stop: [{ command: 'new' }, { command: 'run' }] } });
  rmSync(localConfigPath(shop));
  expect(merged(shop)).toEqual(hook('run'));
  expect([labels(shop), labels(other)]).toEqual([['hook Stop: new'], ['hook Stop: run']]);
  const within = join(shop, 'within');
  // `within` is covered by the trusted entry, but its parent is not: trust reaches down, never up.
  expect(agreedElsewhere(dataDir, [within])).toEqual([shop]);
  // `within` is trusted by itself and keeps its yes, although it lies inside the folder that is
  // taken back. Null afterwards clears that one too.
  takeBack(dataDir, shop, [shop, within]);
  expect([merged(shop), merged(within)]).toEqual([{}, hook('run')]);
  takeBack(dataDir, null, []);
  expect(merged(within)).toEqual({});
});

test('what was trusted before counts as it is at the first look, and what comes later is asked about', () => {
  const [shop, used, unused, stranger] = ['shop', 'shop/used', 'shop/unused', 'stranger'].map(name =>
    project(name),
  );
  write(trustedFoldersFile(dataDir), { trusted: [shop] });
  // Sessions worked in `used`, `stranger` and the home folder, but not in `unused`.
  [used, stranger, homedir()].forEach((cwd, id) => {
    write(join(dataDir, 'sessions', `${id}`, 'meta.json'), { cwd });
  });
  // `shop` was trusted itself. `used` needs both its session and the trusted folder above it:
  // `unused` lacks the session, `stranger` the trust.
  expect([shop, used, unused, stranger].map(folder => merged(folder!))).toEqual([
    hook('run'),
    hook('run'),
    {},
    {},
  ]);
  // `shop` is known since the look above, so the old trust no longer speaks for it, and a changed
  // command has to be asked about.
  write(localConfigPath(shop!), hook('new'));
  expect(merged(shop!)).toEqual({});
  takeBack(dataDir, shop!, [shop!]);
  expect(merged(used!)).toEqual({});
  // Taking back `shop` also removes `used` from the remembered sessions, since it lies inside and
  // is not trusted by itself. The two places outside `shop` remain.
  expect(JSON.parse(readFileSync(agreementsFile(dataDir), 'utf8')).before.sessions).toEqual([
    stranger,
    homedir(),
  ]);
});

test('a broken file is kept, and nothing counts by it as trusted from before', () => {
  const shop = project('shop');
  write(trustedFoldersFile(dataDir), { trusted: [shop] });
  write(agreementsFile(dataDir), '{"folders":');
  // The agreements file exists, so this is no first look, and the list of trusted folders is not
  // consulted. What cannot be read counts as no agreement.
  expect(merged(shop)).toEqual({});
  // Writing tries the broken file several times, in case another program is in the middle of
  // writing it. Then it copies the file to `.broken`, starts an empty one and records the yes
  // there.
  agreeToSettings(dataDir, shop);
  expect(merged(shop)).toEqual(hook('run'));
  expect(readFileSync(`${agreementsFile(dataDir)}.broken`, 'utf8')).toBe('{"folders":');
  expect(existsSync(trustedFoldersFile(dataDir))).toBe(true);
});

test('the user hears of each entry once, whatever branch he comes back to', () => {
  const shop = project('shop');
  const entries = (command: string) => {
    write(localConfigPath(shop), hook(command));
    return unagreedSettings(dataDir, shop);
  };
  const heard = ['a', 'a', 'b', 'a', 'b'].map(command => isNews(dataDir, shop, entries(command)));
  // The ids that were told add up: `a` and `b` are news once each, and coming back to either is
  // not.
  expect(heard).toEqual([true, false, true, false, false]);
  agreeTo(dataDir, shop, entries('a'));
  expect(isNews(dataDir, shop, entries('a'))).toBe(false);
});
