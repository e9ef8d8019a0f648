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

/** The last run has; whose words its answer holds, nobody knows any more. */
export function hasEndedWell(records: readonly TranscriptRecord[]): boolean {
  const last = records.findLast(({ type }) => type === 'result' || type === 'user');
  return last?.type === 'result' && last.result.subtype === 'success';
}
