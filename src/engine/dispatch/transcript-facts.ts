import type { ContentBlock } from '../models/types.ts';
import type { TranscriptRecord } from '../sessions/transcript/records.ts';

export const promptOf = (record: TranscriptRecord): string =>
  record.type === 'user' ? record.blocks.map(each => (each.type === 'text' ? each.text : '')).join('\n') : '';

/** The requests that were answered in the conversation. */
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
