import { chainLimit } from '../../shared/dispatch/workgroups.ts';
import { parseRecord, textIn } from '../../shared/loose-json.ts';
import type { ContentBlock } from '../models/types.ts';
import type { TranscriptRecord } from '../sessions/transcript/records.ts';
import type { DispatchAddress } from './groups/messages.ts';
import { markOf, replyCall } from './groups/prompts.ts';
import { openedMessage, type TakenRequest, takenRequest } from './taken-requests.ts';

// Earlier versions knew what a session has taken over by the sentences of its prompts, as they were then.

const requests =
  /^<(dispatch|orchestrator)-request id=.* kind="(\w+)" .*>\n[\s\S]*?^<\/\1-request>\n\n(?:As the orchestrator .*\n)?.*/gm;
const partIn = (text: string, part: RegExp): string => part.exec(text)?.[1] ?? '';

/** What a session has taken over with this prompt. */
export const takenIn = (prompt: string): TakenRequest[] =>
  [...prompt.matchAll(requests)].flatMap(([text, tag, kind = '']) => {
    const lines = text.split('\n');
    // Its user has opened it, and sent it on with words of his own.
    const isOpened = lines[2]!.startsWith('To answer it, call dispatch_send ');
    const how = lines.at(isOpened ? 2 : -1)!;
    const id = partIn(how, /reply_to "([\w.-]+)"/);
    const to = parseRecord(partIn(how, /\bto (\{[^{}]*\})/));
    if (id === '' || !to) return [];
    if (isOpened) return [openedMessage(to)];
    const message = { id, kind, title: partIn(text, /^title: (.*)/m) };
    const hop = Number(partIn(how, /\bhop(?: |":)(\d+)/) || (to.kind === 'session' ? 0 : chainLimit));
    if (tag === 'orchestrator') {
      const input = { to, kind: 'reply', reply_to: id, hop };
      return [takenRequest(message, { prompt: text, hop, answer: { tool: 'orch_send', input } })];
    }
    const mark = to.kind === 'session' ? undefined : markOf(textIn(to, 'workgroup_id'), hop);
    const answer = replyCall(id, to as DispatchAddress, mark);
    return [takenRequest(message, { prompt: text, hop, answer })];
  });

export const promptOf = (record: TranscriptRecord): string =>
  record.type === 'user' ? record.blocks.map(each => (each.type === 'text' ? each.text : '')).join('\n') : '';

/** What stands in the conversation. Only what the last run has not answered may still be worked on. */
export function begunBefore(records: readonly TranscriptRecord[], isCutOff: boolean): TakenRequest[] {
  const ends = records.flatMap(({ type }, at) => (type === 'result' ? [at] : []));
  // A member that was ended in the middle of its work has written down an end.
  const last = ends.at(isCutOff ? -2 : -1) ?? -1;
  const answers = records.slice(last + 1).flatMap(each => (each.type === 'assistant' ? each.blocks : []));
  const isAnswered = (id: string) =>
    answers.some(each => each.type === 'tool_use' && each.input.reply_to === id);
  const found = records.flatMap((record, at) =>
    takenIn(promptOf(record)).map((request): TakenRequest => {
      const isBegun = at > last && request.id !== '' && !isAnswered(request.id);
      return { ...request, state: isBegun ? 'begun' : 'answered' };
    }),
  );
  // Some stand there twice.
  return [...new Map(found.map(request => [JSON.stringify(request.answer.input), request])).values()];
}

/** What has been answered in the conversation: an earlier version may have had the session meanwhile. */
export function answeredIn(records: readonly TranscriptRecord[]): Set<unknown> {
  const blocks = records.flatMap(each =>
    each.type === 'user' || each.type === 'assistant' ? each.blocks : [],
  );
  const sent = new Set(
    blocks.flatMap(each => (each.type === 'tool_result' && !each.is_error ? each.tool_use_id : [])),
  );
  return new Set(
    blocks.flatMap(each => (each.type === 'tool_use' && sent.has(each.id) ? each.input.reply_to : [])),
  );
}

/** The last answer of a run that has ended well; null when the last one has not. */
export function lastWordsOf(records: readonly TranscriptRecord[]): ContentBlock[] | null {
  const last = records.findLast(({ type }) => type === 'result' || type === 'user');
  if (last?.type !== 'result' || last.result.subtype !== 'success') return null;
  return records.findLast(record => record.type === 'assistant')?.blocks ?? [];
}
