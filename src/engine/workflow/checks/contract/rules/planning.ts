/*
 * Checks the parts of a contract that the versions share, from planning and scope to governance.
 * Values with a fixed vocabulary are looked up in the taxonomy's lists, while the other rules are
 * written here. One value crosses sections: an urgent release path found in planning raises the
 * demand on governance at the end. The workflow check also compares the owner with the current
 * session's agent when one is given.
 */
import { codePointLength } from '../../../../../shared/text/code-points.ts';
import { agentLabel, isAgentId, isAgentLabel } from '../../../gitlab/references.ts';
import { pyText } from '../../json/python.ts';
import { JsonObject, type JsonValue } from '../../json/value.ts';
import { isFilledList, isFilledText, isListed, type JudgedContract, rule } from './rule.ts';

/**
 * Pairs a key in planning with the name of its taxonomy list, as the plurals are not formed by a
 * common rule.
 */
const listedPlanning = [
  ['priority', 'priorities'],
  ['severity', 'severities'],
  ['risk_level', 'risk_levels'],
] as const;

/** A statement that says something. */
export const isStatement = (value: JsonValue): value is string =>
  typeof value === 'string' && codePointLength(value) >= 5;

/** Planning, scope, acceptance criteria, workflow, evidence and governance, as all versions have them. */
export const checkPlanning = (judged: JudgedContract): void => {
  const { contract, version, taxonomy } = judged;
  const planning = contract.value('planning');
  rule(planning instanceof JsonObject, 'invalid_planning');
  for (const [key, list] of listedPlanning) {
    const value = planning.value(key);
    rule(isListed(taxonomy, list, value), `invalid_${key}:${pyText(value)}`);
  }
  // An absent release_path counts as normal, but an explicit null matches none of the three paths
  // and is rejected.
  const releasePath = planning.has('release_path') ? planning.value('release_path') : 'normal';
  const urgent = releasePath === 'hotfix' || releasePath === 'emergency';
  rule(releasePath === 'normal' || urgent, 'invalid_release_path');

  const scope = contract.value('scope');
  rule(scope instanceof JsonObject, 'invalid_scope');
  rule(isFilledList(scope.value('include')), 'scope_include_required');
  // Exclude must be given but may be empty, while include needs at least one entry.
  rule(Array.isArray(scope.value('exclude')), 'scope_exclude_required');

  const criteria = contract.value('acceptance_criteria');
  rule(isFilledList(criteria), 'acceptance_criteria_required');
  // In 1.0.0 the criteria are plain texts of at least five code points. Later versions use objects
  // with an id, which checkCriteria judges, so here a non-empty list is enough for them.
  rule(version !== '1.0.0' || criteria.every(isStatement), 'invalid_acceptance_criterion');

  checkWorkflow(judged);

  const evidence = contract.value('evidence');
  rule(evidence instanceof JsonObject, 'invalid_evidence');
  const evidenceState = evidence.value('state');
  rule(
    isListed(taxonomy, 'evidence_states', evidenceState),
    `invalid_evidence_state:${pyText(evidenceState)}`,
  );

  const governance = contract.value('governance');
  rule(governance instanceof JsonObject, 'invalid_governance');
  // An urgent path needs the literal true; the text "true" or an absent change_control breaks the
  // rule.
  rule(!urgent || governance.value('change_control') === true, 'change_control_required_for_urgent_release');
};

const checkWorkflow = ({ contract, taxonomy, sessionAgent }: JudgedContract): void => {
  const workflow = contract.value('workflow');
  rule(workflow instanceof JsonObject, 'invalid_workflow');
  const state = workflow.value('state');
  rule(isListed(taxonomy, 'workflow_states', state), `invalid_workflow_state:${pyText(state)}`);

  const owner = workflow.value('owner');
  rule(isFilledText(owner), 'workflow_owner_required');
  // The agent:: prefix is reserved for well-formed agent labels. Owners without it are accepted as
  // they are.
  rule(!owner.startsWith('agent::') || isAgentLabel(owner), 'invalid_agent_execution_owner');
  // Null means that no session agent was given, and the owner is then not compared. A given id is
  // checked for its form before a label is built from it.
  if (sessionAgent !== null) {
    rule(isAgentId(sessionAgent), 'invalid_current_session_agent_id');
    const label = agentLabel(sessionAgent);
    rule(owner === label, `current_session_owner_mismatch:${label}`);
  }
  // Only the blocked state needs a reason; in the other states blocked_reason is not looked at.
  rule(state !== 'blocked' || isFilledText(workflow.value('blocked_reason')), 'blocked_reason_required');
};
