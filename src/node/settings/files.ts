import { randomUUID } from 'node:crypto';
import { mkdirSync, readFileSync, statSync } from 'node:fs';
import { basename, dirname, join } from 'node:path';
import { isRecord, type PlainRecord } from '../../shared/checks.ts';
import { catalogText } from '../../shared/texts/catalogue.ts';
import { replaceFile } from '../replace-file.ts';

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

export function writeSettingsAtomic(file: string, text: string): void {
  const folder = dirname(file);
  mkdirSync(folder, { recursive: true });
  replaceFile(file, text, join(folder, `.settings-${randomUUID()}.json`));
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
