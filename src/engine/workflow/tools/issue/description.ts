/*
 * Holds the text and the input schema from which a model learns how to call the Issue tool. The
 * prose sets the order of work: plan first, show the result to the user, then publish with the
 * same inputs, with close_plan and close as the matching pair. The schema names the inputs and
 * says, for those tied to certain modes, which modes take them. Both are plain data and enforce
 * neither the order nor the user's yes, so the code that runs the tool has to hold those rules
 * itself.
 */
import { workflowDirParameter } from '../folder.ts';

/**
 * Each array element becomes one line, because the elements are joined with a newline. A `+`
 * inside an element only wraps long source text, so the space between two pieces has to stand in
 * one of them. The mode and input names quoted here repeat those of the schema below and have to
 * change together with it.
 */
export const description = [
  "Read, comment on, publish and close the Issues of this oru workflow project through the project's GitLab " +
    'login. Use it instead of glab issue view, glab issue note and glab api calls on issues.',
  '"read" only reads: title, state, labels, workflow.state and owner of the contract, the body, and with ' +
    'notes:true the comments. "note" adds a comment and reads it back.',
  'An edit of a published Issue is the next revision of its contract: semantic_revision one higher, ' +
    'predecessor_revision the current one, revision_kind "amendment" (a new Issue: "baseline"), ' +
    'contract_metadata.status "effective" (a new Issue: "candidate").',
  "The keys of the fields document are exactly the field names of the pack's template for the issue type; " +
    'WorkflowShow lists them (mode "show", kind "template", the type as id, toc:true). Each value is one Markdown string (a list is lines that ' +
    'begin with "- "), never a JSON array or object.',
  '"plan" drafts the body from the contract JSON and the fields document that you wrote, runs the validators and ' +
    'every check of a publish, and returns title, preview and body without writing: show them to the user. ' +
    '"close_plan" checks and previews a close without writing; only an Issue whose contract says workflow.state done ' +
    'or cancelled closes.',
  '"publish" (the inputs of the plan and confirm:true) writes and reads back; "close" (issue, confirm:true, and a ' +
    'message if wanted) closes. Call them only after the user has seen the plan and said yes.',
  'Not available: a plan that needs a lifecycle audit record comment (a change to blocked), resuming a blocked Issue, ' +
    'and completion-reconciliation. Say so: nothing else here does it. Keep the state and leave a note for whoever goes on.',
].join('\n');

/**
 * Builds the schema of a string input, so the path and text inputs differ in nothing but their
 * description.
 */
const text = (description: string) => ({ type: 'string', description });

/**
 * Only mode is required, because what else is needed depends on it: plan takes two paths, while
 * read takes an Issue number and no path. Those conditions stand in the descriptions alone, so a
 * bare {"mode":"plan"} still satisfies this schema.
 */
export const parameters = {
  type: 'object',
  properties: {
    dir: workflowDirParameter,
    mode: {
      type: 'string',
      enum: ['plan', 'publish', 'read', 'note', 'close_plan', 'close'],
      description:
        "plan drafts, validates and previews, writing nothing; publish writes (needs confirm:true after the user's explicit yes); read reads an Issue; note adds a comment; close_plan checks and previews a close; close closes (needs confirm:true)",
    },
    contract: text('path of the Issue Contract JSON the model wrote (plan, publish)'),
    fields: text(
      'path of the authoring document {"issue_type": ..., "fields": {...}} (plan, publish): the keys are exactly the template\'s field names (WorkflowShow with toc lists them) and every value is one Markdown string, not an array',
    ),
    issue: {
      type: 'integer',
      description:
        'plan/publish: edit this Issue number instead of creating a new one; read, note, close_plan, close: the Issue',
    },
    notes: { type: 'boolean', description: 'read only: also return the comments' },
    message: text('note: the comment text; close_plan/close: an optional comment added before closing'),
    confirm: {
      type: 'boolean',
      description:
        'publish and close only: true after the user has seen the plan and explicitly said yes in the conversation',
    },
    completion_mr: {
      type: 'integer',
      description:
        'completion-reconciliation of an existing Issue (with issue and human_approval): the merged MR that closes it',
    },
    human_approval: text(
      "completion-reconciliation: the user's own words approving the completion, quoted exactly",
    ),
  },
  required: ['mode'],
};
