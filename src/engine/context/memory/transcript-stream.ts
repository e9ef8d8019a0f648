import { createReadStream } from 'node:fs';
import { StringDecoder } from 'node:string_decoder';
import { isRecord } from '../../../shared/checks.ts';
import type { TranscriptRecord } from '../../sessions/transcript/records.ts';

/**
 * The records of a transcript one by one, so that reading a long one holds up nobody. Torn lines are passed over,
 * and pictures come without their data. `from.start` is the byte to begin at, and moves on behind each line's end.
 */
export async function* transcriptRecords(
  file: string,
  from: { start: number } = { start: 0 },
): AsyncGenerator<TranscriptRecord> {
  let rest = '';
  for await (const chunk of withoutPictures(textFrom(file, from))) {
    const lines = chunk.split('\n');
    lines[0] = rest + lines[0];
    rest = lines.pop()!;
    for (const line of lines) {
      const record = parseRecord(line);
      if (record) yield record;
    }
  }
}

async function* textFrom(file: string, from: { start: number }): AsyncGenerator<string> {
  const decoder = new StringDecoder('utf8');
  let at = from.start;
  for await (const chunk of createReadStream(file, from) as AsyncIterable<Buffer>) {
    const lineEnd = chunk.lastIndexOf('\n');
    if (lineEnd >= 0) from.start = at + lineEnd + 1;
    at += chunk.length;
    yield decoder.write(chunk);
  }
}

const pictureStart = /"media_type":"image\/[a-z]+","data":"/g;
const longestStart = 40;

/** One photo is longer than all that was said in a day, and would be parsed in one go. */
async function* withoutPictures(chunks: AsyncIterable<string>): AsyncGenerator<string> {
  let held = '';
  let inPicture = false;
  for await (const chunk of chunks) {
    let text = held + chunk;
    held = '';
    let kept = '';
    while (text !== '') {
      if (inPicture) {
        const end = text.indexOf('"');
        inPicture = end < 0;
        text = inPicture ? '' : text.slice(end);
        continue;
      }
      pictureStart.lastIndex = 0;
      inPicture = pictureStart.test(text);
      // A start may be cut in two.
      const cut = inPicture ? pictureStart.lastIndex : Math.max(0, text.length - longestStart);
      kept += text.slice(0, cut);
      text = text.slice(cut);
      if (!inPicture) {
        held = text;
        break;
      }
    }
    yield kept;
  }
  yield held;
}

function parseRecord(line: string): TranscriptRecord | null {
  try {
    const value: unknown = JSON.parse(line);
    return isRecord(value) && typeof value.type === 'string' ? (value as TranscriptRecord) : null;
  } catch {
    return null;
  }
}
