import { readFileSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { replaceFile } from '../../node/replace-file.ts';
import type { Check } from '../../shared/checks.ts';

/** What waits for each session, in the order in which it came. It stands beside the session and outlives the program. */
export class KeptLists<T> {
  private readonly name: string;
  private readonly check: Check<T>;
  private readonly folderOf: ((sessionId: string) => string) | null;
  private readonly lists = new Map<string, readonly T[]>();

  /**
   * What fails the check is left out when the list is read. So a field that is added later has to be optional, or an
   * update loses all that was waiting. Without folders a list lasts as long as the program.
   */
  constructor(name: string, check: Check<T>, folderOf?: (sessionId: string) => string) {
    this.name = name;
    this.check = check;
    this.folderOf = folderOf ?? null;
  }

  /** Those that somebody has asked about and that were not forgotten. */
  get sessions(): string[] {
    return [...this.lists.keys()];
  }

  of(sessionId: string): readonly T[] {
    const known = this.lists.get(sessionId) ?? this.stored(sessionId);
    this.lists.set(sessionId, known);
    return known;
  }

  set(sessionId: string, items: readonly T[]): void {
    const before = this.of(sessionId);
    if (items.length === before.length && items.every((item, at) => item === before[at])) return;
    this.lists.set(sessionId, items);
    if (!this.folderOf) return;
    try {
      const file = this.file(sessionId);
      if (items.length > 0) replaceFile(file, JSON.stringify(items));
      else rmSync(file, { force: true });
    } catch {
      // It still counts for as long as this program lives.
    }
  }

  add(sessionId: string, item: T): void {
    this.set(sessionId, [...this.of(sessionId), item]);
  }

  move(from: string, to: string): void {
    const items = this.of(from);
    if (items.length === 0) return;
    this.set(to, [...items, ...this.of(to)]);
    this.set(from, []);
  }

  /** The session is closed here: another program may go on with it. */
  forget(sessionId: string): void {
    this.lists.delete(sessionId);
  }

  private stored(sessionId: string): readonly T[] {
    try {
      const items: unknown = JSON.parse(readFileSync(this.file(sessionId), 'utf8'));
      return Array.isArray(items) ? items.filter(this.check) : [];
    } catch {
      return [];
    }
  }

  private file(sessionId: string): string {
    return join(this.folderOf!(sessionId), this.name);
  }
}
