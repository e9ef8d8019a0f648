/*
 * Gathers what decides on automatic compaction from the settings, the session and the model;
 * without a session no failure counts.
 */
import type { CompactionPlan } from '../../shared/messages/run-events.ts';
import type { ModelInfo } from '../models/types.ts';
import type { SessionState } from '../sessions/state.ts';
import type { EngineSettings } from '../settings/engine-settings.ts';

/**
 * From this count on the plan is `stopped`: 2 failures still allow an attempt, 3 do not.
 */
export const maxCompactFailures = 3;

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
