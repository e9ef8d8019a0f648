/**
 * Tells a model what the setup tool can do and which arguments it takes. The tuple of action names
 * is the source of the rest: the union type is derived from it, the schema's enum is a copy of it,
 * and the tool looks up a requested action in it. The long description and the parameter texts are
 * written by hand, so a new action also needs its words there. Nothing is enforced at this point;
 * the tool checks mode, confirm and action itself when it runs.
 */
export const setupActions = [
  'init',
  'ci',
  'labels',
  'protect',
  'bootstrap',
  'upgrade',
  'doctor',
  'status',
] as const;
/**
 * With "as const" above, indexing by number gives the union of the literal names; without it this
 * would be plain string. The action table in tool.ts is a Record over this union minus status and
 * doctor, so a new name does not compile until it has an entry there.
 */
export type SetupAction = (typeof setupActions)[number];

/** For the model: what each action promises, and that nothing is written before the user has said yes. */
export const setupDescription = [
  'Set up and maintain a GitLab workflow project.',
  'init ("/workflow init") makes the folder a workflow project as PROJECT-INITIALIZATION.md says: the pack\'s project files, the workflow record, the initialization Issue on GitLab and the seal (BOOTSTRAP.md); apply creates the Issue first, then writes and checks the project files, writes the seal and comments the result on the Issue, which a human closes.',
  'ci ("/workflow setup ci") adds the CI validation job: ".gitlab/ci/workflow.yml" and one include line in ".gitlab-ci.yml"; it needs a bootstrap-complete project.',
  'labels ("/workflow setup labels") creates the taxonomy labels, one agent::<ID> label for each registered agent and validation:passed; it needs a session_agent that the current glab user has registered, and never changes existing labels.',
  'protect ("/workflow setup protect") protects the default branch and develop (Maintainers push and merge, no force push) and allows merges only after a succeeded pipeline and with resolved discussions; nothing is deleted, and the previous state is recorded under ".git/oru/".',
  'bootstrap ("/workflow bootstrap") writes the two seal files, never over an existing file; rebootstrap:true with the human\'s reason replaces them and records the reason.',
  'upgrade ("/workflow upgrade") moves the project to this build\'s pack: only files the user did not change are replaced, new pack files are created, the seal stays, and nothing is committed; it needs a session_agent registered in the record.',
  'doctor ("/workflow doctor") only reads: it checks the project and its GitLab project, without mode or confirmation, and says what is missing and which action fills it.',
  'status ("/workflow status") only reads: the pack, whether the folder is initialized, and the Bootstrap Gate state; verbose:true adds the pack\'s digests.',
  'The folder must be the top of a git work tree with a GitLab remote in which the glab login may develop, with at least one commit and no uncommitted change of a tracked file.',
  'Mode "plan" previews and writes nothing: show the plan to the user and ask. Only after the user\'s explicit yes call mode "apply" with confirm:true, and never otherwise.',
].join(' ');

/**
 * A string parameter without pattern or maxLength: limits such as the project_id pattern or the
 * 500 characters of a reason stand only in the description, so a value that breaks them still fits
 * this schema.
 */
const text = (description: string) => ({ type: 'string', description });
/**
 * A boolean parameter. The tool does not take the text "false" or a missing value for a yes.
 */
const flag = (description: string) => ({ type: 'boolean', description });

/**
 * Only action is required, because status and doctor run without a mode. The schema does not say
 * which parameter belongs to which action; that is left to phrases like "protect only" in the
 * descriptions. So { action: 'ci' } fits the schema, and the tool then refuses it with: unknown
 * mode "".
 */
export const setupParameters = {
  type: 'object',
  properties: {
    action: {
      type: 'string',
      enum: [...setupActions],
      description:
        "init, ci (the CI job and its include line), labels (the GitLab labels) protect (branch protection and merge conditions) bootstrap (the seal files) upgrade (move to this build's pack) doctor (read-only check of the project and GitLab) or status (read-only: pack, initialized or not, Bootstrap Gate)",
    },
    dir: text(
      'the project folder inside the session folder, when the session folder is not the project (e.g. ./<name>); default: the session folder',
    ),
    mode: {
      type: 'string',
      enum: ['plan', 'apply'],
      description: 'plan reads and previews, writes nothing; apply writes and needs confirm:true',
    },
    session_agent: text(
      'your agent ID: four capital letters or digits (the agent::XXXX label); default: workflow.agent_id of .oru/config.local.json, else the ID this GitLab user already has in the project record; if none, the error offers one',
    ),
    project_id: text(
      "the seal's project_id (default: the last part of the GitLab project path, lower-cased); must match ^[a-z0-9][a-z0-9._-]*$",
    ),
    branches: {
      type: 'array',
      items: { type: 'string' },
      description:
        'protect only: branches to protect instead of the default list (the default branch and develop)',
    },
    rebootstrap: flag(
      'bootstrap only: replace existing seal files — only after a human decided so; needs reason',
    ),
    reason: text(
      'bootstrap with rebootstrap only: why the human decided to re-bootstrap (one line, at most 500 characters; recorded in .oru/workflow.json)',
    ),
    verbose: flag("status only: also show the pack's source and digests"),
    confirm: flag('apply only: true after the user has seen the plan and explicitly said yes'),
  },
  required: ['action'],
};
