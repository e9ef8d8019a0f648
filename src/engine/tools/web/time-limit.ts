/**
 * Runs work that has to end in time. The signal it gets fires when the outer one does, when the time is over and
 * when the work has ended, so that no connection outlives it. Work that heeds no signal is not waited for.
 */
export async function withinTime<T>(
  ms: number,
  outer: AbortSignal,
  work: (signal: AbortSignal) => Promise<T>,
): Promise<T> {
  const ending = new AbortController();
  const { signal } = ending;
  const stopped = new Promise<never>((_resolve, reject) => {
    signal.addEventListener('abort', () => reject(signal.reason), { once: true });
  });
  const cancel = () => ending.abort(new Error('cancelled'));
  const timer = setTimeout(() => ending.abort(new Error(`no answer within ${Math.round(ms / 1_000)} s`)), ms);
  outer.addEventListener('abort', cancel, { once: true });
  if (outer.aborted) cancel();
  try {
    return await Promise.race([stopped, work(signal)]);
  } finally {
    clearTimeout(timer);
    outer.removeEventListener('abort', cancel);
    cancel();
  }
}
