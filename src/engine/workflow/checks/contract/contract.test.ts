/*
 * Tests the contract checks by taking a valid contract or taxonomy, changing a few members and
 * comparing the status and finding codes that come out. `put` makes the changes and `judge` runs
 * them through `validateContract`, whose results stand in a fixed order: schema, contract rules,
 * author's fields. Further tests compare the sentences shown for unreadable input, the cap on
 * schema findings, the category of a stale binding and the time needed to search huge Issue
 * bodies.
 */
import { expect, test } from 'vitest';
import {
  contractSources,
  packTaxonomy,
  validContract,
  validFields,
} from '../../../../../testing/workflow-contract.ts';
import { overallStatus } from '../results.ts';
import { contractFromBody } from './extract.ts';
import { validateContract } from './index.ts';
import { staleBindingCategory } from './rules/metadata.ts';
import { contractPackPaths } from './sources.ts';

/**
 * `schemas` gives a pack path for each schema version and `taxonomy` is a single path. Both serve
 * as keys for replacing a file in `contractSources`.
 */
const { schemas, taxonomy } = contractPackPaths;

type Plain = { [key: string]: unknown };

/** Puts a value at a path such as "planning.priority"; undefined takes the member away. */
const put = (target: object, path: string, value: unknown): void => {
  const steps = path.split('.');
  const last = steps.pop()!;
  // Walks every step but the last, so a path without a dot changes the target itself. Array
  // positions work as steps too, as in "issue_types.0.status". The holder must already exist,
  // otherwise the assignment throws.
  const holder = steps.reduce((at, step) => at[step] as Plain, target as Plain);
  // Taking a member away differs from setting it to null: without `planning.release_path` the
  // contract passes, with null there it fails as `invalid_release_path`.
  if (value === undefined) delete holder[last];
  else holder[last] = value;
};

const bytes = (value: unknown) => Buffer.from(typeof value === 'string' ? value : JSON.stringify(value));

/** The codes of issue-contract after the changes, with its status in front. */
const judge = (changes: Plain, sources = contractSources(), sessionAgent?: string) => {
  const contract = validContract();
  // Changes are applied in the order written, so a later path sees what an earlier one has put in
  // place.
  for (const [path, value] of Object.entries(changes)) put(contract, path, value);
  // Takes the second result and passes over the first, so whatever the schema says about the same
  // change does not show up in the outcome.
  const [, result] = validateContract(sources, {
    contract: bytes(contract),
    ...(sessionAgent !== undefined && { sessionAgent }),
  });
  // All codes are joined, not just the first, so an unexpected extra finding makes the comparison
  // fail as well.
  return [result.status, ...result.findings.map(({ code }) => code)].join(' ');
};

test('a valid contract passes, as JSON and within an Issue body', () => {
  const json = JSON.stringify(validContract(), null, 2);
  // The no-break space before the end marker is not JSON white space. It does no harm because the
  // block is cut off right after its last "}", and the search back from the end marker steps over
  // it.
  const body = `# 문제\n\n<!-- agent-workflow-contract:v1:start\n${json}\u00a0\nagent-workflow-contract:v1:end -->\n`;
  for (const contract of [json, body]) {
    // The agent has to be the one that owns the valid contract; a test further down shows that
    // CD34 is refused.
    const request = { contract: bytes(contract), fields: bytes(validFields()), sessionAgent: 'AB12' };
    const results = validateContract(contractSources(), request);
    // Findings are compared before the status, so a failing run prints what was found.
    expect(results.flatMap(({ findings }) => findings)).toEqual([]);
    expect(overallStatus(results)).toBe('passed');
  }
});

const listed = 'classification.components';
/**
 * Criteria may be plain texts under version 1.0.0, but the valid contract needs objects with an
 * `id` and a `statement`. For the length of a statement, four emoji are the telling case: their
 * `length` is 8, yet they have to be refused.
 */
const criteria = 'acceptance_criteria';
/**
 * The valid contract is a later revision that names a predecessor. The two members belong
 * together, so setting the revision to r1 alone or the predecessor to null alone breaks a rule.
 */
const metadata = 'contract_metadata';
/**
 * What a decision may be depends on the version: "approved" is refused in the valid contract but
 * accepted under 1.3.0, where "maybe" still fails with a code of its own.
 */
