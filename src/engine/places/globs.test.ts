/*
 * Checks the matching of file names and free text against patterns, first by a table of cases and
 * then by time. The table goes through `globMatches`, which tidies the pattern, tries it on the
 * whole name and, unless it starts with `**` or "/", tries it once more below any folders. The
 * last test feeds patterns that are costly for a backtracking matcher.
 */
import { expect, test } from 'vitest';
import { globMatches, wildcardMatches } from './globs.ts';

test.each([
  ['*.ts', 'b.ts', true],
  ['*.ts', 'src/a/b.ts', true],
  ['./src/*.ts', 'src/b.ts', true],
  ['src\\*.ts', 'src/b.ts', true],
  ['src/*.ts', 'src/a/b.ts', false],
  ['src/**/*.ts', 'src/b.ts', true],
  ['src/**/*.ts', 'src/a/c/b.ts', true],
  ['src/**', 'src/a/b.ts', true],
  ['**/a?.ts', 'x/a😀.ts', true],
  ['a?.ts', 'a/.ts', false],
  ['/a.ts', 'a.ts', false],
  ['a.ts', 'abts', false],
  ['(a|b)+[c].ts', '(a|b)+[c].ts', true],
  ['A.ts', 'a.ts', false],
])('%s finds %s: %s', (pattern, name, expected) => {
  expect(globMatches(pattern, name, false)).toBe(expected);
  // Only the rows that match are repeated in capitals. A row that fails may well match once case
  // is ignored, as `A.ts` and `a.ts` do.
  if (expected) expect(globMatches(pattern.toUpperCase(), name, true)).toBe(true);
});

test('No pattern is slow', () => {
  const started = performance.now();
  // The pattern has 101 steps and the text 20,000 characters, so the matcher makes about two
  // million moves at most. The missing "b" shows only at the end of the text, and trying the stars
  // one after the other would first go through a vast number of ways to share out the letters.
  expect(wildcardMatches(`${'*a'.repeat(50)}b`, 'a'.repeat(20_000))).toBe(false);
  expect(globMatches(`${'**/a*'.repeat(30)}b`, 'a/'.repeat(5_000), true)).toBe(false);
  // One limit for both calls together, wide enough for a slow machine: it is there to catch growth
  // that explodes, not small losses of speed.
  expect(performance.now() - started).toBeLessThan(3000);
});
