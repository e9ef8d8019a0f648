/*
 * Defines the tool with which an agent reads, comments on, publishes and closes GitLab Issues. A
 * run resolves the folder, checks the arguments, makes a client and then branches on the mode.
 * Reading and commenting are answered here, while closing and publishing go to runners of their
 * own. A plan takes the same way as its write and differs by one flag. The previews are handed in
 * from outside the run, so a write can be held against what an earlier plan showed.
 */
import { messageOf, ToolError } from '../../../../shared/errors.ts';
import { booleanArg, numberArg, stringArg } from '../../../tools/arguments.ts';
import { oneLine } from '../../../tools/one-line.ts';
import { maxShown, shownPart } from '../../../tools/shown-text.ts';
import type { ToolDefinition } from '../../../tools/types.ts';
import { noteCommand } from '../../checks/compose/notes.ts';
import { readIssueForAgent, renderIssueForAgent } from '../../checks/compose/read-issue.ts';
import type { WorkflowPack } from '../../pack/pack.ts';
import { defaultGitLabClientFactory, type GitLabClientFactory } from '../client.ts';
import { resolveWorkflowDir } from '../folder.ts';
import { resultLines } from '../results.ts';
import { checkIssueArgs, issueArguments } from './arguments.ts';
import type { IssueToolClient } from './client.ts';
import { description, parameters } from './description.ts';
import { runIssueClose } from './run-close.ts';
import { runIssuePublish } from './run-publish.ts';
import { shownPreviews } from './shown-previews.ts';

/** The tool for Issues; tests give it another client and previews of their own. */
export const workflowIssueTool = (
  pack: WorkflowPack,
  clientFor: GitLabClientFactory<IssueToolClient> = defaultGitLabClientFactory,
  previews = shownPreviews,
): ToolDefinition => ({
  name: 'WorkflowIssue',
  description,
  parameters,
  parallelSafe: false,
  // Gets input that has not been checked yet, hence the type tests. Mode "plan" with issue 3 gives
  // "WorkflowIssue plan #3"; issue 0 gives no number.
  summary: ({ mode, issue }) => {
    const number = typeof issue === 'number' && issue > 0 ? ` #${issue}` : '';
    return oneLine(`WorkflowIssue ${typeof mode === 'string' ? mode : ''}${number}`);
  },
  run: async (input, { cwd, signal }) => {
    const folder = resolveWorkflowDir(cwd, stringArg(input, 'dir') ?? '');
    const given = issueArguments(input);
    // Comes before the client is made, so wrong arguments end the run before GitLab is asked
    // anything.
    checkIssueArgs(given);
    const { mode, issue, message } = given;
    const client = clientFor(folder, signal);

    if (mode === 'read') return readIssue(client, issue, booleanArg(input, 'notes') ?? false);
    if (mode === 'note') return commentOn(client, issue, message);
    if (mode === 'close' || mode === 'close_plan') {
      return runIssueClose({ pack, client, folder, issue, message, close: mode === 'close', previews });
    }
    // Looked at only for plan and publish, since the other modes have returned by now. Zero counts
    // as not given.
    if ((numberArg(input, 'completion_mr') ?? 0) > 0) {
      throw new ToolError(
        'workflowissue: completion-reconciliation (completion_mr) is not in this application. Publish the states up to ' +
          'done one after the other instead.',
      );
    }
    const { contract, fields } = given;
    const publish = mode === 'publish';
    return runIssuePublish({ pack, client, cwd, folder, contract, fields, issue, publish, previews });
  },
});

async function readIssue(client: IssueToolClient, issue: number, notes: boolean): Promise<string> {
  // Only the reading is covered by this catch; an error while rendering goes on unchanged.
  const found = await readIssueForAgent(client, issue, notes).catch(cause => {
    throw new ToolError(`workflowissue: issue view #${issue}: ${messageOf(cause)}`, { cause });
  });
  const text = renderIssueForAgent(found).trimEnd();
  return `${cutLikeRead(text)}\n  다음: 읽기만 했다. 필요한 내용을 사용자에게 알린다.`;
}

function cutLikeRead(text: string): string {
  if (text.length <= maxShown) return text;
  const shown = shownPart(text);
  // Counted from what `shownPart` returned and not from the limit, so the number fits the text
  // above it. A text of exactly `maxShown` characters is not cut at all.
  const missing = text.length - shown.length;
  return `${shown}\n[output truncated at ${maxShown} characters; ${missing} more are not shown]`;
}

async function commentOn(client: IssueToolClient, issue: number, message: string): Promise<string> {
  const { status, wrote, results } = await noteCommand(client, issue, message);
  const lines = resultLines(results);
  if (status !== 'passed') {
    // Thrown and not returned, so the call counts as failed; `wrote` tells whether something was
    // written all the same. The pattern strips line breaks at both ends, and its lookbehind lets a
    // match at the end start only at the first break of a run.
    throw new ToolError(
      `workflow issue note #${issue}: ${status} (쓴 것: ${wrote})\n${lines.replace(/^\n+|(?<!\n)\n+$/g, '')}`,
    );
  }
  return (
    `workflow issue note: passed\n  Issue #${issue}: 댓글을 남겼다\n${lines}` +
    '  다음: 결과를 사용자에게 알린다. GitLab에서 다시 읽어 확인했다.'
  );
}
