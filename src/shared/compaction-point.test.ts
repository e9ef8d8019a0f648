import { expect, test } from 'vitest';
import { activeAutoCompactPoint, manualCompactPoint } from './compaction-point.ts';
import type { CompactionPlan } from './messages/run-events.ts';

const plan: CompactionPlan = {
  enabled: true,
  stopped: false,
  threshold: 0.85,
  tokens: null,
  modelTokens: null,
};

test.each<[string, Partial<CompactionPlan>, number | null, number | null]>([
  ['the window', {}, 200_000, 170_000],
  ['the share of the settings', { threshold: 0.5 }, 200_000, 100_000],
  ['a share above 1', { threshold: 1.5 }, 200_000, 170_000],
  ['a share of 0', { threshold: 0 }, 200_000, 170_000],
  ['the tokens of the model', { modelTokens: 100_000, tokens: 50_000 }, 200_000, 100_000],
  ['tokens beyond the window', { threshold: 0.5, modelTokens: 150_000 }, 200_000, 100_000],
  ['tokens without a window', { tokens: 50_000.9 }, null, 50_000],
  ['nothing', {}, null, 111_411],
  ['less than one token', { tokens: 0.5 }, 200_000, 170_000],
  ['less than one token of the model', { modelTokens: 0.5, tokens: 9 }, null, 111_411],
  ['a slip of the field, which read 10만 as 10', { tokens: 10 }, 200_000, 170_000],
  ['the settings, past a slip for the model', { modelTokens: 128, tokens: 50_000 }, 200_000, 50_000],
  ['a window of 1', {}, 1, 1],
  ['switched off', { enabled: false }, 200_000, null],
  ['stopped', { stopped: true }, 200_000, null],
])('the limit by %s', (_name, change, window, limit) => {
  expect(activeAutoCompactPoint({ ...plan, ...change }, window)).toBe(limit);
});

test('the limit of a manual compaction is 0 without a window', () => {
  expect([32_000, null, 0].map(manualCompactPoint)).toEqual([27_200, 0, 0]);
});
