import { McpError } from '../errors.ts';

/** Settles with the promise, or when the time is over. Without a time it waits for the promise. */
export async function waitAtMost(promise: Promise<unknown>, ms?: number): Promise<void> {
  if (ms === undefined) {
    await promise;
    return;
  }
  let timer: NodeJS.Timeout | undefined;
  const over = new Promise<void>(resolve => {
    timer = setTimeout(resolve, ms);
  });
  await Promise.race([promise, over]).finally(() => clearTimeout(timer));
}

export type Limits = {
  /** The caller's: whoever stops the work does not wait for it. */
  signal?: AbortSignal | undefined;
  ms?: number;
  /** What is said once the time is over. */
  late?: string;
};

/** For a server that has to be ready first. */
export const startLimit = (ms: number): Limits => ({
  ms,
  late: `no answer within ${Math.round(ms / 1_000)}s`,
});

/**
 * The work's result, or a failure as soon as the time is over or the caller has stopped it. The work hears of
 * both by a signal of its own: `AbortSignal.any` can lose a time-out.
 */
export async function within<T>(
  { signal, ms, late = 'no answer in time' }: Limits,
  work: (signal: AbortSignal) => Promise<T>,
): Promise<T> {
  signal?.throwIfAborted();
  const own = new AbortController();
  const cancel = () => own.abort(signal?.reason);
  signal?.addEventListener('abort', cancel);
  const timer =
    ms === undefined ? undefined : setTimeout(() => own.abort(new McpError('timedOut', late)), ms);
  try {
    return await new Promise<T>((resolve, reject) => {
      own.signal.addEventListener('abort', () => reject(own.signal.reason));
      work(own.signal).then(resolve, reject);
    });
  } finally {
    clearTimeout(timer);
    signal?.removeEventListener('abort', cancel);
  }
}
