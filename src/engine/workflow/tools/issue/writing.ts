import type { IssueCommandReport } from '../../checks/compose/notes.ts';
import { type CheckResult, failedResult, passedResult } from '../../checks/results.ts';
import { addResults, glabFailureResult, writeErrorText } from '../results.ts';
import type { IssueToolClient } from './client.ts';
import { changedSince, type SeenIssue } from './shown-previews.ts';

/** Ends a writing command with its last result. */
export class Stopped extends Error {
  readonly result: CheckResult;

  constructor(result: CheckResult) {
    super(result.validator);
    this.result = result;
  }
}

/** Runs the steps of a command that the user has agreed to; the first that fails ends it. */
export async function carryOut(
  report: IssueCommandReport,
  steps: () => Promise<void>,
): Promise<IssueCommandReport> {
  addResults(report, passedResult('confirmation'));
  try {
    await steps();
  } catch (error) {
    if (!(error instanceof Stopped)) throw error;
    addResults(report, error.result);
  }
  return report;
}

/** For a write that failed: GitLab may have carried it out all the same. */
export const outcomeUnknown =
  (validator: string, what: string) =>
  (error: unknown): never => {
    const message = `${what}${writeErrorText(error)}`;
    throw new Stopped(failedResult(validator, { code: 'write_outcome_unknown', message }));
  };

export const unread =
  (validator: string) =>
  (error: unknown): never => {
    throw new Stopped(glabFailureResult(validator, error));
  };

/** Reads the Issue once more, right before the write: it must still be what the plan and the user have seen. */
export async function requireUnchanged(
  client: Pick<IssueToolClient, 'read'>,
  iid: number,
  seen: (SeenIssue | null)[],
  report: IssueCommandReport,
  notDone: string,
): Promise<void> {
  const validator = 'freshness-recheck';
  const now = await client.read(iid).catch(unread(validator));
  const changed = changedSince(now, seen);
  if (changed !== null) {
    const message = `미리보기 뒤 Issue가 바뀌었다(${changed}). ${notDone}`;
    throw new Stopped(failedResult(validator, { code: 'stale_freshness_token', message }));
  }
  addResults(report, passedResult(validator));
}
