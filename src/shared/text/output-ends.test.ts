/*
 * Feeds long outputs through the shorteners and checks that beginning, end and the count of what
 * is missing stay right, even after a second cut.
 */
import { expect, test } from 'vitest';
import { bothEnds, OutputEnds } from './output-ends.ts';
import { plainTerminalText } from './terminal-text.ts';
import { outputPreview } from './tool-output.ts';

test.each([1, 7, 1_000, 100_000])('an output that comes in pieces of %i keeps both ends', size => {
  const output = new OutputEnds(1_000);
  const text = Array.from({ length: 20_000 }, (_, at) => `${at}\n`).join('');
  for (let at = 0; at < text.length; at += size) output.add(text.slice(at, at + size));
  // The group in the pattern makes `split` return the note too, between head and tail.
  const [head, note, tail] = output.text.split(/\n(… .* …)\n/);
  expect([text.startsWith(head!), text.endsWith(tail!), output.text.length <= 1_000]).toEqual([
    true,
    true,
    true,
  ]);
  const missing = text.length - head!.length - tail!.length;
  expect([head!.length > 400, tail!.length > 400, note]).toEqual([
    true,
    true,
    `… (${missing} characters cut) …`,
  ]);
  // What is cut again still says how much is missing in all.
  expect(bothEnds(output.text, 100)).toContain(`(${text.length - 100} characters cut)`);
});

// The repeated piece is 13 characters long, so 20 shifts bring the cut to each place within it,
// inside the sequences too.
test('no colour is cut in two', () => {
  for (let shift = 0; shift < 20; shift += 1) {
    const output = new OutputEnds(1_000);
    output.add(`${'.'.repeat(shift)}${'\x1b[1;31m.\x1b[0m.'.repeat(1_000)}`);
    expect(plainTerminalText(output.text)).toMatch(/^\.+\n… \(\d+ characters cut\) …\n\.+$/);
  }
});

test('a card shows how an output begins and how it ends', () => {
  expect(outputPreview('가'.repeat(2_000))).toBe('가'.repeat(2_000));
  // The text has 100,000 characters. The first cut drops 70,000, the preview 28,000 of the 30,000
  // left, and its note gives the sum, 98,000.
  const long = bothEnds(`first${'가'.repeat(99_990)}last!`, 30_000);
  expect(outputPreview(long)).toBe(`first${'가'.repeat(995)}\n… 98,000자 생략 …\n${'가'.repeat(995)}last!`);
});