const decisions = 'governance.human_decisions';
const decision = { decision: '정한다', owner: 'human', state: 'pending' };
/**
 * In order as it stands, since "evidence" is a known category word. Each case below spoils one
 * member of it.
 */
const stale = { binding: 'evidence', disposition: 'stale', basis: '바뀌었다' };

// Codes that carry names put them in a set order, not that of the input: taking away title and
// evidence gives "evidence,title", and the components zeta, 7 and alpha are reported as
// "alpha,zeta,7". Values appear in Python's spelling, so true becomes "True" and a missing member
// "None". Issue numbers are compared without their prefix, which makes "#5" and "GH-5" the same
// Issue and "#2" with "GH-2" a duplicate.
test.each<[changes: Plain, code: string]>([
  [{ title: undefined, evidence: undefined }, 'missing_required:evidence,title'],
  [{ schema_version: '2.0.0' }, 'unsupported_schema_version'],
  [{ template_profile: undefined, relations: undefined }, 'missing_required:relations,template_profile'],
  [{ contract_metadata: undefined }, 'missing_required:contract_metadata'],
  [{ taxonomy_version: '2' }, 'taxonomy_version_mismatch'],

  [{ classification: [] }, 'invalid_classification'],
  [{ 'classification.type': 'epic' }, 'unknown_type:epic'],
  [{ 'classification.type': undefined }, 'unknown_type:None'],
  [{ 'classification.primary_component': 'zeta' }, 'unknown_component:zeta'],
  [{ [listed]: [] }, 'components_required'],
  [{ [listed]: ['core', 'core', 'zeta'] }, 'duplicate_component'],
  [{ [listed]: ['core', 'zeta', 7, 'alpha'] }, 'unknown_component:alpha,zeta,7'],
  [{ [listed]: ['docs', 'core'] }, 'primary_component_must_be_first'],
  [{ 'classification.quality_attributes': null }, 'invalid_quality_attributes'],
  [{ 'classification.quality_attributes': ['speed'] }, 'unknown_quality_attribute:speed'],
  [{ 'classification.rule_id': undefined }, 'type_rule_mismatch:TYPE-02'],

  [{ title: 5 }, 'invalid_title'],
  [{ title: '[Feature] Core: 요약' }, 'invalid_title_format'],
  [{ title: '[Feature] core: 요약\n' }, 'invalid_title_format'],
  [{ title: '[Epic] core: 요약' }, 'unknown_title_prefix:Epic'],
  [{ title: '[Research] core: 요약' }, 'title_type_mismatch'],
  [{ title: '[Feature] docs: 요약' }, 'title_component_mismatch'],

  [{ planning: null }, 'invalid_planning'],
  [{ 'planning.priority': 'p9' }, 'invalid_priority:p9'],
  [{ 'planning.severity': true }, 'invalid_severity:True'],
  [{ 'planning.risk_level': undefined }, 'invalid_risk_level:None'],
  [{ 'planning.release_path': null }, 'invalid_release_path'],
  [{ scope: 'all' }, 'invalid_scope'],
  [{ 'scope.include': [] }, 'scope_include_required'],
  [{ 'scope.exclude': undefined }, 'scope_exclude_required'],
  [{ [criteria]: [] }, 'acceptance_criteria_required'],
  [{ schema_version: '1.0.0', [criteria]: ['다섯 글자', '네글자!'] }, 'invalid_acceptance_criterion'],

  [{ workflow: null }, 'invalid_workflow'],
  [{ 'workflow.state': 'asleep' }, 'invalid_workflow_state:asleep'],
  [{ 'workflow.owner': '' }, 'workflow_owner_required'],
  [{ 'workflow.owner': 'agent::ab12' }, 'invalid_agent_execution_owner'],
  [{ 'workflow.state': 'blocked' }, 'blocked_reason_required'],
  [{ evidence: [] }, 'invalid_evidence'],
  [{ 'evidence.state': 'lost' }, 'invalid_evidence_state:lost'],
  [{ governance: 1 }, 'invalid_governance'],
  [{ 'planning.release_path': 'hotfix' }, 'change_control_required_for_urgent_release'],

  [{ template_profile: 'other' }, 'template_profile_mismatch:feature-change'],
  [{ [criteria]: ['글로 된 기준'] }, 'invalid_acceptance_criterion'],
  [{ [`${criteria}.0.id`]: 'AC-01' }, 'invalid_acceptance_criterion_id'],
  [
    { [`${criteria}.0.statement`]: '\u{1f600}\u{1f600}\u{1f600}\u{1f600}' },
    'invalid_acceptance_criterion_statement',
  ],
  [{ [`${criteria}.0.id`]: 'AC-2' }, 'duplicate_acceptance_criterion_id'],

  [{ relations: [] }, 'relations_required'],
  [{ 'relations.related': undefined }, 'relation_fields_required'],
  [{ 'relations.parent': 5 }, 'invalid_parent_relation'],
  [{ issue_id: '#5', 'relations.parent': 'GH-5' }, 'self_relation:parent'],
  [{ 'relations.blocks': null }, 'invalid_relation_list:blocks'],
  [{ 'relations.related': [''] }, 'invalid_relation_id:related'],
  [{ 'relations.depends_on': ['#2', 'GH-2'] }, 'duplicate_relation:depends_on'],
  [{ 'relations.blocks': ['#12'] }, 'self_relation:blocks'],
  [{ 'relations.depends_on': ['#3'] }, 'contradictory_dependency_relation'],
  [{ 'relations.related': ['3'] }, 'related_conflicts_with_dependency'],
  [{ 'relations.parent': '3' }, 'parent_conflicts_with_dependency'],
  [{ 'relations.parent': '#4' }, 'parent_conflicts_with_related'],

  [{ [decisions]: undefined }, 'invalid_human_decisions'],
  [{ [decisions]: ['정한다'] }, 'invalid_human_decision'],
  [{ [decisions]: [{ ...decision, decision: '' }] }, 'human_decision_name_required'],
  [{ [decisions]: [{ ...decision, owner: null }] }, 'human_decision_owner_required'],
  [{ [decisions]: [{ ...decision, state: 'approved' }] }, 'human_decision_must_be_pending'],
  [
    { schema_version: '1.3.0', [decisions]: [{ ...decision, state: 'maybe' }] },
    'human_decision_state_outside_allowed_set',
  ],

  [{ [metadata]: null }, 'contract_metadata_required'],
  [{ [`${metadata}.f3`]: null }, 'authority_fields_forbidden_in_lineage'],
  [{ [`${metadata}.semantic_revision`]: 'r02' }, 'invalid_semantic_revision'],
  [{ [`${metadata}.status`]: 'draft' }, 'invalid_contract_status'],
  [{ [`${metadata}.predecessor_revision`]: 1 }, 'invalid_predecessor_revision'],
  [{ [`${metadata}.semantic_revision`]: 'r1' }, 'r1_requires_null_predecessor'],
  [{ [`${metadata}.predecessor_revision`]: null }, 'later_revision_requires_predecessor'],
  [{ [`${metadata}.revision_kind`]: 'edit' }, 'invalid_revision_kind'],
  [{ [`${metadata}.source_provenance`]: ['a', ''] }, 'invalid_source_provenance'],
  [{ [`${metadata}.stale_bindings`]: null }, 'invalid_stale_bindings'],
  [{ [`${metadata}.stale_bindings`]: ['evidence'] }, 'invalid_stale_binding_entry'],
  [{ [`${metadata}.stale_bindings`]: [{ ...stale, binding: '' }] }, 'invalid_stale_binding_name'],
  [{ [`${metadata}.stale_bindings`]: [{ ...stale, disposition: 'x' }] }, 'invalid_stale_binding_disposition'],
  [{ [`${metadata}.stale_bindings`]: [{ ...stale, basis: 1 }] }, 'invalid_stale_binding_basis'],
  [{ [`${metadata}.stale_bindings`]: [{ ...stale, binding: 'tests' }] }, 'unknown_stale_binding_category'],
  [
    { [`${metadata}.execution_authority_inherited`]: undefined },
    'execution_authority_inherited_must_be_false',
  ],
  [{ [`${metadata}.content_binding`]: 'sha256:AB' }, 'invalid_content_binding'],
])('the change %j breaks the rule %s', (changes, code) => {
  // The whole outcome has to match, so each row also proves that its change sets off no second
  // rule. The components core, core, zeta, for instance, give the duplicate but not the unknown
  // name.
  expect(judge(changes)).toBe(`failed ${code}`);
});

