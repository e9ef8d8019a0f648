import { appendFileSync, mkdirSync, renameSync, statSync, writeSync } from 'node:fs';
import { join } from 'node:path';

export type Log = (...args: unknown[]) => void;

/** A larger log is set aside; with the one before it, that is all the room the log ever takes. */
const maxLogBytes = 1_048_576;
const maxScanned = 8_000;
const maxWritten = 4_000;

let log: { folder: string; file: string; bytes: number } | null = null;

/** Opens the host's one log and gives its path. Until then lines go to standard error. */
export function openHostLog(dataDir: string): string {
  const folder = join(dataDir, 'logs');
  const file = join(folder, 'main.log');
  log = { folder, file, bytes: 0 };
  try {
    mkdirSync(folder, { recursive: true });
    log.bytes = statSync(file).size;
  } catch {
    // No log yet.
  }
  if (log.bytes > maxLogBytes) setAside(log);
  return file;
}

function setAside(full: NonNullable<typeof log>): void {
  full.bytes = 0;
  try {
    renameSync(full.file, join(full.folder, 'main.old.log'));
  } catch {
    // Another program holds one of the two: the file goes on, and is tried again when as much has been added.
  }
}

/** Writes one line, free of secrets and addresses. Never throws. */
export function hostLog(...args: unknown[]): void {
  const line = `${[new Date().toISOString(), ...args.map(printable)].join(' ')}\n`;
  if (!appended(line)) toStandardError(line);
}

function appended(line: string): boolean {
  if (!log) return false;
  try {
    const bytes = Buffer.byteLength(line);
    if (log.bytes > 0 && log.bytes + bytes > maxLogBytes) setAside(log);
    appendFileSync(log.file, line);
    log.bytes += bytes;
    return true;
  } catch {
    return false;
  }
}

function toStandardError(line: string): void {
  try {
    writeSync(process.stderr.fd, line);
  } catch {
    // Nobody reads it.
  }
}

function printable(value: unknown): string {
  try {
    const text = redact(rendered(value).slice(0, maxScanned));
    return text.length > maxWritten ? `${text.slice(0, maxWritten)}...[cut]` : text;
  } catch {
    return '[unprintable]';
  }
}

function rendered(value: unknown): string {
  if (typeof value === 'string') return value;
  if (value instanceof Error) return `${value.name}: ${value.message}`;
  return JSON.stringify(value) ?? String(value);
}

// Each expression looks at a character a bounded number of times, whatever the text: the look-behind lets
// an e-mail address begin only where its run of characters begins.
const bearerToken = /\bBearer\s+[\w.~+/=-]+/gi;
const webAddress = /https?:\/\/[^\s"'<>)\]}]+/gi;
const emailAddress = /(?<![\w.%+-])[\w.%+-]+@[A-Za-z0-9-]+(?:\.[A-Za-z0-9-]+)+/g;
const apiKey = /\b[sp]k-[\w-]{6,}/g;
const longRun = /[\w-]{24,}/g;

function redact(text: string): string {
  return text
    .replace(bearerToken, 'Bearer [redacted]')
    .replace(webAddress, '[url]')
    .replace(emailAddress, '[redacted]')
    .replace(apiKey, '[redacted]')
    .replace(longRun, run => (/\d/.test(run) && /[A-Za-z]/.test(run) ? '[redacted]' : run));
}
