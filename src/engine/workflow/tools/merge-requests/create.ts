import { readFile, stat } from 'node:fs/promises';
import { messageOf } from '../../../../shared/errors.ts';
import { quickActionLine, quickActionMessage } from '../../checks/compose/quick-actions.ts';
import { blockedResult, failedResult, passedResult } from '../../checks/results.ts';
import type { GitLabClient } from '../../gitlab/client.ts';
import { glabSummary } from '../../gitlab/errors.ts';
import { redact } from '../../gitlab/redact.ts';
import { endAction, runSteps, step } from '../steps.ts';
import { type MergeRequestReport, newReport } from './report.ts';

export type CreateClient = Pick<
  GitLabClient,
  'defaultBranch' | 'branchExists' | 'createMergeRequest' | 'mergeRequest'
>;

export type CreateRequest = {
  title: string;
  /** Full path of the description. */
  bodyFile: string;
  /** Empty for the branch that is checked out. */
  source: string;
  /** Empty for the one that `chooseTarget` finds. */
  target: string;
  plan: boolean;
  currentBranch: () => Promise<string>;
};

const integrationBranch = 'develop';

const blocked = (code: string, message: string) => blockedResult('mr-write', { code, message });
const summaryOf = (error: unknown) => glabSummary(messageOf(error));

export function runCreate(client: CreateClient, request: CreateRequest): Promise<MergeRequestReport> {
  return runSteps(newReport('create'), async report => {
    const body = await step(
      () => readText(request.bodyFile),
      error => blocked('unreadable_body', `본문 파일을 읽지 못했다: ${redact(messageOf(error))}`),
    );
    const command = quickActionLine(body);
    if (command !== null) endAction(blocked('body_contains_quick_action', quickActionMessage(command)));
    const source =
      request.source ||
      (await step(request.currentBranch, error => blocked('source_unknown', messageOf(error))));
    const { target, reason } = request.target
      ? { target: request.target, reason: '' }
      : await step(
          () => chooseTarget(client, source),
          error => blocked('target_unknown', `대상 가지를 정하지 못했다: ${summaryOf(error)}`),
        );
    if (source === target) {
      const how = '작업 가지를 만들어(git switch -c <가지>) 커밋하고 올린 뒤 다시 한다';
      endAction(blocked('same_branch', `${source}를 같은 가지로 합칠 수는 없다 — ${how}`));
    }
    report.target = target;
    report.targetReason = reason;
    report.preview =
      `미리보기 — Merge Request 새로 만들기\n  제목: ${request.title}\n  가지: ${source} → ${target}\n` +
      `${reason && `  대상: ${target} (${reason})\n`}  본문: ${body.split('\n').length - 1}줄\n`;
    if (request.plan) {
      report.results.push(passedResult('mr-write'));
      return;
    }

    const { iid } = await step(
      () => client.createMergeRequest(source, target, request.title, body),
      error =>
        failedResult('mr-write', { code: 'create_failed', message: pushHint(summaryOf(error), source) }),
    );
    report.wrote = true;
    report.iid = iid;
    const made = await step(
      () => client.mergeRequest(iid),
      error => blocked('readback_failed', `!${iid}를 만들었지만 다시 읽지 못했다: ${summaryOf(error)}`),
    );
    report.mergeRequest = made;
    if (made.sha === '') endAction(blocked('readback_no_sha', `!${iid}에 head SHA가 없다`));
    if (made.sourceBranch !== source || made.targetBranch !== target) {
      const branches = `${made.sourceBranch} → ${made.targetBranch}`;
      endAction(blocked('readback_mismatch', `!${iid}의 가지가 ${branches}다(요청: ${source} → ${target})`));
    }
    report.results.push(passedResult('mr-write'));
  });
}

async function readText(file: string): Promise<string> {
  // A pipe or a device may never end.
  if (!(await stat(file)).isFile()) throw new Error('파일이 아니다');
  return readFile(file, 'utf8');
}

/** Work goes to the integration branch of a project that has one; that branch itself goes to the default branch. */
export async function chooseTarget(
  client: Pick<CreateClient, 'defaultBranch' | 'branchExists'>,
  source: string,
): Promise<{ target: string; reason: string }> {
  const defaultBranch = await client.defaultBranch();
  if (source === defaultBranch || source === integrationBranch) return { target: defaultBranch, reason: '' };
  try {
    return (await client.branchExists(integrationBranch))
      ? { target: integrationBranch, reason: '기능 가지는 통합 가지로 올린다; target으로 바꾼다' }
      : { target: defaultBranch, reason: '' };
  } catch (error) {
    const reason = `${integrationBranch} 가지를 확인하지 못해 기본 가지를 쓴다: ${summaryOf(error)}`;
    return { target: defaultBranch, reason };
  }
}

/** GitLab knows only what has been pushed. */
function pushHint(problem: string, branch: string): string {
  const unknown = problem.includes('존재하지 않') || problem.toLowerCase().includes('does not exist');
  if (!problem.includes('source_branch') || !unknown) return problem;
  return (
    `${problem} — 가지 ${JSON.stringify(branch)}가 GitLab에 없다: ` +
    `git push -u origin ${branch}로 올린 뒤 같은 create를 다시 부른다`
  );
}
