import { createReadStream } from 'node:fs';
import { isRecord } from '../../../shared/checks.ts';
import type { TranscriptRecord } from '../../sessions/records.ts';

/** The records of a transcript one by one, so that reading a long one holds up nobody. Torn lines are passed over. */
export async function* transcriptRecords(file: string): AsyncGenerator<TranscriptRecord> {
  let rest = '';
  for await (const chunk of createReadStream(file, 'utf8') as AsyncIterable<string>) {
    const lines = chunk.split('\n');
    lines[0] = rest + lines[0];
    rest = lines.pop()!;
    for (const line of lines) {
      const record = parseRecord(line);
      if (record) yield record;
    }
  }
}

function parseRecord(line: string): TranscriptRecord | null {
  try {
    const value: unknown = JSON.parse(line);
    return isRecord(value) && typeof value.type === 'string' ? (value as TranscriptRecord) : null;
  } catch {
    return null;
  }
}
