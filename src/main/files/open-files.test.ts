/*
 * Starts the whole host on a fake shell and sends the page's `open…` messages to it. The table
 * checks which path reaches the shell, or that none does, and that the path exists by then. The
 * last test follows the settings file from its creation to the window's next focus.
 */
import { existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { FakeShell } from '../../../testing/fake-shell.ts';
import { startHost } from '../host.ts';

let folder: string;
let shell: FakeShell;
beforeEach(async () => {
  folder = mkdtempSync(join(tmpdir(), 'open-files-'));
  shell = new FakeShell(folder);
  // Only the local file is put into `work/.oru`, so that the 'project' row has a valid folder and
  // still opens nothing.
  mkdirSync(join(folder, 'work', '.oru'), { recursive: true });
  writeFileSync(join(folder, 'work', '.oru', 'config.local.json'), '{}');
  writeFileSync(join(folder, 'managed.json'), '{}');
  // The third argument takes the place of the platform's own managed settings path.
  await startHost(shell, '/program', join(folder, 'managed.json'));
});
afterEach(() => rmSync(folder, { recursive: true }));

// `<folder>` stands in the arguments because the table is built before `beforeEach` has made the
// folder. In the memory folder's name each slash, the space and the Korean letter become a hyphen:
// `/a b/값` gives `-a-b--`.
test.each<[path: string, args: unknown[], opened: string | null]>([
  ['openDataFolder', [], 'oru-windows'],
  ['openInstructions', [], 'oru-windows/ORU.md'],
  ['openSettingsFile', [], 'oru-windows/settings.json'],
  ['openLayerFile', ['user', null], 'oru-windows/settings.json'],
  ['openLayerFile', ['managed', null], 'managed.json'],
  ['openLayerFile', ['local', '<folder>/work'], 'work/.oru/config.local.json'],
  ['openLayerFile', ['project', '<folder>/work'], null],
  ['openLayerFile', ['local', 'work'], null],
  ['openLayerFile', ['local', 7], null],
  ['openLayerFile', ['other', '<folder>/work'], null],
  ['openMemoryFolder', ['/a b/값'], 'oru-windows/projects/-a-b--/memory'],
  ['openMemoryFolder', ['a'], null],
  ['openMemoryFolder', [null], null],
  ['openAgentsFolder', [null], 'oru-windows/agents'],
  ['openAgentsFolder', ['<folder>/work'], 'work/.oru/agents'],
  ['openAgentsFolder', ['work'], null],
  ['openWebLicenses', [], null],
])('%s %j', async (path, args, opened) => {
  const given = args.map(arg => (typeof arg === 'string' ? arg.replace('<folder>', folder) : arg));
  await shell.message(path, given);
  expect(shell.openedPaths).toEqual(opened === null ? [] : [join(folder, opened)]);
  // The folders and files under `oru-windows` are not made by the setup, so this shows that they
  // were created before they were opened.
  for (const place of shell.openedPaths) expect(existsSync(place)).toBe(true);
});

test('settings that the user has opened are looked at anew when they come back', async () => {
  const [engine, window] = [shell.children[0]!, shell.windows[0]!];
  engine.spawned();
  engine.say({ type: 'engine.ready', protocol: 67 });
  const file = join(folder, 'oru-windows', 'settings.json');
  await shell.message('openSettingsFile', []);
  expect(readFileSync(file, 'utf8')).toBe('{\n  "mcp_servers": []\n}\n');
  if (process.platform !== 'win32') expect(statSync(file).mode & 0o777).toBe(0o600);
  // The second opening must leave this text alone instead of writing the empty settings again.
  writeFileSync(file, '{ "model": "m" }');
  await shell.message('openSettingsFile', []);
  expect(readFileSync(file, 'utf8')).toBe('{ "model": "m" }');

  engine.received.length = 0;
  // The settings were opened twice, yet only the first focus reconnects the MCP servers. The
  // second one finds the flag cleared and sends the retry alone.
  for (const _time of [1, 2]) window.emit('focus');
  expect(engine.received.map(({ type }) => type)).toEqual([
    'connection.retry',
    'mcp.reconnect',
    'connection.retry',
  ]);
});
