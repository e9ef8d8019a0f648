import { randomUUID } from 'node:crypto';
import {
  closeSync,
  fsyncSync,
  mkdirSync,
  openSync,
  readFileSync,
  rmSync,
  statSync,
  writeFileSync,
} from 'node:fs';
import { basename, dirname, join } from 'node:path';
import { isRecord, type PlainRecord } from '../../shared/checks.ts';
import { catalogText } from '../../shared/texts/catalogue.ts';
import { renameOver } from '../rename-over.ts';

/** A settings file, or its list of MCP servers, that cannot be used as it stands. */
export class McpConfigError extends Error {
  override readonly name = 'McpConfigError';
}

export const unreadable = 'settings.json could not be read';
export const notJson = `${unreadable}: not valid JSON`;
export const notOneObject = 'settings.json must hold one JSON object';

/** The record of a settings file; a missing or blank file holds an empty one. */
export function readSettingsFile(file: string): PlainRecord {
  return readIfPresent(file) ?? {};
}

/** The same, but null for a missing file. */
export function readIfPresent(file: string): PlainRecord | null {
  const text = readText(file);
  if (text === null) return null;
  if (text.trim() === '') return {};
  const value = parse(text) ?? {};
  if (!isRecord(value)) throw new McpConfigError(notOneObject);
  return value;
}

/** The whole file is replaced at once: whoever reads it finds the old text or the new one. */
export function writeSettingsAtomic(file: string, text: string): void {
  const folder = dirname(file);
  mkdirSync(folder, { recursive: true });
  const temporary = join(folder, `.settings-${randomUUID()}.json`);
  try {
    writeToDisk(temporary, text);
    renameOver(temporary, file);
  } catch (error) {
    rmSync(temporary, { force: true });
    throw error;
  }
}

export function writeSettingsRecord(file: string, settings: PlainRecord): void {
  writeSettingsAtomic(file, `${JSON.stringify(settings, null, 2)}\n`);
}

/** The file is there, but its text is no JSON or cannot be had. */
export function isSettingsUnreadable(file: string): boolean {
  try {
    const text = readText(file);
    if (text !== null && text.trim() !== '') parse(text);
    return false;
  } catch {
    return true;
  }
}

export function settingsUnreadableText(file: string): string {
  return catalogText('desktop.win.settings.unreadable', { file: settingsFileLabel(dirname(file)) });
}

export function settingsFileLabel(dataDir: string): string {
  return `${basename(dataDir)}\\settings.json`;
}

function readText(file: string): string | null {
  try {
    const found = statSync(file, { throwIfNoEntry: false });
    if (!found) return null;
    // A repository may hold a link to a device that never ends.
    if (!found.isFile()) throw new Error('not a regular file');
    return readFileSync(file, 'utf8').replace(/^\uFEFF/, '');
  } catch (error) {
    throw new McpConfigError(`${unreadable}: ${(error as Error).message}`);
  }
}

function parse(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    throw new McpConfigError(notJson);
  }
}

function writeToDisk(file: string, text: string): void {
  const handle = openSync(file, 'wx', 0o600);
  try {
    writeFileSync(handle, text, 'utf8');
    // Without this a power failure may keep the rename and lose the text.
    fsyncSync(handle);
  } finally {
    closeSync(handle);
  }
}
