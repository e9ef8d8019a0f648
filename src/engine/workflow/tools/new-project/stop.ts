import { messageOf } from '../../../../shared/errors.ts';
import { blockedResult, type CheckResult } from '../../checks/results.ts';
import { GlabError, glabSummary } from '../../gitlab/errors.ts';

/** Ends the flow where it stands: the result of the step that did not pass, and what a person has to do. */
export class Stopped extends Error {
  readonly result: CheckResult;
  readonly next: string;

  constructor(result: CheckResult, next = '') {
    super(result.validator);
    this.result = result;
    this.next = next;
  }
}

export const blocked = (validator: string, code: string, message: string, next = ''): Stopped =>
  new Stopped(blockedResult(validator, { code, message }), next);

/** A step that GitLab has refused, or that did not reach it. */
export function glabStepFailure(step: string, error: unknown): CheckResult {
  if (!(error instanceof GlabError)) {
    return blockedResult(step, { code: 'glab_failed', message: glabSummary(messageOf(error)) });
  }
  const { code, summary } = error;
  const next = code === 'glab_not_logged_in' ? ' — 다음: glab auth login' : '';
  return blockedResult(step, { code, message: glabSummary(summary || code) + next });
}

/** What GitLab answers; without an answer the flow ends at this step. */
export async function fromGitLab<T>(step: string, request: Promise<T>, next = ''): Promise<T> {
  try {
    return await request;
  } catch (error) {
    throw new Stopped(glabStepFailure(step, error), next);
  }
}
