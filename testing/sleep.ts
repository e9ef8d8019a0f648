import { onTestFinished, vi } from 'vitest';

/**
 * Gives a test a machine that it can put to sleep: its clock goes on like the real one, jumps by so many milliseconds,
 * and on waking each timer comes that was due meanwhile.
 */
export function sleepyMachine(now = new Date()): (ms: number) => void {
  vi.useFakeTimers({
    now,
    shouldAdvanceTime: true,
    toFake: ['setTimeout', 'clearTimeout', 'performance', 'Date'],
  });
  onTestFinished(() => void vi.useRealTimers());
  const { clock } = setTimeout as unknown as { clock: { jump: (ms: number) => void } };
  return ms => clock.jump(ms);
}
