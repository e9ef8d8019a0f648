/*
 * Keeps merge requests in step with the branches of the git repository, and merges them. No timer
 * runs here: `followPushes` compares the `sha` of each open request with its branch, starts a
 * pipeline for a new commit and tries the merges that were waiting. It has to run before a request
 * is read, or the answer is about an older commit. `mergeRequestAnswer` works out the status from
 * state, title, conflicts and newest pipeline, and `mergeNow` goes by that same status, so a
 * request merges only when it is shown as mergeable.
 */
import { addNote, takeCommands } from './issues.ts';
import { pipelineAnswer, refOf, statusOf } from './pipelines.ts';
import { protect } from './projects.ts';
import { branchesOf, commitMessage, merge, mergeCommit, mergedTree } from './repository.ts';
import {
  accessLevels,
  type Body,
  type MergeRequest,
  nextId,
  notFound,
  type Project,
  type Query,
  Refusal,
  requireText,
  textOf,
  timeOf,
  type World,
} from './state.ts';

/**
 * Pipelines are appended as they start, so the last one with either ref of this request is the
 * newest.
 */
const newest = (project: Project, request: MergeRequest) =>
  project.pipelines.findLast(({ ref }) => ref === refOf(request) || ref === refOf(request, 'merge'));

/** Whoever may not push to a protected branch may still be allowed to merge into it. */
function mayMerge({ access, protectedBranches }: Project, { target_branch: target }: MergeRequest): boolean {
  // A target that is not protected takes merges from developers upwards.
  const branch = protectedBranches.find(({ name }) => name === target);
  const levels = branch ? branch.merge_access_levels : [{ access_level: accessLevels.developer }];
  // Level 0 lets nobody in; without the first condition every access level would satisfy it.
  return levels.some(({ access_level: least }) => least > 0 && access >= least);
}

export function mergeRequestOf(project: Project, iid = ''): MergeRequest {
  const request = project.mergeRequests.find(each => String(each.iid) === iid);
  if (!request) throw notFound();
  return request;
}

export function listMergeRequests(project: Project, query: Query): MergeRequest[] {
  const { state = 'all', source_branch: source, target_branch: target, sort } = query;
  // A filter that is absent lets every request pass. The result is a new array, so the stored
  // order survives the sorting below.
  const found = project.mergeRequests.filter(
    request =>
      (state === 'all' || request.state === state) &&
      (!source || request.source_branch === source) &&
      (!target || request.target_branch === target),
  );
  if (query.order_by === 'updated_at') found.sort((a, b) => a.updated_at.localeCompare(b.updated_at));
  return sort === 'asc' ? found : found.reverse();
}

export async function mergeRequestAnswer(world: World, project: Project, request: MergeRequest) {
  const pipeline = newest(project, request);
  // Only an open request is tried out in git; a merged one is reported without conflicts.
  const conflicts = request.state === 'opened' && (await hasConflicts(world, project, request));
  const draft = /^(?:draft:|\[draft\]|\(draft\))/i.test(request.title);
  // With no pipeline there is nothing to wait for, so it counts as succeeded.
  const status = pipeline ? statusOf(world, pipeline) : 'success';
  let detailed = 'mergeable';
  // The first case that applies wins: a draft whose pipeline has failed is reported as
  // `draft_status`, not `ci_must_pass`.
  if (request.state !== 'opened') detailed = 'not_open';
  else if (draft) detailed = 'draft_status';
  else if (conflicts) detailed = 'conflict';
  else if (status === 'failed') detailed = 'ci_must_pass';
  else if (status !== 'success') detailed = 'ci_still_running';
  return {
    ...request,
    draft,
    has_conflicts: conflicts,
    merge_status: conflicts ? 'cannot_be_merged' : 'can_be_merged',
    detailed_merge_status: detailed,
    head_pipeline: pipeline ? pipelineAnswer(world, pipeline) : null,
    user: { can_merge: mayMerge(project, request) },
  };
}

/**
 * A target branch that is gone counts as a conflict, just like two sides that give no merged tree.
 */
async function hasConflicts(world: World, project: Project, request: MergeRequest): Promise<boolean> {
  const target = (await branchesOf(world, project)).get(request.target_branch);
  return target === undefined || (await mergedTree(world, project, target, request.sha)) === null;
}

export async function createMergeRequest(world: World, project: Project, body: Body): Promise<MergeRequest> {
  requireText(body, 'source_branch', 'target_branch', 'title');
  const [source, target] = [textOf(body.source_branch), textOf(body.target_branch)];
  const branches = await branchesOf(world, project);
  const missing = { source_branch: source, target_branch: target };
  for (const [name, branch] of Object.entries(missing)) {
    // The refusal is keyed by the field, so the caller can tell which of the two branches is
    // missing.
    if (!branches.has(branch)) throw new Refusal(400, { [name]: ['does not exist'] });
  }
  if (source === target) {
    throw new Refusal(422, ["You can't use same project/branch for source and target"]);
  }
  // Only an open request for the same pair of branches stands in the way; after a merge the pair
  // can be used again.
  const other = listMergeRequests(project, {
    state: 'opened',
    source_branch: source,
    target_branch: target,
  })[0];
  if (other) {
    throw new Refusal(409, [
      `Another open merge request already exists for this source branch: !${other.iid}`,
    ]);
  }
  const time = timeOf(world);
  // Command lines are cut out of the description but not carried out, unlike those of an issue.
  const request: MergeRequest = {
    id: nextId(world),
    iid: (project.mergeRequests.at(-1)?.iid ?? 0) + 1,
    title: textOf(body.title),
    description: takeCommands(textOf(body.description)).rest,
    state: 'opened',
    source_branch: source,
    target_branch: target,
    // The pipeline comes with the first look at the branch.
    sha: '',
    merged_at: null,
    merge_when_pipeline_succeeds: false,
    created_at: time,
    updated_at: time,
  };
  // It must be in the list before `followPushes` runs. The empty `sha` differs from the branch's
  // commit, so the first pipeline starts right away and the returned request has its real `sha`.
  project.mergeRequests.push(request);
  await followPushes(world, project);
  return request;
}

