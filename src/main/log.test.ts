/*
 * Runs the real host log against a temporary data folder and reads back what lands on disk. The
 * tests share one open log and run in order: redaction and cutting first, then the cost of awkward
 * texts, then the two ways a full log is set aside. What earlier tests write counts towards the
 * size that later ones meet.
 */
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readFileSync,
  rmSync,
  truncateSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { hostLog, openHostLog } from './log.ts';

let dataDir: string;
let file: string;

beforeAll(() => {
  dataDir = mkdtempSync(join(tmpdir(), 'oru-log-'));
  mkdirSync(join(dataDir, 'logs'));
  // Stretched to 2 MiB, twice the limit, so that `openHostLog` has to set it aside at once.
  writeFileSync(join(dataDir, 'logs', 'main.log'), 'earlier');
  truncateSync(join(dataDir, 'logs', 'main.log'), 2 * 1_048_576);
  file = openHostLog(dataDir);
});
afterAll(() => rmSync(dataDir, { recursive: true }));

function written(...args: unknown[]): string {
  hostLog(...args);
  // The line ends in a newline, so the last piece of the split is empty and the written line is
  // the one before it.
  const line = readFileSync(file, 'utf8').split('\n').at(-2)!;
  const [time, ...rest] = line.split(' ');
  expect(new Date(time!).toISOString()).toBe(time);
  return rest.join(' ');
}

const circle: { self?: unknown } = {};
// `JSON.stringify` throws for a cycle, as it does for a bigint; each costs only its own argument,
// not the line.
circle.self = circle;

test.each<[args: unknown[], line: string]>([
  [['engine state', { kind: 'ready' }, 7, null, undefined], 'engine state {"kind":"ready"} 7 null undefined'],
  [[new TypeError('no'), circle, 1n], 'TypeError: no [unprintable] [unprintable]'],
  [[{ authorization: 'bearer  a.b+c/d=' }], '{"authorization":"Bearer [redacted]"}'],
  [['see (HTTPS://user:pw@host/x?y=1) or http://h'], 'see ([url]) or [url]'],
  [['from a.b+c@mail.example.com, not a@b'], 'from [redacted], not a@b'],
  [['sk-abc123 pk-abc_12 sk-short task-abcdef'], '[redacted] [redacted] sk-short task-abcdef'],
  [
    ['0123456789abcdef0123456789abcdef01234567', 'a'.repeat(40), 'cmd12'],
    `[redacted] ${'a'.repeat(40)} cmd12`,
  ],
  [['3f2b8c1e-0000-4000-8000-1234567890ab'], '[redacted]'],
  [['x '.repeat(5_000)], `${'x '.repeat(2_000)}...[cut]`],
])('%j', (args, line) => {
  expect(written(...args)).toBe(line);
});

test('a hostile text costs no more than any other', () => {
  const texts = ['@', '.', 'a', 'a@', 'a.', 'a@a.', '-', 'Bearer ', 'http://', 'sk-', 'a@a'].map(part =>
    part.repeat(8_000 / part.length),
  );
  // These stay just under the 8,000 characters that are scanned, so the expressions meet the whole
  // text, its awkward end included.
  texts.push(`Bearer${' '.repeat(7_900)}`, `a@${'a'.repeat(7_900)}`, `a@${'a.'.repeat(3_900)}@`);
  // By the clock, a busy machine would count.
  const since = process.cpuUsage();
  for (const text of texts) hostLog(text);
  const { user, system } = process.cpuUsage(since);
  // `cpuUsage` counts microseconds; divided by 1,000 and by the number of texts, this is
  // milliseconds for each.
  expect((user + system) / 1_000 / texts.length).toBeLessThan(5);
});

test('a large log is set aside at the start', () => {
  expect(existsSync(join(dataDir, 'logs', 'main.old.log'))).toBe(true);
  expect(readFileSync(file).length).toBeLessThan(200_000);
});

test('a log that grows large is set aside while the host runs', () => {
  const block = Array.from({ length: 50 }, () => 'x '.repeat(2_000));
  for (let line = 0; line < 12; line += 1) hostLog(line, ...block);
  const kept = ['main.old.log', 'main.log'].map(name => {
    const text = readFileSync(join(dataDir, 'logs', name), 'utf8');
    expect(text.length).toBeLessThanOrEqual(1_048_576);
    return [...text.matchAll(/^\S+Z (\d+) x/gm)].map(([, line]) => Number(line));
  });
  expect(kept).toEqual([
    [4, 5, 6, 7, 8],
    [9, 10, 11],
  ]);
});
