/*
 * Judges a record of one state change and returns violation codes, an empty list meaning that no
 * rule is broken. The fields common to all transactions come first, then the rule chosen by the
 * transaction's name; a record kept for audit is also checked for its timestamp and recorded prior
 * state. Nothing is thrown for a broken rule, so one call can report several.
 */
import { pyText } from '../json/python.ts';
import type { LifecycleRecord } from './records.ts';
import { allowedNextStates, isActiveState, isTerminalState, isWorkflowState } from './states.ts';
import { isIsoTimestamp } from './timestamp.ts';

const needEvidence = new Set<unknown>(['in-progress', 'review', 'verification', 'approval', 'done']);

export const checkStateTransition = (record: LifecycleRecord): string[] => {
  const { priorState, newState } = record;
  // These two returns stand alone: with an unknown target or an ended Issue, the codes for moves
  // and freshness would add nothing useful.
  if (!isWorkflowState(newState)) return [`unknown_state:${pyText(newState)}`];
  if (isTerminalState(priorState)) return [`reopen_required:${pyText(priorState)}`];
  const violations: string[] = [];
  // "blocked" has no listed moves, so a plain transition out of it is reported here whatever its
  // target.
  if (!allowedNextStates(priorState).includes(pyText(newState))) {
    violations.push(`unsupported_transition:${pyText(priorState)}->${pyText(newState)}`);
  }
  if (needEvidence.has(newState) && !record.evidenceFresh) violations.push('stale_evidence');
  if (newState === 'in-progress' && !record.authorizationFresh) violations.push('stale_change_authorization');
  return violations;
};

export const checkBlock = ({ priorState }: LifecycleRecord): string[] =>
  isActiveState(priorState) ? [] : [`invalid_block_source:${pyText(priorState)}`];

export const checkClose = ({ priorState, evidenceFresh }: LifecycleRecord): string[] => [
  ...(isTerminalState(priorState) ? [] : ['close_requires_terminal_canonical_state']),
  ...(evidenceFresh ? [] : ['stale_evidence']),
];

/**
 * A transaction without an entry here gets the common checks only.
 */
const rules = new Map([
  ['state-transition', checkStateTransition],
  ['block', checkBlock],
  ['close', checkClose],
]);

export const checkTransaction = (record: LifecycleRecord): string[] => {
  const violations = [
    ...(record.issueId ? [] : ['missing_issue_id']),
    ...(record.actor ? [] : ['missing_actor']),
    ...(record.basis ? [] : ['missing_basis']),
    ...(record.effectiveContractRevision ? [] : ['missing_effective_contract_reference']),
  ];
  // An unknown prior state ends the check before any rule runs, so the rules can rely on a known
  // one.
  if (!isWorkflowState(record.priorState)) {
    return [...violations, `unknown_state:${pyText(record.priorState)}`];
  }
  return [...violations, ...(rules.get(record.transaction)?.(record) ?? [])];
};

/** For a transaction that leaves an audit record: also what that record must hold. */
export const checkLifecycleRecord = (record: LifecycleRecord): string[] => {
  const violations = checkTransaction(record);
  if (record.timestamp === '') violations.push('missing_timestamp');
  else if (!isIsoTimestamp(record.timestamp)) violations.push('invalid_timestamp');
  // This looks at the state to go back to, not at `priorState`, which `checkBlock` has judged
  // already; a record can fail both.
  if (record.transaction === 'block' && !isActiveState(record.blockedPriorState)) {
    violations.push('missing_or_invalid_recorded_prior_state');
  }
  return violations;
};
