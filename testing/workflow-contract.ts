/*
 * Builds a contract, its author's texts and a pack held in memory that fit one another, so that a
 * test can break one value and see what a reader makes of it. Ids tie them together: the
 * contract's type, rule, template, components and states occur in the taxonomy. The builders
 * return new objects on each call, and `contractSources` lays a test's replacements over the pack
 * before it hands out `read`.
 */
import { type ContractSources, contractPackPaths } from '../src/engine/workflow/checks/contract/sources.ts';

// One valid Issue Contract and the smallest pack files that judge it, for tests of whatever reads contracts.

const { schemas, taxonomy, authoringRules } = contractPackPaths;
/**
 * Both versions must be among the pack's schema paths: for a missing one, the computed key in
 * `contractSources` would become the text `undefined`.
 */
const [schema12, schema13] = [schemas.get('1.2.0')!, schemas.get('1.3.0')!];

/** A fresh copy on each call, so that a test may break it. */
export const validContract = () => ({
  schema_version: '1.2.0',
  issue_id: '12',
  title: '[Feature] core: 저장한 설정을 다시 읽는다',
  taxonomy_version: '1.0.0',
  template_profile: 'feature-change',
  classification: {
    type: 'feature',
    primary_component: 'core',
    components: ['core', 'docs'],
    quality_attributes: ['maintainability'],
    rule_id: 'TYPE-02',
  },
  planning: { priority: 'p1', severity: 'moderate', risk_level: 'low', release_path: 'normal' },
  scope: { include: ['설정 읽기'], exclude: [] },
  acceptance_criteria: [
    { id: 'AC-1', statement: '다시 켜도 설정이 남아 있다' },
    { id: 'AC-2', statement: '깨진 파일은 알린다' },
  ],
  relations: { parent: '#1', depends_on: ['#2'], blocks: ['GH-3'], related: ['4', '!12'] },
  workflow: { state: 'draft', owner: 'agent::AB12', blocked_reason: null },
  evidence: { state: 'required' },
  governance: {
    change_control: false,
    human_decisions: [{ decision: '저장 위치를 정한다', owner: 'human-review', state: 'pending' }],
  },
  contract_metadata: {
    semantic_revision: 'r2',
    status: 'effective',
    predecessor_revision: 'r1',
    revision_kind: 'amendment',
    source_provenance: ['issue #12'],
    stale_bindings: [{ binding: '  Evidence: 지난 시험', disposition: 'stale', basis: '범위가 달라졌다' }],
    execution_authority_inherited: false,
    content_binding: null,
  },
});

/** The author's texts that go with the contract. */
export const validFields = () => ({
  issue_type: 'feature',
  fields: {
    problem: '다시 켜면 설정이 사라진다',
    expected_outcome: '설정이 남는다',
    included_scope: '설정 읽기',
    excluded_scope: '설정 화면',
    acceptance_criteria: 'AC-1, AC-2',
  } as Record<string, unknown>,
});

/**
 * `const` binds a schema to one version, so a contract of 1.2.0 fails the schema of 1.3.0. The id
 * pattern takes `12`, `#12` and `GH-12`, but not `0`, `012` or `!12`.
 */
const contractSchema = (version: string) => ({
  $schema: 'https://json-schema.org/draft/2020-12/schema',
  title: 'Issue Contract',
  type: 'object',
  required: ['schema_version', 'issue_id', 'title'],
  properties: {
    schema_version: { const: version },
    issue_id: { type: 'string', pattern: '^(#|GH-)?[1-9][0-9]*$' },
    title: { type: 'string', maxLength: 255 },
  },
});

/**
 * The casts widen the types, so that a test can put in a value of the wrong kind. `epic` is
 * retired and has neither rule nor template, unlike the two active types.
 */
export const packTaxonomy = () => ({
  taxonomy_version: '1.0.0' as unknown,
  issue_types: [
    {
      id: 'feature',
      title_prefix: 'Feature',
      rule_id: 'TYPE-02',
      recommended_template: 'feature-change',
      status: 'active',
    },
    {
      id: 'research',
      title_prefix: 'Research',
      rule_id: 'TYPE-05',
      recommended_template: 'research',
      status: 'active',
    },
    { id: 'epic', status: 'retired' },
  ] as Record<string, unknown>[],
  components: [{ id: 'core' }, { id: 'docs' }] as unknown[],
  quality_attributes: [{ id: 'maintainability' }] as unknown[],
  priorities: ['p1', 'p2'],
  severities: ['moderate'],
  risk_levels: ['low', 'high'],
  workflow_states: ['draft', 'ready', 'blocked', 'done'],
  evidence_states: ['required', 'complete'],
});

/**
 * The fields required of a feature are the five keys in `validFields`, and the `problem` text
 * there holds neither forbidden literal.
 */
export const packAuthoringRules = () => ({
  format: 'oru-issue-authoring-rules/1',
  issue_required: [
    {
      type: 'feature',
      fields: ['problem', 'expected_outcome', 'included_scope', 'excluded_scope', 'acceptance_criteria'],
    },
    { type: 'research', fields: ['question'] },
  ] as unknown,
  forbidden_patterns: [{ field: 'problem', literals: ['TBD', '추후 작성'] }] as unknown,
  cross_field_duplicates: [{ field: 'expected_outcome', depends_on: ['problem'] }],
  research: {
    symbolic_repository: 'repo3',
    artifact_roles: ['working', 'source', 'final', 'companion'],
  } as unknown,
});

/**
 * The pack that judges the contract. `changes` puts other files in place, by path: a text as it is, null for a
 * file that is missing, anything else as JSON.
 */
export const contractSources = (changes: { [path: string]: unknown } = {}): ContractSources => {
  // `changes` is spread last, so a path that the pack has already is replaced, and another is
  // added.
  const files = new Map(
    Object.entries({
      [schema12]: contractSchema('1.2.0'),
      [schema13]: contractSchema('1.3.0'),
      [taxonomy]: packTaxonomy(),
      [authoringRules]: packAuthoringRules(),
      ...changes,
    }),
  );
  return {
    ...contractPackPaths,
    // A path that is not in the map reads as null, just like one set to null. An empty text is
    // still a file and gives an empty buffer. Texts skip `JSON.stringify`, so a test can supply
    // broken JSON.
    read: path => {
      const file = files.get(path) ?? null;
      if (file === null) return null;
      return Buffer.from(typeof file === 'string' ? file : JSON.stringify(file));
    },
  };
};
