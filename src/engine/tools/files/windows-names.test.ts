/*
 * Checks which name on a Windows path is reported as unusable: the first bad one, a folder
 * included, and null where a name merely resembles a device, as com10 does after com1.
 */
import { expect, test } from 'vitest';
import { unusableWindowsName } from './windows-names.ts';

test.each([
  ['C:\\work\\nul', 'nul'],
  ['C:\\work\\Aux.tar.gz', 'Aux.tar.gz'],
  ['C:\\work\\com1\\a.ts', 'com1'],
  ['C:\\work\\notes.txt.', 'notes.txt.'],
  ['C:\\work \\notes.txt', 'work '],
  ['C:\\work\\a.txt:more', 'a.txt:more'],
  ['C:\\work\\what?.txt', 'what?.txt'],
  ['\\\\?\\C:\\work\\con', 'con'],
  ['\\\\?\\C:\\work\\a', null],
  ['\\\\server\\share\\.env', null],
  ['C:\\work\\console\\null.ts', null],
  ['C:\\work\\com10.auxiliary', null],
])('the name on %s that Windows gives no file: %s', (path, name) => {
  expect(unusableWindowsName(path)).toBe(name);
});
