import type { Settings } from '../../node/settings/guarded-settings.ts';
import type { GoalOptions } from '../settings/engine-settings.ts';

export const goalDefaults: Readonly<GoalOptions> = {
  tokenBudget: 30_000_000,
  turnBudget: 0,
  verifierModel: null,
  activeTimeMinutes: 0,
  checkpointTimeoutSeconds: 180,
};

const longestCheckpoint = 900;

/** The `goal` settings; a value that makes no sense leaves its default. */
export function parseGoalOptions(settings: Settings['goal']): GoalOptions {
  const given = settings ?? {};
  const seconds = given.checkpointTimeoutSeconds;
  const checkpoint = typeof seconds === 'number' && seconds > 0 && seconds <= longestCheckpoint;
  const { verifierModel } = given;
  return {
    tokenBudget: budget(given.tokenBudget, goalDefaults.tokenBudget),
    turnBudget: budget(given.turnBudget, goalDefaults.turnBudget),
    verifierModel: typeof verifierModel === 'string' && verifierModel !== '' ? verifierModel : null,
    activeTimeMinutes: budget(given.activeTimeMinutes, goalDefaults.activeTimeMinutes),
    // Half a second would round down to no time at all.
    checkpointTimeoutSeconds: checkpoint
      ? Math.max(1, Math.floor(seconds))
      : goalDefaults.checkpointTimeoutSeconds,
  };
}

/** 0 and -1 both mean no limit. */
function budget(value: unknown, fallback: number): number {
  const meant = typeof value === 'number' && Number.isFinite(value) && (value === -1 || value >= 0);
  return meant ? Math.floor(value) : fallback;
}
