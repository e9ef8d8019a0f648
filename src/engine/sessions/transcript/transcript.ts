import type { PlainRecord } from '../../../shared/checks.ts';
import type { ContentBlock, ModelMessage, ToolResultBlock } from '../../models/types.ts';
import type { StoredMessage, TranscriptRecord } from './records.ts';

export const interruptedText = 'interrupted before completion';

/** The model conversation that a transcript holds, ready to be continued, without these records. */
export function rebuildMessages(records: TranscriptRecord[], without: string[] = []): ModelMessage[] {
  let messages: ModelMessage[] = [];
  const ended = new Map<string, ToolResultBlock>();
  const withdrawn = new Set(without);
  for (const record of records) {
    if (record.type === 'withdrawn') for (const uuid of record.prompts) withdrawn.add(uuid);
  }
  for (const record of records) {
    if (record.type === 'user' || record.type === 'assistant') {
      if (!withdrawn.has(record.uuid)) addMessage(messages, { role: record.type, blocks: record.blocks });
    } else if (record.type === 'compact') {
      messages = [];
      for (const message of record.compact_messages) addMessage(messages, message);
    } else if (record.type === 'call_ended') ended.set(record.result.tool_use_id, record.result);
  }
  return closeDanglingToolCalls(messages, ended);
}

function addMessage(messages: ModelMessage[], { role, blocks }: StoredMessage) {
  const content = keptContent(blocks);
  if (content.length > 0) messages.push({ role, content });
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
    // A model, or at least its service, has read them.
    else if (['assistant', 'compact', 'result', 'withdrawn'].includes(record.type)) waiting = [];
  }
  return [...new Set(waiting)];
}

export function messageRecord(message: ModelMessage): StoredMessage {
  return { role: message.role, blocks: message.content };
}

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
