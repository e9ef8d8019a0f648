/*
 * Feeds ScrollFollow positions as numbers, without a DOM, and checks its button after each step.
 */
import { expect, test } from 'vitest';
import { ScrollFollow } from './scroll-follow.ts';

test('follows new output only while the reader is at the end', () => {
  const follow = new ScrollFollow();
  const view = 400;
  follow.moved(600, 1000, view);
  expect([follow.output(), follow.button()]).toEqual([true, null]);
  follow.moved(500, 1000, view);
  expect([follow.button(), follow.output(), follow.button()]).toEqual([
    '↓ 최신으로',
    false,
    '↓ 새 출력 · 최신으로',
  ]);

  // A smaller window moves the end away without the reader having left it.
  follow.moved(700, 1120, view);
  // 700 + 400 is 1100, within 24 of 1120, so it counts as the end.
  expect(follow.button()).toBeNull();
  // A changed height returns early and keeps atBottom, though 1000 is short of 1096.
  expect(follow.moved(700, 1120, 300)).toBe(true);
  expect(follow.atBottom).toBe(true);
  follow.moved(100, 1120, 300);
  follow.jumped();
  expect(follow.button()).toBeNull();
});
