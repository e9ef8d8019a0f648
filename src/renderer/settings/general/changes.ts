import type { SettingsView } from '../../../shared/messages/views.ts';

type Entry = SettingsView['rows'][number];

/**
 * The changes that the engine has not confirmed yet. On a slow disk the answer to one comes while the next is on its
 * way, and would show its old value again.
 */
export class PendingChanges {
  private readonly values = new Map<string, unknown>();
  private last: string | null = null;
  private failure: { key: string; text: string } | null = null;

  add(key: string[], value: unknown): void {
    this.last = key.join('.');
    this.failure = null;
    this.values.set(this.last, value);
  }

  clear(): void {
    this.values.clear();
    this.last = null;
    this.failure = null;
  }

  /** Takes an answer. Gives an error that belongs to none of the changes made here. */
  answered(rows: Entry[], error: string | null): string | null {
    if (error !== null) {
      this.values.clear();
      if (this.last === null) return error;
      this.failure = { key: this.last, text: error };
      return null;
    }
    for (const { key, value, layer } of rows) {
      const name = key.join('.');
      if (!this.values.has(name)) continue;
      const wanted = this.values.get(name);
      const overruled = layer !== 'user' && layer !== null;
      if (overruled || (wanted === null ? layer === null : value === wanted)) this.values.delete(name);
    }
    return null;
  }

  /** Why the change of this setting failed. */
  errorOf(key: string[]): string | null {
    return this.failure?.key === key.join('.') ? this.failure.text : null;
  }

  /** The value as the user wants it. */
  valueOf({ key, value }: Entry): unknown {
    const name = key.join('.');
    return this.values.has(name) ? (this.values.get(name) ?? undefined) : value;
  }
}
