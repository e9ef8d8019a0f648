import { fstatSync, ftruncateSync, readSync, writeSync } from 'node:fs';
import { encodeText, KoreanTest, markedEncoding, type TextEncoding } from '../../../node/text-encoding.ts';
import { TextDigest } from './text-digest.ts';

const sliceSize = 1_048_576;

/** Its length in bytes, and its digest. */
export type WrittenText = { length: number; digest: string };

/**
 * Replaces the text of an open file, in the file's encoding, unless `mayReplace` says no to the digest of the old one:
 * then it gives null. The file is never emptied first: what the disk may have no room for is written behind the old
 * text, and nothing is waited for in between, so neither a full disk nor the end of this program costs the user's text.
 */
export function overwrite(
  file: number,
  text: string,
  mayReplace: (digest: string) => boolean,
): WrittenText | null {
  const { size } = fstatSync(file);
  const old = knownText(file, size);
  if (!mayReplace(old.digest)) return null;
  const bytes = encodeText(text, old.encoding);
  try {
    writeRange(file, bytes, size, bytes.length);
  } catch (error) {
    ftruncateSync(file, size);
    throw error;
  }
  writeRange(file, bytes, 0, Math.min(size, bytes.length));
  ftruncateSync(file, bytes.length);
  return { length: bytes.length, digest: new TextDigest().add(bytes).end() };
}

/** The encoding is null for UTF-8 without a mark, and for what is no text. */
function knownText(file: number, size: number): { encoding: TextEncoding | null; digest: string } {
  const slice = Buffer.alloc(Math.min(size, sliceSize));
  const korean = new KoreanTest();
  const digest = new TextDigest();
  let marked: TextEncoding | null = null;
  for (let at = 0; at < size; ) {
    const length = readSync(file, slice, 0, slice.length, at);
    if (length === 0) break;
    if (at === 0) marked = markedEncoding(slice);
    const piece = slice.subarray(0, length);
    digest.add(piece);
    if (marked === null) korean.add(piece);
    at += length;
  }
  return { encoding: marked ?? (korean.holds ? 'cp949' : null), digest: digest.end() };
}

/** Each byte goes to the place in the file that it has in the text. */
function writeRange(file: number, bytes: Buffer, from: number, to: number): void {
  for (let at = from; at < to; ) at += writeSync(file, bytes, at, to - at, at);
}
