/*
 * Judges whether an edit or a close of an Issue is allowed, from the contract in its body, its
 * labels and, for an edit, the body before. The contract must first be sound in itself: one
 * matching owner, effective, with a state and a revision. Only then is the change turned into a
 * lifecycle record and given to the transaction checks. Events that can't be judged leave by an
 * exception, which the entry point turns into a blocked verdict.
 */
import { ContractError, contractFromBody } from '../contract/extract.ts';
import { staleBindingCategory } from '../contract/rules/metadata.ts';
import { jsonEqual } from '../json/equality.ts';
import { pyStrip, pyText } from '../json/python.ts';
import { isJsonScalar, JsonObject, type JsonValue } from '../json/value.ts';
import { type LifecycleVerdict, lifecycleRecord, verdict } from './records.ts';
import { checkLifecycleRecord, checkTransaction } from './transactions.ts';

/** Something about to happen to a published Issue. */
export type IssueEvent = {
  /** Empty for an edit of the body. */
  action: '' | 'closed';
  iid: number;
  labels: readonly string[];
  updatedAt: string;
  /** For an edit the new body, for a close the one on GitLab. */
  body: string;
  /** For an edit: the body on GitLab now. */
  previousBody?: string;
  actor: string;
};

/**
 * Matches the whole label with exactly four capitals or digits, so `agent::AB12` counts as an
 * owner and `agent::ab12` does not.
 */
const ownerLabel = /^agent::[A-Z0-9]{4}$/;

/** Ends the evaluation of an event that cannot be judged. */
class Unjudgeable extends Error {}

/**
 * Only the two expected kinds of error become a verdict; anything else is passed on to the caller.
 * A contract error from the previous body blocks an edit just like one from the new body.
 */
export const evaluateIssueEvent = (event: IssueEvent): LifecycleVerdict => {
  try {
    return judge(event);
  } catch (error) {
    if (error instanceof Unjudgeable) return verdict({ status: 'blocked', violations: [error.message] });
    if (error instanceof ContractError) return verdict({ status: 'blocked', violations: [error.code] });
    throw error;
  }
};

const judge = (event: IssueEvent): LifecycleVerdict => {
  const contract = contractFromBody(event.body);
  const workflow = objectAt(contract, 'workflow');
  const metadata = objectAt(contract, 'contract_metadata');
  const state = workflow.value('state');
  const revision = metadata.value('semantic_revision');
  const stale = staleBindings(metadata);

  const violations = [...ownership(event.labels, workflow.value('owner')), ...stale.violations];
  // A contract that lists its own contract binding as stale is not effective, whatever its status
  // says.
  if (metadata.value('status') !== 'effective' || stale.categories.has('contract')) {
    violations.push('current_contract_not_effective');
  }
  if (typeof state !== 'string') violations.push('missing_current_workflow_state');
  if (typeof revision !== 'string') violations.push('missing_effective_contract_revision');
  // All faults so far are returned together and no record is built. The test of the revision adds
  // no case; it tells the compiler that the revision is a string.
  if (violations.length > 0 || typeof revision !== 'string') return verdict({ violations });

  // Common to all three records below. Stale authorization or evidence doesn't end the evaluation
  // here; it is handed on as a fact.
  const facts = {
    issueId: `#${event.iid}`,
    actor: event.actor,
    timestamp: event.updatedAt,
    effectiveContractRevision: revision,
    authorizationFresh: !stale.categories.has('authorization'),
    evidenceFresh: !stale.categories.has('evidence'),
  };
  const judged = { contractRevision: revision };

  // A close has no new state, so the record carries only the state in the current body and the
  // previous body is not read.
  if (event.action === 'closed') {
    const transaction = 'close';
    const record = lifecycleRecord({
      ...facts,
      transaction,
      priorState: state,
      basis: 'gitlab:issues:closed',
    });
    return verdict({ ...judged, transaction, violations: checkTransaction(record) });
  }

  const priorState = objectAt(contractFromBody(event.previousBody ?? ''), 'workflow').value('state');
  // An object or a list as the state ends the evaluation. An absent state reads as null and
  // passes.
  if (!isJsonScalar(priorState)) throw new Unjudgeable('unhashable_workflow_state');
  // The new state is a string by now, so an absent earlier state counts as a change. Edits that
  // leave the state alone finish here without a transaction.
  if (jsonEqual(priorState, state)) return verdict({ note: 'workflow_state_unchanged' });

  // Blocking also records the state that was left, goes through `checkLifecycleRecord`, and is the
  // only case whose verdict contains the record.
  if (state === 'blocked') {
    const transaction = 'block';
    const record = lifecycleRecord({
      ...facts,
      transaction,
      priorState,
      newState: state,
      basis: 'gitlab:issues:edited:block',
      blockedPriorState: priorState,
    });
    return verdict({ ...judged, transaction, violations: checkLifecycleRecord(record), record });
  }
  const transaction = 'state-transition';
  const basis = 'gitlab:issues:edited';
  const record = lifecycleRecord({ ...facts, transaction, priorState, newState: state, basis });
  return verdict({ ...judged, transaction, violations: checkTransaction(record) });
};

/**
 * Anything but an object reads as an empty one, so a missing section shows up as null members and
 * then as violations, not as an exception.
 */
const objectAt = (object: JsonObject, key: string): JsonObject => {
  const value = object.value(key);
  return value instanceof JsonObject ? value : new JsonObject();
};

const ownership = (labels: readonly string[], owner: JsonValue): string[] => {
  const owners = labels.filter(label => ownerLabel.test(label));
  // No owner label and several give the same violation; the contract's owner is compared only when
  // there is exactly one. That comparison takes the full label, prefix included.
  if (owners.length !== 1) return ['exactly_one_agent_owner_required'];
  return owners[0] === owner ? [] : ['issue_contract_owner_mismatch'];
};

/** What the contract itself calls out of date: categories of bindings, and bindings that fit none. */
const staleBindings = (metadata: JsonObject) => {
  const categories = new Set<string>();
  const violations: string[] = [];
  // An absent list means nothing is stale, but a stored null is no list and can't be judged.
  // `value` alone would not tell the two apart.
  const entries = metadata.has('stale_bindings') ? metadata.value('stale_bindings') : [];
  if (!Array.isArray(entries)) throw new Unjudgeable('stale_bindings_not_a_list');
  for (const entry of entries) {
    if (!(entry instanceof JsonObject)) {
      // A malformed entry is a violation and the loop goes on, whereas a disposition that is an
      // object or a list ends the whole evaluation.
      violations.push('unknown_stale_binding_category:<malformed>');
      continue;
    }
    const disposition = entry.value('disposition');
    if (!isJsonScalar(disposition)) throw new Unjudgeable('unhashable_stale_binding_disposition');
    // An absent binding becomes an empty text and is reported as <missing> if it fits no category;
    // a stored null reads as None instead.
    const binding = entry.has('binding') ? pyText(entry.value('binding')) : '';
    const { category, active, ok } = staleBindingCategory(disposition, binding);
    // Inactive entries are dropped before the category is looked at, so an unknown binding among
    // them is no violation.
    if (!active) continue;
    if (ok) categories.add(category);
    else violations.push(`unknown_stale_binding_category:${pyStrip(binding).toLowerCase() || '<missing>'}`);
  }
  return { categories, violations };
};
