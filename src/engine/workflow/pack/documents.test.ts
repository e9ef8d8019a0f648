import { expect, test } from 'vitest';
import { openedPack, packSources } from '../../../../testing/workflow-packs.ts';
import { composeIssue, IssueTemplate } from '../checks/compose/index.ts';
import { type ContractSources, contractPackPaths, parseAuthoringRules } from '../checks/contract/index.ts';
import { bootstrapInputs, checkSeals, sealDigest } from '../checks/gate/index.ts';
import { type JsonObject, parseStrictJson } from '../checks/json/index.ts';
import { workflowStates } from '../checks/lifecycle/index.ts';
import { compileSchema } from '../checks/schema/index.ts';
import { makePackRecord } from './seal.ts';

const pack = openedPack(makePackRecord(packSources()));
const sources: ContractSources = {
  ...contractPackPaths,
  read: path => (pack.byPath.has(path) ? pack.content(path) : null),
};
const strict = (value: unknown) => parseStrictJson(Buffer.from(JSON.stringify(value)));
const text = (path: string) => Buffer.from(pack.content(path)).toString('utf8');
const taxonomy = JSON.parse(text(contractPackPaths.taxonomy));

const contract = {
  schema_version: '1.2.0',
  taxonomy_version: '1.0.0',
  issue_id: '2',
  title: '[Feature] core: README의 프로젝트 목표를 첫 작업 Issue들로 나눈다',
  template_profile: 'feature-change',
  classification: {
    type: 'feature',
    primary_component: 'core',
    components: ['core'],
    quality_attributes: ['maintainability'],
    rule_id: 'TYPE-02',
    status: 'proposed',
  },
  planning: { priority: 'p1', severity: 'moderate', risk_level: 'low', release_path: 'normal' },
  scope: { include: ['목표를 검증 가능한 작업 Issue로 나누기'], exclude: ['각 작업의 구현'] },
  acceptance_criteria: [
    {
      id: 'AC-1',
      statement: '작업마다 Issue가 있다',
      verification: 'Issue 목록 확인',
      evidence: ['readback'],
    },
  ],
  relations: { parent: null, depends_on: [], blocks: [], related: [] },
  workflow: { state: 'draft', owner: 'agent::KM01', blocked_reason: null as string | null },
  evidence: { policy: 'standard', required_types: ['readback'], state: 'required' },
  governance: {
    approval_policy: 'standard',
    change_control: false,
    human_decisions: [{ decision: '목표는 사람이 확인한다', owner: 'human-review', state: 'pending' }],
  },
  contract_metadata: {
    semantic_revision: 'r1',
    status: 'candidate',
    predecessor_revision: null as string | null,
    revision_kind: 'baseline',
    source_provenance: ['issue-contract-schema@1.2.0'],
    stale_bindings: [] as object[],
    execution_authority_inherited: false,
  },
};
const later = {
  ...contract,
  contract_metadata: {
    ...contract.contract_metadata,
    ...{
      semantic_revision: 'r2',
      predecessor_revision: 'r1',
      status: 'effective',
      revision_kind: 'amendment',
    },
    stale_bindings: [{ binding: 'evidence', disposition: 'stale', basis: 'The numbers were wrong' }],
    content_binding: `sha256:${'0'.repeat(64)}`,
  },
};
const decided = {
  ...later,
  schema_version: '1.3.0',
  governance: {
    ...contract.governance,
    human_decisions: [{ decision: 'Which format', owner: 'kim', state: 'approved' }],
  },
};

const fields = {
  issue_type: 'feature',
  fields: {
    problem: '목표가 아직 작업 단위로 나뉘지 않았다.',
    expected_outcome: '첫 작업들이 각각 Issue로 열린다.',
    included_scope: '목표를 작업 Issue로 나누기',
    excluded_scope: '각 작업의 구현(나눈 Issue에서 한다)',
    acceptance_criteria: 'AC-1: 작업마다 완료 조건을 가진 Issue가 있다.',
  },
};

