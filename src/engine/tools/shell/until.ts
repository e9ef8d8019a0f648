import { awakeNow } from '../../../node/awake.ts';
import { ToolError } from '../../../shared/errors.ts';
import { textMatches } from '../search/search.ts';
import type { ToolContext } from '../types.ts';
import { durationText, roundElapsed } from './durations.ts';
import { withoutEndLines } from './shell-output.ts';

/** Seconds between two runs, from what the model gave. */
export function untilInterval(seconds: number | null): number {
  if (seconds === null || !Number.isFinite(seconds) || seconds <= 0) return 10;
  return Math.min(300, Math.max(1, Math.trunc(seconds)));
}

/** What the model reads of a run, and all of it: what it waits for may stand in the middle. */
export type UntilResult = { shown: string; whole: string };

/**
 * Runs a command again and again until the expression matches its result. `runOnce` gets the time that is left and
 * fails as a single command does.
 */
export async function untilLoop(
  expression: RegExp,
  intervalMs: number,
  timeoutMs: number,
  context: ToolContext,
  runOnce: (timeoutMs: number) => Promise<UntilResult>,
): Promise<string> {
  const { signal } = context;
  const start = awakeNow();
  const left = () => Math.ceil(start + timeoutMs - awakeNow());
  const noted = (result: string, note: string) => `${withoutEndLines(result)}\n(${note})`;
  let runs = 0;
  let last: UntilResult = { shown: '', whole: '' };
  while (left() > 0) {
    runs += 1;
    try {
      last = await runOnce(left());
    } catch (error) {
      if (signal.aborted) throw new ToolError('cancelled');
      if (left() <= 0) break;
      throw error;
    }
    if (signal.aborted) throw new ToolError('cancelled');
    if (await textMatches(expression, last.whole, context)) {
      const elapsed = durationText(roundElapsed(awakeNow() - start));
      return noted(last.shown, `until matched after ${runs} run(s), ${elapsed}`);
    }
    await pause(Math.min(intervalMs, left()), signal);
  }
  const waited = durationText(timeoutMs);
  return noted(
    last.shown || '(no output)',
    `until: no match after ${runs} run(s), timed out after ${waited}`,
  );
}

function pause(ms: number, signal: AbortSignal): Promise<void> {
  return new Promise((resolve, reject) => {
    const stop = () => {
      clearTimeout(timer);
      reject(new ToolError('cancelled'));
    };
    const timer = setTimeout(() => {
      signal.removeEventListener('abort', stop);
      resolve();
    }, ms);
    if (signal.aborted) stop();
    else signal.addEventListener('abort', stop, { once: true });
  });
}
