import { CliInterrupted, ProviderError, toProviderError } from '../errors.ts';
import type { ModelCallOptions, ModelCallResult, ModelRequest } from '../types.ts';
import { type SessionStarter, unlessAborted } from './sessions/session-lives.ts';
import { WrappedCliPool } from './sessions/session-pool.ts';

const defaultTimeoutMs = 600_000;

/** The programs of all sessions. */
export const wrappedCliPool = new WrappedCliPool();

export type ProgramCall = {
  /** Tells programs apart that cannot take over from each other. */
  key: string;
  starter: SessionStarter;
  effort: string | null;
  sessions?: WrappedCliPool;
};

/** Starts a program no sooner than it was looked at. */
export const startWhenReady =
  (ready: (() => Promise<void>) | undefined, start: SessionStarter): SessionStarter =>
  async (request, signal) => {
    if (ready) await (signal ? unlessAborted(ready(), signal) : ready());
    return start(request, signal);
  };

/** One model call that a coding program answers. It fails with a `ProviderError`. */
export function callProgram(
  { key, starter, effort, sessions = wrappedCliPool }: ProgramCall,
  request: ModelRequest,
  options: ModelCallOptions,
): Promise<ModelCallResult> {
  return withinLimit(options, async signal => {
    const { blocks, usage } = await sessions.stream(key, request, starter, options, signal, effort);
    const finishReason = blocks.some(({ type }) => type === 'tool_use') ? 'tool_use' : 'end_turn';
    return { blocks, usage, finishReason, complete: true };
  });
}

/** Ends a call that takes too long as if the caller had stopped it, and says which it was. */
export async function withinLimit<T>(
  { signal: caller, timeoutMs = defaultTimeoutMs }: ModelCallOptions,
  call: (signal: AbortSignal) => Promise<T>,
): Promise<T> {
  const limit = AbortSignal.timeout(timeoutMs);
  const signal = caller ? AbortSignal.any([caller, limit]) : limit;
  try {
    return await call(signal);
  } catch (error) {
    // Whatever fails once the call was stopped fails for that reason.
    const stopped = signal.aborted && !(error instanceof CliInterrupted) ? new CliInterrupted([]) : error;
    const failure = toProviderError(stopped);
    if (!signal.aborted || caller?.aborted) throw failure;
    const { partial, streamed } = failure;
    throw new ProviderError('model call timed out', { status: null, partial, streamed });
  }
}
