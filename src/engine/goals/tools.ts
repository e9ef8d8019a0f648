/*
 * Gives the model three tools: one proposes a goal, one reads its state, one proposes its end.
 * None of them decides anything; each hands its input to the session's GoalController and answers
 * with text. The controller is asked for anew at every run, not when the tools are built. All
 * three run inside the same wrapper, which turns a thrown error into the tool's answer, so the
 * checks behind them can simply throw.
 */
import { messageOf } from '../../shared/errors.ts';
import { textOf } from '../../shared/loose-json.ts';
import type { ToolDefinition, ToolInput } from '../tools/types.ts';
import { clipBytes } from './evidence.ts';
import type { GoalController } from './goal.ts';

/** What these do is no work on the goal. */
export const isGoalTool = (name: string): boolean =>
  ['propose_goal', 'get_goal', 'update_goal'].includes(name);

/** `goal` gives the session's own when a tool runs. */
export function goalTools(goal: () => Promise<GoalController>): ToolDefinition[] {
  /** A rule that a call breaks is an ordinary answer: the model reads it and goes on. */
  const answering =
    (work: (goal: GoalController, input: ToolInput) => Promise<string>) => async (input: ToolInput) => {
      try {
        // The await before work matters: a bare return would hand the promise out of the try, and
        // a rejected one would miss the catch. Fetching the controller lies inside as well, so its
        // failure is also answered.
        return await work(await goal(), input);
      } catch (error) {
        // Only the message reaches the model, which is why the errors in proposals.ts are worded
        // as advice and begin with the tool's name.
        return messageOf(error);
      }
    };
  return [
    {
      name: 'propose_goal',
      description:
        'Propose a session Goal for human approval. Requires user interaction — the goal is armed only when the user ' +
        'approves, never automatically. The objective is one line, at most 1500 characters.',
      parameters: {
        type: 'object',
        properties: {
          objective: { type: 'string', description: 'one-line objective, at most 1500 characters' },
        },
        required: ['objective'],
      },
      parallelSafe: false,
      // Clipped to 120 bytes, since the objective comes from the model and may be far longer than
      // a summary should be. This touches only the summary, not what is proposed.
      summary: ({ objective }) => clipBytes(textOf(objective), 120),
      run: answering(async (current, { objective }) => {
        // A refusal thrown here skips the text below, so the model never reads that a proposal was
        // recorded when it was not.
        current.propose(textOf(objective));
        return (
          'Goal proposal recorded. The user must approve it — an autonomous loop never starts without explicit human ' +
          'approval. Finish the turn with a one-sentence confirmation; do not start working on the objective.'
        );
      }),
    },
    {
      name: 'get_goal',
      description:
        'Read the authoritative Goal state and evidence catalog. Use quietly: do not report that you called this tool.',
      parameters: { type: 'object', properties: { view: { type: 'string', enum: ['summary', 'full'] } } },
      parallelSafe: false,
      summary: () => '',
      run: answering(current => current.stateJson()),
    },
    {
      name: 'update_goal',
      description:
        'Propose a terminal status (complete or blocked) for the active Goal, citing evidence record uuids from ' +
        'get_goal. The proposal is verified independently at the end of the turn — do not tell the user the Goal is ' +
        'complete or blocked.',
      parameters: {
        type: 'object',
        properties: {
          status: { type: 'string', enum: ['complete', 'blocked'] },
          reason: { type: 'string', description: 'why, at most 8000 characters' },
          evidenceRefs: {
            type: 'array',
            items: { type: 'string' },
            description: 'cited catalog uuids, min 1 max 100, unique',
          },
          blockerKind: { type: 'string', enum: ['authority', 'external', 'repeated', 'infeasible'] },
        },
        required: ['status', 'reason', 'evidenceRefs'],
      },
      parallelSafe: false,
      summary: ({ status }) => textOf(status),
      run: answering(async (current, { status, reason, evidenceRefs, blockerKind }) => {
        // The schema asks for strings, but the input is checked again: a, 5, b becomes a, b, and
        // something that is no array becomes an empty list. The empty list is then turned down by
        // proposedEnd for want of evidence.
        const refs = Array.isArray(evidenceRefs) ? evidenceRefs.filter(ref => typeof ref === 'string') : [];
        // Awaited so that a broken rule comes back as the answer in place of the confirmation
        // below. The end is only queued by this; the goal's status changes once the verifier has
        // agreed.
        await current.update({
          status: textOf(status),
          reason: textOf(reason),
          evidenceRefs: refs,
          blockerKind: textOf(blockerKind),
        });
        return (
          'Terminal proposal recorded and queued for independent verification. End the turn now without announcing ' +
          'the outcome — the verifier decides.'
        );
      }),
    },
  ];
}
