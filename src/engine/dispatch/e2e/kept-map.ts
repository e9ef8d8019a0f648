import { mkdirSync, readFileSync, statSync } from 'node:fs';
import { dirname } from 'node:path';
import { replaceFile } from '../../../node/replace-file.ts';
import { parseRecord } from '../../../shared/loose-json.ts';

/** Records by name in a file that several programs of the same user keep: nobody writes away what another has added. */
export class KeptMap<T> {
  private readonly file: string;
  private readonly read: (value: unknown) => T | null;
  private readonly entries = new Map<string, T>();
  /** Of the file when it was read last. */
  private version: string | null = null;
  private readonly changed = new Set<string>();

  constructor(file: string, read: (value: unknown) => T | null) {
    this.file = file;
    this.read = read;
  }

  get(name: string): T | undefined {
    return this.loaded.get(name);
  }

  get all(): [string, T][] {
    return [...this.loaded];
  }

  set(name: string, value: T): void {
    this.loaded.set(name, value);
    this.changed.add(name);
  }

  /** Writes down what is new. What cannot be written now goes with the next change. */
  flush(keeps: (value: T) => boolean = () => true): void {
    if (this.changed.size === 0) return;
    try {
      this.readNews();
      for (const [name, value] of this.entries) if (!keeps(value)) this.entries.delete(name);
      mkdirSync(dirname(this.file), { recursive: true });
      replaceFile(this.file, JSON.stringify(Object.fromEntries(this.entries)));
      this.changed.clear();
    } catch {
      // It is in memory, and a full disk must not hold up a message.
    }
  }

  private get loaded(): Map<string, T> {
    try {
      this.readNews();
    } catch {
      // Held by another program for a moment: what is known still counts.
    }
    return this.entries;
  }

  /** Takes over what others have written since. It throws for a file that is there and cannot be read. */
  private readNews(): void {
    const stats = statSync(this.file, { throwIfNoEntry: false });
    const version = stats ? `${stats.ino} ${stats.mtimeMs} ${stats.size}` : null;
    if (version === null || version === this.version) return;
    const stored = parseRecord(readFileSync(this.file, 'utf8')) ?? {};
    for (const [name, value] of Object.entries(stored)) {
      const known = this.read(value);
      if (known !== null && !this.changed.has(name)) this.entries.set(name, known);
    }
    this.version = version;
  }
}
