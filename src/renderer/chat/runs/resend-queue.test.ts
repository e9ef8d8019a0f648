import { expect, test } from 'vitest';
import { ResendQueue, type ResendRecord } from './resend-queue.ts';

const record = (requestId: string, sessionId: string, queuedAt = 0): ResendRecord => ({
  ...{ requestId, sessionId, queuedAt },
  text: requestId,
  model: null,
  mode: 'default',
});

test('one prompt after the other goes out again, each in its own session', () => {
  const queue = new ResendQueue();
  for (const [id, session] of [
    ['1', 'a'],
    ['2', 'b'],
    ['3', 'a'],
  ] as const)
    queue.enqueue(record(id, session));
  expect(queue.take('b')?.requestId).toBe('2');
  expect(queue.take('a')).toBeNull();
  queue.unsent('2');
  expect(queue.take('a')?.requestId).toBe('1');
  queue.settle('1');
  expect(queue.take('a')?.requestId).toBe('3');
  expect([queue.countOf('a'), queue.countOf('b')]).toEqual([1, 1]);
});

test('few wait, none twice and none for ever', () => {
  const queue = new ResendQueue();
  const ids = ['1', '2', '3', '4', '5', '6', '1'];
  expect(ids.map(id => queue.enqueue(record(id, 'a', Number(id))))).toEqual([
    ...Array(5).fill('queued'),
    'full',
    'duplicate',
  ]);
  queue.take('a');
  expect(queue.expire(600_002).map(({ requestId }) => requestId)).toEqual(['2']);
  expect(queue.clear('b')).toEqual([]);
  expect(queue.clear().length).toBe(4);
});
