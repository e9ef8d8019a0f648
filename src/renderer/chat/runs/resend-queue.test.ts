/*
 * Pins down how `ResendQueue` keeps one record for each session, refuses a sixth, names a loop's
 * record as the one to give way, and expires by age.
 */
import { expect, test } from 'vitest';
import { newMessage } from '../session-state.ts';
import { ResendQueue, type ResendRecord } from './resend-queue.ts';

const record = (id: string, sessionId: string, queuedAt = 0): ResendRecord => ({
  ...{ last: id, ids: [id], sessionId, queuedAt },
  text: id,
  ...{ typed: [], model: '', service: null },
});

test('each session has its own prompt to send again, the last one', () => {
  const queue = new ResendQueue();
  expect([record('1', 'a'), record('2', 'b')].map(each => queue.add(each))).toEqual([true, true]);
  expect(queue.take('b')?.ids).toEqual(['2']);
  expect([queue.take('b'), queue.countOf('a'), queue.countOf('b')]).toEqual([null, 1, 0]);
});

test('few wait, and none for ever', () => {
  const queue = new ResendQueue();
  const ids = ['1', '2', '3', '4', '5', '6'];
  expect(ids.map(id => queue.add(record(id, id, Number(id))))).toEqual([...Array(5).fill(true), false]);
  const typed = [newMessage({ text: 'x' })];
  expect(queue.inTheWayOf({ ...record('6', '6'), typed })).toBeUndefined();
  // Taken out first because `add` refuses while five wait, even for a session that is already
  // among them.
  queue.add({ ...queue.take('5')!, origin: 'loop' });
  expect(queue.inTheWayOf({ ...record('6', '6'), typed })?.ids).toEqual(['5']);
  expect(queue.inTheWayOf(record('6', '6'))).toBeUndefined();
  // The limit itself counts: '2' has waited exactly 600_000 ms and goes, '3' only 599_999 and
  // stays with '4' and '5'.
  expect(queue.expire(600_002).map(({ ids: [id] }) => id)).toEqual(['1', '2']);
  expect(queue.all).toHaveLength(3);
});
