import { fstatSync, ftruncateSync, readSync, writeSync } from 'node:fs';
import { encodeText, KoreanTest, markedEncoding, type TextEncoding } from '../../../node/text-encoding.ts';

const sliceSize = 1_048_576;

/**
 * Replaces the text of an open file, in the file's encoding, and gives its new length in bytes. The file is never
 * emptied first: what the disk may have no room for is written behind the old text, and nothing is waited for in
 * between, so neither a full disk nor the end of this program costs the user's text.
 */
export function overwrite(file: number, text: string): number {
  const { size } = fstatSync(file);
  const bytes = encodeText(text, encodingOf(file, size));
  try {
    writeRange(file, bytes, size, bytes.length);
  } catch (error) {
    ftruncateSync(file, size);
    throw error;
  }
  writeRange(file, bytes, 0, Math.min(size, bytes.length));
  ftruncateSync(file, bytes.length);
  return bytes.length;
}

/** Null for UTF-8 without a mark, and for what is no text. */
function encodingOf(file: number, size: number): TextEncoding | null {
  const slice = Buffer.alloc(Math.min(size, sliceSize));
  const korean = new KoreanTest();
  for (let at = 0; at < size && !korean.refuted; ) {
    const length = readSync(file, slice, 0, slice.length, at);
    const marked = at === 0 ? markedEncoding(slice) : null;
    if (marked !== null || length === 0) return marked;
    korean.add(slice.subarray(0, length));
    at += length;
  }
  return korean.holds ? 'cp949' : null;
}

/** Each byte goes to the place in the file that it has in the text. */
function writeRange(file: number, bytes: Buffer, from: number, to: number): void {
  for (let at = from; at < to; ) at += writeSync(file, bytes, at, to - at, at);
}
