import type { CompactionPlan } from '../../shared/messages/run-events.ts';
import type { ModelInfo } from '../models/types.ts';
import type { SessionState } from '../sessions/state.ts';
import type { EngineSettings } from '../settings/engine-settings.ts';

export const maxCompactFailures = 3;
const usualThreshold = 0.85;
/** Where neither the model nor the settings say anything. */
const assumedWindow = 131_072;

export function compactionPlan(
  session: SessionState | null,
  settings: EngineSettings,
  model: ModelInfo | null,
): CompactionPlan {
  const { enabled, threshold, tokens } = settings.autoCompact;
  return {
    enabled,
    stopped: (session?.compactFailures ?? 0) >= maxCompactFailures,
    threshold,
    tokens: tokens ?? null,
    modelTokens: model?.autoCompactTokens ?? null,
  };
}

/** The size at which a conversation is compacted by itself; null when it never is. */
export function autoCompactLimit(plan: CompactionPlan, contextWindow: number | null): number | null {
  if (!plan.enabled || plan.stopped) return null;
  const cap = compactCap(plan);
  const window = contextWindow || (cap === null ? assumedWindow : null);
  if (window === null) return cap;
  const limit = shareOf(window, compactThreshold(plan.threshold));
  return cap === null ? limit : Math.min(cap, limit);
}

/** The same for a compaction that the user asked for; 0 when the window is unknown. */
export function manualCompactLimit(contextWindow: number | null): number {
  return contextWindow ? shareOf(contextWindow, usualThreshold) : 0;
}

function compactThreshold(threshold: number): number {
  return threshold > 0 && threshold <= 1 ? threshold : usualThreshold;
}

function compactCap({ modelTokens, tokens }: CompactionPlan): number | null {
  const cap = [modelTokens, tokens].find(value => value !== null && value > 0);
  return cap ? Math.floor(cap) : null;
}

const shareOf = (window: number, share: number) => Math.max(1, Math.floor(window * share));
