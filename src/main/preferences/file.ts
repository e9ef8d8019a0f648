import { mkdirSync, readFileSync, rmSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { replaceFile } from '../../node/replace-file.ts';
import { isRecord, type PlainRecord } from '../../shared/checks.ts';
import type { Preferences } from '../../shared/settings/preferences.ts';

export const preferencesFile = (dataDir: string) => join(dataDir, 'preferences.json');

/** The record as it stands in the file; null when there is no file. Fails for everything that is no record. */
export function readPreferencesFile(file: string): PlainRecord | null {
  let text: string;
  try {
    text = readFileSync(file, 'utf8').replace(/^\uFEFF/, '');
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'ENOENT') return null;
    throw error;
  }
  const value = parse(text);
  if (!isRecord(value)) throw new Error('not a JSON object');
  return value;
}

function parse(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    return null;
  }
}

export function writePreferencesFile(file: string, preferences: Preferences): void {
  mkdirSync(dirname(file), { recursive: true });
  const temporary = `${file}.${process.pid}.tmp`;
  // Left by a host of the same process id that was killed while it wrote.
  rmSync(temporary, { force: true });
  replaceFile(file, `${JSON.stringify(preferences, null, 2)}\n`, temporary);
}