// Counterparts to the failing cases above, just on the permitted side. Metadata may be absent
// under 1.1.0, for example, and a binding without a category word is accepted once its disposition
// is "preserve".
test.each<[what: string, changes: Plain]>([
  ['version 1.1.0', { schema_version: '1.1.0', contract_metadata: undefined }],
  ['an approved decision under 1.3.0', { schema_version: '1.3.0', [`${decisions}.0.state`]: 'approved' }],
  ['no release path', { 'planning.release_path': undefined }],
  ['a person as owner', { 'workflow.owner': 'kim' }],
  [
    'a preserved binding without a category',
    { [`${metadata}.stale_bindings`]: [{ ...stale, disposition: 'preserve', binding: 'x' }] },
  ],
])('%s is in order', (_, changes) => {
  expect(judge(changes)).toBe('passed');
});

// The first agent is malformed because of its lower case, the second is well formed but not the
// owner. A malformed one is not reported as a mismatch on top.
test.each([
  ['ab12', 'invalid_current_session_agent_id'],
  ['CD34', 'current_session_owner_mismatch:agent::CD34'],
])('the session agent %s does not own the contract', (agent, code) => {
  expect(judge({}, contractSources(), agent)).toBe(`failed ${code}`);
});

/**
 * Put into the second place below, it repeats both the id and the title prefix of the first entry,
 * and only the id is expected to be reported.
 */
