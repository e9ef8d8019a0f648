import { randomUUID } from 'node:crypto';
import { lstatSync, mkdirSync, readdirSync, readFileSync, rmSync, statSync } from 'node:fs';
import { basename, dirname, join } from 'node:path';
import { isRecord, type PlainRecord } from '../../shared/checks.ts';
import { catalogText } from '../../shared/texts/catalogue.ts';
import { pause, replaceFile } from '../replace-file.ts';
import { readableText } from '../text-encoding.ts';
import { cleanCopy } from './records.ts';

/** A settings file, or its list of MCP servers, that cannot be used as it stands. */
export class McpConfigError extends Error {
  override readonly name = 'McpConfigError';
}

const unreadable = 'settings.json could not be read';
export const notJson = `${unreadable}: not valid JSON`;
export const notOneObject = 'settings.json must hold one JSON object';
const emptied = `${unreadable}: it is blank now; write {} into it to start over`;
const changedMeanwhile = 'another program has just changed the settings file; try again';
const leftAfterMs = 60_000;
const lookingTries = 6;
const lookingMs = 10;

/**
 * What each file said when its settings were last put to use. An editor or a sync program that is writing a file
 * must not switch off for a moment what the file forbids, whoever asks for it; so this program knows it once.
 */
const lastUsed = new Map<string, string>();

/**
 * The record of a settings file as it stands, to be edited; a missing or blank file holds an empty one. It fails
 * while the file cannot be read: then another program may be just writing it.
 */
export function readSettingsFile(file: string): PlainRecord {
  const text = readText(file);
  return text === null ? {} : recordIn(text);
}

/**
 * The settings of a file that hold: while it cannot be read, those it last had, and `onHeld` hears of that. Null for
 * a missing file. It fails for a file that could not be read since this program started.
 */
export function settingsInForce(file: string, onHeld?: () => void): PlainRecord | null {
  try {
    const text = readText(file);
    const settings = text === null ? null : cleanCopy(recordIn(text));
    if (text === null) lastUsed.delete(file);
    else lastUsed.set(file, text);
    return settings;
  } catch (error) {
    const last = lastUsed.get(file);
    if (last === undefined) throw error;
    onHeld?.();
    return cleanCopy(recordIn(last));
  }
}

/**
 * Changes the record of a settings file; false from `change` leaves it alone. It fails rather than write over what
 * another program has written meanwhile, or is writing.
 */
export function editSettingsFile(file: string, change: (settings: PlainRecord) => boolean): boolean {
  const before = readText(file);
  const settings = before === null ? {} : recordIn(before);
  if (!change(settings)) return false;
  writeSettingsAtomic(file, textOf(settings), () => {
    if (readText(file) !== before) throw new McpConfigError(changedMeanwhile);
  });
  return true;
}

export function writeSettingsAtomic(file: string, text: string, check?: () => void): void {
  const folder = dirname(file);
  mkdirSync(folder, { recursive: true });
  replaceFile(file, text, join(folder, `.settings-${randomUUID()}.json`), check);
}

/** A writer that was killed leaves its temporary file, maybe with keys in it. A young one may still be at work. */
export function removeLeftSettings(folder: string): void {
  try {
    const left = readdirSync(folder).filter(name => /^\.settings-.*\.json$/.test(name));
    for (const file of left.map(name => join(folder, name))) {
      if (Date.now() - lstatSync(file).mtimeMs > leftAfterMs) rmSync(file);
    }
  } catch {
    // No folder yet, or another instance was faster: the next start finds what is left.
  }
}

/** The file holds no settings, as opposed to one that cannot be had. */
export const isSettingsBroken = (error: unknown): boolean =>
  error instanceof McpConfigError && [notJson, notOneObject, emptied].includes(error.message);

export function writeSettingsRecord(file: string, settings: PlainRecord): void {
  writeSettingsAtomic(file, textOf(settings));
}

const textOf = (settings: PlainRecord) => `${JSON.stringify(settings, null, 2)}\n`;

export function settingsUnreadableText(file: string): string {
  return catalogText('desktop.win.settings.unreadable', { file: settingsFileLabel(dirname(file)) });
}

export function settingsFileLabel(dataDir: string): string {
  return `${basename(dataDir)}\\settings.json`;
}

/** Some programs take the old file away before they put the new one in its place. */
function statusOf(file: string) {
  for (let attempt = 1; ; attempt += 1) {
    const found = statSync(file, { throwIfNoEntry: false });
    if (found || !lastUsed.has(file) || attempt === lookingTries) return found;
    pause(lookingMs);
  }
}

function readText(file: string): string | null {
  let text: string;
  try {
    const found = statusOf(file);
    if (!found) return null;
    // A repository may hold a link to a device that never ends.
    if (!found.isFile()) throw new Error('not a regular file');
    // What PowerShell writes is in the encoding of Windows, or in UTF-16.
    text = readableText(readFileSync(file)).replace(/^\uFEFF/, '');
  } catch (error) {
    throw new McpConfigError(`${unreadable}: ${(error as Error).message}`);
  }
  // Many programs empty a file before they write it.
  if (text.trim() === '' && lastUsed.get(file)?.trim()) throw new McpConfigError(emptied);
  return text;
}

function recordIn(text: string): PlainRecord {
  const value = text.trim() === '' ? {} : (parse(text) ?? {});
  if (!isRecord(value)) throw new McpConfigError(notOneObject);
  return value;
}

function parse(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    throw new McpConfigError(notJson);
  }
}
