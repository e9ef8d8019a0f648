/*
 * Defines the tool with which a model writes to members of its workgroup, and turns its loose
 * arguments into one call of `GroupSends.workgroupSend`. Choosing the group, the receiver and the
 * hop is left to that method; here arguments are checked and errors put into the form that tools
 * throw.
 */
import { messageOf, ToolError } from '../../../shared/errors.ts';
import { requiredStringArg, stringArg } from '../../tools/arguments.ts';
import type { ToolDefinition } from '../../tools/types.ts';
import { type GroupSends, groupSendTool } from './group-sends.ts';

const text = (description: string) => ({ type: 'string', description });

/** Lets a session of a workgroup write to the others without knowing their addresses. */
export const workgroupSendTool = (sends: GroupSends, sessionId: string | null): ToolDefinition => ({
  name: groupSendTool,
  description:
    "Send a message to the other members of this session's workgroup. to is a member's alias, a role (persona) held " +
    'by one member, or all; title and body are the request. reply_to is the request ID when you answer one: the answer ' +
    "then goes to that request's sender, so leave to out (a to naming another member is refused and nothing is sent; " +
    'for a new request to that member leave reply_to out). group is the group number when the session is in several. ' +
    'The group, the address and the automatic-run mark are filled in. A session in a workgroup cannot use dispatch_send ' +
    'for anything outside its group.',
  parameters: {
    type: 'object',
    properties: {
      to: text('member alias, role, or all (leave it out with reply_to: the reply goes to the sender)'),
      title: text('one-line title'),
      body: text('the message'),
      reply_to: text(
        "the request ID this answers; it goes to that request's sender, so do not name another member in to",
      ),
      group: text('the workgroup number, only when there are several'),
    },
    required: ['title', 'body'],
  },
  parallelSafe: false,
  // Shows arguments that may be absent or of another type, hence the checks; without `to` it reads
  // "(sender)", as for a reply.
  summary: ({ to, title }) =>
    `${groupSendTool} → ${typeof to === 'string' ? to : '(sender)'}: ${typeof title === 'string' ? title : ''}`,
  async run(input) {
    if (sessionId === null) throw new ToolError('no session');
    const [to, replyTo, group] = ['to', 'reply_to', 'group'].map(key => stringArg(input, key));
    const title = requiredStringArg(input, 'title');
    const body = requiredStringArg(input, 'body');
    // Empty values are left out, not passed on: `workgroupSend` treats a message as a reply only
    // if `replyTo` is there.
    const given = { ...(to ? { to } : {}), ...(replyTo ? { replyTo } : {}), ...(group ? { group } : {}) };
    try {
      // The await is needed: a promise returned bare would reject outside this try and skip the
      // conversion below.
      return await sends.workgroupSend(sessionId, { title, body, ...given });
    } catch (error) {
      // The message is kept because it tells the model what to change, such as an unknown alias.
      throw error instanceof ToolError ? error : new ToolError(messageOf(error), { cause: error });
    }
  },
});
