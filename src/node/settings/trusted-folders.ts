import { copyFileSync, existsSync, realpathSync } from 'node:fs';
import { dirname, join, resolve } from 'node:path';
import { comparablePath, isInside } from '../../shared/paths.ts';
import { readSettingsFile, writeSettingsRecord } from './files.ts';

/**
 * The folders the user trusts, in a file that the host and the engine both read and write. It is read anew
 * for every question.
 */
export function readTrusted(file: string): string[] {
  try {
    const { trusted } = readSettingsFile(file);
    return Array.isArray(trusted) ? trusted.filter(entry => typeof entry === 'string' && entry !== '') : [];
  } catch {
    return [];
  }
}

/** The project a folder really belongs to: trust covers all of it, and not what a link in it leads to. */
export function gitRoot(folder: string): string {
  const start = realPath(folder);
  for (let place = start; ; place = dirname(place)) {
    if (existsSync(join(place, '.git'))) return place;
    if (dirname(place) === place) return start;
  }
}

export function isTrusted(trusted: string[], folder: string): boolean {
  return trusted.some(entry => isInside(entry, realPath(folder)));
}

/** False for a place too wide to be trusted for good: a home folder, a drive, a share. */
export function trustFolder(file: string, folder: string, home: string): boolean {
  if (isTooWide(folder, home)) return false;
  const path = realPath(folder);
  const comparable = comparablePath(path);
  const trusted = readTrusted(file);
  if (!trusted.some(entry => comparablePath(entry) === comparable)) {
    writeTrusted(file, [...trusted, path]);
  }
  return true;
}

/** Null forgets every folder. Gives what stays. */
export function forgetFolder(file: string, folder: string | null): string[] {
  const forgotten = folder === null ? null : comparablePath(folder);
  const trusted = readTrusted(file).filter(
    entry => forgotten !== null && comparablePath(entry) !== forgotten,
  );
  writeTrusted(file, trusted);
  return trusted;
}

/** A list that cannot be read is kept for whoever can mend it, or else not written over. */
function writeTrusted(file: string, trusted: string[]): void {
  try {
    readSettingsFile(file);
  } catch {
    copyFileSync(file, `${file}.broken`);
  }
  writeSettingsRecord(file, { trusted });
}

export function isTooWide(folder: string, home: string): boolean {
  const comparable = comparablePath(realPath(folder));
  const homes = [home, realPath(home)].map(place => comparablePath(place));
  return homes.includes(comparable) || /^(?:\/|[a-z]:\/?|\/\/[^/]+\/[^/]+)$/i.test(comparable);
}

export function realPath(path: string): string {
  try {
    return realpathSync.native(path);
  } catch {
    return resolve(path);
  }
}
