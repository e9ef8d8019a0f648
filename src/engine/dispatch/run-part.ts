import { firstCodePoints } from '../../shared/text/code-points.ts';
import { isReceivedTask, orchestratorTurnTitle } from '../../shared/text/request-fence.ts';
import { promptStoppedText, stopHookPrefix } from '../hooks/run-parts.ts';
import { joinedText } from '../models/protocols/chat-protocol.ts';
import type { ModelMessage } from '../models/types.ts';
import type { LoopOutcome } from '../runs/loop.ts';
import type { RunPart } from '../runs/parts.ts';
import type { SessionState } from '../sessions/state.ts';
import { diagnosticsPrefix, summaryPrefix } from '../sessions/view/view-items.ts';
import { unread } from '../sessions/withdraw.ts';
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

const passOnText = '이 일을 기다리는 쪽이 있으면 그렇게 전하세요';
export const cutOffText = '일하던 도중에 끊겼고, 그 뒤로 답을 보내지 않았습니다';
/** Whoever quits has not said that the work is over. */
const cutOffInUseText = `일하던 도중에 끊겼고, 그 세션은 그 뒤로 사용자가 쓰고 있습니다. 다시 부탁하기 전에 사용자에게 물어보세요. ${passOnText}`;
/** A model reads it that is told to go on: it would begin anew what the user has just stopped. */
const usersText = `실행이 답 없이 끝났고, 그 세션은 이제 사용자가 직접 보고 있습니다. 같은 일을 다시 부탁하지도, 대신 하지도 마세요. 답이 나오면 따로 옵니다. ${passOnText}`;
export const unansweredText = '실행은 끝났지만 답을 보내지 않았습니다';

/** What hooks and language servers have found, and what was said before. */
const foundHere = [stopHookPrefix, diagnosticsPrefix, summaryPrefix];

/**
 * Others have asked for it, or it has come up by itself. What a loop or a goal says is the user's, and he may have begun
 * the task in the background that reports.
 */
function isOthers({ content }: ModelMessage): boolean {
  const text = joinedText(content);
  if (text === '' || foundHere.some(start => text.startsWith(start))) return true;
  return isReceivedTask(text) && !text.startsWith(orchestratorTurnTitle);
}

/** An answer may be empty, and what stands before it was said to somebody else. */
function lastWordsIn({ messages }: SessionState): string {
  const last = messages.at(-1);
  return last?.role === 'assistant' ? firstCodePoints(joinedText(last.content).trim(), mostWords) : '';
}

/** What the end of a run is for the requests that it has worked on. */
function endOf({ reason, error }: LoopOutcome, isSeen: boolean, lastWords: string): RequestEvent {
  if (isSeen || reason === 'interrupted') return { type: 'ended', why: usersText };
  if (reason !== 'success') return { type: 'failed', why: `못 했습니다: ${error}` };
  return { type: 'ended', why: `${unansweredText}${lastWords && `. 마지막에 한 말: ${lastWords}`}` };
}

/** It stands in the conversation. What waits for others goes on with their answers, whatever a run comes to. */
const isAtWork = ({ state, parts }: TakenRequest) =>
  (state === 'begun' || state === 'unsent') && parts.length === 0;

const wasCutOff = ({ last }: TakenRequest) => last?.body === cutOffText || last?.body === cutOffInUseText;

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
    /** Nothing has come here but what others have asked for: only then they may hear what the model has said. */
    let isTheirs = true;
    /** What was cut off before is the user's now, too, also if this run is cut off. */
    const markInUse = () => taken.step(id, { type: 'cutOff', why: cutOffInUseText }, wasCutOff);
    return {
      beforePrompt: ({ unasked }) => {
        isTyped = !unasked || unasked === 'phone';
        client.books.of(id).chainHop = 0;
      },
      // It may go on with what was begun in another run.
      afterPrompt: () => {
        if (isTyped) markInUse();
        const begun = run.parts.mustGoOn() ? taken.of(id).filter(isAtWork) : [];
        for (const { hop } of begun) client.books.of(id).raiseHop(hop);
        typed = run.typed.length;
      },
      // What the user adds to a run is new work, too.
      beforeTurn: () => {
        if (run.typed.length > typed) {
          client.books.of(id).chainHop = 0;
          markInUse();
        }
        typed = run.typed.length;
        return null;
      },
      modelCalled: () => {
        // An answer for the user is still to be told him when the run that it began was stopped.
        const users = taken.of(id).filter(request => request.isUsersToo && request.id !== '');
        const isForUser = ({ content }: ModelMessage) =>
          users.some(request => joinedText(content).includes(request.id));
        isTheirs &&= unread(run.session).every(message => isOthers(message) && !isForUser(message));
      },
      refuses: async ({ name, input }) => {
        const refusal = isDevSpaceTool(name) ? await sends.guardDevSpace(id) : null;
        return refusal ?? sends.guardSend(id, name, input);
      },
      allows: ({ name, input }) => sends.allowReply(id, name, input) || sends.allowGroupSend(id, name, input),
      promptBlocked: (text, reason) => {
        // It was not the user who has stopped the hook: the session is given it again.
        if (run.abort.signal.aborted && (meta.cut_off || isEnding())) return;
        const blocked = taken.waitingIn(id, text);
        const who = reason === promptStoppedText ? '받은 세션에서' : '받은 세션의 hook이 막았습니다:';
        const why = `${who} ${reason}`;
        taken.step(id, { type: 'failed', why }, request => blocked.includes(request));
      },
      afterResult: outcome => {
        // Another run takes up what this one has begun, or the next start of the program does.
        const goesOn = outcome.reason === 'interrupted' && (run.sendsNow || meta.cut_off || isEnding());
        if (outcome.refused || run.unsent || goesOn) return;
        const isSeen = !run.parts.mustGoOn() && (isTyped || run.typed.length > 0);
        // He has gone on with what others do a part of now: their answers lead to another end.
        if (isSeen) taken.step(id, { type: 'goes' }, each => each.parts.length > 0 && wasCutOff(each));
        isTheirs &&= !taken.of(id).some(each => each.isUsersToo && isAtWork(each));
        taken.step(id, endOf(outcome, isSeen, isTheirs ? lastWordsIn(run.session) : ''), isAtWork);
        taken.step(id, { type: 'rests', isUsersToo: !isTheirs });
      },
      afterDone: () => client.runEnded(id),
    };
  },
});
