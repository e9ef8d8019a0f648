import { type WorkflowSubcommand, workflowSubcommands } from './menu.ts';

/** Goes with every action that changes a repository. */
export const planFirstText = 'plan first, show me the preview and apply only after my yes';

const setup = (action: string) => `the WorkflowSetup tool with action "${action}"`;
const setupChange = (action: string) => `${setup(action)}: ${planFirstText}`;
const show = (mode: string) => `the WorkflowShow tool, mode "${mode}"`;
const checkIssue = 'the WorkflowIssue tool, mode "plan" only (check, write nothing)';

/** By the first word: what the model is to use, given the second word and all of them. Null: the application has none. */
const instructions: { [K in WorkflowSubcommand]: (sub: string, words: string[]) => string | null } = {
  new: () =>
    'the WorkflowNew tool: mode "plan" first and show me the preview; ask me where the project goes (personal, a ' +
    'group or a new group), the name, whether to use a new folder and the goal when I did not say; apply only after ' +
    'my yes',
  init: () => setupChange('init'),
  bootstrap: () => setupChange('bootstrap'),
  upgrade: () => setupChange('upgrade'),
  doctor: () => setup('doctor'),
  status: () => setup('status'),
  setup: sub => {
    if (sub === 'hook') return null;
    return ['labels', 'ci', 'protect'].includes(sub)
      ? setupChange(sub)
      : 'the WorkflowSetup tool (labels, ci or protect — ask me which): plan first and apply only after my yes';
  },
  issue: sub => {
    switch (sub) {
      case 'view':
        return 'the WorkflowIssue tool, mode "read"';
      case 'validate':
        return checkIssue;
      case 'note':
        return 'the WorkflowIssue tool, mode "note", after showing me the comment';
      case 'close':
        return 'the WorkflowIssue tool: mode "close_plan" first, then "close" only after my yes';
      default:
        return 'the WorkflowIssue tool: mode "plan" first (draft and checks), show me the preview, publish only after my yes';
    }
  },
  validate: () => checkIssue,
  mr: sub => {
    switch (sub) {
      case '':
      case 'status':
        return 'the WorkflowMR tool, mode "status"';
      case 'create':
        return 'the WorkflowMR tool: mode "plan" first, show me the preview, create only after my yes';
      case 'merge':
        return 'the WorkflowMR tool, mode "merge", only after showing me what will be merged and my yes';
      default:
        return 'the WorkflowMR tool';
    }
  },
  pipeline: (_sub, words) =>
    `the WorkflowPipeline tool, mode "status"${words.includes('--wait') ? ' (or "wait")' : ''}`,
  list: () => show('list'),
  show: () => show('show'),
  search: () => show('search'),
};

const instructionStart = '\n\n(app: do this with ';

export const isWorkflowPrompt = (prompt: string): boolean =>
  prompt.startsWith('/workflow ') && prompt.includes(instructionStart);

/** A prompt as it goes back into the prompt box. What was joined to a command, before or after it, stays. */
export const asTyped = (prompt: string): string =>
  prompt.replace(/\n\n\(app: do this with .*? Do not run glab in PowerShell for it\.\)/g, '');

/** The words of a command without its instruction and all that follows. */
export const withoutInstruction = (args: string): string => args.split(instructionStart, 1)[0]!.trim();

/** The prompt that a /workflow line becomes; null for words that it does not take. */
export function workflowPrompt(args: string): string | null {
  const words = args.split(/\s+/).filter(Boolean);
  const [first = '', sub = ''] = words.map(word => word.toLowerCase());
  const command = workflowSubcommands.find(name => name === first);
  const instruction = command ? instructions[command](sub, words) : null;
  return instruction === null
    ? null
    : `/workflow ${args}${instructionStart}${instruction}. Do not run glab in PowerShell for it.)`;
}
