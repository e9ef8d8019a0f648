import { ToolError } from '../../shared/errors.ts';

/** How long a tool may take to end after its run was stopped. */
export const abortGraceMs = 3_000;

/**
 * Settles as the tool's run does. Once the signal has fired, the tool gets the grace time to end; after that
 * the wait fails and the tool is left to itself.
 */
export function awaitToolAfterAbort<T>(
  running: Promise<T>,
  signal: AbortSignal,
  toolName: string,
  graceMs = abortGraceMs,
): Promise<T> {
  return new Promise<T>((resolve, reject) => {
    let timer: ReturnType<typeof setTimeout> | undefined;
    const giveUp = () => {
      const grace = graceMs % 1_000 === 0 ? graceMs / 1_000 : (graceMs / 1_000).toFixed(1);
      const message = `${toolName}: stopped, but the tool did not end within ${grace}s and was left running`;
      reject(new ToolError(message));
    };
    const startTimer = () => {
      timer = setTimeout(giveUp, graceMs);
    };
    const release = () => {
      clearTimeout(timer);
      signal.removeEventListener('abort', startTimer);
    };

    if (signal.aborted) startTimer();
    else signal.addEventListener('abort', startTimer, { once: true });
    running.finally(release).then(resolve, reject);
  });
}
