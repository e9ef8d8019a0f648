/*
 * Runs three overlapping operations on one DispatchHeaders and checks that each reads back the id
 * it bound, or the viewed one where it bound none.
 */
import { setTimeout as sleep } from 'node:timers/promises';
import { expect, test } from 'vitest';
import { DispatchHeaders } from './headers.ts';

test('each operation speaks for its own session, also when they overlap', async () => {
  const headers = new DispatchHeaders();
  const session = () => headers.current()['X-Dispatch-Session-Id'] ?? null;
  const operation = (id: string | null, ms: number) =>
    headers.scope(async () => {
      await sleep(ms);
      if (id) headers.bind(id);
      // b binds after 1 ms and reads after 11, while a binds after 5: with one field shared by
      // both, b would read a.
      await sleep(10);
      return session();
    });
  expect(headers.current()).toEqual({});
  headers.set('viewed');
  // Outside a scope there is no store to write to, so this leaves 'viewed' in place.
  headers.bind('nobody');
  expect(await Promise.all([operation('a', 5), operation('b', 1), operation(null, 1)])).toEqual([
    'a',
    'b',
    'viewed',
  ]);
  expect(headers.current()).toEqual({
    'X-Dispatch-Client-Kind': 'oru-windows',
    'X-Dispatch-Session-Id': 'viewed',
  });
});
