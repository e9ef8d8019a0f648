import { wholeNumber } from '../checks.ts';

// The limits that settings files can set: the default of each, and what a value comes to there, whatever it is.

const isAmount = (value: unknown): value is number => Number.isFinite(value);

/** 0 is no limit. */
export const goalBudgets = { tokenBudget: 30_000_000, turnBudget: 0, activeTimeMinutes: 0 };
export type GoalBudget = keyof typeof goalBudgets;

/** 0 and -1 both mean no limit. */
export const goalBudget = (name: GoalBudget, value: unknown): number =>
  isAmount(value) && (value === -1 || value >= 0) ? Math.floor(value) : goalBudgets[name];

const isTurns = wholeNumber(1, Infinity);
/** How often a model may be called for one question; 0 is no limit. */
export const turnLimit = (value: unknown): number => (isTurns(value) ? value : 0);

export const defaultSearches = 20;
/** How often a session may search the web. */
export const searchLimit = (value: unknown): number =>
  isAmount(value) && value >= 1 ? Math.floor(value) : defaultSearches;

export const defaultTraceBytes = 2_000;
/** How much a trace holds of what a tool was given or has found; one below 0 is refused. */
export const traceLimit = (value: unknown): number =>
  isAmount(value) ? Math.floor(value) : defaultTraceBytes;