const feature = packTaxonomy().issue_types[0]!;

// Most faults in the taxonomy fail the contract, but a type without a recommended template blocks
// the check, since the rules for judging it are not available. Both types have to be made "old" in
// one case because a single active one would be enough.
test.each<[changes: Plain, outcome: string]>([
  [{ issue_types: [] }, 'failed invalid_taxonomy:issue_types'],
  [{ 'issue_types.0.status': 'old', 'issue_types.1.status': 'old' }, 'failed active_issue_types_required'],
  [{ 'issue_types.1': feature }, 'failed duplicate_registry_id:issue_types'],
  [{ 'issue_types.0.title_prefix': '' }, 'failed invalid_title_prefix:feature'],
  [{ 'issue_types.1.title_prefix': 'Feature' }, 'failed duplicate_title_prefix:Feature'],
  [{ 'issue_types.0.recommended_template': null }, 'blocked rules_unavailable:recommended_template:feature'],
  [{ components: [] }, 'failed invalid_taxonomy:components'],
  [{ quality_attributes: undefined }, 'failed invalid_taxonomy:quality_attributes'],
  [{ components: ['core'] }, 'failed invalid_registry_id:components'],
  [{ quality_attributes: [{ id: 'a' }, { id: 'a' }] }, 'failed duplicate_registry_id:quality_attributes'],
])('the taxonomy with %j: %s', (changes, outcome) => {
  const changed = packTaxonomy();
  for (const [path, value] of Object.entries(changes)) put(changed, path, value);
  // The contract stays unchanged, so the outcome comes from the taxonomy alone.
  expect(judge({}, contractSources({ [taxonomy]: changed }))).toBe(outcome);
});

/**
 * Takes any text, valid JSON or not, and ends with a line break so that two blocks can be joined
 * into one body.
 */
const marked = (json: string) =>
  `<!-- agent-workflow-contract:v1:start\n${json}\nagent-workflow-contract:v1:end -->\n`;

