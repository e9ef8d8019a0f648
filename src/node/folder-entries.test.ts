/*
 * Checks, with real entries on disk and a faked listing that calls each of them a link, that the
 * kind comes from the entry itself.
 */
import { mkdirSync, mkdtempSync, readdirSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { folderEntries } from './folder-entries.ts';

test('what OneDrive keeps is no link, though Windows lists it like one', () => {
  const folder = mkdtempSync(join(tmpdir(), 'entries-'));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  mkdirSync(join(folder, 'docs'));
  writeFileSync(join(folder, 'file'), '');
  symlinkSync('docs', join(folder, 'link'));
  const listed = { isFile: () => false, isDirectory: () => false, isSymbolicLink: () => true };
  // 'gone' is listed but not on disk, so the look at it fails and it stays the link it was listed
  // as.
  const list = () => [...readdirSync(folder), 'gone'].map(name => ({ name, ...listed }));
  // `true` takes the Windows path on whatever platform the test runs.
  const kinds = folderEntries(folder, true, list).map(entry => [
    entry.name,
    [entry.isDirectory() && 'folder', entry.isFile() && 'file', entry.isSymbolicLink() && 'link'].find(
      Boolean,
    ),
  ]);
  expect(Object.fromEntries(kinds)).toEqual({ docs: 'folder', file: 'file', link: 'link', gone: 'link' });
});
