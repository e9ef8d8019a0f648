/*
 * Runs the settings edits against real files in a fresh temporary folder per test and compares
 * what is on disk afterwards. Single-key edits and permission rules are checked through the parsed
 * file, refusals through its raw text. Two tests interfere from outside: one writes to the file in
 * the middle of an edit, the other kills a separate writer process. File names in the folder show
 * whether a temporary file was left behind.
 */
import { fork } from 'node:child_process';
import { once } from 'node:events';
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { buildSync } from 'esbuild';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { encodeText } from '../text-encoding.ts';
import { setConfigKey } from './edits.ts';
import { editSettingsFile, writeSettingsAtomic } from './files.ts';
import { loadLayeredConfig } from './layers.ts';
import { addPermissionRule, removePermissionRule } from './permission-lists.ts';

let folder: string;
let file: string;
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'oru-edits-'));
  file = join(folder, 'settings.json');
});
afterEach(() => rmSync(folder, { recursive: true }));

const written = () => JSON.parse(readFileSync(file, 'utf8'));
const isUnread = () => loadLayeredConfig(file, null, null).unread !== null;

// Removing prunes upwards: without `b`, `a` is empty and goes too, but stays while it still holds
// `c`. A 5 on the way gives place to a record. `toString` must not be found on the prototype, and
// a `__proto__` that JSON.parse made an own member must survive the rewrite.
test.each<[string, string[], unknown, string]>([
  ['{"a":{"b":1}}', ['a', 'b'], null, '{}'],
  ['{}', ['a', 'b'], 2, '{"a":{"b":2}}'],
  ['{"a":{"b":1,"c":2}}', ['a', 'b'], null, '{"a":{"c":2}}'],
  ['{"a":5}', ['a', 'b'], 2, '{"a":{"b":2}}'],
  ['{"a":5}', ['a', 'b'], null, '{}'],
  ['{}', ['toString', 'x'], 1, '{"toString":{"x":1}}'],
  [
    '{"z":[{"own":1}],"model":"old","a":{"__proto__":1}}',
    ['model'],
    'new',
    '{"z":[{"own":1}],"model":"new","a":{"__proto__":1}}',
  ],
])('%s with %j set to %j', (before, path, value, after) => {
  writeFileSync(file, before);
  setConfigKey(file, path, value);
  // Compared as text: the order of the members counts too.
  expect(JSON.stringify(written())).toBe(after);
});

test('refuses what it cannot do and leaves the file alone', () => {
  // The first two fail on the path before the file is read, the last two while it is parsed, so no
  // case gets as far as writing.
  for (const [text, path, problem] of [
    ['{}', [], 'empty key'],
    ['{}', ['a', '__proto__', 'b'], '__proto__'],
    ['[1]', ['a'], 'must hold one JSON object'],
    ['{"a":', ['a'], 'not valid JSON'],
  ] as const) {
    writeFileSync(file, text);
    expect(() => setConfigKey(file, [...path], 1)).toThrow(problem);
    expect(readFileSync(file, 'utf8')).toBe(text);
  }
});

test('what another program writes during an edit stays', () => {
  const edit = () =>
    editSettingsFile(file, () => {
      // Runs after the edit has read the file and before it compares again, so the second read
      // finds a different text.
      writeFileSync(file, '{"theirs":1}');
      return true;
    });
  expect(edit).toThrow('another program has just changed');
  expect(written()).toEqual({ theirs: 1 });
  expect(readdirSync(folder)).toEqual(['settings.json']);
});

test.each(['cp949', 'utf-16le'] as const)('what PowerShell has saved as %s stays, in UTF-8', encoding => {
  writeFileSync(file, encodeText('{"permissions":{"deny":["Read(./비밀/**)"]}}\r\n', encoding));
  // The load must accept the encoding too, not only the edit that follows.
  expect(isUnread()).toBe(false);
  addPermissionRule(file, 'deny', 'Read(./됬다)');
  expect(written()).toEqual({ permissions: { deny: ['Read(./비밀/**)', 'Read(./됬다)'] } });
});

