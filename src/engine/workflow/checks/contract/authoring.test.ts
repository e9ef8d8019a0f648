/*
 * Runs the check of the author's fields through `validateContract`, with a valid contract each
 * time, and looks at the third result. The first two tests vary the fields document under the
 * pack's own rules. The last one keeps the document valid and spoils the rules file instead, which
 * has to block the check rather than fail the author.
 */
import { expect, test } from 'vitest';
import {
  contractSources,
  packAuthoringRules,
  validContract,
  validFields,
} from '../../../../../testing/workflow-contract.ts';
import { validateContract } from './index.ts';
import { contractPackPaths } from './sources.ts';

const { authoringRules } = contractPackPaths;

/**
 * A string goes in as it stands, so that a case can hold broken JSON such as "{".
 */
const bytes = (value: unknown) => Buffer.from(typeof value === 'string' ? value : JSON.stringify(value));

/**
 * The question is filled in, so the expected findings come from the other three members.
 */
const research = { question: '왜?', artifact_repository: 'repo3 ', exact_relative_path_filename: 'a/' };

// The outcome is the status followed by all codes in order. "blocked" stands for a document that
// could not be judged, "failed" for one that was judged and found wanting. The ideographic space
// U+3000 counts as blank, and ' TBD\n' counts as a duplicate of 'TBD' despite the white space
// around it.
test.each<[document: unknown, outcome: string]>([
  ['{', 'blocked unreadable_document:JSONDecodeError'],
  [{ fields: [] }, 'blocked malformed_document:issue_document_must_carry_issue_type_and_fields'],
  [{ fields: {} }, 'blocked malformed_document:missing_issue_type'],
  [{ issue_type: {}, fields: {} }, "blocked malformed_document:unhashable type: 'dict'"],
  [{ issue_type: 3, fields: {} }, 'failed unknown_issue_type'],
  [
    { ...validFields(), fields: { ...validFields().fields, problem: ' \u3000', excluded_scope: 5 } },
    'failed missing:problem',
  ],
  [
    { ...validFields(), fields: { ...validFields().fields, problem: 'TBD', expected_outcome: ' TBD\n' } },
    'failed sufficiency_forbidden_pattern:problem cross_field_duplicate:expected_outcome:problem',
  ],
  [
    { issue_type: 'research', fields: { ...research, artifact_role: 'draft' } },
    'failed research_artifact_repository_unresolved research_exact_relative_path_filename_invalid ' +
      'research_artifact_role_invalid',
  ],
])('the fields %j: %s', (document, outcome) => {
  const request = { contract: bytes(validContract()), fields: bytes(document) };
  const { status, findings } = validateContract(contractSources(), request)[2];
  expect([status, ...findings.map(({ code }) => code)].join(' ')).toBe(outcome);
});

test('a forbidden phrase is named', () => {
  const fields = bytes({ ...validFields(), fields: { ...validFields().fields, problem: '추후 작성' } });
  const [, , result] = validateContract(contractSources(), { contract: bytes(validContract()), fields });
  expect(result.findings[0]?.message).toContain('("추후 작성" 포함 — ');
});

test.each<[changes: object, message: string]>([
  [{ format: undefined, FORMAT: 'x' }, 'format x, want oru-issue-authoring-rules/1'],
  [{ formats: 1 }, 'json: unknown field "formats"'],
  [{ issue_required: [{ kind: '' }] }, 'json: unknown field "kind" in issue_required'],
  [{ issue_required: {} }, 'issue_required: not a list of objects'],
  [{ issue_required: [{ type: 'a', fields: [] }] }, 'issue_required entry "a" is empty or repeated'],
  [{ research: 1 }, 'research: not an object'],
  [{ research: null }, 'incomplete rules'],
])('authoring rules with %j judge nothing', (changes, message) => {
  // Replaces whole top-level members, so a changed list holds nothing of the pack's entries.
  const file = { ...packAuthoringRules(), ...changes };
  const request = { contract: bytes(validContract()), fields: bytes(validFields()) };
  const result = validateContract(contractSources({ [authoringRules]: file }), request)[2];
  expect([result.status, result.findings[0]?.message]).toEqual([
    'blocked',
    `팩의 검증 규칙 데이터를 읽을 수 없다 (${authoringRules}: ${message})`,
  ]);
});
