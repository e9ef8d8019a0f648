/*
 * Turns merge request records into the JSON text that the tool returns for its status mode. A
 * positive number fetches that one request, other numbers fetch the opened ones, and both ways
 * pass through the same view, so a listed request has the same keys as a shown one.
 */
import type { GitLabClient } from '../../gitlab/client.ts';
import type { MergeRequestRecord } from '../../gitlab/records.ts';
import { pipelineView } from '../pipelines/view.ts';

/** What the model reads as JSON. What is undefined is not written. */
const mergeRequestView = (request: MergeRequestRecord) => ({
  iid: request.iid,
  title: request.title,
  state: request.state,
  source_branch: request.sourceBranch,
  target_branch: request.targetBranch,
  sha: request.sha,
  draft: request.draft,
  has_conflicts: request.hasConflicts,
  merge_status: request.mergeStatus || undefined,
  detailed_merge_status: request.detailedMergeStatus || undefined,
  merged_at: request.mergedAt || undefined,
  pipeline: request.headPipeline ? pipelineView(request.headPipeline) : undefined,
  auto_merge: request.autoMerge || undefined,
});

/** One merge request, or with the number 0 the open ones. */
export async function mrStatusText(
  client: Pick<GitLabClient, 'mergeRequest' | 'mergeRequests'>,
  iid: number,
): Promise<string> {
  if (iid > 0) {
    return jsonText({ mode: 'show', merge_request: mergeRequestView(await client.mergeRequest(iid)) });
  }
  const open = (await client.mergeRequests('opened')).map(mergeRequestView);
  // An empty list becomes undefined, so JSON.stringify drops the key and the text holds the mode
  // alone.
  return jsonText({ mode: 'list', merge_requests: open.length > 0 ? open : undefined });
}

const jsonText = (value: object) => `${JSON.stringify(value, null, 2)}\n`;
