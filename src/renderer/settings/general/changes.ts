import type { SettingsView } from '../../../shared/messages/views.ts';

type Entry = SettingsView['rows'][number];

/**
 * The changes that the engine has not confirmed yet. On a slow disk the answer to one comes while the next is on its
 * way, and would show its old value again.
 */
export class PendingChanges {
  /** The oldest first: the engine answers them in their order. */
  private readonly values = new Map<string, unknown>();
  private readonly failures = new Map<string, string>();

  add(key: string[], value: unknown): void {
    if (this.values.size === 0) this.failures.clear();
    const name = key.join('.');
    this.values.delete(name);
    this.values.set(name, value);
  }

  clear(): void {
    this.values.clear();
    this.failures.clear();
  }

  /** Takes an answer. Gives an error that belongs to none of the changes made here. */
  answered(rows: Entry[], error: string | null): string | null {
    if (error !== null) {
      const [failed] = this.values.keys();
      if (failed === undefined) return error;
      this.values.delete(failed);
      this.failures.set(failed, error);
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
    return this.failures.get(key.join('.')) ?? null;
  }

  /** The value as the user wants it. */
  valueOf({ key, value }: Entry): unknown {
    const name = key.join('.');
    return this.values.has(name) ? (this.values.get(name) ?? undefined) : value;
  }
}
