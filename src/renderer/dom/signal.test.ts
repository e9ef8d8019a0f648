/*
 * Follows one signal with two listeners and compares the whole order of what they were told.
 */
import { expect, test } from 'vitest';
import { sameContent, signal } from './signal.ts';

test('a fact tells what it is, then its changes, and stops when asked to', () => {
  const fact = signal({ running: ['a'] }, sameContent);
  const told: string[] = [];
  const stop = fact.follow(({ running }) => told.push(`first ${running}`));
  fact.follow(({ running }) => {
    told.push(`second ${running}`);
    // Set from within the round for `b`: a nested round tells both listeners `c` before the outer
    // `set` returns.
    if (running[0] === 'b') fact.set({ running: ['c'] });
  });
  fact.set({ running: ['a'] });
  fact.set({ running: ['b'] });
  stop();
  fact.set({ running: ['d'] });
  expect(told).toEqual(['first a', 'second a', 'first b', 'second b', 'first c', 'second c', 'second d']);
});
