/*
 * Runs the counting over transcripts held in memory, for one session and then for all of them.
 */
import { expect, test } from 'vitest';
import type { TranscriptRecord } from '../sessions/transcript/records.ts';
import { permissionCounts } from './permission-counts.ts';

const decided = (tool: string) =>
  ({ type: 'permission', payload: { tool, decision: 'allow', source: 'rule' } }) as TranscriptRecord;
const stored: { [id: string]: TranscriptRecord[] } = {
  a: [decided('Read'), { type: 'user', blocks: [] } as unknown as TranscriptRecord, decided('Read')],
  b: [decided('Edit')],
  quiet: [],
};
const deps = {
  // "broken" has no entry in `stored`, so `yield*` throws on undefined, which stands in for a
  // transcript that fails while it is read.
  sessionIds: () => [...Object.keys(stored), 'broken'],
  async *records(id: string) {
    yield* stored[id]!;
  },
};

test('decisions of one session, and of all', async () => {
  const read = { tool: 'Read', decision: 'allow', response: '', n: 2 };
  expect(await permissionCounts('a', false, deps)).toMatchObject({ session: [read], all: null });
  // Four ids give 2 sessions, since "quiet" and "broken" add no decision.
  expect(await permissionCounts(null, true, deps)).toMatchObject({
    session: null,
    all: { sessions: 2, counts: [read, { tool: 'Edit', n: 1 }] },
  });
});
