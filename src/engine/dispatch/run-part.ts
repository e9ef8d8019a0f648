import type { RunPart } from '../runs/parts.ts';
import type { DispatchClient } from './client.ts';
import { workgroupSendTool } from './groups/group-send-tool.ts';

export type DispatchPartDeps = {
  client: DispatchClient;
  isDevSpaceTool(tool: string): boolean;
  /** A hook will not have the prompt in the session. */
  blocked(sessionId: string, prompt: string, why: string): void;
  /** The session has given up what others had asked for with these prompts. */
  notDone(sessionId: string, prompts: string[], why: string): void;
};

/** What sessions have to do with each other while one of them runs. */
export const dispatchPart = ({ client, isDevSpaceTool, blocked, notDone }: DispatchPartDeps): RunPart => ({
  tools: (_folder, run) =>
    client.sendTool === null ? [] : [workgroupSendTool(client.sends, run?.session.meta.id ?? null)],
  join: run => {
    const { id, cwd, forked_from: forkedFrom } = run.session.meta;
    const { sends } = client;
    client.runBegins({ id, cwd, ...(forkedFrom ? { forkedFrom } : {}) });
    return {
      beforePrompt: ({ prompt, queued = [] }) => client.books.of(id).runStarts([prompt, ...queued]),
      refuses: async ({ name, input }) =>
        (isDevSpaceTool(name) ? await sends.guardDevSpace(id) : null) ??
        (await sends.guardSend(id, name, input)),
      allows: ({ name, input }) => sends.allowReply(id, name, input) || sends.allowGroupSend(id, name, input),
      promptBlocked: (prompt, why) => blocked(id, prompt, why),
      afterResult: ({ reason, error, refused }) => {
        // Another run takes up what this one has begun.
        if (refused || run.unsent) return;
        const left = client.books.of(id).leaveBegun();
        const isStopped = reason === 'success' || reason === 'interrupted';
        // Where the user types, he sees what went wrong and can go on.
        if (!isStopped && run.parts.mustGoOn()) notDone(id, left, `못 했습니다: ${error}`);
      },
      afterDone: () => client.runEnded(id),
    };
  },
});
