/*
 * Checks the parser, the summaries and the scheduler without a page or a timer. The scheduler is
 * given the time with each call, so the tests move through the minutes by passing numbers, and the
 * order of calls matters because a loop that is taken gets a new due time.
 */
import { expect, test } from 'vitest';
import { LoopScheduler, loopTexts } from './loop-scheduler.ts';
import { loopIntervalText, loopPromptSummary, parseLoopArgs } from './loop-spec.ts';

const minute = 60_000;

test.each([
  ['5m check', { kind: 'start', everyMs: 5 * minute, prompt: 'check' }],
  ['2시간 빌드 확인', { kind: 'start', everyMs: 120 * minute, prompt: '빌드 확인' }],
  ['check EVERY 2h', { kind: 'start', everyMs: 120 * minute, prompt: 'check' }],
  ['check', { kind: 'start', everyMs: 10 * minute, prompt: 'check' }],
  ['30s ping', { kind: 'start', everyMs: minute, prompt: 'ping' }],
  ['0m ping', { kind: 'start', everyMs: minute, prompt: 'ping' }],
  ['10 min ping', { kind: 'start', everyMs: 10 * minute, prompt: '10 min ping' }],
  ['stop the server', { kind: 'start', everyMs: 10 * minute, prompt: 'stop the server' }],
  ['5m', { kind: 'error' }],
  ['stop x', { kind: 'error' }],
  ['', { kind: 'list' }],
  ['LIST', { kind: 'list' }],
  ['stop', { kind: 'stop', which: null }],
  ['stop ALL', { kind: 'stop', which: 'all' }],
  ['stop 3', { kind: 'stop', which: 3 }],
])('/loop %s', (args, order) => {
  expect(parseLoopArgs(args)).toMatchObject(order);
});

test('what is long is summed up', () => {
  expect([86_400_000, 7_200_000, 90 * minute].map(loopIntervalText)).toEqual(['1일', '2시간', '90분']);
  expect(loopPromptSummary(`\n ${'한'.repeat(61)}\n\nx`)).toBe(`${'한'.repeat(60)}… (+2줄)`);
});

test('a loop runs at once, then after its interval, and makes up for nothing', () => {
  const loops = new LoopScheduler();
  loops.add('a', 'x', 5 * minute, 0);
  // The run at 0 sets the next one to minute 5, and the run at 5 sets it to minute 10.
  expect([0, minute, 5 * minute].map(now => loops.due('a', now)?.n ?? null)).toEqual([1, null, 1]);
  // Due since minute 10, the loop is 4 minutes late at 14, which is within its interval; at 16 it
  // is 6 late and reported; at 17 it has been told already.
  const held = [14, 16, 17].map(at => loops.heldBack('a', at * minute)?.n ?? null);
  expect(held).toEqual([null, 1, null]);
  // The next time is counted from the run, so 25 leads to 30 and the missed turns do not follow at
  // 26.
  expect([25, 26].map(at => loops.due('a', at * minute)?.n ?? null)).toEqual([1, null]);
  expect(loops.due('a', 604_800_000)).toBeNull();
});

test('out of sight only prompts run', () => {
  const loops = new LoopScheduler();
  for (const prompt of [' /status', '!ls', 'ask']) loops.add('a', prompt, minute, 0);
  expect(loops.dueHidden('a', 0)?.prompt).toBe('ask');
  expect(loops.dueHidden('a', 0)).toBeNull();
  // The commands that were passed over kept their due time.
  expect(loops.due('a', 0)?.prompt).toBe(' /status');
});

test('loops are stopped by number, and outlive a restart for as long as they would have lived', () => {
  const loops = new LoopScheduler();
  expect(loops.stop('a', null)).toBe(loopTexts.none);
  for (let at = 0; at < 10; at += 1) {
    expect(loops.isFull(0)).toBe(false);
    loops.add(at < 2 ? 'a' : 'b', 'x', minute, 0);
  }
  expect(loops.isFull(0)).toBe(true);
  // The calls run in order: "a" owns loops 1 and 2, so null is ambiguous, and 3 belongs to "b".
  expect([loops.stop('a', null), loops.stop('a', 3), loops.stop('a', 2)]).toEqual([
    loopTexts.ambiguous,
    loopTexts.unknown(3),
    1,
  ]);
  loops.move('a', 'c');
  const later = new LoopScheduler();
  // The last entry has every field, but its interval is below the shortest.
  const broken = [null, { session: 'a' }, { session: 'a', prompt: 'x', everyMs: 1, endsAt: 9e15, nextAt: 0 }];
  expect(later.restore([...broken, ...loops.snapshot(0)], minute)).toBe(9);
  // The due time 0 has passed and is raised to the time of restoring, while the end stays as it
  // was.
  expect(later.list('c')).toMatchObject([{ n: 1, nextAt: minute, endsAt: 604_800_000 }]);
});
