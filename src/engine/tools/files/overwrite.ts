import { fstatSync, ftruncateSync, readSync, writeSync } from 'node:fs';
import { encodeText, KoreanTest, markedEncoding, type TextEncoding } from '../../../node/text-encoding.ts';
import { TextDigest } from './text-digest.ts';

const sliceSize = 1_048_576;

/** Its length in bytes, its digest, and whether its line feeds have become CR LF. */
export type WrittenText = { length: number; digest: string; crLf: boolean };

/**
 * Replaces the text of an open file, in the file's encoding, unless `mayReplace` says no to the digest of the old one:
 * then it gives null. With `keepEnds`, a text of line feeds gets CR LF where all lines of the old one end so. The file is
 * never emptied first: what the disk may have no room for is written behind the old text, and nothing is waited for in
 * between, so neither a full disk nor the end of this program costs the user's text.
 */
export function overwrite(
  file: number,
  text: string,
  mayReplace: (digest: string) => boolean,
  keepEnds: boolean,
): WrittenText | null {
  const { size } = fstatSync(file);
  const old = knownText(file, size);
  if (!mayReplace(old.digest)) return null;
  const crLf = keepEnds && old.endsInCrLf && text.includes('\n') && !text.includes('\r\n');
  const bytes = encodeText(crLf ? text.replaceAll('\n', '\r\n') : text, old.encoding);
  try {
    writeRange(file, bytes, size, bytes.length);
  } catch (error) {
    ftruncateSync(file, size);
    throw error;
  }
  writeRange(file, bytes, 0, Math.min(size, bytes.length));
  ftruncateSync(file, bytes.length);
  return { length: bytes.length, digest: new TextDigest().add(bytes).end(), crLf };
}

/** The encoding is null for UTF-8 without a mark, and for what is no text. */
function knownText(
  file: number,
  size: number,
): { encoding: TextEncoding | null; digest: string; endsInCrLf: boolean } {
  const slice = Buffer.alloc(Math.min(size, sliceSize));
  const korean = new KoreanTest();
  const digest = new TextDigest();
  const ends = new LineEnds();
  let marked: TextEncoding | null = null;
  for (let at = 0; at < size; ) {
    const length = readSync(file, slice, 0, slice.length, at);
    if (length === 0) break;
    if (at === 0) marked = markedEncoding(slice);
    const piece = slice.subarray(0, length);
    digest.add(piece);
    ends.add(piece, marked);
    if (marked === null) korean.add(piece);
    at += length;
  }
  const encoding = marked ?? (korean.holds ? 'cp949' : null);
  return { encoding, digest: digest.end(), endsInCrLf: ends.areCrLf };
}

/** The line ends of a text that comes in pieces. */
class LineEnds {
  /** Whether they are CR LF. */
  private readonly found = new Set<boolean>();
  private last = 0;

  add(piece: Buffer, encoding: TextEncoding | null): void {
    const isWide = encoding?.startsWith('utf-16');
    const signs = isWide ? new Uint16Array(piece.buffer, piece.byteOffset, piece.length >> 1) : piece;
    const [lineFeed, carriageReturn] = encoding === 'utf-16be' ? [0x0a00, 0x0d00] : [0x0a, 0x0d];
    for (let at = signs.indexOf(lineFeed); at >= 0; at = signs.indexOf(lineFeed, at + 1)) {
      this.found.add((signs[at - 1] ?? this.last) === carriageReturn);
    }
    this.last = signs.at(-1) ?? 0;
  }

  get areCrLf(): boolean {
    return this.found.has(true) && !this.found.has(false);
  }
}

/** Each byte goes to the place in the file that it has in the text. */
function writeRange(file: number, bytes: Buffer, from: number, to: number): void {
  for (let at = from; at < to; ) at += writeSync(file, bytes, at, to - at, at);
}
