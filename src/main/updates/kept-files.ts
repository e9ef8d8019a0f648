import { readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { replaceFile } from '../../node/replace-file.ts';
import { isRecord, type PlainRecord } from '../../shared/checks.ts';
import { parseVersion, type Version } from '../account/version.ts';

const keptMs = 21_600_000;

/** What the updater keeps in the data folder for its next run. */
export class UpdateFiles {
  private readonly checked: string;
  private readonly notified: string;
  private readonly pending: string;

  constructor(dataDir: string, development: boolean) {
    this.checked = join(dataDir, development ? 'update-check-dev.json' : 'update-check.json');
    this.notified = join(dataDir, 'update-notified.json');
    this.pending = join(dataDir, 'update-pending.json');
  }

  /** The latest version as the server told it within the last hours. */
  latest(now: number): Version | null {
    const { checked_at: at, latest } = read(this.checked);
    const age = now - Date.parse(String(at));
    return age > 0 && age < keptMs && typeof latest === 'string' ? parseVersion(latest) : null;
  }

  keepLatest(latest: string, now: number): void {
    const record = { checked_at: new Date(now).toISOString(), latest };
    writeFileSync(this.checked, `${JSON.stringify(record)}\n`);
  }

  /** The version that the system's notification was last about. */
  notifiedVersion(): unknown {
    return read(this.notified).version;
  }

  keepNotified(version: string): void {
    replaceFile(this.notified, `${JSON.stringify({ version })}\n`, `${this.notified}.${process.pid}.tmp`);
  }

  /** An installer for this version is about to start, and this run will not see what becomes of it. */
  keepPending(target: string): void {
    writeFileSync(this.pending, JSON.stringify({ target }));
  }

  takePending(): Version | null {
    const { target } = read(this.pending);
    rmSync(this.pending, { force: true });
    return typeof target === 'string' ? parseVersion(target) : null;
  }
}

function read(file: string): PlainRecord {
  try {
    const value: unknown = JSON.parse(readFileSync(file, 'utf8'));
    return isRecord(value) ? value : {};
  } catch {
    return {};
  }
}