// The two messages are those of the schema check and of the contract rules. They agree while the
// contract cannot be read at all, and part once it can: the schema check asks for the version
// first, the rules for the taxonomy. A block holding "[]" counts as no marker, because only a "{"
// after the start marker opens a block, whereas "{a:1}" is taken out and then fails as JSON. Null
// in place of a pack file makes it missing.
test.each<[contract: string, sources: Plain, schema: string, contract: string]>([
  [
    marked('{}') + marked('{}'),
    {},
    '본문에 계약 marker가 둘 이상이다 (2 marker blocks)',
    '본문에 계약 marker가 둘 이상이다 (2 marker blocks)',
  ],
  [
    marked('[]'),
    {},
    '본문에 계약 marker(agent-workflow-contract:v1)가 없다',
    '본문에 계약 marker(agent-workflow-contract:v1)가 없다',
  ],
  [
    marked('{a:1}'),
    {},
    "marker 안의 계약이 JSON이 아니다 (invalid character 'a' looking for beginning of value)",
    "marker 안의 계약이 JSON이 아니다 (invalid character 'a' looking for beginning of value)",
  ],
  ['{', {}, '계약이 JSON이 아니다 (unexpected EOF)', '계약이 JSON이 아니다 (unexpected EOF)'],
  ['[]', {}, '계약에 schema_version이 없다', '계약이 JSON 객체가 아니다'],
  [
    '{"schema_version":"1.1.0"}',
    { [taxonomy]: null },
    '지원하지 않는 schema_version이다(1.2.0·1.3.0): 1.1.0',
    `팩의 분류표(taxonomy)를 읽을 수 없다 (${taxonomy}: file does not exist)`,
  ],
  [
    '{"schema_version":"1.2.0","issue_id":"!5","title":""}',
    { [taxonomy]: '{' },
    "'!5'가 '^(#|GH-)?[1-9][0-9]*$'에 맞지 않는다",
    `팩의 분류표(taxonomy)를 읽을 수 없다 (${taxonomy}: unexpected EOF)`,
  ],
  [
    '{"schema_version":"1.2.0"}',
    { [schemas.get('1.2.0')!]: { $ref: '#' }, [taxonomy]: '[]' },
    `스키마에 이 검증기가 지원하지 않는 키워드가 있어 판정하지 않았다: $ref (${schemas.get('1.2.0')} # )`,
    `팩의 분류표(taxonomy)를 읽을 수 없다 (${taxonomy}: not a JSON object)`,
  ],
])('%s is refused with a sentence for the user', (contract, files, schemaMessage, contractMessage) => {
  const results = validateContract(contractSources(files), { contract: bytes(contract) });
  // Compares the first finding of each result only. The third is the same in every case because no
  // fields are passed.
  expect(results.map(({ findings }) => findings[0]?.message)).toEqual([
    schemaMessage,
    contractMessage,
    '--fields(작성 필드 문서)가 없어 실행하지 않았다',
  ]);
});

test('a contract with countless faults gets the first hundred, and a word that there may be more', () => {
  // `items: false` refuses every item, so the 150 zeros in `scope` would give 150 findings without
  // a limit.
  const sources = contractSources({ [schemas.get('1.2.0')!]: { properties: { scope: { items: false } } } });
  const contract = bytes({ ...validContract(), scope: Array(150).fill(0) });
  const [{ status, findings }] = validateContract(sources, { contract });
  // 101 is the hundred findings kept plus the closing notice. The notice is added as soon as the
  // limit is reached, so exactly a hundred faults would bring it too, which is why it does not
  // claim that there are more.
  expect([status, findings.length, findings[0]?.path]).toEqual(['failed', 101, 'scope/0']);
  expect(findings.at(-1)?.message).toBe('100개까지만 보인다. 고친 뒤 다시 검사한다');
});

test('a binding is told by the first category word in it', () => {
  // "F3" is not a category word, so the search goes on to "contract"; "change" is passed over in
  // the same way in the next case.
  expect(staleBindingCategory('reauthorize', 'F3 contract').category).toBe('contract');
  expect(staleBindingCategory('blocked', 'change authorization').category).toBe('authorization');
  // Without any category word the category is empty and the binding is not in order.
  expect(staleBindingCategory('blocked', 'tests')).toEqual({ category: '', active: true, ok: false });
});

// Each case repeats one piece that the search for contract blocks has to step over. In the last
// two the only start marker stands at the very end, so whatever comes before it must be passed
// without finding a block.
test.each([
  ['start markers', '<!-- agent-workflow-contract:v1:start', ''],
  ['opened blocks', '<!-- agent-workflow-contract:v1:start{', ''],
  ['start markers far apart', `<!-- agent-workflow-contract:v1:start${' '.repeat(100)}`, ''],
  ['end markers', '} agent-workflow-contract:v1:end -->', '<!-- agent-workflow-contract:v1:start {'],
  ['white space', ' ', '<!-- agent-workflow-contract:v1:start {'],
])('a body with megabytes of %s is read at once', (_, repeated, last) => {
  // `repeat` drops the fraction: the start marker has 37 characters, so the body holds 108,108 of
  // them. Looking through the rest of the text again for each one would take hundreds of billions
  // of steps.
  const body = repeated.repeat(4_000_000 / repeated.length) + last;
  const started = performance.now();
  expect(() => contractFromBody(body)).toThrow('missing_issue_contract_marker');
  // A wide limit, meant to catch time that grows with the square of the length rather than a slow
  // machine.
  expect(performance.now() - started).toBeLessThan(5000);
});
