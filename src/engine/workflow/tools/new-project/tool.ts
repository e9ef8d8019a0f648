/*
 * Defines the WorkflowNew tool, which turns the model's loosely typed input into a typed request
 * and hands it to runWorkflowNew. The run method checks mode, consent, name, place and agent ID in
 * that order and throws a ToolError at the first that is wrong, so the environment is built only
 * for a call that passed. What the flow returns is rendered as report text for the same mode.
 */
import { ToolError } from '../../../../shared/errors.ts';
import { booleanArg, stringArg } from '../../../tools/arguments.ts';
import type { ToolContext, ToolDefinition, ToolInput } from '../../../tools/types.ts';
import { isAgentId } from '../../gitlab/references.ts';
import type { WorkflowPack } from '../../pack/pack.ts';
import { runWorkflowNew } from './flow.ts';
import { newProjectReportText } from './report.ts';
import type { NamespaceChoice, NewProjectEnv } from './types.ts';

const description =
  'Make a new private GitLab project with the given name and set it up as an oru workflow project: the project in a ' +
  'personal namespace, an existing group or a new group, a new local repository connected to it, the ' +
  'initialization Issue and seal, README.md with the goal, the CI check job, labels, the CI variable, main and ' +
  'develop pushed and protected, and the merge conditions. Always call mode "plan" first: it runs every check, ' +
  'returns the preview and makes nothing. Show the preview to the user and ask; only after an explicit yes call ' +
  'mode "apply" with the same arguments and confirm:true. Ask the user where the project goes, its name, whether to ' +
  'use a new folder (subdir) and the goal, and never invent an answer the user did not give. A project made before a ' +
  'later step failed is not deleted: say what is left.';

/**
 * Builds a string property of the schema. The enum key is added only when values are given, so
 * free text such as name is not limited to an empty list of choices.
 */
const text = (about: string, ...values: string[]) => ({
  type: 'string',
  ...(values.length > 0 ? { enum: values } : {}),
  description: about,
});
const flag = (about: string) => ({ type: 'boolean', description: about });

/**
 * Only mode and name are required here. Rules that depend on other values, such as confirm for
 * apply or group for two of the places, cannot be read from this list and are enforced in run and
 * choiceOf.
 */
const parameters = {
  type: 'object',
  properties: {
    mode: text(
      'plan previews and makes nothing (start here); apply makes it and needs confirm:true',
      'plan',
      'apply',
    ),
    name: text('the project name, a GitLab path: letters, digits, . _ - (starts with a letter or digit)'),
    subdir: flag('make the repository in ./<name> (default: the session folder, which must be empty)'),
    place: text(
      'personal project, an existing group, or a new group (ask the user)',
      'personal',
      'group',
      'new-group',
    ),
    group: text(
      "place group: the group's full path; place new-group: the new group's full path (parent/name for a subgroup)",
    ),
    host: text('the GitLab host (default: the one glab is logged in to)'),
    session_agent: text('the session agent ID XXXX, four capital letters or digits'),
    project_id: text('project_id of the seal (default: the name, lower-cased)'),
    goal: text("the project's goal in a paragraph, written to README.md (ask the user; may be empty)"),
    confirm: flag('apply only: true after the user has seen the preview and explicitly said yes'),
  },
  required: ['mode', 'name'],
};

/** The world as one call sees it, from its folder and with its signal. */
export type MakeNewProjectEnv = (
  context: Pick<ToolContext, 'cwd' | 'signal'>,
  pack: WorkflowPack,
) => NewProjectEnv;

export const workflowNewTool = (pack: WorkflowPack, makeEnv: MakeNewProjectEnv): ToolDefinition => ({
  name: 'WorkflowNew',
  description,
  parameters,
  parallelSafe: false,
  // Input is not validated at this point, so values that are not strings are shown as nothing.
  // With mode "plan" and no name the result is "WorkflowNew plan", the trailing space being cut
  // off.
  summary: ({ mode, name }) =>
    `WorkflowNew ${typeof mode === 'string' ? mode : ''} ${typeof name === 'string' ? name : ''}`.trimEnd(),
  run: async (input, context) => {
    const mode = stringArg(input, 'mode');
    if (mode !== 'plan' && mode !== 'apply') {
      throw refusal(`unknown mode ${JSON.stringify(mode ?? '')} (want plan or apply)`);
    }
    // An absent confirm counts as no, so consent has to be given explicitly.
    const confirm = booleanArg(input, 'confirm') ?? false;
    // Stands before the other arguments are read and before the environment is made, so an apply
    // without consent ends here whatever else the call holds. A plan call passes without confirm.
    if (mode === 'apply' && !confirm) {
      throw refusal(
        'making the project needs the user\'s explicit yes in the conversation. Show the plan (mode "plan") and ' +
          'ask; call with confirm:true only after that.',
      );
    }
    const name = stringArg(input, 'name');
    if (name === null) throw refusal('name is required');
    const choice = choiceOf(input);
    // Turns the null of an absent argument into undefined, because the optional fields of the
    // request are typed without null.
    const agent = stringArg(input, 'session_agent') ?? undefined;
    if (agent !== undefined && !isAgentId(agent)) {
      throw refusal(`session_agent ${JSON.stringify(agent)} is not four capital letters or digits`);
    }
    // The environment is made anew for each call, since it depends on the folder and the signal of
    // this context. Both plan and approved are passed on, so a plan call that carries confirm:true
    // arrives with both set to true.
    const result = await runWorkflowNew(makeEnv(context, pack), {
      name,
      subdir: booleanArg(input, 'subdir') ?? false,
      choice,
      host: stringArg(input, 'host') ?? undefined,
      agent,
      projectId: stringArg(input, 'project_id') ?? undefined,
      goal: stringArg(input, 'goal') ?? '',
      plan: mode === 'plan',
      approved: confirm,
    });
    return newProjectReportText(result, mode);
  },
});

/**
 * Maps place and group to one choice. No place gives undefined, which leaves the question open for
 * the flow instead of picking a default. For example, place "new-group" with group "team/app"
 * gives kind "new-group" and path "team/app".
 */
function choiceOf(input: ToolInput): NamespaceChoice | undefined {
  const place = stringArg(input, 'place');
  if (place === null) return undefined;
  // A group that was sent along with a personal place is ignored, as this kind has no path.
  if (place === 'personal') return { kind: place };
  if (place !== 'group' && place !== 'new-group') {
    throw refusal(`unknown place ${JSON.stringify(place)} (want personal, group or new-group)`);
  }
  const path = stringArg(input, 'group');
  if (path === null) throw refusal(`place ${place} needs group`);
  return { kind: place, path };
}

const refusal = (why: string) => new ToolError(`workflownew: ${why}`);