test.each([
  ['a first contract', contract],
  ['a later revision', later],
  ['a decided one', decided],
  ...workflowStates.map((state): [string, object] => [
    `one in the state ${state}`,
    {
      ...later,
      workflow: { state, owner: 'agent::KM01', blocked_reason: state === 'blocked' ? 'kim' : null },
    },
  ]),
])('an Issue is composed from the pack with %s', (_, value) => {
  const bytes = (value: unknown) => Buffer.from(JSON.stringify(value));
  const { body, results } = composeIssue(sources, bytes(value), bytes(fields), 'KM01');
  expect(results.filter(({ status }) => status !== 'passed')).toEqual([]);
  expect(body).toMatch(/^Something that users[^\n]*\n\n## problem\n/);
});

test('every active type has a template with exactly the fields that its rules want', () => {
  const { issueRequired } = parseAuthoringRules(sources, contractPackPaths.authoringRules);
  const active = taxonomy.issue_types.filter(({ status }: { status: string }) => status === 'active');
  expect(active.map(({ id }: { id: string }) => id)).toEqual(issueRequired.map(({ type }) => type));
  for (const { type, fields } of issueRequired) {
    const template = IssueTemplate.parse(pack.content(`.gitlab/issue_templates/${type}.md`));
    expect(template.fields).toEqual(fields);
    expect(template.blocks().head.length).toBeGreaterThan(0);
  }
});

test('a seal of this pack is accepted, and one without a project is not', () => {
  const inputs = bootstrapInputs(pack);
  const { distributionDigest, releaseVersion, sourceRevision, consumers } = inputs;
  const source = { scope_class: 'project', source_id: 'workflow' };
  const binding = {
    binding_type: 'project-binding',
    project_id: 'web-shop',
    sources: [{ ...source, selector: { kind: 'manifest-digest', value: distributionDigest } }],
    consumers,
  };
  const lock = {
    lock_type: 'resolved-project-lock',
    project_id: 'web-shop',
    binding_digest: sealDigest(strict(binding) as JsonObject, ''),
    resolver: { id: 'bootstrap', version: '1.0.0' },
    sources: [
      {
        ...source,
        release_version: releaseVersion,
        source_revision: sourceRevision,
        manifest_digest: distributionDigest,
      },
    ],
    resources: [],
  };
  const lockDigest = sealDigest(strict(lock) as JsonObject, '');
  const sealed = { ...lock, lock_digest: lockDigest };
  const check = (binding: object, lock: object) =>
    checkSeals(inputs, Buffer.from(JSON.stringify(binding)), Buffer.from(JSON.stringify(lock)));
  expect(check(binding, sealed)).toEqual([]);
  const { project_id: _, ...nameless } = binding;
  expect(check(nameless, sealed)).not.toEqual([]);
});

test.each([
  ['materialized', true, false],
  ['materialized', false, false],
  ['bootstrap-complete', true, true],
])('an initialization record in the state %s is accepted (copied: %s)', (state, copied, sealed) => {
  const schema = compileSchema(
    parseStrictJson(pack.original('.agent-workflow/schemas/target-project-initialization.schema.json')),
  );
  const record = {
    record_type: 'target-project-initialization',
    version: '1.0.0',
    mode: copied ? 'copy-into-existing-target' : 'template-derived-project',
    target: { repository_identity: 'team/web-shop', initial_revision: 'a'.repeat(40) },
    template: {
      template_id: 'workflow-template-t3-gitlab-1.0.0',
      revision: 'b'.repeat(40),
      qualification_state: 'passed',
    },
    selection: {
      ...{ platform: 'gitlab', execution_variant: 'T3', consumers: ['desktop', 'cli'] },
      ...{ runtime: true, development: true, tools: false },
    },
    authorization: 'human confirmation',
    rollback_revision: 'a'.repeat(40),
    copy: {
      performed: copied,
      strategy: copied ? 'copy-template-tree' : 'already-materialized',
      template_git_metadata_copied: false,
      destructive_delete: false,
      unexpected_overwrite: false,
    },
    bootstrap: {
      execution: sealed ? 'complete' : 'not-run',
      project_binding_present: sealed,
      resolved_lock_present: sealed,
    },
    operational_qualification: 'not-run',
    release: 'not-run',
    deployment: 'not-run',
    state,
  };
  expect(schema.validate(strict(record))).toEqual([]);
  expect(schema.valid(strict({ ...record, release: 'done' }))).toBe(false);
});

test('what other programs look for in the files that projects receive', () => {
  expect(taxonomy.workflow_states).toEqual(workflowStates);
  const agents = text('AGENTS.md');
  expect(agents).toMatch(/\n### 3\.1 Bootstrap Gate\n/);
  expect(agents.endsWith('\n')).toBe(true);
  expect(agents).not.toContain('<!-- oru-workflow:');
  expect(text('oru/label-projection-project-policy.json').split('\n')).toContain(
    '  "project_id": "<project-id>",',
  );
  const places = text('.gitlab/issue_templates/project-initialization.md').match(/\{\{.*?\}\}/g);
  expect(new Set(places).size).toBe(14);
});
