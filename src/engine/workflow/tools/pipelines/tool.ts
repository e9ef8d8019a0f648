/*
 * Defines the WorkflowPipeline tool, which checks the arguments, settles folder and ref, and lets
 * readPipeline do the reading. The answer is the JSON report followed by a short text on what to
 * do next, which differs when the wait ran out. Bad arguments are thrown as ToolError, whereas
 * problems met while reading are collected as results in the report.
 */
import { messageOf, ToolError } from '../../../../shared/errors.ts';
import { numberArg, stringArg } from '../../../tools/arguments.ts';
import type { ToolDefinition } from '../../../tools/types.ts';
import { defaultGitLabClientFactory, type GitLabClientFactory } from '../client.ts';
import { resolveWorkflowDir, workflowDirParameter } from '../folder.ts';
import { checkedOutBranch } from './branch.ts';
import { type PipelineClient, pipelineReportText, readPipeline } from './read.ts';

/**
 * Both limits are in seconds and are also written into the description and the schema, so the
 * model is told the values that run applies.
 */
const defaultTimeout = 120;
const longestTimeout = 900;

const description =
  'Read the newest CI pipeline of this oru workflow project through GitLab, with its jobs (name, stage, status, ' +
  'duration). Read only. `ref` names the branch; default: the checked-out one. A branch that was pushed for a merge ' +
  'request gets its pipeline at refs/merge-requests/<iid>/head, which the branch ref does not list: when the branch ' +
  'has no pipeline, the head pipeline of its open merge request is read and the report names that merge request ' +
  '(merge_request, merge_request_ref). Right after a push you may still get that of the commit before: compare `sha` ' +
  'with yours (where `ref` ends in /merge it always differs), and ask again after a few seconds. Mode "status" reads ' +
  'once. Mode "wait" reads again until the pipeline has ' +
  `finished or the timeout (seconds, default ${defaultTimeout}, max ${longestTimeout}) runs out, and then reports the ` +
  'state of that moment; it never waits without a bound. Use this instead of polling `glab api` in a long shell command.';

const parameters = {
  type: 'object',
  properties: {
    dir: workflowDirParameter,
    mode: {
      type: 'string',
      enum: ['status', 'wait'],
      description: 'status reads once; wait reads until the pipeline finishes or timeout runs out',
    },
    ref: {
      type: 'string',
      description:
        'branch whose latest pipeline to read (default: the checked-out branch); when that branch has no pipeline ' +
        "of its own, the open merge request's head pipeline is read instead",
    },
    timeout: {
      type: 'integer',
      description: `wait: seconds to wait at most (default ${defaultTimeout}, max ${longestTimeout})`,
    },
  },
  required: ['mode'],
};

/**
 * The client factory and the polling interval in milliseconds are parameters, so a caller can
 * supply another client or poll faster than every five seconds.
 */
export const workflowPipelineTool = (
  makeClient: GitLabClientFactory<PipelineClient> = defaultGitLabClientFactory,
  pollMs = 5_000,
): ToolDefinition => ({
  name: 'WorkflowPipeline',
  description,
  parameters,
  parallelSafe: true,
  summary: ({ mode }) => `WorkflowPipeline ${typeof mode === 'string' ? mode : ''}`,
  run: async (input, { cwd, signal }) => {
    // An absent mode becomes an empty string and is refused below; there is no silent fallback to
    // "status".
    const mode = stringArg(input, 'mode') ?? '';
    if (mode !== 'status' && mode !== 'wait') {
      throw new ToolError(`workflowpipeline: unknown mode ${JSON.stringify(mode)} (want status or wait)`);
    }
    // With this operator a timeout of 0 counts as absent and becomes 120, just like no timeout at
    // all. Negative numbers and those above 900 are refused by the next check, not clamped. The
    // check runs in mode "status" too, although the value has no effect there.
    const timeoutSeconds = numberArg(input, 'timeout') || defaultTimeout;
    if (timeoutSeconds < 0 || timeoutSeconds > longestTimeout) {
      throw new ToolError(`workflowpipeline: timeout ${timeoutSeconds}초 (want 1..${longestTimeout})`);
    }
    // Trimmed first, so a ref of mere spaces counts as absent and leads to the checked-out branch.
    const named = (stringArg(input, 'ref') ?? '').trim();
    // The folder is needed twice: git reads the branch in it, and the GitLab client is made for
    // it.
    const dir = resolveWorkflowDir(cwd, stringArg(input, 'dir') ?? '');
    // Git is asked only when no ref was given, so a detached HEAD is no obstacle for a call that
    // names its ref. The failure is rethrown under this tool's prefix, with the original kept as
    // its cause.
    const ref =
      named ||
      (await checkedOutBranch(dir, signal).catch(cause => {
        throw new ToolError(`workflowpipeline: ${messageOf(cause)}`, { cause });
      }));
    const question = { ref, wait: mode === 'wait', timeoutSeconds, pollMs, signal };
    const read = await readPipeline(makeClient(dir, signal), question);
    // After a timeout the model is told to pass on the present state and to let the user decide
    // about waiting longer. Otherwise the text carries the status of the check.
    const next = read.timedOut
      ? `  다음: ${timeoutSeconds}초 안에 끝나지 않았다. 지금 상태를 사용자에게 알리고, 더 기다릴지는 사용자에게 묻는다.`
      : `  검사: ${read.status}\n  다음: 결과를 사용자에게 알린다(읽기만 했다).`;
    return pipelineReportText(read) + next;
  },
});
