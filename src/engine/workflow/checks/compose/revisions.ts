import { jsonEqual } from '../json/equality.ts';
import { JsonObject, type JsonValue } from '../json/value.ts';
import { type LifecycleVerdict, verdict } from '../lifecycle/records.ts';
import { contractDigest } from './digest.ts';

const objectAt = (contract: JsonObject | null, key: string): JsonObject => {
  const value = contract?.value(key);
  return value instanceof JsonObject ? value : new JsonObject();
};

export const semanticRevision = (contract: JsonObject | null): JsonValue =>
  objectAt(contract, 'contract_metadata').value('semantic_revision');

/** The contract without what may change while its revision stays. */
const withoutState = (contract: JsonObject): JsonObject => {
  const workflow = objectAt(contract, 'workflow');
  const kept = workflow.keys.filter(key => key !== 'state' && key !== 'blocked_reason');
  const copy = new JsonObject(contract.keys.map(key => [key, contract.value(key)]));
  copy.set('workflow', new JsonObject(kept.map(key => [key, workflow.value(key)])));
  return copy;
};

/** Whether a contract may follow the one that stands on the Issue now: a list of no code or one. */
export const checkRevision = (
  contract: JsonObject,
  current: JsonObject | null,
  expected: JsonValue,
): string[] => {
  const same = jsonEqual(semanticRevision(contract), expected);
  const predecessor = objectAt(contract, 'contract_metadata').value('predecessor_revision');
  if (!same && !jsonEqual(predecessor, expected)) return ['stale_contract'];
  if (same && (!current || !jsonEqual(withoutState(contract), withoutState(current)))) {
    return ['same_revision_content_mutation_requires_semantic_revision_bump'];
  }
  return [];
};

/** Whether the contract read back from GitLab is the one that was written. */
export const checkWrittenContract = (
  written: JsonObject,
  readBack: JsonObject,
  writtenDigest: string,
): string[] => [
  ...(contractDigest(readBack) === writtenDigest ? [] : ['post_write_candidate_digest_mismatch']),
  ...(jsonEqual(written, readBack) ? [] : ['post_write_contract_semantic_identity_mismatch']),
];

export const checkCreateState = (contract: JsonObject): LifecycleVerdict =>
  verdict({
    transaction: 'create',
    violations:
      objectAt(contract, 'workflow').value('state') === 'draft'
        ? []
        : ['create_requires_initial_draft_state'],
  });
