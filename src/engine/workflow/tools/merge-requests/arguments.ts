import { ToolError } from '../../../../shared/errors.ts';
import { booleanArg, numberArg, stringArg } from '../../../tools/arguments.ts';
import type { ToolInput } from '../../../tools/types.ts';

const modes = ['status', 'plan', 'create', 'merge'] as const;
type Mode = (typeof modes)[number];

/** The arguments of a call that may go on; any other fails with a `ToolError`. */
export function mrArguments(input: ToolInput) {
  const mode = stringArg(input, 'mode') ?? '';
  const iid = numberArg(input, 'iid') ?? 0;
  const title = stringArg(input, 'title') ?? '';
  const bodyFile = stringArg(input, 'body_file') ?? '';
  const confirmed = booleanArg(input, 'confirm') ?? false;

  const incomplete = title.trim() === '' || bodyFile === '';
  const rules: [boolean, string][] = [
    [
      !modes.includes(mode as Mode),
      `unknown mode ${JSON.stringify(mode)} (want status, plan, create or merge)`,
    ],
    [iid < 0 || !Number.isSafeInteger(iid), `iid ${iid} (want 1 or more, or 0)`],
    [mode === 'merge' && iid === 0, 'mode merge needs iid (the merge request number)'],
    [
      mode === 'plan' && iid === 0 && incomplete,
      'a plan with iid 0 previews a create — give title and body_file',
    ],
    [mode === 'create' && incomplete, 'mode create needs title and body_file (both required)'],
    [
      (mode === 'create' || mode === 'merge') && !confirmed,
      'creating or merging needs the user\'s explicit yes in the conversation. Show the plan (mode "plan") and ' +
        'ask; call with confirm:true only after that.',
    ],
  ];
  const broken = rules.find(([breaks]) => breaks);
  if (broken) throw new ToolError(`workflowmr: ${broken[1]}`);
  return { mode: mode as Mode, iid, title, bodyFile };
}
