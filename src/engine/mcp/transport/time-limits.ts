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

/** The promise's result, or a failure when it takes too long. */
export async function answerWithin<T>(promise: Promise<T>, ms: number): Promise<T> {
  let timer: NodeJS.Timeout | undefined;
  const over = new Promise<never>((_resolve, reject) => {
    const late = () => reject(new McpError('timedOut', `no answer within ${Math.round(ms / 1_000)}s`));
    timer = setTimeout(late, ms);
  });
  return Promise.race([promise, over]).finally(() => clearTimeout(timer));
}
