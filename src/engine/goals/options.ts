import type { Settings } from '../../node/settings/guarded-settings.ts';
import { goalBudget, goalBudgets } from '../../shared/settings/limits.ts';
import type { GoalOptions } from '../settings/engine-settings.ts';

export const goalDefaults: Readonly<GoalOptions> = {
  ...goalBudgets,
  verifierModel: null,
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
    tokenBudget: goalBudget('tokenBudget', given.tokenBudget),
    turnBudget: goalBudget('turnBudget', given.turnBudget),
    verifierModel: typeof verifierModel === 'string' && verifierModel !== '' ? verifierModel : null,
    activeTimeMinutes: goalBudget('activeTimeMinutes', given.activeTimeMinutes),
    // Half a second would round down to no time at all.
    checkpointTimeoutSeconds: checkpoint
      ? Math.max(1, Math.floor(seconds))
      : goalDefaults.checkpointTimeoutSeconds,
  };
}
