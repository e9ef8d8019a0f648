import { linkSync, mkdirSync, mkdtempSync, realpathSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, expect, test } from 'vitest';
import { isHardLinkedFile, isNetworkPath, realPathThroughAncestor } from './paths.ts';

const root = realpathSync(mkdtempSync(join(tmpdir(), 'oru-paths-')));
afterAll(() => rmSync(root, { recursive: true }));
mkdirSync(join(root, 'real'));
writeFileSync(join(root, 'real', 'one'), '');
linkSync(join(root, 'real', 'one'), join(root, 'two'));
symlinkSync(join(root, 'real'), join(root, 'link'));
symlinkSync(join(root, 'gone'), join(root, 'dangling'));

test.each([
  ['real/one', 'real/one'],
  ['link/one', 'real/one'],
  ['link/new/../deep/er', 'real/deep/er'],
  ['real/one/below-a-file', 'real/one/below-a-file'],
])('%s lies at %s', (path, real) => {
  expect(realPathThroughAncestor(join(root, path))).toBe(join(root, real));
});

test('A link to nowhere has no real path, and an unknown drive is taken as written', () => {
  expect(realPathThroughAncestor(join(root, 'dangling'))).toBeNull();
  expect(realPathThroughAncestor('Q:\\a\\b', 'win32')).toBe('Q:\\a\\b');
});

test('Only files with a second name are hard-linked', () => {
  expect(['two', 'real', 'gone'].map(name => isHardLinkedFile(join(root, name)))).toEqual([
    true,
    false,
    false,
  ]);
});

test.each([
  ['\\\\host\\share', true],
  ['//host/share', true],
  ['/\\host\\share', true],
  ['\\\\?\\UNC\\host\\share', true],
  ['\\\\.\\pipe\\x', true],
  ['\\\\.\\C:\\..\\UNC\\host\\share', true],
  ['\\\\?\\C:\\x', false],
  ['C:\\x', false],
  ['\\x', false],
])('%s reaches another machine: %s', (path, expected) => {
  expect(isNetworkPath(path, 'win32')).toBe(expected);
  expect(isNetworkPath(path, 'posix')).toBe(false);
});
