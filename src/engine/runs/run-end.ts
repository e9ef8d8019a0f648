import type { DoneReason, RunEvent } from '../../shared/messages/run-events.ts';
import { isoNow } from '../sessions/store.ts';
import type { RunSubtype } from '../sessions/transcript/records.ts';
import type { LoopOutcome } from './loop.ts';
import type { RunState } from './run-state.ts';

export const subtypes: { [reason in DoneReason]: RunSubtype } = {
  success: 'success',
  interrupted: 'cancelled',
  max_turns: 'error_max_turns',
  error: 'error',
};

/** Writes how the run ended. A full disk must not take the end of the run away from the page. */
export function recordResult(run: RunState, outcome: LoopOutcome): void {
  const { meta, store } = run.session;
  const { reason, error, errorKind, stopReason, turns } = outcome;
  const now = new Date();
  meta.updated_at = isoNow(now);
  try {
    const result = {
      subtype: subtypes[reason],
      num_turns: turns,
      usage: {
        input_tokens: run.usage.input,
        output_tokens: run.usage.output,
        ...(run.usage.cacheRead ? { cached_tokens: run.usage.cacheRead } : {}),
        ...(run.reported > 0 ? { cost_usd: run.reported } : {}),
      },
      ...(error ? { error_message: error } : {}),
      ...(errorKind && reason !== 'success' ? { error_kind: errorKind } : {}),
      ...(stopReason ? { stop_reason: stopReason } : {}),
      ...(run.lastCallTokens > 0 ? { last_call_tokens: run.lastCallTokens } : {}),
      // Also where there are none: those before them still wait.
      ...(run.unsent || outcome.refused || outcome.unread ? { unsent: run.typed } : {}),
      duration_ms: Math.max(0, Math.round(performance.now() - run.started)),
    };
    store.append(meta.id, { type: 'result', result }, now);
    store.writeMeta(meta);
  } catch {}
}

/** The last event of a run. It says so when the prompt was never sent: it may be sent again as it stands. */
export function doneEvent(run: RunState, outcome: LoopOutcome): RunEvent {
  const { reason, error, errorKind, refused, unread } = outcome;
  const done = { kind: 'done', reason, error } as const;
  if (refused) return { ...done, refused };
  if (unread) return { ...done, unsent: true };
  if (reason !== 'error') return done;
  const kind = errorKind ? { errorKind } : {};
  if (run.unsent) return { ...done, unsent: true, ...kind };
  return errorKind === 'connection' || errorKind === 'timeout' ? { ...done, ...kind } : done;
}
