/*
 * Holds the workflow's states and the moves between them, for the checks and the messages alike.
 * The predicates accept any JSON value, so a state read from a contract can be tested before its
 * type is known.
 */
import type { JsonValue } from '../json/value.ts';

export const workflowStates = [
  'draft',
  'triage',
  'ready',
  'planned',
  'in-progress',
  'blocked',
  'review',
  'verification',
  'approval',
  'done',
  'cancelled',
] as const;

/** The moves of a plain state transition. The order is the one in which messages list them. */
const nextStates = new Map<JsonValue, readonly string[]>([
  ['draft', ['triage', 'blocked', 'cancelled']],
  ['triage', ['draft', 'ready', 'blocked', 'cancelled']],
  ['ready', ['triage', 'planned', 'blocked', 'cancelled']],
  ['planned', ['ready', 'in-progress', 'blocked', 'cancelled']],
  ['in-progress', ['planned', 'review', 'blocked', 'cancelled']],
  ['review', ['in-progress', 'verification', 'blocked', 'cancelled']],
  ['verification', ['review', 'approval', 'blocked', 'cancelled']],
  ['approval', ['review', 'done', 'blocked', 'cancelled']],
]);

/**
 * A set compares objects by identity, so an object or array is never a known state.
 */
const known = new Set<JsonValue>(workflowStates);

export const isWorkflowState = (state: JsonValue) => known.has(state);
export const isTerminalState = (state: JsonValue) => state === 'done' || state === 'cancelled';
export const isActiveState = (state: JsonValue) =>
  known.has(state) && !isTerminalState(state) && state !== 'blocked';

/**
 * Empty for "blocked", "done", "cancelled" and unknown values, which have no row; callers need no
 * null check.
 */
export const allowedNextStates = (state: JsonValue): readonly string[] => nextStates.get(state) ?? [];
