/*
 * Caches what callers derive from a session's records, by session id and key, and derives it again
 * once the store reports another transcript version.
 */
import type { SessionStore } from '../store.ts';
import type { TranscriptRecord } from './records.ts';

/** Values worked out from transcripts, each kept until its transcript changes. */
export class TranscriptValues {
  private readonly store: Pick<SessionStore, 'read' | 'transcriptVersion'>;
  private readonly known = new Map<string, Map<string, { version: string; value: unknown }>>();

  constructor(store: Pick<SessionStore, 'read' | 'transcriptVersion'>) {
    this.store = store;
  }

  get<T>(id: string, key: string, derive: (records: TranscriptRecord[]) => T): T {
    // Asked before the read, so a change in between leaves the older version on the entry.
    const version = this.store.transcriptVersion(id);
    const values = this.known.get(id) ?? new Map();
    const cached = values.get(key);
    // Nothing checks the cast: a key must stand for one type.
    if (cached?.version === version) return cached.value as T;
    const value = derive(this.store.read(id));
    this.known.set(id, values.set(key, { version, value }));
    return value;
  }

  forget(id: string): void {
    this.known.delete(id);
  }
}
