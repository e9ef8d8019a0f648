import { isAscii } from 'node:buffer';
import { fstatSync, ftruncateSync, readSync, writeSync } from 'node:fs';
import { encodeText, KoreanTest, markedEncoding, type TextEncoding } from '../../../node/text-encoding.ts';
import { TextDigest } from './text-digest.ts';

const sliceSize = 1_048_576;

export type WrittenText = {
  /** In bytes. */
  length: number;
  digest: string;
  /** Null when the bytes are those of the given text in UTF-8. */
  encoding: TextEncoding | null;
  /** It is that of the old text. */
  isKept: boolean;
  /** Its line feeds have become CR LF. */
  crLf: boolean;
};

/**
 * Replaces the text of an open file, in the file's encoding, unless `guard` fails on the digest of the old one. With
 * `keepEnds`, a text of line feeds gets CR LF where all lines of the old one end so. The file is never emptied first: what
 * the disk may have no room for is written behind the old text, and nothing is waited for in between, so neither a full
 * disk nor the end of this program costs the user's text.
 */
export function overwrite(
  file: number,
  text: string,
  guard: (digest: string) => void,
  keepEnds: boolean,
  isPowerShell: boolean,
): WrittenText {
  const { size } = fstatSync(file);
  const old = knownText(file, size);
  guard(old.digest);
  const crLf = keepEnds && old.endsInCrLf && text.includes('\n') && !text.includes('\r\n');
  const written = crLf ? text.replaceAll('\n', '\r\n') : text;
  const plain = Buffer.from(written);
  // Windows PowerShell takes a script without a mark for one in the Korean code page.
  const needsMark = isPowerShell && old.isAscii && !isAscii(plain);
  const encoding = old.encoding ?? (needsMark ? 'utf-8' : null);
  const bytes = encoding === null ? plain : encodeText(written, encoding);
  try {
    writeRange(file, bytes, size, bytes.length);
  } catch (error) {
    ftruncateSync(file, size);
    throw error;
  }
  writeRange(file, bytes, 0, Math.min(size, bytes.length));
  ftruncateSync(file, bytes.length);
  return {
    length: bytes.length,
    digest: new TextDigest().add(bytes).end(),
    encoding: bytes.equals(plain) ? null : encoding,
    isKept: old.encoding !== null,
    crLf,
  };
}

/** The encoding is null for UTF-8 without a mark, and for what is no text. */
function knownText(
  file: number,
  size: number,
): { encoding: TextEncoding | null; digest: string; endsInCrLf: boolean; isAscii: boolean } {
  const slice = Buffer.alloc(Math.min(size, sliceSize));
  const korean = new KoreanTest();
  const digest = new TextDigest();
  const ends = new LineEnds();
  let marked: TextEncoding | null = null;
  let allAscii = true;
  for (let at = 0; at < size; ) {
    const length = readSync(file, slice, 0, slice.length, at);
    if (length === 0) break;
    if (at === 0) marked = markedEncoding(slice);
    const piece = slice.subarray(0, length);
    digest.add(piece);
    ends.add(piece, marked);
    allAscii &&= isAscii(piece);
    if (marked === null) korean.add(piece);
    at += length;
  }
  const encoding = marked ?? (korean.holds ? 'cp949' : null);
  return { encoding, digest: digest.end(), endsInCrLf: ends.areCrLf, isAscii: allAscii };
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
