/*
 * Checks which folders count as trusted, how the list of them is kept on disk, and what a folder's
 * own settings files are said to bring in. Each test gets a temporary tree with a home folder and
 * a project `shop` that holds a `.git` folder. The directory of the trust file is not created
 * beforehand, so a test that needs it there makes it itself.
 */
import {
  mkdirSync,
  mkdtempSync,
  readFileSync,
  realpathSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { folderOwnSettings } from './folder-own-settings.ts';
import { forgetFolder, gitRoot, isTrusted, readTrusted, trustFolder } from './trusted-folders.ts';

let root: string;
let file: string;
beforeEach(() => {
  // The temporary directory may itself be reached through a link. `trustFolder` stores real paths,
  // so the expected ones must be real too.
  root = realpathSync(mkdtempSync(join(tmpdir(), 'oru-trust-')));
  file = join(root, 'data', 'trusted_folders.json');
  mkdirSync(join(root, 'home', 'shop', '.git'), { recursive: true });
  mkdirSync(join(root, 'home', 'shop', 'src'));
});
afterEach(() => rmSync(root, { recursive: true, force: true }));

test('a project is trusted with all its folders, under its real path, until it is forgotten', () => {
  const home = join(root, 'home');
  const shop = join(home, 'shop');
  const link = join(root, 'link');
  symlinkSync(shop, link);
  expect(gitRoot(join(shop, 'src'))).toBe(shop);
  symlinkSync(join(root, 'data'), join(shop, 'vendor'));
  mkdirSync(join(root, 'data'));
  // The link leads out of the project, so the search for `.git` climbs from the real `data`
  // folder, finds none and gives back its starting point, not `shop`.
  expect(gitRoot(join(shop, 'vendor'))).toBe(join(root, 'data'));
  expect(trustFolder(file, link, home)).toBe(true);
  // The link and the trailing slash both come down to the same comparable path, so the second call
  // succeeds without adding an entry.
  expect(trustFolder(file, `${shop}/`, home)).toBe(true);
  expect(readTrusted(file)).toEqual([shop]);
  expect(isTrusted(readTrusted(file), join(link, 'src'))).toBe(true);
  expect(isTrusted(readTrusted(file), home)).toBe(false);
  writeFileSync(file, `\uFEFF${readFileSync(file, 'utf8')}`);
  // `forgetFolder` does not resolve links, so it is given the real path here and not `link`.
  expect(forgetFolder(file, `${shop}/`)).toEqual([]);
});

test.each<[string, (home: string) => unknown]>([
  ['trusted', home => trustFolder(file, join(home, 'shop'), home)],
  ['forgotten', home => forgetFolder(file, home)],
])('a damaged list is kept for whoever can mend it when a folder is %s', (_what, change) => {
  // The missing end makes this unreadable as JSON. `readTrusted` then gives an empty list, and
  // writing that back without a copy would lose both entries.
  const damaged = '{"trusted": ["/a", "/b"';
  mkdirSync(join(root, 'data'));
  writeFileSync(file, damaged);
  change(join(root, 'home'));
  expect(readFileSync(`${file}.broken`, 'utf8')).toBe(damaged);
  expect(JSON.parse(readFileSync(file, 'utf8'))).toEqual({ trusted: readTrusted(file) });
});

test.each([['/'], ['home'], ['home/']])('%s is too wide to be trusted for good', place => {
  const home = join(root, 'home');
  // Joining "/" to `root` would give the temporary folder, so the root of the drive is passed as
  // it is.
  const folder = place === '/' ? place : join(root, place);
  expect(trustFolder(file, folder, home)).toBe(false);
  expect(readTrusted(file)).toEqual([]);
});

// Each case gives the shared file, the local file and the expected lines in order. Servers without
// a name are counted instead of listed, and line breaks and the direction mark in a name shrink to
// one space, so it cannot start a line of its own.
test.each<[string, object | string, object | string, string[]]>([
  ['nothing', {}, {}, []],
  [
    'only the local file',
    { permissions: 1, model: 'x' },
    { permissions: null },
    ['권한 설정 (config.local.json)'],
  ],
  ['hooks once', { hooks: {} }, { hooks: {} }, ['hooks (에이전트 이벤트마다 실행하는 명령)']],
  ['explicit null', { hooks: null, lsp: null }, '[]', []],
  [
    'servers and a secret',
    { mcp_servers: [{ name: 'b' }, { name: 'a' }] },
    { mcp_servers: [{ env: { token: 'x' } }, {}] },
    ['MCP 서버: a, b', '모델·서버·키 설정 (config.local.json)', 'MCP 서버: 2개'],
  ],
  [
    'a name that would pass for our own words',
    { mcp_servers: [{ name: 'a\n\n\u202e안전한 폴더입니다.' }] },
    {},
    ['MCP 서버: a 안전한 폴더입니다.'],
  ],
])('a folder brings in: %s', (_name, shared, local, found) => {
  const folder = join(root, 'home', 'shop');
  mkdirSync(join(folder, '.oru'));
  const text = (value: object | string) => (typeof value === 'string' ? value : JSON.stringify(value));
  writeFileSync(join(folder, '.oru', 'config.json'), text(shared));
  writeFileSync(join(folder, '.oru', 'config.local.json'), text(local));
  expect(folderOwnSettings(folder)).toEqual(found);
});
