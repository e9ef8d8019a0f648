import { createHash } from 'node:crypto';
import { mkdirSync } from 'node:fs';
import { join, normalize, parse } from 'node:path';
import { realPathThroughAncestor } from '../../places/paths.ts';

export const workgroupHome = (home: string): string => join(home, '.oru', 'workgroup');

/** Sixteen digits that stand for a folder, through whatever link somebody has come there. */
export function folderLockKey(folder: string, ignoresCase = false): string {
  const path = normalize(folder);
  const plain = path.length > parse(path).root.length ? path.replace(/[\\/]+$/, '') : path;
  const real = realPathThroughAncestor(plain) ?? plain;
  const text = ignoresCase ? real.toLowerCase() : real;
  return createHash('sha256').update(text).digest('hex').slice(0, 16);
}

export const orchestratorLockFile = (home: string, folder: string): string =>
  join(workgroupHome(home), `loop-${folderLockKey(folder)}.lock`);

/** Whoever writes the folder's name in other letters means the same folder. */
export const memberLockFile = (home: string, folder: string): string =>
  join(workgroupHome(home), `member-${folderLockKey(folder, process.platform === 'win32')}.lock`);

/** False when there is no place for locks: work goes on without them. */
export function makeWorkgroupHome(home: string): boolean {
  try {
    mkdirSync(workgroupHome(home), { recursive: true, mode: 0o700 });
    return true;
  } catch {
    return false;
  }
}
