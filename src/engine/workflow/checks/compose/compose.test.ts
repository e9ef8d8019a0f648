/*
 * Tests composing an Issue and checking its body as a round trip: a template built from the valid
 * fields' names is rendered with a valid contract, and the resulting body is then checked as it
 * is, damaged, or against a changed fields document. The helpers turn plain values into JSON bytes
 * and reduce results to validator, status and finding codes. Composing throws for input of which
 * no body can be made, whereas faults in a body come back as results.
 */
import { describe, expect, it } from 'vitest';
import { contractSources, validContract, validFields } from '../../../../../testing/workflow-contract.ts';
import type { CheckResult } from '../results.ts';
import { validateIssueBody } from './body.ts';
import { composeIssue } from './compose.ts';

const headings = Object.keys(validFields().fields).map(name => `\n## ${name}\n`);
const templatePath = '.gitlab/issue_templates/feature.md';
/**
 * A first line, one heading for each valid field, and a fixed closing text, which a test below
 * removes to break the template.
 */
const sources = contractSources({ [templatePath]: `기능 하나를 바꾼다.\n${headings.join('')}\n정해진 글\n` });

const json = (value: unknown) => Buffer.from(JSON.stringify(value));
/**
 * An argument given as `undefined` takes its default, so a case can spoil the fields alone and
 * keep the valid contract.
 */
const compose = (contract: unknown = validContract(), fields: unknown = validFields(), from = sources) =>
  composeIssue(from, json(contract), json(fields));
const fieldsWith = (changes: object) => {
  const document = validFields();
  return { ...document, fields: { ...document.fields, ...changes } };
};
const outcome = (results: CheckResult[]) =>
  results.map(({ validator, status, findings }) => [validator, status, ...findings.map(({ code }) => code)]);

/**
 * Made while the file loads: if composing the valid input throws, no test here runs.
 */
const body = compose().body;

it('makes an Issue that passes, and whose fields are those that were given', () => {
  const issue = compose();
  expect(issue).toMatchObject({ type: 'feature', title: validContract().title });
  expect(issue.body).toMatch(/^기능 하나를 바꾼다\.\n\n## problem\n\n다시 켜면/);
  expect(outcome(issue.results)).toEqual([
    ['issue-schema', 'passed'],
    ['issue-contract', 'passed'],
    ['issue-authoring', 'passed'],
  ]);
  const checked = validateIssueBody(sources, { body, fields: json(validFields()), sessionAgent: 'AB12' });
  // The first two results are cut off; `body-fields` is there because a document was given.
  expect(outcome(checked.results).slice(2)).toEqual([
    ['issue-authoring', 'passed'],
    ['body-fields', 'passed'],
  ]);
  expect(checked.contract?.value('issue_id')).toBe('12');
});

// The cases are functions, so that the error arises inside `expect` and not while the table is
// built.
it.each<[string, () => unknown, string]>([
  [
    'a contract that is a list',
    () => compose([]),
    '계약 파일이 JSON 객체가 아니다(Issue 본문이 아니라 계약 JSON을 준다)',
  ],
  ['fields that are none', () => compose(undefined, []), '작성 필드 문서: fields document is not an object'],
  [
    'fields of another type',
    () => compose(undefined, { ...validFields(), issue_type: 'bug' }),
    '작성 필드의 issue_type "bug"가 계약 classification.type "feature"와 다르다',
  ],
  [
    'a type without a template',
    () => compose(undefined, undefined, contractSources()),
    `Issue 종류 "feature"의 틀(${templatePath})이 팩에 없다`,
  ],
  [
    'a text that ends its field',
    () => compose(undefined, fieldsWith({ problem: '## Machine-readable Contract' })),
    '본문을 만들 수 없다: field "problem" has a line "## Machine-readable Contract" that would end the field\n' +
      '필드 목록: WorkflowShow(mode show, kind template, id feature, toc)',
  ],
])('refuses %s', (_, run, message) => {
  expect(run).toThrow(expect.objectContaining({ name: 'ComposeError', message }));
});

describe('a body', () => {
  const check = (text: string, fields?: unknown) =>
    outcome(
      validateIssueBody(sources, { body: text, ...(fields !== undefined && { fields: json(fields) }) })
        .results,
    );

  it('is refused with a line that GitLab would carry out', () => {
    // Composing does not throw for a quick action: the Issue is made, and its authoring result
    // carries the failure.
    const { results } = compose(undefined, fieldsWith({ problem: '설명\n/close' }));
    expect(outcome(results)[2]).toEqual(['issue-authoring', 'failed', 'body_contains_quick_action']);
    expect(results[2]?.findings[0]?.message).toContain('"/close"');
    // The same line inside a code fence is no quick action.
    const inCode = compose(undefined, fieldsWith({ problem: '설명\n```\n/close\n```' }));
    expect(outcome(inCode.results)[2]).toEqual(['issue-authoring', 'passed']);
  });

  it('has to follow its template', () => {
    // The contract is untouched, so its two checks pass; only the two that need the body's fields
    // are blocked.
    const [schema, contract, authoring, fields] = check(body.replace('정해진 글\n', ''), validFields());
    expect([schema?.[1], contract?.[1]]).toEqual(['passed', 'passed']);
    expect(authoring).toEqual(['issue-authoring', 'blocked', 'body_does_not_follow_template']);
    expect(fields).toEqual(['body-fields', 'blocked', 'body_does_not_follow_template']);
  });

  it('has to hold a contract', () => {
    // Three results and no `body-fields`, since no document was given to compare.
    expect(check('text')).toEqual([
      ['issue-schema', 'blocked', 'malformed_instance'],
      ['issue-contract', 'blocked', 'invalid_json'],
      ['issue-authoring', 'blocked', 'body_does_not_follow_template'],
    ]);
  });

  // `JSON.stringify` leaves out a member that is `undefined`, so "other fields" lacks `problem`
  // and has `more` in addition, one finding for each direction. The number 1 is valid JSON but no
  // object, hence unreadable rather than different.
  it.each<[string, unknown, string[]]>([
    ['another type', { ...validFields(), issue_type: 'bug' }, ['failed', 'fields_type_mismatch']],
    ['another text', fieldsWith({ problem: 'x' }), ['failed', 'field_differs_from_body']],
    [
      'other fields',
      { issue_type: 'feature', fields: { ...validFields().fields, problem: undefined, more: '' } },
      ['failed', 'field_not_in_body', 'field_not_in_fields'],
    ],
    ['no document', 1, ['blocked', 'unreadable_fields']],
  ])('is compared with %s', (_, fields, codes) => {
    expect(check(body, fields)[3]).toEqual(['body-fields', ...codes]);
  });
});
