import { messageOf } from '../../../../shared/errors.ts';
import { goJsonQuote } from '../../checks/json/quote.ts';
import { blockedResult, failedResult, overallStatus, passedResult } from '../../checks/results.ts';
import type { GitLabClient } from '../../gitlab/client.ts';
import { glabSummary } from '../../gitlab/errors.ts';
import type { MergeRequestRecord } from '../../gitlab/records.ts';
import { isPipelineRunning } from '../pipelines/states.ts';
import { endAction, runSteps, step } from '../steps.ts';
import { mergeChecks } from './checks.ts';
import { type MergeRequestReport, newReport } from './report.ts';

export type MergeClient = Pick<GitLabClient, 'mergeRequest' | 'mergeMergeRequest' | 'commitParents'>;

export type MergeRequest = {
  iid: number;
  /** The newest commit as the caller has seen it; empty when nobody looked. */
  sha: string;
  /** A pipeline that still runs will do: GitLab merges when it has succeeded. */
  whenPipelineSucceeds: boolean;
  plan: boolean;
};

export function runMerge(client: MergeClient, request: MergeRequest): Promise<MergeRequestReport> {
  const { iid, whenPipelineSucceeds } = request;
  return runSteps(newReport('merge', iid), async report => {
    const found = await step(
      async () => ofHead(client, await client.mergeRequest(iid)),
      error => blockedResult('mr-state', { code: 'read_failed', message: summaryOf(error) }),
    );
    report.mergeRequest = found;
    report.results.push(...mergeChecks(found, request.sha, whenPipelineSucceeds));
    if (overallStatus(report.results) !== 'passed') return;

    const { sha, sourceBranch, targetBranch, headPipeline } = found;
    const auto = whenPipelineSucceeds && isPipelineRunning(headPipeline);
    report.preview =
      `미리보기 — Merge Request !${iid} 병합\n  가지: ${sourceBranch} → ${targetBranch}\n  sha: ${sha}\n` +
      `  파이프라인: ${headPipeline ? `#${headPipeline.id} ${headPipeline.status}` : '없음'}\n` +
      `${auto ? '  방식: 파이프라인이 성공하면 GitLab이 이 sha를 병합한다(기다리지 않는다; 실패하면 병합하지 않는다)\n' : ''}`;
    if (request.plan) return;

    // GitLab refuses when somebody has pushed since.
    await step(
      () => client.mergeMergeRequest(iid, sha, auto),
      error => failedResult('mr-write', { code: 'merge_failed', message: summaryOf(error) }),
    );
    report.wrote = true;
    const after = await step(
      () => client.mergeRequest(iid),
      error => blocked('readback_failed', `!${iid}를 병합했지만 다시 읽지 못했다: ${summaryOf(error)}`),
    );
    report.mergeRequest = after;
    report.autoMerged = auto && after.state === 'opened' && after.autoMerge && after.sha === sha;
    if (!report.autoMerged && after.state !== 'merged') {
      endAction(blocked('readback_not_merged', `병합 뒤 !${iid}의 state가 ${goJsonQuote(after.state)}다`));
    }
    report.results.push(passedResult('mr-write'));
  });
}

/**
 * A pipeline may have run on what the merge would give: a commit of its own, with the newest one of the branch as a
 * parent. Then it counts as that one's.
 */
async function ofHead(
  client: Pick<MergeClient, 'commitParents'>,
  request: MergeRequestRecord,
): Promise<MergeRequestRecord> {
  const { sha, headPipeline } = request;
  const ofMerge = /^refs\/merge-requests\/\d+\/(?:merge|train)$/.test(headPipeline?.ref ?? '');
  if (!headPipeline || !ofMerge || headPipeline.sha === sha) return request;
  const isOfHead = (await client.commitParents(headPipeline.sha)).includes(sha);
  return isOfHead ? { ...request, headPipeline: { ...headPipeline, sha } } : request;
}

const summaryOf = (error: unknown) => glabSummary(messageOf(error));
const blocked = (code: string, message: string) => blockedResult('mr-write', { code, message });
