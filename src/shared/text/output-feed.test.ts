/*
 * Drives the feed with a fake clock, so that intervals pass at once and leftover timers can be
 * counted.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { OutputFeed } from './output-feed.ts';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

test('sends the whole tail once an interval, while it changes', () => {
  const sent: string[] = [];
  const feed = new OutputFeed(tail => sent.push(tail));
  feed.add('');
  expect(vi.getTimerCount()).toBe(0);
  feed.add('a');
  feed.add('b');
  vi.advanceTimersByTime(499);
  expect(sent).toEqual([]);
  // Four intervals end in this time, but only the first finds a change.
  vi.advanceTimersByTime(2_000);
  expect(sent).toEqual(['ab']);

  feed.add('x'.repeat(10_000));
  vi.advanceTimersByTime(500);
  expect(sent[1]).toBe('x'.repeat(8_192));

  feed.add('lost');
  feed.stop();
  expect(vi.getTimerCount()).toBe(0);
  // Stopping drops the pending send, not the tail, so 'lost' arrives with '!'.
  feed.add('!');
  vi.advanceTimersByTime(500);
  expect(sent).toHaveLength(3);
  expect(sent[2]).toMatch(/xlost!$/);
});
