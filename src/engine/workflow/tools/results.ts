import { messageOf, ToolError } from '../../../shared/errors.ts';
import { glabFinding, type IssueCommandReport } from '../checks/compose/notes.ts';
import {
  blockedResult,
  type CheckResult,
  checkExitCode,
  checkResult,
  overallStatus,
} from '../checks/results.ts';
import { GlabError, glabSummary } from '../gitlab/errors.ts';

export type { IssueCommandReport };

/** What could not be asked of GitLab, under the name of the check that wanted to know it. */
export const glabFailureResult = (validator: string, error: unknown): CheckResult =>
  blockedResult(validator, glabFinding(error));

/** Why a write failed, for messages about it. */
export const writeErrorText = (error: unknown): string =>
  error instanceof GlabError ? error.message : glabSummary(messageOf(error));

export function addResults(report: IssueCommandReport, ...results: CheckResult[]): void {
  report.results.push(...results);
  report.status = overallStatus(report.results);
}

/** The results that say something, a line for each finding; every line has its end. */
export const resultLines = (results: readonly CheckResult[]): string =>
  results
    .filter(({ status, findings }) => status !== 'passed' || findings.length > 0)
    .flatMap(({ validator, status, findings }) => [
      `  ${validator} ${status}\n`,
      ...findings.map(({ code, message }) => `    - ${code}: ${message}\n`),
    ])
    .join('');

/** A text that stands before others: trimmed and with a line end, or nothing. */
export const headerLines = (header: string): string => (header.trim() === '' ? '' : `${header.trim()}\n`);

/** How a writing command went. Unless all passed, this is a `ToolError`. */
export function issueReportText(
  title: string,
  header: string,
  { results, status, wrote }: Pick<IssueCommandReport, 'results' | 'status' | 'wrote'>,
  next: string,
): string {
  const text =
    `${headerLines(header)}${title}\n${resultLines(results)}결과: ${status} (종료 ${checkExitCode(results)}) · ` +
    `${wrote ? 'GitLab에 썼다' : 'GitLab에 쓰지 않았다'}\n`;
  if (status === 'passed') return `${text}  다음: ${next}`;
  throw new ToolError(
    `${text}  다음: 막힌 검사를 사용자에게 알린다. 쓴 것이 있으면 GitLab에서 상태를 확인한다.`,
  );
}

export const planOnlyResult = (report: IssueCommandReport): void =>
  addResults(
    report,
    checkResult('plan', 'passed', [
      { code: 'plan_only', message: '미리보기까지만 검사했고 아무것도 쓰지 않았다' },
    ]),
  );
