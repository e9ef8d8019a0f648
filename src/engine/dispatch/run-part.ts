import { firstCodePoints } from '../../shared/text/code-points.ts';
import { joinedText } from '../models/protocols/chat-protocol.ts';
import type { ContentBlock } from '../models/types.ts';
import type { LoopOutcome } from '../runs/loop.ts';
import type { RunPart } from '../runs/parts.ts';
import type { RunState } from '../runs/run-state.ts';
import type { DispatchClient } from './client.ts';
import { workgroupSendTool } from './groups/group-send-tool.ts';
import type { RequestEvent, TakenRequest } from './taken-requests.ts';

export type DispatchPartDeps = {
  client: DispatchClient;
  isDevSpaceTool(tool: string): boolean;
  /** The program ends. */
  isEnding(): boolean;
};

const mostWords = 500;

/** What whoever has asked hears when a run has ended without an answer to him. */
export function unansweredText(lastWords: ContentBlock[] = []): string {
  const words = firstCodePoints(joinedText(lastWords).trim(), mostWords) || '없음';
  return `일은 끝냈지만 답을 보내지 않았습니다. 마지막에 한 말: ${words}`;
}

/** What the end of a run is for the requests that it has worked on. */
function endOf({ session }: RunState, { reason, error }: LoopOutcome, isSeen: boolean): RequestEvent {
  if (reason === 'interrupted' || (isSeen && reason !== 'success')) return { type: 'stopped' };
  if (isSeen) return { type: 'ended' };
  if (reason !== 'success') return { type: 'failed', why: `못 했습니다: ${error}` };
  const words = session.messages.findLast(({ role }) => role === 'assistant')?.content;
  return { type: 'ended', why: unansweredText(words) };
}

/** It stands in the conversation. What waits for others goes on with their answers, whatever a run comes to. */
const isAtWork = ({ state, parts }: TakenRequest) =>
  (state === 'begun' || state === 'unsent') && parts.length === 0;

/** What sessions have to do with each other while one of them runs. */
export const dispatchPart = ({ client, isDevSpaceTool, isEnding }: DispatchPartDeps): RunPart => ({
  tools: (_folder, run) =>
    client.sendTool === null ? [] : [workgroupSendTool(client.sends, run?.session.meta.id ?? null)],
  join: run => {
    const { meta } = run.session;
    const { id, cwd, forked_from: forkedFrom } = meta;
    const { sends, taken } = client;
    client.runBegins({ id, cwd, ...(forkedFrom ? { forkedFrom } : {}) });
    let isTyped = false;
    let typed = 0;
    return {
      beforePrompt: ({ unasked }) => {
        isTyped = !unasked || unasked === 'phone';
        client.books.of(id).chainHop = 0;
      },
      // It may go on with what was begun in another run.
      afterPrompt: () => {
        const begun = run.parts.mustGoOn() ? taken.of(id).filter(isAtWork) : [];
        for (const { hop } of begun) client.books.of(id).raiseHop(hop);
        typed = run.typed.length;
      },
      // What the user adds to a run is new work, too.
      beforeTurn: () => {
        if (run.typed.length > typed) client.books.of(id).chainHop = 0;
        typed = run.typed.length;
        return null;
      },
      refuses: async ({ name, input }) => {
        const refusal = isDevSpaceTool(name) ? await sends.guardDevSpace(id) : null;
        return refusal ?? sends.guardSend(id, name, input);
      },
      allows: ({ name, input }) => sends.allowReply(id, name, input) || sends.allowGroupSend(id, name, input),
      promptBlocked: (text, reason) => {
        const blocked = taken.waitingIn(id, text);
        const why = `받은 세션의 hook이 막았습니다: ${reason}`;
        taken.step(id, { type: 'failed', why }, request => blocked.includes(request));
      },
      afterResult: outcome => {
        // Another run takes up what this one has begun.
        if (outcome.refused || run.unsent) return;
        // So does the next start of the program.
        if (outcome.reason === 'interrupted' && (meta.cut_off || isEnding())) return;
        // Where the user types, he sees what went wrong and can go on.
        const isSeen = !run.parts.mustGoOn() && (isTyped || run.typed.length > 0);
        taken.step(id, endOf(run, outcome, isSeen), isAtWork);
        taken.step(id, { type: 'rests' });
      },
      afterDone: () => client.runEnded(id),
    };
  },
});
