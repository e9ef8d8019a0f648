import { mkdirSync, readFileSync } from 'node:fs';
import { dirname } from 'node:path';
import { replaceFile } from '../../../node/replace-file.ts';
import { parseRecord } from '../../../shared/loose-json.ts';

/** Records by name in a file that several programs of the same user keep: nobody writes away what another has added. */
export class KeptMap<T> {
  private readonly file: string;
  private readonly read: (value: unknown) => T | null;
  private entries: Map<string, T> | null = null;
  private readonly changed = new Set<string>();

  constructor(file: string, read: (value: unknown) => T | null) {
    this.file = file;
    this.read = read;
  }

  get(name: string): T | undefined {
    return this.loaded.get(name);
  }

  set(name: string, value: T): void {
    this.loaded.set(name, value);
    this.changed.add(name);
  }

  /** Writes down what is new. What cannot be written now goes with the next change. */
  flush(keeps: (value: T) => boolean = () => true): void {
    if (this.changed.size === 0) return;
    const own = this.loaded;
    const merged = this.stored();
    for (const name of this.changed) merged.set(name, own.get(name)!);
    for (const [name, value] of merged) if (!keeps(value)) merged.delete(name);
    this.entries = merged;
    try {
      mkdirSync(dirname(this.file), { recursive: true });
      replaceFile(this.file, JSON.stringify(Object.fromEntries(merged)));
      this.changed.clear();
    } catch {
      // It is in memory, and a full disk must not hold up a message.
    }
  }

  private get loaded(): Map<string, T> {
    this.entries ??= this.stored();
    return this.entries;
  }

  private stored(): Map<string, T> {
    const entries = new Map<string, T>();
    let text = '';
    try {
      text = readFileSync(this.file, 'utf8');
    } catch {
      // None yet.
    }
    for (const [name, value] of Object.entries(parseRecord(text) ?? {})) {
      const known = this.read(value);
      if (known !== null) entries.set(name, known);
    }
    return entries;
  }
}
