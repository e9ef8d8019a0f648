import { createReadStream } from 'node:fs';
import { readKorean } from '../../../node/korean-code-page.ts';
import { KoreanTest, markedEncoding } from '../../../node/text-encoding.ts';
import { probedBytes, TextDigest } from './text-digest.ts';

const lineFeed = 10;
const byteOrderMark = Buffer.from('\ufeff');

export type FileLines = {
  /** From `first` on; the last one may be incomplete when `maxBytes` was reached. */
  lines: string[];
  /** Of the whole file. */
  count: number;
  /** The line that takes most bytes. */
  longest: number;
  digest: string;
  /** In the Korean code page. */
  isKorean: boolean;
};

/**
 * Reads some lines of a text file, line feeds dropped, and counts all of them. Only what is asked for is kept, so
 * logs of any size can be read. Null when the file is binary.
 */
export async function readFileLines(
  path: string,
  first: number,
  last: number,
  maxBytes: number,
  signal?: AbortSignal,
): Promise<FileLines | null> {
  const kept: Buffer[] = [];
  let bytes = 0;
  let line = 1;
  let lineIsEmpty = true;
  let lineBytes = 0;
  let most = 0;
  let longest = 1;
  let toUtf8: ((chunk: Buffer) => Buffer) | undefined;
  const korean = new KoreanTest();
  const digest = new TextDigest();
  for await (const read of createReadStream(path, { highWaterMark: 1_048_576, signal })) {
    const isFirst = toUtf8 === undefined;
    toUtf8 ??= toUtf8From(read);
    const chunk = toUtf8(read);
    digest.add(read);
    let at = 0;
    if (isFirst) {
      if (chunk.subarray(0, probedBytes).includes(0)) return null;
      if (chunk.subarray(0, 3).equals(byteOrderMark)) at = 3;
    }
    korean.add(chunk);
    while (at < chunk.length) {
      const end = chunk.indexOf(lineFeed, at);
      const next = end < 0 ? chunk.length : end + 1;
      if (line >= first && line <= last && bytes < maxBytes) {
        kept.push(chunk.subarray(at, next));
        bytes += next - at;
      }
      lineBytes = next - at + (lineIsEmpty ? 0 : lineBytes);
      if (lineBytes > most) [most, longest] = [lineBytes, line];
      lineIsEmpty = end >= 0;
      if (end >= 0) line += 1;
      at = next;
    }
  }
  const shown = Buffer.concat(kept);
  const lines = ((korean.holds && readKorean(shown)?.text) || shown.toString('utf8')).split('\n');
  if (lines.at(-1) === '') lines.pop();
  const count = lineIsEmpty ? line - 1 : line;
  return { lines, count, longest, digest: digest.end(), isKorean: korean.holds };
}

/** Turns what follows the start of a file into UTF-8 where its byte-order mark names another encoding. */
function toUtf8From(start: Buffer): (chunk: Buffer) => Buffer {
  const encoding = markedEncoding(start);
  if (encoding === null || encoding === 'utf-8') return chunk => chunk;
  const decoder = new TextDecoder(encoding, { ignoreBOM: true });
  return chunk => Buffer.from(decoder.decode(chunk, { stream: true }));
}