test('adds and removes permission rules', () => {
  expect(addPermissionRule(file, 'allow', 'Read')).toBe(true);
  expect(addPermissionRule(file, 'allow', 'Read')).toBe(false);
  setConfigKey(file, ['model'], 'm');
  // There is no `deny` list yet: removing from it must not create one.
  removePermissionRule(file, 'deny', 'Read');
  expect(written()).toEqual({ permissions: { allow: ['Read'] }, model: 'm' });
  // The last rule takes its list with it, and the list the emptied `permissions`.
  removePermissionRule(file, 'allow', 'Read');
  expect(written()).toEqual({ model: 'm' });
  // Written by hand: it holds like any other, so it can be removed like any other.
  setConfigKey(file, ['permissions', 'ask'], [' Edit ', 7]);
  // Matches although the file has spaces around the rule; the 7 beside it is no rule and stays.
  removePermissionRule(file, 'ask', 'Edit');
  expect(written()).toEqual({ model: 'm', permissions: { ask: [7] } });
  // A bare string in place of a list: for `ask` and `deny` it is taken as one rule, whereas adding
  // to such an `allow` is refused further down.
  setConfigKey(file, ['permissions'], { ask: 'Read', deny: ' Read' });
  addPermissionRule(file, 'ask', 'Edit');
  removePermissionRule(file, 'deny', 'Read');
  expect(written()).toEqual({ model: 'm', permissions: { ask: ['Read', 'Edit'] } });
  setConfigKey(file, ['permissions'], { allow: 'Read' });
  expect(() => addPermissionRule(file, 'allow', 'Edit')).toThrow('permissions.allow가 목록이 아닙니다');
});

test.each([
  ['', false],
  ['\uFEFF{}', false],
  ['[1]', true],
  ['{"a":', true],
])('%j is unreadable: %s', (text, unreadable) => {
  // The file does not exist yet, and a missing one does not count as unread. Nor has this path
  // held any text before, so the blank case passes as empty settings.
  expect(isUnread()).toBe(false);
  writeFileSync(file, text);
  expect(isUnread()).toBe(unreadable);
});

test('a target that cannot be replaced leaves no temporary file', () => {
  // A folder in the place of the file makes the replacement fail after the temporary file has been
  // written.
  mkdirSync(file);
  expect(() => writeSettingsAtomic(file, '{}')).toThrow();
  expect(readdirSync(folder)).toEqual(['settings.json']);
});

test('a writer killed at any moment leaves a whole file', async () => {
  const program = join(folder, 'writer.mjs');
  // The writer must be a process of its own to be killed, so its TypeScript is bundled into one
  // file that node can run.
  buildSync({
    stdin: {
      contents: `
        import { setConfigKey } from './edits.ts';
        for (let count = 0; ; count += 1) {
          setConfigKey(process.argv[2], ['text'], String(count % 10).repeat(200_000));
          if (count === 0) process.send('writing');
        }`,
      resolveDir: import.meta.dirname,
    },
    bundle: true,
    platform: 'node',
    format: 'esm',
    outfile: program,
  });
  for (let round = 0; round < 5; round += 1) {
    const writer = fork(program, [file]);
    // The message comes after the first write, so the reads below find a file.
    await once(writer, 'message');
    // Windows of 10, 17, 24, 31 and 38 ms make the kill fall at different points of a write.
    const until = performance.now() + 10 + round * 7;
    // One digit and 199,999 repeats of it: a cut text, or a mix of two writes, would not match.
    while (performance.now() < until) expect(written().text).toMatch(/^(\d)\1{199999}$/);
    writer.kill('SIGKILL');
    // Only after the exit is it certain that nothing more gets written.
    await once(writer, 'exit');
    expect(written().text).toHaveLength(200_000);
  }
});
