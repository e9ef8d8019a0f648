import { goJsonQuote } from '../../checks/json/quote.ts';
import { blockedResult, type CheckResult, passedResult } from '../../checks/results.ts';
import { mayNotMerge } from '../../gitlab/client.ts';
import type { MergeRequestRecord } from '../../gitlab/records.ts';
import { checkHeadPipeline, isPipelineRunning, shortSha } from '../pipelines/states.ts';

/** What a merge needs: an open merge request, the commit that was looked at, no obstacle and a passed pipeline. */
export function mergeChecks(
  request: MergeRequestRecord,
  sha: string,
  whenPipelineSucceeds: boolean,
): CheckResult[] {
  const { headPipeline } = request;
  const mayStillRun =
    whenPipelineSucceeds && isPipelineRunning(headPipeline) && headPipeline?.sha === request.sha;
  const mergeable = checkMergeable(request);
  const onlyWaits = mayStillRun && request.mayMerge && autoMergeAcceptable(request);
  return [
    checkOpen(request),
    checkSha(sha, request.sha),
    onlyWaits ? passedResult('mr-mergeable') : mergeable,
    mayStillRun ? passedResult('pipeline') : checkHeadPipeline(headPipeline, request.sha),
  ];
}

const checkOpen = ({ state }: MergeRequestRecord): CheckResult =>
  state === 'opened'
    ? passedResult('mr-state')
    : blockedResult('mr-state', {
        code: 'mr_not_opened',
        message: `state가 ${goJsonQuote(state)}다 — 열린 merge request만 병합한다`,
      });

function checkSha(sha: string, head: string): CheckResult {
  const block = (code: string, message: string) => blockedResult('mr-sha', { code, message });
  if (sha === '' || sha === head) return passedResult('mr-sha');
  if (!/^[0-9a-f]{40}$/.test(sha)) {
    return block(
      'mr_sha_format',
      `sha ${goJsonQuote(shortSha(sha))}는 40자리 16진수 커밋 SHA가 아니다(${sha.length}자) — 확인한 head SHA 전체를 준다`,
    );
  }
  return block(
    'mr_sha_mismatch',
    `sha ${shortSha(sha)}와 head ${shortSha(head)}가 다르다 — 확인한 커밋이 아니다`,
  );
}

const autoMergeAcceptable = ({ hasConflicts, draft, detailedMergeStatus }: MergeRequestRecord): boolean =>
  !hasConflicts && !draft && ['ci_still_running', 'ci_must_pass'].includes(detailedMergeStatus);

/** With these GitLab has not made up its mind. */
const stillChecking = new Set([
  'checking',
  'unchecked',
  'preparing',
  'approvals_syncing',
  'cannot_be_merged_recheck',
]);

function checkMergeable(request: MergeRequestRecord): CheckResult {
  const block = (code: string, message: string) => blockedResult('mr-mergeable', { code, message });
  if (!request.mayMerge) return block('mr_merge_forbidden', mayNotMerge);
  if (request.hasConflicts) return block('mr_conflicts', '충돌이 있다 — 먼저 푼다');
  const blocker = mergeBlocker(request);
  if (blocker === '') return passedResult('mr-mergeable');
  const hint = stillChecking.has(blocker)
    ? ' — GitLab이 아직 확인 중이다: 몇 초 뒤 같은 merge를 다시 부른다(파이프라인이 생기기 전이면 WorkflowPipeline으로 기다린다)'
    : '';
  return block('mr_not_mergeable', `GitLab이 병합 불가로 본다: ${blocker}${hint}`);
}

/** GitLab's word for what stands in the way; older servers know only the plain status. */
function mergeBlocker({ draft, detailedMergeStatus, mergeStatus }: MergeRequestRecord): string {
  if (draft) return 'draft';
  if (detailedMergeStatus !== '') return detailedMergeStatus === 'mergeable' ? '' : detailedMergeStatus;
  return mergeStatus === 'can_be_merged' ? '' : mergeStatus;
}
