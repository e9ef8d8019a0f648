/*
 * Builds the contract and the form fields of a new project's first Issue and hands them to a
 * publisher as two temporary JSON files. The goal and the agent come from the caller; the
 * remaining text is fixed. Errors from building, writing or publishing come back as an outcome,
 * and the temporary folder is removed on success and on failure.
 */
import { mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { isRecord } from '../../../../shared/checks.ts';
import { messageOf } from '../../../../shared/errors.ts';
import { redact } from '../../gitlab/redact.ts';
import { agentLabel } from '../../gitlab/references.ts';
import type { StepOutcome } from './types.ts';

export const firstIssueTitle = '[Feature] core: README의 프로젝트 목표를 첫 작업 Issue들로 나눈다';

/**
 * Counted in characters and taken from the end of the message.
 */
const longestWhy = 400;

/** The same documents give the same bytes, whatever order their keys were written in. */
export const sortedKeysJson = (value: unknown): string =>
  JSON.stringify(value, (_, inner: unknown) =>
    isRecord(inner) ? Object.fromEntries(Object.entries(inner).sort(([a], [b]) => (a < b ? -1 : 1))) : inner,
  );

/** The first thing to do in a new project: its goal becomes Issues. */
export function buildFirstIssueContract(
  goal: string,
  agent: string,
  number: number,
): { contract: string; fields: string } {
  // Used in the contract's scope and again in the form fields, so the two documents cannot
  // disagree about what is included.
  const include = ['목표를 검증 가능한 작업 Issue로 나누기', '작업 순서와 의존 관계 정하기'];
  const contract = {
    schema_version: '1.2.0',
    taxonomy_version: '1.0.0',
    issue_id: String(number),
    title: firstIssueTitle,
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
    scope: { include, exclude: ['각 작업의 구현'] },
    acceptance_criteria: [
      {
        id: 'AC-1',
        statement: 'README.md의 목표를 이루는 작업마다 검증 가능한 완료 조건을 가진 Issue가 있다',
        verification: 'Issue 목록 확인',
        evidence: ['readback'],
      },
      {
        id: 'AC-2',
        statement: '작업 Issue들의 순서와 의존 관계가 이 Issue에 적혀 있다',
        verification: '이 Issue의 노트 확인',
        evidence: ['readback'],
      },
    ],
    relations: { parent: null, depends_on: [], blocks: [], related: [] },
    workflow: { state: 'draft', owner: agentLabel(agent), blocked_reason: null },
    evidence: { policy: 'standard', required_types: ['readback'], state: 'required' },
    governance: {
      approval_policy: 'standard',
      change_control: false,
      human_decisions: [
        { decision: '목표와 작업 순서는 사람이 확인한다', owner: 'human-review', state: 'pending' },
      ],
    },
    contract_metadata: {
      semantic_revision: 'r1',
      status: 'candidate',
      predecessor_revision: null,
      revision_kind: 'baseline',
      source_provenance: ['issue-contract-schema@1.2.0'],
      stale_bindings: [],
      execution_authority_inherited: false,
    },
  };
  // A goal may span several lines, but it is put into one sentence here. Runs of spaces, tabs and
  // line breaks become one space, so "Sell\n\n  tea" becomes "Sell tea".
  const goalLine = goal.replace(/[ \t\r\n]+/g, ' ').trim();
  const fields = {
    issue_type: 'feature',
    fields: {
      problem: `프로젝트를 만들었지만 목표가 아직 작업 단위로 나뉘지 않았다. 목표: ${goalLine}`,
      expected_outcome: 'README.md의 목표를 이루는 첫 작업들이 각각 Issue로 열리고 순서가 정해진다.',
      included_scope: include.join(', '),
      excluded_scope: '각 작업의 구현(나눈 Issue에서 한다)',
      acceptance_criteria:
        'AC-1: 작업마다 완료 조건을 가진 Issue가 있다. AC-2: 순서와 의존 관계가 이 Issue에 적혀 있다.',
    },
  };
  // Both go through the sorting writer, so equal inputs give equal text even if the literals above
  // are reordered. Arrays keep their order.
  return { contract: sortedKeysJson(contract), fields: sortedKeysJson(fields) };
}

/** `publish` is given the files of the contract and of the fields; it fails unless all passed. This never fails. */
export async function publishFirstIssue(
  goal: string,
  agent: string,
  number: number,
  publish: (contract: string, fields: string) => Promise<unknown>,
): Promise<StepOutcome> {
  // Stays null until the temporary folder exists. The error path uses it to choose the status, and
  // the cleanup to know whether there is something to remove.
  let place: string | null = null;
  try {
    // Inside the try, so an error while building also becomes an outcome instead of a rejection.
    const documents = buildFirstIssueContract(goal, agent, number);
    place = await mkdtemp(join(tmpdir(), 'oru-goal-issue-'));
    const contract = join(place, 'contract.json');
    const fields = join(place, 'fields.json');
    await writeFile(contract, documents.contract);
    await writeFile(fields, documents.fields);
    // What it resolves to is not looked at; a rejection is the sign of failure.
    await publish(contract, fields);
    return { status: 'passed', why: '' };
  } catch (error) {
    // Redacting comes before cutting, because a cut through the middle of a hidden value could
    // leave a piece that is no longer recognized. Spreading splits by code point, so an emoji at
    // the cut is not halved. A message of 500 characters keeps its last 400.
    const why = [...redact(messageOf(error))].slice(-longestWhy).join('');
    // Blocked means that it stopped before the temporary folder was there; failed means that
    // writing or publishing went wrong.
    return { status: place === null ? 'blocked' : 'failed', why };
  } finally {
    // An error while removing is dropped, since a rejection here would replace the outcome already
    // chosen.
    if (place !== null) await rm(place, { recursive: true, force: true }).catch(() => {});
  }
}