/** Does what GitLab does when somebody pushes, and merges what waited for its pipeline. */
export async function followPushes(world: World, project: Project): Promise<void> {
  const branches = await branchesOf(world, project);
  // Happens once for each project, so a default branch that is unprotected later stays so. If the
  // expected default branch was not pushed, the first one found takes its place.
  if (!project.pushed && branches.size > 0) {
    project.pushed = true;
    if (!branches.has(project.default_branch)) project.default_branch = [...branches.keys()][0]!;
    protect(world, project, { name: project.default_branch });
  }
  for (const request of project.mergeRequests) {
    if (request.state !== 'opened') continue;
    const sha = branches.get(request.source_branch);
    // A source branch that has been deleted leaves the request at its last commit.
    if (sha !== undefined && sha !== request.sha) {
      const fails = (await commitMessage(world, project, sha)).includes('[fail]');
      const target = branches.get(request.target_branch);
      // Null when merge pipelines are off, the target is missing or the two sides cannot be
      // merged; the pipeline then runs on the pushed commit itself.
      const merged =
        project.merge_pipelines_enabled && target !== undefined
          ? await mergeCommit(world, project, { target, source: sha }, 'Merge')
          : null;
      project.pipelines.push({
        id: nextId(world),
        ref: refOf(request, merged === null ? 'head' : 'merge'),
        sha: merged ?? sha,
        started: world.now(),
        fails,
      });
      // Storing the `sha` keeps the next call from starting another pipeline for the same commit.
      // A new commit also ends the waiting, so the merge has to be asked for again.
      Object.assign(request, { sha, merge_when_pipeline_succeeds: false, updated_at: timeOf(world) });
    }
    // While the pipeline is still running this gives false, and the request goes on waiting for a
    // later call.
    if (request.merge_when_pipeline_succeeds) await mergeNow(world, project, request);
  }
}

export async function mergeRequest(
  world: World,
  project: Project,
  request: MergeRequest,
  body: Body,
): Promise<MergeRequest> {
  // Not 403, as elsewhere.
  if (!mayMerge(project, request)) throw new Refusal(401, '401 Unauthorized');
  // Keeps a commit that the caller has not seen from being merged. Without a `sha` in the body
  // nothing is compared.
  if (textOf(body.sha) && body.sha !== request.sha) {
    throw new Refusal(409, `SHA does not match HEAD of source branch: ${request.sha}`);
  }
  const { detailed_merge_status: status } = await mergeRequestAnswer(world, project, request);
  const waits = body.auto_merge === true || body.merge_when_pipeline_succeeds === true;
  // Waiting is for an unfinished pipeline only: one that has succeeded merges at once, and one
  // that has failed ends in the 405.
  if (status === 'ci_still_running' && waits) request.merge_when_pipeline_succeeds = true;
  else if (!(await mergeNow(world, project, request))) throw new Refusal(405, '405 Method Not Allowed');
  return request;
}

/**
 * Gives false instead of throwing, because `followPushes` simply tries again later, while
 * `mergeRequest` makes a refusal of it.
 */
async function mergeNow(world: World, project: Project, request: MergeRequest): Promise<boolean> {
  const { detailed_merge_status: status } = await mergeRequestAnswer(world, project, request);
  // Read again here, since a merge earlier in the same `followPushes` run may have moved the
  // target.
  const target = (await branchesOf(world, project)).get(request.target_branch);
  if (status !== 'mergeable' || target === undefined) return false;
  const { source_branch: source, target_branch: branch, title } = request;
  const message = `Merge branch '${source}' into '${branch}'\n\n${title}`;
  // The request changes only after git has merged, so a failed merge leaves it open.
  if (!(await merge(world, project, branch, { target, source: request.sha }, message))) return false;
  const time = timeOf(world);
  Object.assign(request, { state: 'merged', merged_at: time, updated_at: time });
  if (branch === project.default_branch && project.autoclose_referenced_issues)
    closeIssues(world, project, request);
  return true;
}

function closeIssues(world: World, project: Project, { iid, title, description }: MergeRequest) {
  // `Closes #1` and `fixes: #1` both give 1; of `Closes #1, #2` only the first number counts.
  const closing = /\b(?:clos(?:e[sd]?|ing)|fix(?:e[sd]|ing)?|resolv(?:e[sd]?|ing)):? #(\d+)/gi;
  for (const [, number] of `${title}\n${description}`.matchAll(closing)) {
    // Only open issues are found, so one that is named twice gets a single note.
    const issue = project.issues.find(each => String(each.iid) === number && each.state === 'opened');
    if (!issue) continue;
    issue.state = 'closed';
    issue.updated_at = timeOf(world);
    addNote(world, issue, `closed with merge request !${iid}`, true);
  }
}
