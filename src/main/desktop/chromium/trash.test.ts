/*
 * Moves real folders into a trash made for each test, and reads back both halves of an entry: the
 * content under `files` and the record under `info`. The second test needs two file systems and is
 * skipped where there is only one.
 */
import { existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, expect, test } from 'vitest';
import { moveToTrash } from './trash.ts';

const folders: string[] = [];
const newFolder = (parent: string) => {
  const folder = mkdtempSync(join(parent, 'oru-trash-'));
  folders.push(folder);
  return folder;
};
afterEach(() => {
  // `splice(0)` empties the list while handing it over, so the next test starts with none.
  for (const folder of folders.splice(0)) rmSync(folder, { recursive: true, force: true });
});

test('deleted folders of one name lie side by side, each with the place it came from', async () => {
  const home = newFolder(tmpdir());
  const trash = join(home, 'Trash');
  // Both parents hold a folder called `session`, and both names need escaping in the record.
  for (const parent of ['하나', 'a b']) {
    const source = join(home, parent, 'session');
    mkdirSync(source, { recursive: true });
    writeFileSync(join(source, 'meta.json'), parent);
    await moveToTrash(source, trash);
    expect(existsSync(source)).toBe(false);
  }
  // The first name was taken by then, so the second folder got the count as its ending.
  for (const [name, parent] of [
    ['session', '하나'],
    ['session.2', 'a b'],
  ] as const) {
    expect(readFileSync(join(trash, 'files', name, 'meta.json'), 'utf8')).toBe(parent);
    const info = readFileSync(join(trash, 'info', `${name}.trashinfo`), 'utf8');
    // Slashes stay and the parts between them are escaped: `a b` becomes `a%20b`.
    expect(info).toContain(`Path=${home}/${encodeURIComponent(parent)}/session\n`);
    expect(info).toMatch(/^\[Trash Info\]\n.*\nDeletionDate=\d{4}-\d\d-\d\dT\d\d:\d\d:\d\d\n$/);
  }
});

const other = '/dev/shm';
/**
 * A rename cannot cross file systems, and differing device numbers show that there are two.
 */
const twoDrives = existsSync(other) && statSync(other).dev !== statSync(tmpdir()).dev;
test.runIf(twoDrives)('what lies on another drive is left alone', async () => {
  const source = newFolder(other);
  const trash = newFolder(tmpdir());
  await expect(moveToTrash(source, trash)).rejects.toThrow('another drive');
  expect(existsSync(source)).toBe(true);
  // The record is written before the move is tried, so a failed move has to take it away again.
  expect(existsSync(join(trash, 'info', `${source.split('/').pop()}.trashinfo`))).toBe(false);
});
