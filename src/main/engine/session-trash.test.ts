/*
 * Runs `trashSessionFolder` on real folders under a temporary data folder. The table passes a
 * `rename` as the move, so a success can be seen on disk. The last test passes a move that throws,
 * to check the text for the user and the detail that is reported.
 */
import { existsSync, mkdirSync, mkdtempSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { rename } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { trashSessionFolder } from './session-trash.ts';

let dataDir: string;
const saved = '3f2b8c1e-0000-4000-8000-1234567890ab';
const upperCase = saved.toUpperCase();
const withoutMeta = '3f2b8c1e-0000-4000-8000-000000000001';
const linked = '3f2b8c1e-0000-4000-8000-000000000002';
const notSaved = '저장된 세션이 아닙니다';

beforeEach(() => {
  dataDir = mkdtempSync(join(tmpdir(), 'oru-trash-'));
  const sessions = join(dataDir, 'sessions');
  for (const id of [saved, upperCase, withoutMeta]) mkdirSync(join(sessions, id), { recursive: true });
  for (const id of [saved, upperCase]) writeFileSync(join(sessions, id, 'meta.json'), '{}');
  // Links to a folder that would pass, so only the link itself can be the reason for the refusal.
  // The type 'junction' matters on Windows alone, where it needs no special right.
  symlinkSync(join(sessions, saved), join(sessions, linked), 'junction');
});
afterEach(() => rmSync(dataDir, { recursive: true }));

test.each([
  [saved, null],
  [upperCase, notSaved],
  [withoutMeta, notSaved],
  [linked, notSaved],
  ['..', notSaved],
])('session %s', async (id, answer) => {
  // Lies outside `sessions` and is not there at first, so it exists afterwards only if the move
  // ran.
  const bin = join(dataDir, 'bin');
  expect(
    await trashSessionFolder(
      dataDir,
      id,
      path => rename(path, bin),
      () => {},
    ),
  ).toBe(answer);
  expect(existsSync(bin)).toBe(answer === null);
});

test('a session that cannot be moved stays, and the detail names no path', async () => {
  const details: string[] = [];
  const refuse = async (path: string) => {
    // Names the path twice, so that replacing just the first one would fail the test.
    throw new Error(`${path} is in use: ${path}`);
  };
  expect(await trashSessionFolder(dataDir, saved, refuse, detail => details.push(detail))).toMatch(
    /^휴지통으로 옮기지 못했습니다\. /,
  );
  expect(details).toEqual(['<session> is in use: <session>']);
});
