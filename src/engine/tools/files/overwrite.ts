import { isAscii } from 'node:buffer';
import { fstatSync, ftruncateSync, readSync, writeSync } from 'node:fs';
import { encodeText, KoreanTest, markedEncoding, type TextEncoding } from '../../../node/text-encoding.ts';
import { isBatchFile, isPowerShellScript, isReadAsUtf8, saysUtf8 } from './scripts.ts';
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
  /** Its line feeds have become CR LF, as in the old text or as a new batch file needs them. */
  crLf: 'kept' | 'needed' | null;
};

/**
 * Replaces the text of an open file, in the file's encoding, unless `guard` fails on the digest of the old one. With
 * `keepEnds`, a text of line feeds gets CR LF where all lines of the old one end so, as do those of a new batch file. The
 * file is never emptied first: what the disk may have no room for is written behind the old text, and nothing is waited
 * for in between, so neither a full disk nor the end of this program costs the user's text.
 */
export function overwrite(
  file: number,
  text: string,
  guard: (digest: string) => void,
  keepEnds: boolean,
  path: string,
): WrittenText {
  const { size } = fstatSync(file);
  const old = knownText(file, size);
  guard(old.digest);
  // In a batch file, a syllable that is misread takes a bare line feed with it, and so the next command.
  const wantsCrLf = keepEnds && (old.endsInCrLf ?? isBatchFile(path));
  // Whoever writes both ends elsewhere means them.
  const isMixed = text.includes('\r\n') && !isBatchFile(path);
  const crLf = wantsCrLf && /(?<!\r)\n/.test(text) && !isMixed;
  // An old batch file may have that line only for a program further down.
  const turnsUtf8 =
    isBatchFile(path) &&
    (keepEnds ? saysUtf8(text) : isReadAsUtf8(text) && !isReadAsUtf8(old.slice.toString('latin1')));
  const unmarked = turnsUtf8 ? text.replace(/^\ufeff/, '') : text;
  const written = crLf ? unmarked.replace(/\r?\n/g, '\r\n') : unmarked;
  const plain = Buffer.from(written);
  const needsMark = isPowerShellScript(path) && old.isAscii && !isAscii(plain);
  const encoding = turnsUtf8 ? null : (old.encoding ?? (needsMark ? 'utf-8' : null));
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
    crLf: crLf ? (old.endsInCrLf ? 'kept' : 'needed') : null,
  };
}

type KnownText = {
  /** Null for UTF-8 without a mark, and for what is no text. */
  encoding: TextEncoding | null;
  digest: string;
  /** Null where no line ends. */
  endsInCrLf: boolean | null;
  isAscii: boolean;
  /** The last slice: of a short text, all. */
  slice: Buffer;
};

function knownText(file: number, size: number): KnownText {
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
  return { encoding, digest: digest.end(), endsInCrLf: ends.areCrLf, isAscii: allAscii, slice };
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

  get areCrLf(): boolean | null {
    return this.found.size === 0 ? null : !this.found.has(false);
  }
}

/** Each byte goes to the place in the file that it has in the text. */
function writeRange(file: number, bytes: Buffer, from: number, to: number): void {
  for (let at = from; at < to; ) at += writeSync(file, bytes, at, to - at, at);
}
