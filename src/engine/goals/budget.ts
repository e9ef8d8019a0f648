import { awakeNow } from '../../node/awake.ts';
import type { GoalOptions } from '../settings/engine-settings.ts';
import type { GoalCause, GoalRecord } from './record.ts';

/** What a run has done since it began. */
export type RunMeters = { turns: number; tokens: number };

/** Adds to a goal what the runs that work on it cost. */
export class GoalMeter {
  /** What the run had done when it was last looked at. */
  private counted: RunMeters = { turns: 0, tokens: 0 };
  private lastLook: number | null = null;

  get isRunning(): boolean {
    return this.lastLook !== null;
  }

  /** What the goal's time lacks since it was last counted. */
  get uncountedMs(): number {
    return this.lastLook === null ? 0 : Math.max(0, awakeNow() - this.lastLook);
  }

  /** What the run has done until now is not the goal's. */
  start(run: RunMeters): void {
    this.counted = run;
    this.lastLook = awakeNow();
  }

  count(record: GoalRecord, run: RunMeters): void {
    record.turnCount += run.turns - this.counted.turns;
    record.tokensUsed += run.tokens - this.counted.tokens;
    this.counted = run;
    const now = awakeNow();
    if (this.lastLook !== null) record.activeTimeMs += Math.max(0, now - this.lastLook);
    this.lastLook = now;
  }

  stop(): void {
    this.lastLook = null;
  }
}

export const budgetsFrom = ({ tokenBudget, turnBudget, activeTimeMinutes }: GoalOptions) => ({
  tokenBudget: Math.max(0, tokenBudget),
  turnBudget: Math.max(0, turnBudget),
  activeTimeBudgetMs: Math.max(0, activeTimeMinutes) * 60_000,
});

export const isTimeSpent = ({ activeTimeBudgetMs, activeTimeMs }: GoalRecord): boolean =>
  activeTimeBudgetMs > 0 && activeTimeMs >= activeTimeBudgetMs;

export function spentBudget({
  turnBudget,
  turnCount,
  tokenBudget,
  tokensUsed,
}: GoalRecord): GoalCause | null {
  if (turnBudget > 0 && turnCount >= turnBudget) return 'turn_budget';
  return tokenBudget > 0 && tokensUsed >= tokenBudget ? 'token_budget' : null;
}
