import { afterAwake } from '../../node/awake.ts';
import type { ModelCallOptions } from './types.ts';

/** A slow model may write for longer than it may be silent. */
const silenceMs = 600_000;
const longestMs = 3_600_000;
/** Why a call was stopped that would take as long again. */
export const endless = 'the answer came to no end';

export type CallLimit = {
  /** Fires when the caller stops the call or its time is up. */
  signal: AbortSignal;
  /** A piece of the answer has come. */
  heard(): void;
  /** The message of what stopped the call, if anything did. */
  stopped(): 'interrupted' | 'model call timed out' | null;
  release(): void;
};

export function callLimit({ signal: caller, timeoutMs }: ModelCallOptions): CallLimit {
  const call = new AbortController();
  const stop = () => call.abort(caller?.reason);
  // A model on this computer has slept, too.
  const wait = () => afterAwake(timeoutMs ?? silenceMs, () => call.abort());
  let clearLimit = wait();
  const clearLast = timeoutMs === undefined ? afterAwake(longestMs, () => call.abort(endless)) : undefined;
  caller?.addEventListener('abort', stop);
  if (caller?.aborted) stop();
  return {
    signal: call.signal,
    heard() {
      if (timeoutMs !== undefined) return;
      clearLimit();
      clearLimit = wait();
    },
    stopped() {
      if (caller?.aborted) return 'interrupted';
      return call.signal.aborted ? 'model call timed out' : null;
    },
    release() {
      clearLimit();
      clearLast?.();
      caller?.removeEventListener('abort', stop);
    },
  };
}
