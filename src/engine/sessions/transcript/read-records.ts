import type { TranscriptRecord } from './records.ts';

/**
 * Passes on the records of a transcript once a model has answered what the user wrote in them. Until then it may go back
 * to him, however its run has ended, and what he has back is for nobody: no other model hears of it beside the
 * conversation.
 */
export class ReadRecords {
  private held: TranscriptRecord[] = [];

  add(record: TranscriptRecord): TranscriptRecord[] {
    if (record.type === 'withdrawn') {
      this.held = this.held.flatMap(held => without(held, record.prompts));
      return [];
    }
    const waits = isPrompt(record) || (this.held.length > 0 && record.type !== 'assistant');
    if (!waits && this.held.length === 0) return [record];
    this.held.push(record);
    return waits ? [] : this.held.splice(0);
  }
}

const isPrompt = (record: TranscriptRecord): boolean =>
  record.type === 'user' && !record.blocks.some(({ type }) => type === 'tool_result');

/** A compaction takes along what waits. */
function without(record: TranscriptRecord, prompts: readonly string[]): TranscriptRecord[] {
  if (record.type !== 'compact') return prompts.includes(record.uuid) ? [] : [record];
  const messages = record.compact_messages.filter(({ id }) => !id || !prompts.includes(id));
  return [{ ...record, compact_messages: messages }];
}

export async function* readRecords(records: AsyncIterable<TranscriptRecord>) {
  const read = new ReadRecords();
  for await (const record of records) yield* read.add(record);
}
