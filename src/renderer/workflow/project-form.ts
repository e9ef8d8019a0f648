/*
 * Keeps the shape of the form and the functions that turn it into a request and a report into
 * text. None of them changes what it is given. A form starts from newProjectDefaults, and
 * validateNewProjectForm should have returned null before buildNewProjectRequest is called, since
 * that one checks nothing. Both trim the names for themselves, so the form keeps the text just as
 * it was typed.
 */
import type { NewProjectOptions, WorkflowReport } from '../../shared/messages/engine-outputs.ts';
import type { NewProjectRequest } from '../../shared/messages/page-requests.ts';
import { isAgentIdCode, isProjectName } from '../../shared/workflow/names.ts';

/**
 * The order here is the order of the rows in the select. A new key also needs a case in choiceOf.
 */
export const newProjectPlaceLabels = { personal: '개인 프로젝트', group: '기존 그룹', newGroup: '새 그룹' };
export type NewProjectPlace = keyof typeof newProjectPlaceLabels;

export type NewProjectForm = {
  name: string;
  /**
   * True for a new folder named after the project, false for the session's own folder.
   */
  subdir: boolean;
  host: string;
  place: NewProjectPlace;
  /** Full path of the group that gets the project. */
  group: string;
  /**
   * Only the last part of the path; choiceOf puts the parent before it.
   */
  newGroup: string;
  /** Full path of the group above the new one; empty for none. */
  parent: string;
  agent: string;
  goal: string;
};

export function newProjectDefaults(name: string, options: NewProjectOptions): NewProjectForm {
  const { host, canPersonal, creatable } = options;
  // A new group is the last resort, even when canGroup is false; the check then asks for a parent.
  const place = canPersonal ? 'personal' : creatable.length > 0 ? 'group' : 'newGroup';
  const empty = { newGroup: '', parent: '', agent: '', goal: '' };
  return { name, subdir: true, host, place, group: creatable[0] ?? '', ...empty };
}

/** Why the form cannot be sent; null when it can. */
export function validateNewProjectForm(form: NewProjectForm, options: NewProjectOptions): string | null {
  const name = form.name.trim();
  if (!name) return '프로젝트 이름을 넣으세요';
  if (!isProjectName(name)) return '이름은 영문·숫자·. _ -로, 영문·숫자로 시작합니다';
  // Either host is enough, because the request falls back from the form's to the one in the
  // options.
  if (!form.host && !options.host) return 'GitLab 호스트를 고르세요';
  if (form.place === 'personal' && !options.canPersonal) return '개인 프로젝트를 만들 수 없는 계정입니다';
  if (form.place === 'group' && !form.group) return '그룹을 고르세요';
  if (form.place === 'newGroup') {
    const group = form.newGroup.trim();
    if (!group) return '새 그룹 이름을 넣으세요';
    if (!isProjectName(group)) return '새 그룹 이름은 영문·숫자·. _ -로, 영문·숫자로 시작합니다';
    // Without a parent the new group would be a top-level one.
    if (!form.parent && !options.canGroup) return '최상위 그룹을 만들 수 없습니다 — 상위 그룹을 고르세요';
  }
  const agent = form.agent.trim();
  // The ID may be left empty; only one that was typed is checked.
  return agent && !isAgentIdCode(agent) ? '에이전트 ID는 대문자·숫자 네 글자입니다(예: CD01)' : null;
}

export function buildNewProjectRequest(
  form: NewProjectForm,
  options: NewProjectOptions,
  preview: boolean,
): NewProjectRequest {
  // The form's host goes first. If both are empty the key is left out of the request, as it is for
  // an empty agent.
  const host = form.host || options.host;
  const agent = form.agent.trim();
  return {
    name: form.name.trim(),
    subdir: form.subdir,
    choice: choiceOf(form),
    ...(host ? { host } : {}),
    ...(agent ? { agent } : {}),
    goal: form.goal,
    plan: preview,
    approved: !preview,
  };
}

function choiceOf({ place, group, newGroup, parent }: NewProjectForm): NewProjectRequest['choice'] {
  switch (place) {
    case 'personal':
      return { kind: 'personal' };
    case 'group':
      return { kind: 'group', path: group };
    case 'newGroup':
      // filter drops an empty parent, so no slash is left in front: '' and 'team' give 'team',
      // 'org' and 'team' give 'org/team'.
      return { kind: 'new-group', path: [parent, newGroup.trim()].filter(Boolean).join('/') };
  }
}

/** What came of a run, in a line. */
export function newProjectSummary(report: WorkflowReport, preview: boolean): string {
  const { status, project, folder, firstIssue, created } = report;
  if (status === 'passed') {
    if (preview) return '미리보기입니다. 아직 아무것도 만들지 않았습니다. 확인했으면 만들기를 누르세요.';
    const issue = firstIssue > 0 ? ` · 첫 Issue #${firstIssue}` : '';
    // A folder of '.' is the session's own, so there is no other session to open first.
    const first = folder === '.' ? '여기서 먼저' : '새 폴더에서 세션을 열고 먼저';
    return `만들었습니다: ${project} (폴더 ${folder})${issue}. ${first} /workflow doctor를 입력하세요.`;
  }
  // Comes before the plain failure, since a run can stop after the project has been made.
  if (created) return '도중에 멈췄습니다. 만든 프로젝트는 지우지 않았습니다.';
  return preview ? '미리보기 검사에서 멈췄습니다.' : '만들지 못했습니다.';
}

/** A report without what went well. */
export const troubleIn = (report: WorkflowReport): WorkflowReport => ({
  ...report,
  preview: [],
  results: report.results.filter(({ status }) => status === 'failed' || status === 'blocked'),
});

const marks = { passed: '✓', not_run: '·', failed: '✗', blocked: '✗' };

/**
 * Tells the first finding of each result only. The empty line needs a preview above it, so the
 * output of troubleIn has none.
 */
export function checkResultLines({ preview, results, next }: WorkflowReport): string[] {
  return [
    ...preview,
    ...(preview.length > 0 ? [''] : []),
    ...results.map(({ validator, status, findings: [first] }) =>
      first ? `${marks[status]} ${validator}: ${first.message}` : `${marks[status]} ${validator}`,
    ),
    ...(next ? [`다음: ${next}`] : []),
  ];
}
