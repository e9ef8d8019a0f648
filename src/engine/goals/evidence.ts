import { cutUtf8 } from '../../node/cut-utf8.ts';
import { bothEnds } from '../../shared/text/output-ends.ts';
import type { ContentBlock } from '../models/types.ts';
import type { TranscriptRecord } from '../sessions/transcript/records.ts';

export type ProofKind = 'external_fact' | 'user_input' | 'delivered_output';
export type EvidenceEntry = { uuid: string; proofKind: ProofKind; preview: string };

export type Records = AsyncIterable<TranscriptRecord>;

const clipped = '…[clipped]';
const previewBytes = 80;

/** The text, or its beginning of at most so many bytes and what says that it was cut. */
export function clipBytes(text: string, limit: number, suffix = '…'): string {
  // No character takes more than three bytes a unit.
  if (text.length * 3 <= limit) return text;
  const bytes = Buffer.from(text);
  return bytes.length <= limit ? text : cutUtf8(bytes, limit) + suffix;
}

const blocksOf = (record: TranscriptRecord): ContentBlock[] =>
  (record.type === 'user' || record.type === 'assistant') && Array.isArray(record.blocks)
    ? record.blocks
    : [];

const contentOf = (content: unknown): string =>
  typeof content === 'string' ? content : (JSON.stringify(content) ?? '');

/** What came of a command stands at the end of its result. */
const resultEnds = (content: unknown, most: number): string =>
  bothEnds(contentOf(content), most, () => clipped);

/** A record on lines of its own: none that a result holds looks like the beginning of another. */
const recordLines = (text: string): string => `${text.replaceAll('\n', '\n  ')}\n`;

/** What a record can prove; null for one that proves nothing. */
export function proofKind(record: TranscriptRecord): ProofKind | null {
  const blocks = blocksOf(record);
  if (record.type === 'user') {
    if (blocks.some(({ type }) => type === 'tool_result')) return 'external_fact';
    return blocks[0]?.type === 'text' ? 'user_input' : null;
  }
  return blocks.some(({ type }) => type === 'text') ? 'delivered_output' : null;
}

function evidencePreview(record: TranscriptRecord): string {
  let preview = '';
  for (const block of blocksOf(record)) {
    if (Buffer.byteLength(preview) >= previewBytes) break;
    if (block.type === 'text') preview += clipBytes(block.text, previewBytes);
    else if (block.type === 'tool_result') {
      preview += `[tool_result] ${clipBytes(contentOf(block.content), previewBytes)}`;
    }
  }
  return preview;
}

function renderGoalRecord(record: TranscriptRecord): string {
  const spoken = record.type === 'user' || record.type === 'assistant';
  let text = `[${record.type}] ${spoken ? `${record.type}: ` : ''}`;
  for (const block of blocksOf(record)) {
    if (block.type === 'text') text += `${clipBytes(block.text, 2_000, clipped)} `;
    else if (block.type === 'tool_use') {
      text += `[tool_use ${block.name} input=${clipBytes(JSON.stringify(block.input), 1_000, clipped)}] `;
    } else if (block.type === 'tool_result') {
      text += `[tool_result ${resultEnds(block.content, 2_000)}] `;
    }
  }
  if (record.type === 'result') {
    text += `[result subtype=${record.result?.subtype} turns=${record.result?.num_turns}]`;
  }
  return recordLines(text);
}

function renderEvidence(record: TranscriptRecord): string {
  let text = `[${record.uuid}|${record.type}|proof=${proofKind(record) ?? 'metadata'}] `;
  for (const block of blocksOf(record)) {
    if (block.type === 'text') text += `${clipBytes(block.text, 800, clipped)} `;
    else if (block.type === 'tool_result') {
      text += `[tool_result] ${resultEnds(block.content, 1_200)} `;
    } else if (block.type === 'tool_use') text += `[tool_use ${block.name}] `;
  }
  return recordLines(text);
}

/** The newest records that fit, and of a larger one the beginning. */
export async function transcriptWindow(records: Records, budget: number): Promise<string> {
  const taken: { text: string; bytes: number }[] = [];
  let total = 0;
  for await (const record of records) {
    // Its result stands in the message with all results of the answer, too.
    if (['call_ended', 'file_seen', 'said', 'called', 'start_said'].includes(record.type)) continue;
    const text = renderGoalRecord(record);
    const bytes = Buffer.byteLength(text);
    taken.push({ text, bytes });
    total += bytes;
    while (total > budget && taken.length > 1) total -= taken.shift()!.bytes;
  }
  return clipBytes(taken.map(({ text }) => text).join(''), budget, '');
}

/** The cited records, in the order of the transcript. */
export async function goalEvidence(records: Records, cited: string[], budget: number): Promise<string> {
  const wanted = new Set(cited);
  let text = '';
  for await (const record of records) {
    if (!wanted.has(record.uuid)) continue;
    text += renderEvidence(record);
    if (Buffer.byteLength(text) > budget) break;
  }
  return clipBytes(text, budget, '');
}

/** The records after the cursor that can be cited; none when the cursor's own record is gone. */
export async function evidenceCatalogue(records: Records, cursor: string): Promise<EvidenceEntry[]> {
  const entries: EvidenceEntry[] = [];
  let reached = cursor === '';
  for await (const record of records) {
    if (!reached) {
      reached = record.uuid === cursor;
      continue;
    }
    const kind = proofKind(record);
    if (!record.uuid || !kind) continue;
    entries.push({ uuid: record.uuid, proofKind: kind, preview: evidencePreview(record) });
  }
  return entries;
}
