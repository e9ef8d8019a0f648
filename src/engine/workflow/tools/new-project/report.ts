/*
 * Turns the result of a run into text for a model and into data for the page. Both take their
 * status from the recorded steps and add init's own findings when it did not pass. The text is
 * returned only for a run that passed and is thrown otherwise, whereas the page's report is
 * returned in either case.
 */
import { ToolError } from '../../../../shared/errors.ts';
import type { CheckResult } from '../../checks/results.ts';
import { redactUnlessPlainName } from '../../gitlab/redact.ts';
import { installVariable } from './checks.ts';
import { newProjectStatus } from './flow.ts';
import type { NewProjectReport, NewProjectResult } from './types.ts';

/**
 * Each check gives a line such as `  gitlab-create passed`, with its findings indented below it.
 */
const resultLines = (results: readonly CheckResult[]): string[] =>
  results.flatMap(({ validator, status, findings }) => [
    `  ${validator} ${status}`,
    ...findings.map(({ code, path, message }) => `    - ${code}${path ? ` (${path})` : ''}: ${message}`),
  ]);

/** What the model reads. When something did not pass, the same text is thrown as a `ToolError`. */
export function newProjectReportText(result: NewProjectResult, mode: 'plan' | 'apply'): string {
  const { preview, initReport, results, next } = result;
  const status = newProjectStatus(result);
  const lines = [
    `workflow new ${mode}:`,
    ...(preview.length > 0 ? ['미리보기 — workflow new', ...preview] : []),
    ...(initReport && initReport.status !== 'passed'
      ? ['init 결과:', ...resultLines(initReport.results)]
      : []),
    ...resultLines(results),
    `  new ${mode}: ${status}`,
  ];
  // The flow's own advice goes first; the general advice to fix and plan again is used only when
  // the flow left none.
  if (status !== 'passed') {
    const what = next || '막힌 검사를 사용자에게 알리고, 고친 뒤 다시 mode:plan으로 계획한다.';
    throw new ToolError([...lines, `  다음: ${what}`].join('\n'));
  }
  // A plan that passed asks for the user's yes; a finished run lists what was made.
  const more = mode === 'plan' ? [planNext] : madeLines(result);
  return [...lines, ...more].join('\n');
}

const planNext =
  '  다음: 미리보기를 사용자에게 보여 준다. 분명한 확인을 받은 뒤 같은 인자로 mode:apply, confirm:true로 실행한다.';

function madeLines(result: NewProjectResult): string[] {
  const { project, createdGroup, folder, variable, firstIssue } = result;
  const group = createdGroup ? `, 새 그룹 ${createdGroup}` : '';
  // Chosen between the two outcomes `makeProject` records, `added` and `present`; without either,
  // the whole part about the variable is dropped.
  const added = variable === 'added' ? '넣었다' : '이미 있어 그대로 뒀다';
  const ci = variable ? ` · CI 변수 ${installVariable}: ${added}` : '';
  return [
    `  GitLab 프로젝트: ${redactUnlessPlainName(project)}(private)${group}`,
    `  폴더: ${folder} · 보호한 브랜치: ${result.protected.join(', ')}${ci}`,
    ...(firstIssue > 0 ? [`  첫 Issue: #${firstIssue}`] : []),
    `  다음: 결과를 사용자에게 알린다. 작업은 develop에서 브랜치를 만들어 MR로 한다. ${firstWords(folder)}`,
  ];
}

/**
 * A dot means the project is in the session's own folder; otherwise the user has to open a session
 * in the new one.
 */
const firstWords = (folder: string): string =>
  folder === '.'
    ? '여기서 먼저 /workflow doctor를 입력하면 남은 일이 보인다.'
    : `이 세션은 바깥 폴더에 있다: 사용자가 새 폴더 ${folder}에서 세션을 열고 먼저 /workflow doctor를 입력한다.`;

/** What the page is told. Why the initialization did not pass stands behind the steps, of which it was the last. */
export const newProjectReport = (result: NewProjectResult): NewProjectReport => {
  const { project, folder, created, firstIssue, preview, next, initReport } = result;
  // These join only the list of results and do not enter the status, which comes from the steps
  // alone. Without an init report there are none.
  const reasons = initReport?.results.filter(({ status }) => status !== 'passed') ?? [];
  return {
    status: newProjectStatus(result),
    project,
    folder,
    created,
    firstIssue,
    preview,
    results: [...result.results, ...reasons].map(({ validator, status, findings }) => ({
      validator,
      status,
      findings: findings.map(({ code, message }) => ({ code, message })),
    })),
    next,
  };
};

/**
 * Sent beside the error message when a run threw instead of returning a result, so the page gets
 * the same shape either way.
 */
export const emptyReport: NewProjectReport = {
  status: 'blocked',
  project: '',
  folder: '',
  created: false,
  firstIssue: 0,
  preview: [],
  results: [],
  next: '',
};
