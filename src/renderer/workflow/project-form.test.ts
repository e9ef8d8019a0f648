/*
 * Follows the form from its defaults through the check to the request, and then the texts made
 * from a report. The tables name only what differs from the shared options and report. Each
 * request built here must also pass isValidWorkflowNewRequest, so that the form and the rules for
 * requests cannot drift apart unnoticed.
 */
import { expect, test } from 'vitest';
import type { NewProjectOptions, WorkflowReport } from '../../shared/messages/engine-outputs.ts';
import { isValidWorkflowNewRequest } from '../../shared/messages/page-requests.ts';
import {
  buildNewProjectRequest,
  checkResultLines,
  type NewProjectForm,
  newProjectDefaults,
  newProjectSummary,
  validateNewProjectForm,
} from './project-form.ts';

/**
 * This account may have personal projects but no top-level groups, so a new group needs a parent
 * unless a row sets canGroup.
 */
const options: NewProjectOptions = {
  hosts: ['git.test'],
  host: 'git.test',
  user: 'kim',
  canPersonal: true,
  canGroup: false,
  creatable: ['org/web', 'org'],
  parents: ['org'],
  problem: '',
};

// The rows go down the order of preference: personal, then the first group of the list, then a new
// group when neither is left.
test.each<[Partial<NewProjectOptions>, Partial<NewProjectForm>]>([
  [{}, { place: 'personal', group: 'org/web' }],
  [{ canPersonal: false }, { place: 'group', group: 'org/web' }],
  [
    { canPersonal: false, creatable: [] },
    { place: 'newGroup', group: '' },
  ],
])('with %j the form begins with %j', (changes, form) => {
  expect(newProjectDefaults('shop', { ...options, ...changes })).toMatchObject(form);
});

/**
 * The spaces show the trimming: under the parent 'org' the path becomes 'org/team'.
 */
const group = { place: 'newGroup', newGroup: ' team ' } as const;

// A string in the last column is the expected problem; an object is a part of the expected
// request. The host must be empty in both the form and the options to be missed, as either one
// will do.
test.each<[Partial<NewProjectForm>, Partial<NewProjectOptions>, string | object]>([
  [{ name: ' ' }, {}, '프로젝트 이름을 넣으세요'],
  [{ name: 'a b' }, {}, '이름은 영문·숫자·. _ -로, 영문·숫자로 시작합니다'],
  [{ host: '' }, { host: '' }, 'GitLab 호스트를 고르세요'],
  [{}, { canPersonal: false }, '개인 프로젝트를 만들 수 없는 계정입니다'],
  [{ place: 'group', group: '' }, {}, '그룹을 고르세요'],
  [{ place: 'newGroup' }, {}, '새 그룹 이름을 넣으세요'],
  [group, {}, '최상위 그룹을 만들 수 없습니다 — 상위 그룹을 고르세요'],
  [{ agent: 'ABC' }, {}, '에이전트 ID는 대문자·숫자 네 글자입니다(예: CD01)'],
  [{ name: ' shop ', agent: 'CD01 ' }, {}, { name: 'shop', agent: 'CD01', choice: { kind: 'personal' } }],
  [{ place: 'group' }, {}, { choice: { kind: 'group', path: 'org/web' } }],
  [group, { canGroup: true }, { choice: { kind: 'new-group', path: 'team' } }],
  [{ ...group, parent: 'org' }, {}, { choice: { kind: 'new-group', path: 'org/team' } }],
])('a form with %j, where %j, gives %j', (values, changes, expected) => {
  const given = { ...options, ...changes };
  // The defaults come from the unchanged options, so a row can pair a personal project with an
  // account that cannot have one.
  const form = { ...newProjectDefaults('shop', options), ...values };
  const problem = validateNewProjectForm(form, given);
  if (typeof expected === 'string') return expect(problem).toBe(expected);
  expect(problem).toBeNull();
  const request = buildNewProjectRequest(form, given, false);
  expect(request).toMatchObject({ ...expected, plan: false, approved: true });
  expect(isValidWorkflowNewRequest(request)).toBe(true);
});

/**
 * One result for each mark, and only the blocked one has a finding to tell.
 */
const report: WorkflowReport = {
  status: 'passed',
  project: 'kim/shop',
  folder: './shop',
  created: true,
  firstIssue: 2,
  preview: ['a'],
  results: [
    { validator: 'glab', status: 'passed', findings: [] },
    { validator: 'init', status: 'blocked', findings: [{ code: 'x', message: 'why' }] },
    { validator: 'readme', status: 'not_run', findings: [] },
  ],
  next: 'go on',
};

// The boolean says whether the run was a preview. It changes the line for the same failed report,
// as the last two rows show.
test.each<[Partial<WorkflowReport>, boolean, RegExp]>([
  [{ created: false }, true, /^미리보기입니다/],
  [
    {},
    false,
    /^만들었습니다: kim\/shop \(폴더 \.\/shop\) · 첫 Issue #2\. 새 폴더에서 .* \/workflow doctor를/,
  ],
  [{ firstIssue: 0 }, false, /\(폴더 \.\/shop\)\. 새/],
  [{ status: 'blocked' }, false, /^도중에 멈췄습니다/],
  [{ status: 'failed', created: false }, false, /^만들지 못했습니다/],
  [{ status: 'failed', created: false }, true, /^미리보기 검사에서/],
])('a report with %j is summed up', (changes, preview, line) => {
  expect(newProjectSummary({ ...report, ...changes }, preview)).toMatch(line);
});

test('a report is told in lines', () => {
  // The empty line parts the preview from the results; without a preview the list begins with the
  // first result.
  expect(checkResultLines(report)).toEqual(['a', '', '✓ glab', '✗ init: why', '· readme', '다음: go on']);
  expect(checkResultLines({ ...report, preview: [], next: '' })[0]).toBe('✓ glab');
});
