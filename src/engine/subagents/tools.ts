/*
 * Builds the two tools through which the model hands work to subagents and looks after it. The
 * first turns loosely typed input into a request, passes it to a callback and returns the
 * callback's text as the tool's result. The second works straight on the task registry, limited to
 * one session. Input that cannot be used ends in a ToolError.
 */
import { ToolError } from '../../shared/errors.ts';
import { textOf } from '../../shared/loose-json.ts';
import type { ToolDefinition, ToolInput } from '../tools/types.ts';
import type { SubagentDefinition } from './definitions.ts';
import { type BackgroundTaskRegistry, taskStatusLine } from './tasks.ts';

/**
 * The prompt has been checked and is never empty; the name and description are handed over without
 * such a check.
 */
export type AgentCall = { name: string; prompt: string; description: string; background: boolean };

/**
 * The model reads this text. Its promise that a call runs in the background by default is kept by
 * the comparison in run, so the two have to change together.
 */
const agentDescription =
  'Delegate a task to a subagent with an independent context: it sees neither this conversation nor the instruction ' +
  'files, so its prompt has to say all that it needs of them. BACKGROUND BY DEFAULT (run_in_background=true): ' +
  'returns immediately with a task_id; the result is delivered as a notification at the next turn boundary — do not ' +
  'assume the result until the notification arrives. Set run_in_background=false to block and receive the ' +
  "subagent's summary inline. Multiple Agent calls in one response run in parallel. Manage tasks with the " +
  'TaskControl tool (list/status/cancel). Input: subagent_name (definition name), prompt (the task), description ' +
  '(short 3-5 word label), run_in_background (boolean, default true).';

export function agentTool(
  definitions: SubagentDefinition[],
  call: (request: AgentCall) => Promise<string>,
): ToolDefinition {
  // Read once, when the tool is built: a definition added to the array later does not appear in
  // the description.
  const lines = definitions.map(({ name, description }) => `- ${name}: ${description}`);
  // Without definitions the heading is left out too, so the model sees no empty list.
  const choices = lines.length > 0 ? `\n\nAvailable subagents:\n${lines.join('\n')}` : '';
  return {
    name: 'Agent',
    description: agentDescription + choices,
    parameters: {
      type: 'object',
      properties: {
        subagent_name: { type: 'string', description: 'name of the subagent definition' },
        prompt: { type: 'string', description: 'the task for the subagent' },
        description: { type: 'string', description: 'short label for the task (3-5 words)' },
        run_in_background: {
          type: 'boolean',
          description:
            'run in the background and get a task_id immediately (default true); false blocks and returns the summary inline',
        },
      },
      required: ['subagent_name', 'prompt'],
    },
    parallelSafe: false,
    goesOn: true,
    summary: agentSummary,
    // Only the boolean false makes the call block; a missing value or any other one means
    // background. The name is not compared with the definitions here.
    run: async input => {
      const prompt = textOf(input.prompt);
      if (prompt === '') throw new ToolError('agent: prompt is required');
      return call({
        name: textOf(input.subagent_name),
        prompt,
        description: textOf(input.description),
        background: input.run_in_background !== false,
      });
    },
  };
}

/**
 * The label falls back to the prompt's first line, cut to 80 characters: name "scout" with prompt
 * "Find x\nthen y" and no description gives "scout: Find x".
 */
function agentSummary({ subagent_name: name, description, prompt }: ToolInput): string {
  const about = textOf(description) || textOf(prompt).split('\n', 1)[0]!.slice(0, 80);
  return about === '' ? textOf(name) : `${textOf(name)}: ${about}`;
}

/**
 * The session id is fixed when the tool is built. Tasks of other sessions count as unknown, and so
 * do this session's own once the registry's move has given them to another id.
 */
export function taskControlTool(tasks: BackgroundTaskRegistry, sessionId: string): ToolDefinition {
  return {
    name: 'TaskControl',
    description:
      'Manage background subagent tasks. action=list shows every task with status and result preview; action=status ' +
      'shows one task; action=cancel requests cancellation of a running task (cooperative: the task finishes as ' +
      'cancelled and its partial result is preserved in the sub transcript). Input: action (list|status|cancel), ' +
      'task_id (required for status and cancel).',
    parameters: {
      type: 'object',
      properties: {
        action: { type: 'string', enum: ['list', 'status', 'cancel'], description: 'the operation' },
        task_id: { type: 'string', description: 'task id (required for status and cancel)' },
      },
      required: ['action'],
    },
    parallelSafe: false,
    summary: ({ action, task_id: id }) => [textOf(action), textOf(id)].filter(Boolean).join(' '),
    run: async ({ action, task_id: given }) => {
      const id = textOf(given);
      if (action === 'list') {
        // An empty list joins to an empty text, which gives way to the fixed answer.
        return tasks.list(sessionId).map(taskStatusLine).join('\n') || 'no background tasks';
      }
      // Checked before the id, so a wrong action is reported as such even when the id is missing
      // as well.
      if (action !== 'status' && action !== 'cancel') {
        throw new ToolError(`taskcontrol: unknown action "${textOf(action)}" (want list|status|cancel)`);
      }
      if (id === '') throw new ToolError(`taskcontrol: task_id is required for ${action}`);
      if (action === 'cancel') {
        // True means only that the abort signal was fired. The status stays "running" until finish
        // is called, so a second cancel before then gets the same answer. For an unknown id cancel
        // throws by itself.
        return tasks.cancel(id, sessionId)
          ? `cancel requested for task ${id}; it will finish as cancelled`
          : `task ${id} is not running (already finished)`;
      }
      // Unlike cancel, get answers null for an unknown id, so the error is raised here.
      const task = tasks.get(id, sessionId);
      if (!task) throw new ToolError(`taskcontrol: unknown task "${id}"`);
      return taskStatusLine(task);
    },
  };
}
