import { firstCodePoints } from '../../../shared/text/code-points.ts';

/** How one check, or a whole list of them, ended. */
export type CheckStatus = 'passed' | 'failed' | 'blocked' | 'not_run';

export type CheckFinding = {
  /** A word in snake case, for some followed by ":" and a detail. */
  code: string;
  /** For the user and the model. */
  message: string;
  /** Where in the document the fault lies, when it has a place. */
  path?: string;
};

/** The outcome of one named validator. */
export type CheckResult = {
  validator: string;
  status: CheckStatus;
  findings: CheckFinding[];
};

const longestText = 2000;

/** Findings quote the faulty value, which can be a document of megabytes; nobody reads it to the end. */
export const shortFindingText = (text: string): string =>
  text.length > longestText ? `${firstCodePoints(text, longestText)}…` : text;

export const checkResult = (
  validator: string,
  status: CheckStatus,
  findings: CheckFinding[],
): CheckResult => ({ validator, status, findings });

export const passedResult = (validator: string) => checkResult(validator, 'passed', []);

export const failedResult = (validator: string, ...findings: CheckFinding[]) =>
  checkResult(validator, 'failed', findings);

export const blockedResult = (validator: string, ...findings: CheckFinding[]) =>
  checkResult(validator, 'blocked', findings);

export const notRunResult = (validator: string, ...findings: CheckFinding[]) =>
  checkResult(validator, 'not_run', findings);

/** The gravest status of the list; nothing checked is not a pass. */
export const overallStatus = (results: readonly CheckResult[]): CheckStatus => {
  if (results.length === 0) return 'not_run';
  const gravestFirst = ['blocked', 'failed', 'not_run'] as const;
  return gravestFirst.find(status => results.some(result => result.status === status)) ?? 'passed';
};

export const checkExitCode = (results: readonly CheckResult[]): 0 | 1 | 2 => {
  const status = overallStatus(results);
  if (status === 'passed') return 0;
  return status === 'failed' ? 1 : 2;
};

/** The results as reports write them in JSON: fixed order of keys, a path only where there is one. */
export const resultsForJson = (results: readonly CheckResult[]) =>
  results.map(({ validator, status, findings }) => ({
    validator,
    status,
    findings: findings.map(({ code, path, message }) => (path ? { code, path, message } : { code, message })),
  }));
