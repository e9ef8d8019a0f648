/*
 * Drives the pace with fake timers through both ways on: enough drawn, or two seconds of silence.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { PagePace } from './page-pace.ts';

afterEach(() => vi.useRealTimers());

test('whoever writes more than the page has drawn waits for it, but not for a page that is silent', () => {
  vi.useFakeTimers();
  const pace = new PagePace();
  const goOn = vi.fn();
  pace.ready(goOn);
  pace.wrote(1_000_000);
  pace.ready(goOn);
  pace.drew(300_000);
  expect(goOn).toHaveBeenCalledTimes(1);
  // As long as it draws, it is not silent.
  vi.advanceTimersByTime(1_500);
  pace.drew(1);
  vi.advanceTimersByTime(1_500);
  expect(goOn).toHaveBeenCalledTimes(1);
  // 1,000,000 less 300,000, 1 and 400,000 leaves 299,999, which is below the limit of 400,000.
  pace.drew(400_000);
  expect(goOn).toHaveBeenCalledTimes(2);
  pace.wrote(1_000_000);
  pace.ready(goOn);
  vi.advanceTimersByTime(3_000);
  expect([goOn.mock.calls.length, vi.getTimerCount()]).toEqual([3, 0]);
});
