/*
 * Holds the documents in the pack against the code that reads them: composed Issues, the issue
 * standard, the templates, seals and the initialization schema. One opened pack, its taxonomy and
 * a first contract are made when the module loads and shared by the tests, which spread them into
 * variants rather than change them. Since the expectations are compared with real pack content,
 * rewording or reordering a document can fail a test here without any change to code.
 */
import { expect, test } from 'vitest';
import { openedPack, packSources } from '../../../../testing/workflow-packs.ts';
import { composeIssue } from '../checks/compose/compose.ts';
import { checkCreateState, checkRevision } from '../checks/compose/revisions.ts';
import { IssueTemplate } from '../checks/compose/template.ts';
import { parseAuthoringRules } from '../checks/contract/authoring-rules.ts';
import { type ContractSources, contractPackPaths } from '../checks/contract/sources.ts';
import { bootstrapInputs } from '../checks/gate/inputs.ts';
import { checkSeals, sealDigest } from '../checks/gate/seals.ts';
import { parseStrictJson } from '../checks/json/parse.ts';
import type { JsonObject } from '../checks/json/value.ts';
import { workflowStates } from '../checks/lifecycle/states.ts';
import { compileSchema } from '../checks/schema/index.ts';
import { buildFirstIssueContract } from '../tools/new-project/first-issue.ts';
import { makePackRecord } from './seal.ts';

/**
 * Made once for the whole file, so an error while the pack is built or opened stops all its tests,
 * not one.
 */
const pack = openedPack(makePackRecord(packSources()));
const sources: ContractSources = {
  ...contractPackPaths,
  // Asks byPath first, so a path that the pack lacks reads as null and content is called for known
  // paths alone.
  read: path => (pack.byPath.has(path) ? pack.content(path) : null),
};
/**
 * Goes through JSON text because the strict parser takes bytes; members that are undefined drop
 * out on the way.
 */
const strict = (value: unknown) => parseStrictJson(Buffer.from(JSON.stringify(value)));
const text = (path: string) => Buffer.from(pack.content(path)).toString('utf8');
const taxonomy = JSON.parse(text(contractPackPaths.taxonomy));

// What the first Issue of a new project is made of.
const first = buildFirstIssueContract('Sell shoes.', 'KM01', 2);
const contract = JSON.parse(first.contract);
/**
 * The first contract turned into its second revision, r2 after r1. The old metadata is spread
 * first, so members not named here keep their values.
 */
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
/**
 * Adds an approved human decision to the later revision. Its governance is spread from the first
 * contract, which is the same object that the later one carries.
 */
const decided = {
  ...later,
  schema_version: '1.3.0',
  governance: {
    ...contract.governance,
    human_decisions: [{ decision: 'Which format', owner: 'kim', state: 'approved' }],
  },
};

// The state cases are made from workflowStates, so a state added there is tested without a change
// here. Only "blocked" comes with a reason; the other states have null.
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
  const { body, results } = composeIssue(
    sources,
    Buffer.from(JSON.stringify(value)),
    Buffer.from(first.fields),
    'KM01',
  );
  // Comparing the results that did not pass with an empty list makes a failure print those
  // results, where a plain true or false would hide them.
  expect(results.filter(({ status }) => status !== 'passed')).toEqual([]);
  // The opening must be a single line, then one blank line, then the problem heading.
  expect(body).toMatch(/^Something that users[^\n]*\n\n## problem\n/);
});

test('the whole Issue that the documents show can be published as it stands', () => {
  // The match is lazy and its dot spans lines, so each block ends at its nearest closing fence.
  // The first block is taken as the contract and the second as the fields; their order in the
  // document matters.
  const shown = text('.agent-workflow/templates/issue-example.md').matchAll(/```json\n(.+?)```/gs);
  const [contract, fields] = [...shown].map(([, json]) => Buffer.from(json!));
  const { results, title } = composeIssue(sources, contract!, fields!, 'KM01');
  expect(title).toContain('[Feature] core: ');
  // Fixes the number of results at three as well as the lack of findings in each.
  expect(results.map(({ findings }) => findings)).toEqual([[], [], []]);
  const first = parseStrictJson(contract!) as JsonObject;
  expect(checkCreateState(first).violations).toEqual([]);
  expect(checkRevision(first, null, null)).toEqual([]);
});

