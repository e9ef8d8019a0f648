import { firstCodePoints } from '../../shared/text/code-points.ts';
import { joinedText } from '../models/protocols/chat-protocol.ts';
import type { ModelMessage } from '../models/types.ts';
import type { RunPart } from '../runs/parts.ts';
import type { DispatchClient } from './client.ts';
import { workgroupSendTool } from './groups/group-send-tool.ts';
import { groupSendTool } from './groups/group-sends.ts';

export type DispatchPartDeps = {
  client: DispatchClient;
  isDevSpaceTool(tool: string): boolean;
  /** A hook will not have the prompt in the session. */
  blocked(sessionId: string, prompt: string, why: string): void;
  /** The session has given up what others had asked for with these prompts. */
  notDone(sessionId: string, prompts: string[], why: string): void;
  /** The session has worked through them, and told nobody what came of it. */
  notAnswered(sessionId: string, prompts: string[], lastWords: string): void;
};

const mostWords = 500;

function lastWordsIn(messages: readonly ModelMessage[]): string {
  const answer = messages.findLast(({ role }) => role === 'assistant')?.content ?? [];
  return firstCodePoints(joinedText(answer).trim(), mostWords);
}

/** What sessions have to do with each other while one of them runs. */
export const dispatchPart = ({
  client,
  isDevSpaceTool,
  blocked,
  notDone,
  notAnswered,
}: DispatchPartDeps): RunPart => ({
  tools: (_folder, run) =>
    client.sendTool === null ? [] : [workgroupSendTool(client.sends, run?.session.meta.id ?? null)],
  join: run => {
    const { id, cwd, forked_from: forkedFrom } = run.session.meta;
    const { sends } = client;
    let hasSent = false;
    client.runBegins({ id, cwd, ...(forkedFrom ? { forkedFrom } : {}) });
    return {
      beforePrompt: ({ prompt, queued = [] }) =>
        client.books.of(id).runStarts([prompt, ...queued.map(({ text }) => text)]),
      refuses: async ({ name, input }) => {
        const refusal = isDevSpaceTool(name) ? await sends.guardDevSpace(id) : null;
        return refusal ?? sends.guardSend(id, name, input);
      },
      allows: ({ name, input }) => sends.allowReply(id, name, input) || sends.allowGroupSend(id, name, input),
      // A message that did not go out tells nobody anything.
      toolEnded: ({ name }, { is_error }) => {
        hasSent ||= !is_error && (name === groupSendTool || name === client.sendTool);
      },
      promptBlocked: (prompt, why) => blocked(id, prompt, why),
      afterResult: ({ reason, error, refused }) => {
        // Another run takes up what this one has begun.
        if (refused || run.unsent) return;
        const left = client.books.of(id).leaveBegun();
        // Where the user types, he sees what went wrong and can go on.
        if (reason === 'interrupted' || !run.parts.mustGoOn()) return;
        if (reason !== 'success') notDone(id, left, `못 했습니다: ${error}`);
        else if (!hasSent) notAnswered(id, left, lastWordsIn(run.session.messages));
      },
      afterDone: () => client.runEnded(id),
    };
  },
});
