/*
 * Checks which sequences are rewritten before they reach a terminal, and that cutting the output
 * into pieces changes nothing.
 */
import { expect, test } from 'vitest';
import { OutputLimits } from './output-limits.ts';

const size = { cols: 100, rows: 30 };

// Counts of lines are held to the 30 rows and repeats to the 100 columns. Cursor positions,
// colours and titles pass unchanged, and a letter keeps 8 of its 20,000 marks.
test.each([
  ['\x1b[2000000000L', '\x1b[30L'],
  ['\x9b2000000000M', '\x1b[30M'],
  ['x\x1b[1000000000b', 'x\x1b[100b'],
  ['\x1b[31;1H\x1b[30S\x1b[0031T\x1b[99;9999I', '\x1b[31;1H\x1b[30S\x1b[30T\x1b[99;9999I'],
  ['\x1b\n[2\r0000\x0700000L', '\r\x07\x1b[30L'],
  ['\x1b[?2004h\x1b[38;5;250m\x1b[9999;9999H\x1b]0;2000000000L\x07', null],
  [`e${'\u0301'.repeat(20_000)}e\u0301`, `e${'\u0301'.repeat(8)}e\u0301`],
  ['각 👩‍👩‍👧‍👦 ᄒ\u1161\u11ab', null],
])('%j reaches the terminal as %j, also in pieces', (output, limited) => {
  expect(new OutputLimits().take(output, size)).toBe(limited ?? output);
  const limits = new OutputLimits();
  const pieces = [...output].map(piece => limits.take(piece, size));
  expect(pieces.join('')).toBe(limited ?? output);
});

test('a sequence without an end costs no more than its length', () => {
  // The bound is wide for slow machines, yet work that grew with the square of these lengths
  // should overrun it.
  const began = performance.now();
  const limits = new OutputLimits();
  for (let times = 0; times < 100; times += 1) limits.take(`\x1b[${'0'.repeat(50_000)}`, size);
  for (const piece of ['\x1b', '\x1b[', '\x1b[1', '\u0301e', '\x1b\n'])
    new OutputLimits().take(piece.repeat(200_000), size);
  expect(performance.now() - began).toBeLessThan(5_000);
});
