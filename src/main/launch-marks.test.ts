/*
 * Feeds `launchMarks` a scripted clock and checks which call completes the set.
 */
import { expect, test } from 'vitest';
import { launchMarks } from './launch-marks.ts';

test('the first time of every stage is reported once', () => {
  const times = [10.4, 20, Number.NaN, -1, 30.6, 40, 50, 60];
  const reports: unknown[] = [];
  const { mark } = launchMarks(
    () => times.shift()!,
    marks => reports.push(marks),
  );
  // Each call uses one time: `mcp` passes over NaN and -1 and takes 30.6, rounded to 31; the
  // second `whenReady` at 20 changes nothing.
  const answers = (
    ['whenReady', 'whenReady', 'mcp', 'mcp', 'mcp', 'accountModels', 'readyToShow', 'readyToShow'] as const
  ).map(mark);
  expect(answers).toEqual([false, false, false, false, false, false, true, false]);
  expect(reports).toEqual([{ whenReady: 10, mcp: 31, accountModels: 40, readyToShow: 50 }]);
});
