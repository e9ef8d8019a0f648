import { callLimit, endless } from '../call-limit.ts';
import { CliInterrupted, ProviderError, toProviderError } from '../errors.ts';
import type { ModelCallOptions, ModelCallResult, ModelRequest } from '../types.ts';
import { type SessionStarter, unlessAborted } from './sessions/session-lives.ts';
import { WrappedCliPool } from './sessions/session-pool.ts';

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
  return withinLimit(options, async (signal, heard) => {
    const hearing = (tell?: (piece: string) => void) => (piece: string) => {
      heard();
      tell?.(piece);
    };
    const told = { onText: hearing(options.onText), onThinking: hearing(options.onThinking) };
    const { blocks, usage } = await sessions.stream(key, request, starter, told, signal, effort);
    const finishReason = blocks.some(({ type }) => type === 'tool_use') ? 'tool_use' : 'end_turn';
    return { blocks, usage, finishReason, complete: true };
  });
}

/** Ends a call that takes too long as if the caller had stopped it, and says which it was. */
export async function withinLimit<T>(
  options: ModelCallOptions,
  call: (signal: AbortSignal, heard: () => void) => Promise<T>,
): Promise<T> {
  const { signal, heard, release } = callLimit(options);
  try {
    return await call(signal, heard);
  } catch (error) {
    // Whatever fails once the call was stopped fails for that reason.
    const stopped = signal.aborted && !(error instanceof CliInterrupted) ? new CliInterrupted([]) : error;
    const failure = toProviderError(stopped);
    if (!signal.aborted || options.signal?.aborted) throw failure;
    const { partial, streamed } = failure;
    const final = signal.reason === endless;
    throw new ProviderError('model call timed out', { status: null, partial, streamed, final });
  } finally {
    release();
  }
}
