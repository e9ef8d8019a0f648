import { isRecord, type PlainRecord } from '../../../shared/checks.ts';
import { recordIn, recordOf } from '../../../shared/loose-json.ts';

const mostEventBytes = 1_024 * 1_024 - 4_096;
/** Below what a connection lets wait, so that the history of one session always fits. */
const mostEvents = 2_500;
const mostHistoryBytes = 6 * 1_024 * 1_024;

/** Not for the phone: how the file is kept, and what only a crash makes worth reading. */
const unseen = new Set<unknown>([
  'header',
  'permission',
  'dispatch_name',
  'call_ended',
  'withdrawn',
  'file_seen',
  'said',
  'called',
  'start_said',
]);

/** A record of a conversation as the phone gets it, or null. */
export function remoteEventBody(record: PlainRecord): PlainRecord | null {
  if (unseen.has(record.type)) return null;
  switch (record.type) {
    case 'compact': {
      const { compact_trigger: trigger, compact_messages: messages, payload: _, ...body } = record;
      const overflow = [recordIn(record, 'payload').trigger, trigger].includes('overflow');
      const count = Array.isArray(messages) ? messages.length : null;
      return { ...body, compact: { trigger: overflow ? 'overflow' : 'auto', messages: count } };
    }
    case 'system/init': {
      const body = { ...record };
      const init: PlainRecord = {};
      for (const key of ['session_id', 'model', 'cwd', 'permission_mode']) {
        if (!(key in record)) continue;
        init[key] = record[key];
        delete body[key];
      }
      return { ...body, init };
    }
    case 'user':
    case 'assistant': {
      const blocks = Array.isArray(record.blocks) ? record.blocks : [];
      const shown = blocks.filter(block => !isRecord(block) || block.type !== 'redacted_thinking');
      return { ...record, role: record.type, blocks: shown.map(withoutMarks) };
    }
    default:
      return { ...record };
  }
}

/** What only the model's service wants to have back. */
const marks = ['signature', 'from', 'field', 'details', 'extra'];

function withoutMarks(block: unknown): unknown {
  if (!isRecord(block)) return block;
  return Object.fromEntries(Object.entries(block).filter(([key]) => !marks.includes(key)));
}

const noImage = { type: 'text', text: '[image left out: too large for the phone]' };

/** The body as JSON; of one that is too long only its words, or else what it was. */
export function capEventBody(body: PlainRecord): string {
  const fits = (json: string) => Buffer.byteLength(json) <= mostEventBytes;
  const whole = JSON.stringify(body);
  if (fits(whole)) return whole;
  const words = JSON.stringify(body, (_, value) => (recordOf(value).type === 'image' ? noImage : value));
  const { type, uuid, timestamp } = body;
  return fits(words) ? words : JSON.stringify({ type, uuid, timestamp, truncated: true });
}

/** The newest part of a conversation, oldest first. */
export function remoteHistory(records: readonly PlainRecord[]): string[] {
  const newest: string[] = [];
  let bytes = 0;
  for (let at = records.length - 1; at >= 0 && newest.length < mostEvents; at -= 1) {
    const body = remoteEventBody(records[at]!);
    if (!body) continue;
    const json = capEventBody(body);
    bytes += Buffer.byteLength(json);
    if (bytes > mostHistoryBytes) break;
    newest.push(json);
  }
  return newest.reverse();
}