test('the issue standard says what every value of a contract means', () => {
  // Takes table rows whose first two cells are in back quotes, as field and value; rows of another
  // shape are passed over.
  const rows = text('.agent-workflow/standards/issue/standard.md').matchAll(
    /^\| `([\w.]+)` +\| `([\w-]+)` /gm,
  );
  const explained = [...rows].map(([, field, value]) => `${field} ${value}`).sort();
  const { priorities, severities, risk_levels, evidence_states } = taxonomy;
  const lists = {
    priority: priorities,
    severity: severities,
    risk_level: risk_levels,
    'evidence.state': evidence_states,
  };
  // Joins each taxonomy value to its field name, in the same form as the rows read from the
  // standard.
  const all = Object.entries(lists).flatMap(([field, values]) =>
    values.map((value: string) => `${field} ${value}`),
  );
  // Both sides are sorted, so the order of rows is free, but a value that is lacking, surplus or
  // explained twice fails.
  expect(explained).toEqual(all.sort());
});

test('every active type has a template with exactly the fields that its rules want', () => {
  const { issueRequired } = parseAuthoringRules(sources, contractPackPaths.authoringRules);
  const active = taxonomy.issue_types.filter(({ status }: { status: string }) => status === 'active');
  // Nothing is sorted here: the taxonomy and the authoring rules must list the active types in the
  // same order.
  expect(active.map(({ id }: { id: string }) => id)).toEqual(issueRequired.map(({ type }) => type));
  for (const { type, fields } of issueRequired) {
    // The type is also the file name, so a type without its template has no file to be read here.
    const template = IssueTemplate.parse(pack.content(`.gitlab/issue_templates/${type}.md`));
    expect(template.fields).toEqual(fields);
    const { head, fixed } = template.blocks();
    expect(head.length).toBeGreaterThan(0);
    // Whoever writes the next revision would take it for the author's text, and it would stand there twice.
    expect(fixed.flat()).toEqual([]);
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
  // The lock carries the digest of the binding, so the binding has to be complete before this
  // point; a later change to it would leave the digest behind.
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
  // Computed while the lock has no lock_digest member yet; the member is added to a copy
  // afterwards.
  const lockDigest = sealDigest(strict(lock) as JsonObject, '');
  const sealed = { ...lock, lock_digest: lockDigest };
  const check = (binding: object, lock: object) =>
    checkSeals(inputs, Buffer.from(JSON.stringify(binding)), Buffer.from(JSON.stringify(lock)));
  expect(check(binding, sealed)).toEqual([]);
  // Drops project_id from a copy of the binding and keeps the lock as it was. The test asks that
  // something is reported, not what.
  const { project_id: _, ...nameless } = binding;
  expect(check(nameless, sealed)).not.toEqual([]);
});

// The rows are: materialized by copying, materialized without a copy, and bootstrapped with
// binding and lock in place.
test.each([
  ['materialized', true, false],
  ['materialized', false, false],
  ['bootstrap-complete', true, true],
])('an initialization record in the state %s is accepted (copied: %s)', (state, copied, sealed) => {
  const schema = compileSchema(
    parseStrictJson(pack.original('.agent-workflow/schemas/target-project-initialization.schema.json')),
  );
  // copied decides the mode and the copy section, sealed the bootstrap section, so that the parts
  // of a record agree with each other in each of the three cases.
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
  // The record differs from the accepted one in release alone, so the refusal comes from that
  // value.
  expect(schema.valid(strict({ ...record, release: 'done' }))).toBe(false);
});

test('what other programs look for in the files that projects receive', () => {
  expect(taxonomy.workflow_states).toEqual(workflowStates);
  // There is no such program to send anybody to.
  expect(pack.list().filter(({ path }) => text(path).includes('`oru '))).toEqual([]);
  const agents = text('AGENTS.md');
  // The line feeds on both sides require the heading to be a whole line.
  expect(agents).toMatch(/\n### 3\.1 Bootstrap Gate\n/);
  expect(agents.endsWith('\n')).toBe(true);
  expect(agents).not.toContain('<!-- oru-workflow:');
  // Compared as a whole line, so the indentation and the final comma count too.
  expect(text('oru/label-projection-project-policy.json').split('\n')).toContain(
    '  "project_id": "<project-id>",',
  );
  const places = text('.gitlab/issue_templates/project-initialization.md').match(/\{\{.*?\}\}/g);
  // The set counts a placeholder that occurs several times once: there are 14 different ones.
  expect(new Set(places).size).toBe(14);
});
