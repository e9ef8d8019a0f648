import { type CheckStatus, overallStatus, passedResult } from '../../checks/results.ts';
import { checkNewProject } from './checks.ts';
import { makeProject } from './make.ts';
import { blocked, Stopped } from './stop.ts';
import type { NewProjectEnv, NewProjectRequest, NewProjectResult } from './types.ts';

/**
 * Makes a private GitLab project and a repository for it, and sets both up for the workflow. Nothing is made without
 * the user's yes; the first step that does not pass ends it, and what was made until then stays. It never fails.
 */
export async function runWorkflowNew(
  env: NewProjectEnv,
  request: NewProjectRequest,
): Promise<NewProjectResult> {
  const result: NewProjectResult = {
    project: '',
    folder: '.',
    createdGroup: '',
    variable: '',
    created: false,
    pushed: false,
    protected: [],
    firstIssue: 0,
    results: [],
    preview: [],
    next: '',
  };
  try {
    const checked = await checkNewProject(env, request, result);
    if (request.plan) return result;
    if (request.approved !== true) {
      const how = '미리보기를 보여 주고 사용자가 yes 하면 confirm으로 다시 실행한다';
      const message = `사용자 확인 없이는 아무것도 만들지 않는다 — ${how}`;
      throw blocked('confirmation', 'not_confirmed', message);
    }
    result.results.push(passedResult('confirmation'));
    await makeProject(env, request, checked, result);
  } catch (error) {
    if (!(error instanceof Stopped)) throw error;
    result.results.push(error.result);
    result.next = error.next;
  }
  return result;
}

export const newProjectStatus = ({ results }: NewProjectResult): CheckStatus => overallStatus(results);
