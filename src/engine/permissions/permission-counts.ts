/*
 * Reads session transcripts through the functions it is given and tallies their permission
 * records. One session is counted into rows of its own, while the count over all sessions passes a
 * single array through every id.
 */
import type { PageOutput } from '../../shared/messages/engine-outputs.ts';
import type { PermissionStatRow } from '../../shared/messages/views.ts';
import type { TranscriptRecord } from '../sessions/transcript/records.ts';
import { countPermissionDecisions } from './decision-counts.ts';

export type PermissionCountsDeps = {
  sessionIds(): string[];
  records(sessionId: string): AsyncIterable<TranscriptRecord>;
};

/** How often which tool was allowed, refused or asked about: in one session, and in all when wanted. */
export async function permissionCounts(
  sessionId: string | null,
  all: boolean,
  deps: PermissionCountsDeps,
): Promise<PageOutput<'permissions.counts'>> {
  const count = async (id: string, rows: PermissionStatRow[] = []) => {
    const payloads: unknown[] = [];
    try {
      for await (const record of deps.records(id)) {
        if (record.type === 'permission') payloads.push(record.payload);
      }
    } catch {
      // One that cannot be read adds what could be.
    }
    return countPermissionDecisions(payloads, rows);
  };
  const total = (rows: PermissionStatRow[]) => rows.reduce((sum, { n }) => sum + n, 0);
  const session = sessionId === null ? null : await count(sessionId);
  if (!all) return { type: 'permissions.counts', sessionId, session, all: null };
  const counts: PermissionStatRow[] = [];
  let sessions = 0;
  for (const id of deps.sessionIds()) {
    // A session is counted only if it raised the sum of all n. Comparing the number of rows would
    // not do: a second session with another "Read allow" takes n from 2 to 3 and adds no row.
    const before = total(counts);
    await count(id, counts);
    if (total(counts) > before) sessions += 1;
  }
  return { type: 'permissions.counts', sessionId, session, all: { counts, sessions } };
}
