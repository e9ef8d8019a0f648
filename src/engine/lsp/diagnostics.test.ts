/*
 * Holds the message to one line with its blanks shrunk, and the shrinking to under five seconds
 * even for 200,000 blanks in a row.
 */
import { expect, test } from 'vitest';
import { diagnosticsForModel } from './diagnostics.ts';

test('what a server says of a problem is one line, however many blanks it holds', () => {
  const started = performance.now();
  const problem = { message: `a \r\n\n b${' '.repeat(200_000)}c`, line: 0, severity: 1 };
  expect(diagnosticsForModel('a.ts', [problem as never])).toContain('a.ts:1: a b ');
  expect(performance.now() - started).toBeLessThan(5_000);
});
