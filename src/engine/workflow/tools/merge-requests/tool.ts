/*
 * Defines the tool through which the model reads, plans, creates and merges merge requests. A run
 * parses the arguments, resolves the project folder and makes a client for it; status then answers
 * directly, while the other modes go through the merge or the create path and end in one report
 * text. A plan runs the same function as the real action with a flag set, so both are judged by
 * the same code. The head that a passed merge plan has shown is kept between calls, and a later
 * merge that names no SHA is held to it.
 */
import { messageOf, ToolError } from '../../../../shared/errors.ts';
import { comparablePath, resolveInCwd } from '../../../../shared/paths.ts';
import { booleanArg, stringArg } from '../../../tools/arguments.ts';
import type { ToolDefinition } from '../../../tools/types.ts';
import type { GitLabClient } from '../../gitlab/client.ts';
import { defaultGitLabClientFactory, type GitLabClientFactory } from '../client.ts';
import { resolveWorkflowDir, workflowDirParameter } from '../folder.ts';
import { checkedOutBranch } from '../pipelines/branch.ts';
import { RecentMap } from '../recent-map.ts';
import { mrArguments } from './arguments.ts';
import { type CreateClient, runCreate } from './create.ts';
import { type MergeClient, runMerge } from './merge.ts';
import { mrReportText } from './report-text.ts';
import { mrStatusText } from './status.ts';

const description =
  "Read, create and merge the merge requests of this oru workflow project through the project's GitLab login. Use " +
  'this instead of `glab api` lines for merge requests. Mode "status" lists the open merge requests, or shows one ' +
  'with iid: branches, head SHA, pipeline state and mergeability. Mode "plan" previews and writes nothing: with iid ' +
  'a merge with every check, without it a create. Mode "create" makes one from `source` (default: the checked-out ' +
  'branch) into `target` (default: the integration branch develop when the project has it and the source is neither ' +
  'it nor the default branch, otherwise the default branch). Mode "merge" merges one at the head SHA that was ' +
  'checked. Show the plan to the user and ask: call create or merge with confirm:true only after an explicit yes, ' +
  'and never pass confirm without it. While the head pipeline still runs, do not wait: plan and merge with ' +
  'when_pipeline_succeeds:true, tell the user that the merge is set, and end your turn.';

const parameters = {
  type: 'object',
  properties: {
    dir: workflowDirParameter,
    mode: {
      type: 'string',
      enum: ['status', 'plan', 'create', 'merge'],
      description:
        'status reads (read only); plan previews and writes nothing; create and merge write and need confirm:true',
    },
    iid: {
      type: 'integer',
      description:
        'merge request number: status shows it, plan previews a merge of it, merge merges it (0: a create)',
    },
    title: { type: 'string', description: 'create: the merge request title' },
    body_file: { type: 'string', description: 'create: path of the description text file' },
    source: { type: 'string', description: 'create: branch to merge (default: the checked-out branch)' },
    target: {
      type: 'string',
      description:
        'create: branch to merge into (default: the integration branch develop when the project has it and the ' +
        'source is neither it nor the default branch, otherwise the default branch)',
    },
    sha: {
      type: 'string',
      description: 'merge: the head SHA you checked; the merge is refused when the head moved',
    },
    when_pipeline_succeeds: {
      type: 'boolean',
      description:
        'plan/merge with iid: a head pipeline still running at this SHA is accepted and the merge is left to GitLab',
    },
    confirm: {
      type: 'boolean',
      description: 'create/merge only: true after the user has seen the plan and explicitly said yes',
    },
  },
  required: ['mode'],
};

/**
 * Creating and merging name their own needs; the listing is added for the status mode.
 */
export type MrClient = CreateClient & MergeClient & Pick<GitLabClient, 'mergeRequests'>;

/**
 * The newest commit that the last plan of each merge has shown. The user has said yes to that one, also when the call
 * that merges names none. Of the whole engine: the tools themselves are made anew for each run.
 */
const shownHeads = new RecentMap<string>();

export const workflowMrTool = (
  makeClient: GitLabClientFactory<MrClient> = defaultGitLabClientFactory,
): ToolDefinition => ({
  name: 'WorkflowMR',
  description,
  parameters,
  parallelSafe: false,
  // The input is not checked yet at this point, so values of the wrong type are left out. Mode
  // merge with iid 12 gives "WorkflowMR merge !12", and iid 0 adds no number.
  summary: ({ mode, iid }) =>
    `WorkflowMR ${typeof mode === 'string' ? mode : ''}${typeof iid === 'number' && iid > 0 ? ` !${iid}` : ''}`,
  run: async (input, context) => {
    const { mode, iid, title, bodyFile } = mrArguments(input);
    // An absent value and one made of spaces both become the empty string, so the create path has
    // one form of "not given" to handle.
    const text = (key: string) => (stringArg(input, key) ?? '').trim();
    const dir = resolveWorkflowDir(context.cwd, stringArg(input, 'dir') ?? '');
    const client = makeClient(dir, context.signal);
    if (mode === 'status') {
      // The prefix tells the model which action failed; the first error stays attached as the
      // cause.
      const found = await mrStatusText(client, iid).catch(cause => {
        throw new ToolError(`workflowmr: mr status: ${messageOf(cause)}`, { cause });
      });
      return `${found}  다음: 결과를 사용자에게 알린다(읽기만 했다).`;
    }

    const plan = mode === 'plan';
    const whenPipelineSucceeds = booleanArg(input, 'when_pipeline_succeeds') ?? false;
    // Merge request numbers are counted per project, so the number alone would mix up !12 of two
    // folders. The folder is part of the key for that reason.
    const place = `${iid} ${comparablePath(dir)}`;
    // A SHA in the call wins over the remembered one. A merge without one takes the head of the
    // last passed plan for this place, or the empty string when there is none. A plan does not
    // take the remembered head, since it would then be held to an older commit instead of showing
    // the present one.
    const sha = stringArg(input, 'sha') || (plan ? '' : (shownHeads.get(place) ?? ''));
    // A plan with iid 12 previews a merge, and a plan with iid 0 previews a create. Mode merge
    // goes to the merge path whatever the number is.
    const report =
      mode === 'merge' || (plan && iid > 0)
        ? await runMerge(client, { iid, sha, whenPipelineSucceeds, plan })
        : await runCreate(client, {
            title,
            bodyFile: resolveInCwd(context, bodyFile),
            source: text('source'),
            target: text('target'),
            plan,
            // Handed over as a function, so git is asked for the branch when the create path calls
            // it and not before.
            currentBranch: () => checkedOutBranch(dir, context.signal),
          });
    // A plan that did not pass leaves an earlier remembered head as it was, and a passed one
    // replaces it. Plans of a create have no number to remember anything under.
    if (plan && iid > 0 && report.status === 'passed') shownHeads.set(place, report.mergeRequest!.sha);
    return mrReportText({ mode, iid, title, whenPipelineSucceeds }, report);
  },
});
