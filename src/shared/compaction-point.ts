import type { CompactionPlan } from './messages/run-events.ts';
import { leastTokens } from './settings/schema.ts';

const usualShare = 0.85;
/** Where neither the model nor the settings say anything. */
export const assumedWindow = 131_072;

export function compactShare(threshold: number): number {
  return threshold > 0 && threshold <= 1 ? threshold : usualShare;
}

/** A fixed size at which to compact, and the setting it comes from. Slips that were stored earlier are none. */
export function compactTokenSource(plan: CompactionPlan): { tokens: number; source: string } | null {
  if (plan.modelTokens && plan.modelTokens >= leastTokens) {
    return { tokens: plan.modelTokens, source: '모델 auto_compact_tokens' };
  }
  if (plan.tokens && plan.tokens >= leastTokens) return { tokens: plan.tokens, source: 'autoCompact.tokens' };
  return null;
}

/** The context size at which the engine compacts a session by itself, unless it is off or has given up. */
export function autoCompactPoint(plan: CompactionPlan, contextWindow: number | null): number {
  const tokens = Math.floor(compactTokenSource(plan)?.tokens ?? 0);
  let window = contextWindow && contextWindow > 0 ? contextWindow : 0;
  if (tokens === 0 && window === 0) window = assumedWindow;
  const point = window > 0 ? shareOf(window, compactShare(plan.threshold)) : 0;
  return tokens > 0 && (point === 0 || tokens < point) ? tokens : point;
}

/** Null while nothing is compacted by itself. */
export function activeAutoCompactPoint(plan: CompactionPlan, contextWindow: number | null): number | null {
  return plan.enabled && !plan.stopped ? autoCompactPoint(plan, contextWindow) : null;
}

/** The same for a compaction that the user asked for; 0 when the window is unknown. */
export function manualCompactPoint(contextWindow: number | null): number {
  return contextWindow ? shareOf(contextWindow, usualShare) : 0;
}

const shareOf = (window: number, share: number) => Math.max(1, Math.floor(window * share));
