/*
 * Checks which tab numbers remain and which is current after closing.
 */
import { expect, test } from 'vitest';
import { ShellTabNumbers } from './shell-tab-numbers.ts';

// Closing current 2 leaves 3 at index 1; closing current 3 caps the index, which gives 2.
test.each([
  [2, 2, [1, 3], 3],
  [3, 3, [1, 2], 2],
  [3, 1, [2, 3], 3],
  [3, 9, [1, 2, 3], 3],
])('of three tabs with %i current, %i closes', (current, closed, left, then) => {
  const tabs = new ShellTabNumbers();
  for (let opened = 0; opened < 3; opened += 1) tabs.add();
  tabs.select(current);
  expect(tabs.close(closed)).toBeNull();
  expect([tabs.list, tabs.current]).toEqual([left, then]);
});

test('the last tab is followed by a new first one', () => {
  const tabs = new ShellTabNumbers();
  tabs.add();
  tabs.close(tabs.add());
  // Emptying the list restarts the numbering at 1, not 3.
  expect(tabs.close(1)).toBe(1);
  expect([tabs.list, tabs.current]).toEqual([[1], 1]);
});
