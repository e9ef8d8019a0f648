import type { PlainRecord } from '../../../shared/checks.ts';
import type { ContentBlock, ModelMessage, ToolResultBlock } from '../../models/types.ts';
import type { StoredMessage, TranscriptRecord } from './records.ts';

export const interruptedText = 'interrupted before completion';

/** The model conversation that a transcript holds, ready to be continued, without these records. */
export function rebuildMessages(records: TranscriptRecord[], without: string[] = []): ModelMessage[] {
  let messages: ModelMessage[] = [];
  const ended = new Map<string, ToolResultBlock>();
  const withdrawn = new Set([...without, ...withdrawnIn(records)]);
  for (const record of records) {
    if (record.type === 'user' || record.type === 'assistant') {
      addMessage(messages, { role: record.type, content: record.blocks, id: record.uuid });
    } else if (record.type === 'compact') {
      const before = new Map(messages.map(({ id, content }) => [id, content]));
      messages = [];
      for (const { role, blocks, id, same } of record.compact_messages)
        addMessage(messages, { role, content: (same && before.get(id)) || blocks, id });
    } else if (record.type === 'call_ended') ended.set(record.result.tool_use_id, record.result);
  }
  messages = messages.filter(({ id }) => !withdrawn.has(id!));
  return closeDanglingToolCalls(messages, ended);
}

const withdrawnIn = (records: TranscriptRecord[]): string[] =>
  records.flatMap(record => (record.type === 'withdrawn' ? record.prompts : []));

/** The uuids of prompts that the user has back, or has if the program ends now. */
export const notHeld = (records: TranscriptRecord[]): ReadonlySet<string> =>
  new Set([...withdrawnIn(records), ...leftWaiting(records)]);

export function addMessage(messages: ModelMessage[], message: ModelMessage): void {
  const content = keptContent(message.content);
  if (content.length > 0) messages.push({ ...message, content });
}

/**
 * What of a message stays in the conversation. Thinking that is not signed goes back with an answer to whom it came
 * from, or to nobody; an answer of nothing else would be an empty one.
 */
export function keptContent(blocks: ContentBlock[]): ContentBlock[] {
  const isSaid = blocks.some(({ type }) => type !== 'thinking');
  return blocks.filter(block => block.type !== 'thinking' || block.signature || (isSaid && block.from));
}

/**
 * Answers every tool call that the message after it leaves open, wherever it stands: no service takes
 * a call without its result in the very next message. `ended` are results of calls that did come to their end.
 */
export function closeDanglingToolCalls(
  messages: ModelMessage[],
  ended: ReadonlyMap<string, ToolResultBlock> = new Map(),
): ModelMessage[] {
  const closed: ModelMessage[] = [];
  for (const [index, message] of messages.entries()) {
    const before = messages[index - 1];
    const open = before ? openCalls(before, message, ended) : [];
    if (open.length === 0) closed.push(message);
    else if (message.role === 'user' && message.content.some(block => block.type === 'tool_result')) {
      closed.push({ role: 'user', content: [...open, ...message.content] });
    } else {
      closed.push({ role: 'user', content: open }, message);
    }
  }
  const last = messages.at(-1);
  const open = last ? openCalls(last, null, ended) : [];
  if (open.length > 0) closed.push({ role: 'user', content: open });
  return closed;
}

function openCalls(
  message: ModelMessage,
  next: ModelMessage | null,
  ended: ReadonlyMap<string, ToolResultBlock>,
): ToolResultBlock[] {
  if (message.role !== 'assistant') return [];
  const answered = new Set(
    next?.role === 'user'
      ? next.content.map(block => (block.type === 'tool_result' ? block.tool_use_id : null))
      : [],
  );
  return message.content
    .filter(block => block.type === 'tool_use')
    .filter(call => !answered.has(call.id))
    .map(
      call =>
        ended.get(call.id) ?? {
          type: 'tool_result',
          tool_use_id: call.id,
          content: interruptedText,
          is_error: true,
        },
    );
}

/** The uuids of the prompts that still waited for their service when the program ended. */
export function leftWaiting(records: TranscriptRecord[]): string[] {
  let waiting: string[] = [];
  for (const record of records) {
    if (record.type === 'result' && record.result?.unsent) waiting.push(...record.result.unsent);
    else if (record.type === 'withdrawn') waiting = waiting.filter(id => !record.prompts.includes(id));
    else if (record.type === 'compact')
      waiting = waiting.filter(id => record.compact_messages.some(message => message.id === id));
    // A model, or at least its service, has read them.
    else if (record.type === 'assistant' || record.type === 'result') waiting = [];
  }
  return [...new Set(waiting)];
}

/** A message after a compaction. Pictures are not written again: a few photos would soon fill the disk. */
export function compactedRecord(message: ModelMessage, before: readonly ModelMessage[]): StoredMessage {
  const { role, content, id } = message;
  const blocks = content.filter(({ type }) => type !== 'image');
  const isSame = id !== undefined && blocks.length < content.length && before.includes(message);
  return isSame ? { role, blocks, id, same: true } : { role, blocks: content, id };
}

export const entryOf = ({ role, content, id }: ModelMessage) => ({ type: role, blocks: content, uuid: id });

/** The context size of the last model call, and the first message that came after its run. */
export type LastCall = {
  tokens: number;
  from: number;
  /** The service said that the conversation fills its window. */
  full?: true;
};

export function lastCallMark(records: TranscriptRecord[]): LastCall | null {
  let mark: { position: number; tokens: number } | null = null;
  for (const [position, record] of records.entries()) {
    if (record.type === 'compact') mark = null;
    if (record.type !== 'result') continue;
    const tokens = record.result?.last_call_tokens;
    if (Number.isInteger(tokens) && tokens! > 0) mark = { position, tokens: tokens! };
  }
  if (!mark) return null;
  return { tokens: mark.tokens, from: rebuildMessages(records.slice(0, mark.position + 1)).length };
}

function lastName(records: TranscriptRecord[], type: 'persona' | 'dispatch_name'): string | null {
  const record = records.findLast(candidate => candidate.type === type);
  const name = (record as { payload?: PlainRecord } | undefined)?.payload?.name;
  return typeof name === 'string' ? name : null;
}

export const personaOf = (records: TranscriptRecord[]): string => lastName(records, 'persona') ?? '';

export const dispatchNameOf = (records: TranscriptRecord[]): string | null =>
  lastName(records, 'dispatch_name');
