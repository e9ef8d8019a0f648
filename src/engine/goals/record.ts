/*
 * Defines the state of a goal and rebuilds it from transcript lines. GoalReplay takes the lines
 * one at a time through read: a set or approve line starts a fresh record, and later lines change
 * that record in place. Because each change builds on the state before it, the lines must come in
 * the order they were written. Values from a line are checked for their type first, and a bad or
 * absent one falls back to an earlier value or a default.
 */
import { randomUUID } from 'node:crypto';
import { isRecord, type PlainRecord } from '../../shared/checks.ts';
import type { GoalView } from '../../shared/messages/views.ts';
import type { TranscriptRecord } from '../sessions/transcript/records.ts';

/**
 * Serves as both the type and the runtime check: causeOf accepts only what stands here, so a cause
 * missing from the list would be ignored on replay and the former one kept.
 */
const goalCauses = [
  'set',
  'replace',
  'resume',
  'pause',
  'interrupt',
  'met',
  'impossible',
  'turn_budget',
  'token_budget',
  'no_progress',
  'verifier_failed',
  'active_time_budget',
  'blocked',
  'checkpoint_stalled',
  'unavailable',
  'awaiting_user',
  'clear',
] as const;
export type GoalCause = (typeof goalCauses)[number];

/**
 * A status outside this list is read as active by recordFrom, since that is what a new record
 * starts with.
 */
const goalStatuses = ['active', 'paused', 'complete', 'impossible', 'blocked'] as const;
export type GoalStatus = (typeof goalStatuses)[number];

/** What a session works on until somebody else agrees that it is reached. */
export type GoalRecord = NonNullable<GoalView['record']> & { status: GoalStatus; cause: GoalCause };

export type BlockerKind = 'authority' | 'external' | 'repeated' | 'infeasible' | '';

/** A new goal that waits for the user's yes, or an end that waits for the verifier's. */
export type GoalProposal = {
  kind: 'set' | 'complete' | 'blocked';
  /**
   * Filled for a set only; a proposed end leaves it empty, as the goal already has its objective.
   */
  objective: string;
  reason: string;
  blockerKind: BlockerKind;
  evidenceRefs: string[];
};

/**
 * sourceRefs names the records that the claim rests on, so that it can be traced back to them.
 */
export type GoalClaim = { id: string; text: string; sourceRefs: string[] };

/**
 * Every call draws a new id and the present time, so two records with the same objective are still
 * different goals. The budgets start at zero, to be filled in by whoever sets the goal.
 */
export function newGoalRecord(objective: string): GoalRecord {
  return {
    id: randomUUID(),
    revision: 1,
    objective,
    status: 'active',
    cause: 'set',
    turnCount: 0,
    tokensUsed: 0,
    tokenBudget: 0,
    turnBudget: 0,
    noProgressTurns: 0,
    lastReason: '',
    windDown: false,
    activeTimeMs: 0,
    activeTimeBudgetMs: 0,
    updatedAt: new Date().toISOString(),
  };
}

/** The record as a line of the transcript tells it. */
export function entryOf(record: GoalRecord): PlainRecord {
  // These snake_case keys are what metersOf and recordFrom look for. A key renamed on one side
  // only would make replay quietly fall back to a default.
  return {
    id: record.id,
    revision: record.revision,
    objective: record.objective,
    status: record.status,
    cause: record.cause,
    turn_count: record.turnCount,
    tokens_used: record.tokensUsed,
    token_budget: record.tokenBudget,
    turn_budget: record.turnBudget,
    no_progress: record.noProgressTurns,
    last_reason: record.lastReason,
    wind_down: record.windDown,
    updated_at: record.updatedAt,
    active_time_ms: record.activeTimeMs,
    active_time_budget_ms: record.activeTimeBudgetMs,
  };
}

/** Rebuilds a goal from the lines that tell of it, in their order. */
export class GoalReplay {
  /**
   * Null until a goal is set and again after a clear; lines that only change a goal are skipped
   * while it is null.
   */
  record: GoalRecord | null = null;
  /** Only a goal that waits for the user: an end was to be judged by the run that proposed it. */
  pending: GoalProposal | null = null;
  blockerKind: BlockerKind = '';
  /** The record that has set the goal. */
  start = '';
  /**
   * The uuid of the record up to which evidence has been compressed into claims. It begins at the
   * line that set the goal and moves on with each checkpoint that names a cursor.
   */
  evidenceCursor = '';
  claims: GoalClaim[] = [];
  /** The turn of the last checkpoint. */
  checkpointTurn = 0;

  read(record: TranscriptRecord): void {
    if (record.type === 'goal' && isRecord(record.payload)) this.apply(record.payload, record.uuid);
  }

  private apply(entry: PlainRecord, uuid = ''): void {
    const { action } = entry;
    // Actions that work without a goal come first; anything else reaches change only when a record
    // exists, so a stray verdict before any set has no effect.
    if (action === 'set' || action === 'approve') this.set(entry, action === 'approve', uuid);
    else if (action === 'clear') {
      this.record = null;
      this.pending = null;
    } else if (action === 'proposal') {
      const objective = textOf(entry.objective);
      // A proposal without an objective leaves the pending one as it was.
      if (objective) this.pending = proposedGoal(objective);
    } else if (action === 'reject') this.pending = null;
    else if (this.record) this.change(this.record, entry);
  }

