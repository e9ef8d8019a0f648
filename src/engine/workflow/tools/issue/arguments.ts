/*
 * Turns the loose input of an Issue tool call into a full set of arguments and refuses
 * combinations that cannot work. Reading fills gaps with neutral values; the check then runs on
 * those values, throws a `ToolError` at the first problem and returns nothing when the call may go
 * on.
 */
import { ToolError } from '../../../../shared/errors.ts';
import { booleanArg, numberArg, stringArg } from '../../../tools/arguments.ts';
import type { ToolInput } from '../../../tools/types.ts';

export type IssueArguments = {
  mode: string;
  /** 0 for a new Issue. */
  issue: number;
  confirm: boolean;
  message: string;
  contract: string;
  fields: string;
};

/**
 * Only the two paths are trimmed, so a path of blanks counts as missing, while the message keeps
 * its blanks.
 */
export const issueArguments = (input: ToolInput): IssueArguments => ({
  mode: stringArg(input, 'mode') ?? '',
  issue: numberArg(input, 'issue') ?? 0,
  confirm: booleanArg(input, 'confirm') ?? false,
  message: stringArg(input, 'message') ?? '',
  contract: (stringArg(input, 'contract') ?? '').trim(),
  fields: (stringArg(input, 'fields') ?? '').trim(),
});

const refuse = (problem: string): never => {
  throw new ToolError(`workflowissue: ${problem}`);
};

/** Refuses calls that cannot be carried out, before GitLab is asked anything. */
export function checkIssueArgs(given: IssueArguments): void {
  const { mode, issue, confirm, message, contract, fields } = given;
  // Fractions such as 1.5 and numbers beyond 2^53 - 1 are no safe integers; both groups of modes
  // refuse them.
  const isNumber = Number.isSafeInteger(issue);
  // These modes work on an existing Issue, so the default 0 is refused here, and contract and
  // fields are not looked at.
  if (['read', 'note', 'close_plan', 'close'].includes(mode)) {
    if (!isNumber || issue <= 0) refuse(`mode ${mode} needs issue (the Issue number)`);
    if (mode === 'note' && message.trim() === '') refuse('mode note needs message (the comment text)');
    if (mode === 'close' && !confirm) {
      refuse(
        'closing an Issue needs the user\'s explicit yes in the conversation. Show the close plan (mode "close_plan") ' +
          'and ask; call mode "close" with confirm:true only after that.',
      );
    }
    return;
  }
  if (mode !== 'plan' && mode !== 'publish') {
    refuse(`unknown mode ${JSON.stringify(mode)} (want plan, publish, read, note, close_plan or close)`);
  }
  const missing = Object.entries({ contract, fields }).flatMap(([name, path]) => (path === '' ? [name] : []));
  if (missing.length > 0) {
    refuse(`contract and fields are required (the paths of the JSON files; missing: ${missing.join(', ')})`);
  }
  // Comes before the question of consent: publishing issue 1.5 without `confirm` is refused for
  // its number.
  if (!isNumber || issue < 0) refuse(`issue ${issue} (want 1 or more, or 0 for a new Issue)`);
  if (mode === 'publish' && !confirm) {
    refuse(
      'publishing an Issue needs the user\'s explicit yes in the conversation. Show the plan (mode "plan") and ask; ' +
        'call mode "publish" with confirm:true only after that.',
    );
  }
}
