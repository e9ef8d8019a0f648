/*
 * Checks the formats, the compaction warning and the chips built from them. The tables change
 * single fields of a plain plan or status, so each row shows what that change alone does.
 */
import { expect, test } from 'vitest';
import { autoCompactPoint } from '../../../shared/compaction-point.ts';
import { isNearAutoCompact } from './auto-compact.ts';
import { type StatusInput, statusChips } from './chips.ts';
import { formatCost, formatRunTime, formatTokens } from './formats.ts';

test('formats', () => {
  // 99,950 and 999,500 stand at the edges where rounding adds a digit or moves on to the next
  // unit.
  expect([999, 1000, 1234, 99_950, 999_500, 2_000_000_000_000, -1500].map(formatTokens)).toEqual([
    '999',
    '1K',
    '1.2K',
    '100K',
    '1M',
    '2000B',
    '-1.5K',
  ]);
  expect([59.96, 61, 3661].map(formatRunTime)).toEqual(['60.0s', '1m 1s', '1h 1m 1s']);
  expect(formatCost(1234.5)).toBe('$1,234.5000');
});

/**
 * No token count of its own: the point is 85% of the window.
 */
const plan = { enabled: true, stopped: false, threshold: 0.85, tokens: null, modelTokens: null };

// 85% of 200,000 is 170,000. A count of 50,000 replaces that, but 900,000 for the model exceeds
// the window and the share applies again. Without a window, 300,000 stands as given, and a
// threshold of 1.5 still leads to 111,411, which is 85% of 131,072 rounded down.
test.each([
  [{}, 200_000, 170_000],
  [{ tokens: 50_000 }, 200_000, 50_000],
  [{ tokens: 50_000, modelTokens: 900_000 }, 200_000, 170_000],
  [{ threshold: 1.5 }, null, 111_411],
  [{ threshold: 0, tokens: 300_000 }, null, 300_000],
])('a plan of %j compacts a window of %s at %s', (changes, window, point) => {
  const changed = { ...plan, ...changes };
  expect(autoCompactPoint(changed, window)).toBe(point);
  expect(isNearAutoCompact(changed, window, point * 0.9)).toBe(true);
  // A stopped plan gives no warning even when the point is reached.
  expect(isNearAutoCompact({ ...changed, stopped: true }, window, point)).toBe(false);
});

// A million tokens in at $3 and 100,000 out at $15 make 3 + 1.5 = $4.50. With 900,000 of the input
// read from the cache at a tenth of the price it is 0.3 + 0.27 + 1.5 = $2.07.
test.each<[Partial<StatusInput>, string[]]>([
  [{}, ['sandbox on · 프로세스만', 'ctx 90% 180K/200K · compact soon', '↑1M ↓100K', '$4.5000']],
  [
    { cacheRead: 900_000 },
    ['sandbox on · 프로세스만', 'ctx 90% 180K/200K · compact soon', '↑1M ↓100K', '$2.0700'],
  ],
  [
    { mode: 'bypassPermissions', contextWindow: null, compact: null, pricing: null },
    ['sandbox off', 'ctx 180K tok', '↑1M ↓100K'],
  ],
  [
    { reported: 0.5, run: { turn: 2, maxTurns: 30, elapsed: 3 } },
    [
      'sandbox on · 프로세스만',
      'ctx 90% 180K/200K · compact soon',
      '↑1M ↓100K',
      '≈$0.5000',
      'turn 2/30',
      'run 3.0s',
    ],
  ],
  [
    { pricing: null, tasks: 2, goal: 'goal 5m', sandboxProblem: 'x' },
    ['sandbox off', 'ctx 90% 180K/200K · compact soon', '↑1M ↓100K', '작업 2개', 'goal 5m'],
  ],
])('chips of %j', (changes, texts) => {
  // 180,000 tokens lie above 153,000, nine tenths of the point, hence "compact soon" wherever the
  // plan is kept.
  const status: StatusInput = {
    mode: 'default',
    sandboxProblem: null,
    contextTokens: 180_000,
    contextWindow: 200_000,
    compact: plan,
    input: 1_000_000,
    output: 100_000,
    reported: null,
    pricing: { in: 3, out: 15 },
    run: null,
    tasks: 0,
    goal: null,
    persona: '',
    dispatch: null,
  };
  expect(statusChips({ ...status, ...changes }).map(chip => chip.text)).toEqual(texts);
});