  private set(entry: PlainRecord, approved: boolean, uuid: string): void {
    // An approval that names no objective is ignored as a whole, so the goal before it and the
    // pending proposal both survive.
    if (approved && !textOf(entry.objective)) return;
    this.record = recordFrom(entry);
    this.start = uuid;
    this.evidenceCursor = uuid;
    this.claims = [];
    this.checkpointTurn = 0;
    // The second line of an approval may be missing after a crash.
    if (approved || this.pending?.objective === this.record.objective) this.pending = null;
  }

  private change(record: GoalRecord, entry: PlainRecord): void {
    const { action } = entry;
    const cause = causeOf(entry.cause) ?? record.cause;
    // The key differs by action: a pause carries last_reason, a verdict carries reason. Without
    // either the former reason stays.
    const reason = (key: string) => textOf(entry[key]) ?? record.lastReason;
    // The meters in a line are totals, not increments: with 4 turns on record, a line saying
    // turn_count 5 gives 5, not 9.
    const meters = metersOf(entry, record);
    if (action === 'resume') {
      // Later values win in Object.assign, so noProgressTurns ends at zero even if the line's
      // meters say otherwise. A resumed goal gets a fresh count, and new budgets where the line
      // gives them.
      Object.assign(record, meters, {
        status: 'active',
        cause,
        noProgressTurns: 0,
        windDown: false,
        tokenBudget: wholeOf(entry.token_budget) ?? record.tokenBudget,
        turnBudget: wholeOf(entry.turn_budget) ?? record.turnBudget,
      });
    } else if (action === 'pause' || action === 'interrupt') {
      Object.assign(record, meters, {
        status: 'paused',
        cause,
        windDown: false,
        lastReason: reason('last_reason'),
      });
    } else if (action === 'verdict') Object.assign(record, meters, { lastReason: reason('reason') });
    else if (action === 'complete') Object.assign(record, meters, { status: 'complete', cause: 'met' });
    else if (action === 'impossible') {
      Object.assign(record, meters, { status: 'impossible', cause: 'impossible' });
    } else if (action === 'wind_down') Object.assign(record, meters, { windDown: true, cause });
    else if (action === 'stop') Object.assign(record, meters, { status: 'paused', windDown: false, cause });
    else if (action === 'blocked') {
      Object.assign(record, meters, { status: 'blocked', cause: 'blocked' });
      this.blockerKind = (textOf(entry.blocker_kind) as BlockerKind | null) ?? this.blockerKind;
    } else if (action === 'checkpoint') {
      this.evidenceCursor = textOf(entry.cursor) ?? this.evidenceCursor;
      this.claims = claimsOf(entry.claims);
      // A checkpoint line does not update the meters, so this is the turn count as the lines
      // before it left it.
      this.checkpointTurn = record.turnCount;
    }
  }
}

export const proposedGoal = (objective: string): GoalProposal => ({
  kind: 'set',
  objective,
  reason: '',
  blockerKind: '',
  evidenceRefs: [],
});

const textOf = (value: unknown) => (typeof value === 'string' ? value : null);
/**
 * Fractions are rounded down and everything that is no finite number gives null: 2.7 becomes 2,
 * while the string "3" and NaN are refused.
 */
const wholeOf = (value: unknown) =>
  typeof value === 'number' && Number.isFinite(value) ? Math.floor(value) : null;
const causeOf = (value: unknown) => goalCauses.find(cause => cause === value);

/**
 * The ?? keeps a written zero; only an absent or unusable value falls back to the count before.
 */
function metersOf(entry: PlainRecord, before: GoalRecord) {
  return {
    turnCount: wholeOf(entry.turn_count) ?? before.turnCount,
    tokensUsed: wholeOf(entry.tokens_used) ?? before.tokensUsed,
    noProgressTurns: wholeOf(entry.no_progress) ?? before.noProgressTurns,
    activeTimeMs: wholeOf(entry.active_time_ms) ?? before.activeTimeMs,
  };
}

function recordFrom(entry: PlainRecord): GoalRecord {
  // The new record only lends defaults and is overwritten below. Its random id is never kept: a
  // line without an id gives an empty one, so replaying the same lines cannot yield a different id
  // each time.
  const record = newGoalRecord(textOf(entry.objective) ?? '');
  return {
    ...record,
    ...metersOf(entry, record),
    id: textOf(entry.id) ?? '',
    revision: wholeOf(entry.revision) ?? 1,
    status: goalStatuses.find(status => status === entry.status) ?? record.status,
    cause: causeOf(entry.cause) ?? record.cause,
    tokenBudget: wholeOf(entry.token_budget) ?? 0,
    turnBudget: wholeOf(entry.turn_budget) ?? 0,
    windDown: entry.wind_down === true,
    activeTimeBudgetMs: wholeOf(entry.active_time_budget_ms) ?? 0,
    lastReason: textOf(entry.last_reason) ?? '',
    updatedAt: textOf(entry.updated_at) ?? record.updatedAt,
  };
}

/**
 * Entries that are not objects are dropped, while an object with missing fields stays with empty
 * ones. The references are read from source_refs here, unlike the sourceRefs of a model's answer.
 */
function claimsOf(value: unknown): GoalClaim[] {
  if (!Array.isArray(value)) return [];
  return value.filter(isRecord).map(({ id, text, source_refs: refs }) => ({
    id: textOf(id) ?? '',
    text: textOf(text) ?? '',
    sourceRefs: Array.isArray(refs) ? refs.filter(ref => typeof ref === 'string') : [],
  }));
}
