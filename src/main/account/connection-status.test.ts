/*
 * Plays steps against the aggregator under fake timers and compares each reported phase together
 * with the millisecond at which it came.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { ConnectionStatusAggregator } from './connection-status.ts';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

/**
 * A number lets that many milliseconds pass, a boolean sets offline, and a pair reports the phase
 * of one source.
 */
type Step = number | [source: string, phase: 'connecting' | 'reconnecting' | 'connected' | null] | boolean;

// In the second case 'connecting' from `b` is not reported while `a` is 'reconnecting', which
// ranks higher. It appears once `a` is gone, and the null follows 1,000 ms after 'connected'.
test.each<[string, Step[], string[]]>([
  ['a short trouble', [['mcp', 'connecting'], 1_999, ['mcp', 'connected'], 5_000], []],
  [
    'the worst of two, and their end for a second',
    [['a', 'reconnecting'], 2_000, ['b', 'connecting'], ['a', null], ['b', 'connected'], 999, 1],
    ['2000 reconnecting', '2000 connecting', '2000 connected', '3000 null'],
  ],
  [
    'trouble that returns at once',
    [['a', 'connecting'], 2_000, ['a', null], 500, ['a', 'reconnecting'], 9_000],
    ['2000 connecting', '2000 connected', '2500 reconnecting'],
  ],
  ['no network, but nothing that needs it', [true, 9_000], []],
  ['no network', [true, ['a', 'reconnecting'], 2_000, false], ['2000 offline', '2000 reconnecting']],
])('the page is shown %s', (_what, steps, shown) => {
  const since = Date.now();
  const said: string[] = [];
  const status = new ConnectionStatusAggregator({ setTimer: setTimeout, clearTimer: clearTimeout }, phase =>
    said.push(`${Date.now() - since} ${phase}`),
  );
  for (const step of steps) {
    if (typeof step === 'number') vi.advanceTimersByTime(step);
    else if (typeof step === 'boolean') status.setOffline(step);
    else status.set(...step);
  }
  expect(said).toEqual(shown);
  status.dispose();
});
