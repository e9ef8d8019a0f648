import { McpError } from '../../mcp/errors.ts';
import { neverSent } from '../../models/failures.ts';
import { type FixedValues, randomValues } from './device-keys.ts';

/** Longer, and its receiver would wonder about the time it took. */
const windowMs = 5 * 60 * 1_000;

const lost = new WeakSet<object>();

/** The message had gone out when this went wrong: it may have arrived. */
export const isAnswerLost = (error: unknown): boolean => error instanceof Error && lost.has(error);

/** Takes note of what went wrong with a message that was on its way. */
export function noteFailure(error: unknown): void {
  const isRefused = error instanceof McpError && error.kind !== 'timedOut' && error.kind !== 'protocol';
  if (error instanceof Error && !isRefused && !neverSent(error)) lost.add(error);
}

export type Sending = {
  startedAt: number;
  values: FixedValues;
  /** Where the one is who is to do it. */
  device: string | null;
};

/**
 * A message whose sending has failed may have arrived all the same. Whoever says it again says the same one: in the
 * same envelope, which counts once.
 */
export class UnsettledSends {
  private readonly failed = new Map<string, Sending>();

  begin(message: string, now: number): Sending {
    const before = this.failed.get(message);
    this.failed.delete(message);
    if (before && now - before.startedAt < windowMs) return before;
    return { startedAt: now, values: randomValues(), device: null };
  }

  fail(message: string, sending: Sending): void {
    this.failed.set(message, sending);
    for (const [key, { startedAt }] of this.failed) {
      if (sending.startedAt - startedAt >= windowMs) this.failed.delete(key);
    }
  }
}
