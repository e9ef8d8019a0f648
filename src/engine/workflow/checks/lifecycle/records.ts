import type { JsonValue } from '../json/value.ts';

/** The facts of one change of state. */
export type LifecycleRecord = {
  issueId: string;
  transaction: string;
  priorState: JsonValue;
  newState: JsonValue;
  actor: string;
  /** The Issue's `updated_at` as GitLab gave it. */
  timestamp: string;
  basis: string;
  effectiveContractRevision: string;
  authorizationFresh: boolean;
  evidenceFresh: boolean;
  /** For a block: the state to go back to. */
  blockedPriorState: JsonValue;
};

export const lifecycleRecord = (fields: Partial<LifecycleRecord>): LifecycleRecord => ({
  issueId: '',
  transaction: '',
  priorState: null,
  newState: null,
  actor: '',
  timestamp: '',
  basis: '',
  effectiveContractRevision: '',
  authorizationFresh: false,
  evidenceFresh: false,
  blockedPriorState: null,
  ...fields,
});

export type LifecycleVerdict = {
  /** "blocked": the input cannot be judged. */
  status: 'passed' | 'failed' | 'blocked';
  /** "state-transition", "block", "close" or "create"; empty when none was judged. */
  transaction: string;
  contractRevision: string;
  /** "workflow_state_unchanged" when an edit keeps the state. */
  note: string;
  /** Each a code, or a code, a colon and a detail. */
  violations: string[];
  /** Of a block only: what an audit comment would have to tell. */
  record: LifecycleRecord | null;
};

/** A verdict that fails with any violation, unless a status is given. */
export const verdict = (fields: Partial<LifecycleVerdict>): LifecycleVerdict => ({
  status: fields.violations?.length ? 'failed' : 'passed',
  transaction: '',
  contractRevision: '',
  note: '',
  violations: [],
  record: null,
  ...fields,
});
