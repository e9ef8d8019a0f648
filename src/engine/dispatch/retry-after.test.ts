/*
 * Checks the waits that retryAfterMs reads from header values, both seconds and dates.
 */
import { expect, test } from 'vitest';
import { retryAfterMs } from './retry-after.ts';

/**
 * A fixed clock makes the dates exact: 00:01:30 is 90_000 ms ahead.
 */
const now = Date.parse('2026-01-01T00:00:00Z');

test.each([
  [null, 0],
  ['', 0],
  [' 120 ', 120_000],
  ['+5', 5_000],
  ['-5', 0],
  ['299', 299_000],
  ['301', 300_000],
  ['9999999', 300_000],
  ['1.5', 0],
  ['soon', 0],
  ['Thu, 01 Jan 2026 00:01:30 GMT', 90_000],
  ['Wed, 31 Dec 2025 23:59:00 GMT', 0],
  ['Thu, 01 Xyz 2026 00:01:30 GMT', 0],
  ['2026-01-01T00:01:30Z', 0],
])('Retry-After %j waits %i ms', (header, wait) => {
  expect(retryAfterMs(header, now)).toBe(wait);
});
