/*
 * Checks the administrator's settings at two levels. The first tests give `readManagedSettings` a
 * file and compare its message; the last starts a whole host on a fake shell and follows the block
 * as the file is broken, mended, broken again and removed. Each test has its own temporary folder,
 * which also holds the host's data.
 */
import { mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { FakeShell } from '../../../testing/fake-shell.ts';
import { startHost } from '../host.ts';
import { readManagedSettings } from './managed-file.ts';

let folder: string;
let file: string;
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'managed-'));
  file = join(folder, 'managed-settings.json');
});
afterEach(() => rmSync(folder, { recursive: true }));

const wanted = 'must be one of default|acceptEdits|plan|auto, got';
const unknown =
  'is not a permission mode (want default|acceptEdits|plan|auto; case, spaces and -/_ are ignored)';

// A null problem means the file can be used. Spelling is loose, so " EDITS_Mode" passes, and so is
// "YOLO mode", which is understood and then refused.
test.each<[text: string, problem: string | null]>([
  ['{}', null],
  ['{ "permissions": 7 }', null],
  ['', 'config: invalid JSON in managed settings <file>'],
  ['\uFEFF{}', null],
  ['\uFEFF{', 'config: invalid JSON in managed settings <file>'],
  ['[]', 'config: managed settings <file> must be a JSON object'],
  ['{ "permissionMode": "accept-edits" }', null],
  ['{ "permissionMode": " EDITS_Mode" }', null],
  ['{ "permissionMode": 3 }', `permissionMode in managed settings ${wanted} 3`],
  ['{ "permissionMode": null }', `permissionMode in managed settings ${wanted} <nil>`],
  ['{ "permissionMode": ["plan"] }', `permissionMode in managed settings ${wanted} ["plan"]`],
  ['{ "permissionMode": "ask" }', `permissionMode "ask" in managed settings ${unknown}`],
  [
    '{ "permissionMode": "YOLO mode" }',
    'permissionMode in managed settings cannot be bypassPermissions: no settings file can start oru with every check off — start it with --yolo',
  ],
])('the administrator has written %j', (text, problem) => {
  writeFileSync(file, text);
  // The temporary path differs on every run, so a fixed mark takes its place. A null result comes
  // out of `?.` as undefined and is turned back for `toBe`.
  expect(readManagedSettings(file)?.replace(file, '<file>') ?? null).toBe(problem);
});

test('a missing file is sound, a folder in its place is not', () => {
  expect(readManagedSettings(file)).toBeNull();
  // Reading a folder fails with EISDIR, which gets a fixed wording instead of Node's own message.
  mkdirSync(file);
  expect(readManagedSettings(file)).toBe(
    `config: cannot read managed settings ${file}: read ${file}: Incorrect function.`,
  );
  expect(readManagedSettings(join(folder, 'managed-settings.json', 'x'))).toBeNull();
});

test('a broken file blocks engine and shells until it is mended', async () => {
  writeFileSync(file, '{');
  const shell = new FakeShell(folder);
  await startHost(shell, '/program', file);
  const window = shell.windows[0]!;
  const problem = `config: invalid JSON in managed settings ${file}`;
  // Asks for a terminal, stops it, and counts the starts noted in the log so far. The count adds
  // up over the calls: 0 while blocked, then 1 after the mending.
  const terminalsStarted = () => {
    shell.message('terminal.start', [1, 80, 24, null]);
    shell.message('terminal.stop', [1]);
    const log = readFileSync(join(folder, 'oru-windows', 'logs', 'main.log'), 'utf8');
    return log.match(/ terminal start /g)?.length ?? 0;
  };
  expect(await shell.message('managedState', [])).toEqual({ problem, file });
  // A check that finds the same fault leaves the block in place, so no engine has been started.
  expect(await shell.message('managedRecheck', [])).toEqual({ problem, file });
  expect(shell.children).toEqual([]);
  expect(terminalsStarted()).toBe(0);

  writeFileSync(file, '{}');
  // Only a check lifts the block.
  expect(await shell.message('managedState', [])).toEqual({ problem, file });
  // Only the first check goes from blocked to free. The second finds nothing to lift, so there is
  // one reload and one engine, not two.
  for (const _time of [1, 2]) {
    expect(await shell.message('managedRecheck', [])).toEqual({ problem: null, file });
  }
  await vi.waitFor(() => expect(window.reloads).toBe(1));
  expect(shell.children).toHaveLength(1);
  expect(terminalsStarted()).toBe(1);

  // The block comes back, and removing the file lifts it as well as mending does. The page reloads
  // a second time, but the engine started earlier is still the only one.
  writeFileSync(file, '[]');
  await shell.message('managedRecheck', []);
  rmSync(file);
  await shell.message('managedRecheck', []);
  await vi.waitFor(() => expect(window.reloads).toBe(2));
  expect(shell.children).toHaveLength(1);
});
