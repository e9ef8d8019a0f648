import { expect, test, vi } from 'vitest';
import { Outbox } from './outbox.ts';

test('what is pushed in one turn travels together, and a new page gets nothing from before', async () => {
  const outbox = new Outbox(() => {});
  outbox.push('old', []);
  const first = outbox.next(true);
  outbox.push('a', [1]);
  outbox.push('b', [{ text: '가' }]);
  expect(await first).toBe('[["a",[1]],["b",[{"text":"가"}]]]');
  outbox.push('c', []);
  expect(await outbox.next(false)).toBe('[["c",[]]]');
});

test('the largest picture that the engine may send passes whole', async () => {
  const onOverflow = vi.fn();
  const outbox = new Outbox(onOverflow);
  const first = outbox.next(true);
  outbox.push('text', ['before']);
  outbox.push('images.onPrep', ['x'.repeat(69_905_068)]);
  expect((await first).length).toBeGreaterThan(69_905_068);
  expect(onOverflow).not.toHaveBeenCalled();
});

test('a page that takes nothing is given up', () => {
  const onOverflow = vi.fn();
  const outbox = new Outbox(onOverflow);
  const text = 'x'.repeat(1024 * 1024);
  for (let count = 0; count < 63; count += 1) outbox.push('text', [text]);
  expect(onOverflow).not.toHaveBeenCalled();
  outbox.push('text', [text]);
  expect(onOverflow).toHaveBeenCalledOnce();
});
