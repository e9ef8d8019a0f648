/*
 * Checks what contracts carry from 1.1.0 on: template profile, numbered criteria, links to other
 * Issues and human decisions. It relies on the classification and planning checks having run
 * before, and casts values whose shape they have established. Links are reduced to comparable
 * keys, so that duplicates, links to itself and contradictions between the lists become set
 * operations. A template that the taxonomy lacks is an error of the pack, not of the contract.
 */
import { parseIssueRef } from '../../../gitlab/references.ts';
import { equalityKey, jsonEqual } from '../../json/equality.ts';
import { goJsonQuote } from '../../json/quote.ts';
import { JsonObject, type JsonValue } from '../../json/value.ts';
import { isStatement } from './planning.ts';
import { ContractPackError, isFilledText, type JudgedContract, rule } from './rule.ts';

const relationLists = ['depends_on', 'blocks', 'related'] as const;

/** The template, the numbered acceptance criteria, relations and human decisions: from 1.1.0 on. */
export const checkRelationsAndDecisions = (judged: JudgedContract): void => {
  checkTemplateProfile(judged);
  // The cast holds because checkPlanning has already required a non-empty list.
  checkCriteria(judged.contract.value('acceptance_criteria') as JsonValue[]);
  checkRelations(judged.contract);
  checkHumanDecisions(judged);
};

const checkTemplateProfile = ({ contract, types }: JudgedContract): void => {
  const type = (contract.value('classification') as JsonObject).value('type') as string;
  // The type was found in byId by checkClassification, so this lookup cannot come back empty.
  const template = types.byId.get(type)!.value('recommended_template');
  if (!isFilledText(template)) {
    const detail = 'taxonomy issue type has no recommended_template';
    // A ContractPackError makes the whole check blocked, where a broken rule would make it failed.
    throw new ContractPackError(`rules_unavailable:recommended_template:${type}`, detail);
  }
  rule(
    jsonEqual(contract.value('template_profile'), template),
    `template_profile_mismatch:${template}`,
    `template_profile에 ${goJsonQuote(template)}를 넣는다`,
  );
};

const checkCriteria = (criteria: readonly JsonValue[]): void => {
  const ids = new Set<string>();
  for (const criterion of criteria) {
    rule(criterion instanceof JsonObject, 'invalid_acceptance_criterion');
    const id = criterion.value('id');
    rule(typeof id === 'string' && /^AC-[1-9][0-9]*$/.test(id), 'invalid_acceptance_criterion_id');
    rule(isStatement(criterion.value('statement')), 'invalid_acceptance_criterion_statement');
    ids.add(id);
  }
  // Two criteria with AC-1 leave one id for a length of 2 and fail. Ids such as AC-01 are refused
  // above, so one number cannot appear in two spellings. Gaps and order do not matter.
  rule(ids.size === criteria.length, 'duplicate_acceptance_criterion_id');
};

/** The same text for all ways of naming one Issue ("#12", "12", "GH-12"). */
const issueKey = (value: JsonValue): string => {
  const ref = typeof value === 'string' ? parseIssueRef(value) : null;
  // Text that is no Issue reference, or no text at all, falls back to its equality key and can
  // still be compared.
  return ref?.kind === 'issue' ? `#${ref.n}` : equalityKey(value);
};

const checkRelations = (contract: JsonObject): void => {
  const relations = contract.value('relations');
  rule(relations instanceof JsonObject, 'relations_required');
  rule(
    ['parent', ...relationLists].every(name => relations.has(name)),
    'relation_fields_required',
  );

  const self = issueKey(contract.value('issue_id'));
  const parent = relations.value('parent');
  rule(parent === null || typeof parent === 'string', 'invalid_parent_relation');
  // Compares keys rather than texts, so an Issue cannot be its own parent by another spelling.
  rule(issueKey(parent) !== self, 'self_relation:parent');

  // The sets come back in the order of relationLists, which the destructuring depends on;
  // reordering that constant would silently swap their meaning.
  const [dependsOn, blocks, related] = relationLists.map(name => {
    const list = relations.value(name);
    rule(Array.isArray(list), `invalid_relation_list:${name}`);
    rule(list.every(isFilledText), `invalid_relation_id:${name}`);
    const keys = new Set(list.map(issueKey));
    // Counts after normalising: "#12" and "12" in one list share a key, so the set is smaller than
    // the list.
    rule(keys.size === list.length, `duplicate_relation:${name}`);
    rule(!keys.has(self), `self_relation:${name}`);
    return keys;
  }) as [Set<string>, Set<string>, Set<string>];

  const dependencies = new Set([...dependsOn, ...blocks]);
  // The union is smaller than the sum when an Issue is in both lists. With #1 and #2 in depends_on
  // and #2 in blocks, the union has 2 entries against a sum of 3.
  rule(dependencies.size === dependsOn.size + blocks.size, 'contradictory_dependency_relation');
  rule(![...related].some(key => dependencies.has(key)), 'related_conflicts_with_dependency');
  // Without a parent there is nothing left to compare, and the key of null must not be looked up
  // in the sets.
  if (parent === null) return;
  rule(!dependencies.has(issueKey(parent)), 'parent_conflicts_with_dependency');
  rule(!related.has(issueKey(parent)), 'parent_conflicts_with_related');
};

const checkHumanDecisions = ({ contract, version }: JudgedContract): void => {
  // The cast relies on checkPlanning, which has rejected a governance that is no object.
  const decisions = (contract.value('governance') as JsonObject).value('human_decisions');
  rule(Array.isArray(decisions), 'invalid_human_decisions');
  for (const decision of decisions) {
    rule(decision instanceof JsonObject, 'invalid_human_decision');
    rule(isFilledText(decision.value('decision')), 'human_decision_name_required');
    rule(isFilledText(decision.value('owner')), 'human_decision_owner_required');
    const state = decision.value('state');
    // Before 1.3.0 a decision can only be pending, so approved fails here. In 1.3.0 this line is
    // skipped, and approved and rejected pass the next rule as well.
    if (version !== '1.3.0') rule(state === 'pending', 'human_decision_must_be_pending');
    const settled = state === 'approved' || state === 'rejected';
    rule(state === 'pending' || settled, 'human_decision_state_outside_allowed_set');
  }
};
