import { isAscii, isUtf8 } from 'node:buffer';
import { followKorean, readKorean, writeKorean } from './korean-code-page.ts';

type MarkedEncoding = 'utf-8' | 'utf-16le' | 'utf-16be';
export type TextEncoding = MarkedEncoding | 'cp949';

/** What the byte-order mark at a file's start says. Windows PowerShell writes UTF-16 where a command ends in "> file". */
export function markedEncoding(start: Uint8Array): MarkedEncoding | null {
  if (start[0] === 0xff && start[1] === 0xfe) return 'utf-16le';
  if (start[0] === 0xfe && start[1] === 0xff) return 'utf-16be';
  return start[0] === 0xef && start[1] === 0xbb && start[2] === 0xbf ? 'utf-8' : null;
}

/** Zero bytes are found in no text but UTF-16. */
export function looksBinary(start: Uint8Array): boolean {
  return start.includes(0) && !markedEncoding(start)?.startsWith('utf-16');
}

/**
 * A text in the encoding that it is in: the marked one, UTF-8, or else the Korean code page. Null when it is in none
 * of them. The mark stays. With `more` to come, a character cut in two at the end is left out.
 */
export function decodeText(bytes: Buffer, more = false): string | null {
  const encoding = markedEncoding(bytes);
  if (encoding === null && !more && isUtf8(bytes)) return bytes.toString('utf8');
  try {
    const decoder = new TextDecoder(encoding ?? 'utf-8', { fatal: true, ignoreBOM: true });
    return decoder.decode(bytes, { stream: more });
  } catch {
    const korean = encoding === null ? readKorean(bytes) : null;
    return korean && (more || korean.length === bytes.length) ? korean.text : null;
  }
}

/** The same for whoever has to read on: where no encoding fits, signs stand for what makes no sense. */
export function readableText(bytes: Buffer, more = false): string {
  const text = decodeText(bytes, more);
  if (text !== null) return text;
  return new TextDecoder(markedEncoding(bytes) ?? 'utf-8', { ignoreBOM: true }).decode(bytes, {
    stream: more,
  });
}

/** Bytes for the text in the place of one in this encoding; null is UTF-8 without a mark. */
export function encodeText(text: string, encoding: TextEncoding | null): Buffer {
  const isMarked = text.startsWith('\ufeff');
  // A mark that is written on purpose says UTF-8.
  if (encoding === 'cp949' && !isMarked) return writeKorean(text);
  const marked = encoding === null || isMarked ? text : `\ufeff${text}`;
  if (!encoding?.startsWith('utf-16')) return Buffer.from(marked);
  const bytes = Buffer.from(marked, 'utf16le');
  return encoding === 'utf-16be' ? bytes.swap16() : bytes;
}

/** Tells whether a text that comes in pieces is in the Korean code page. */
export class KoreanTest {
  /** The first half of a cut character; -1 once it cannot be Korean. */
  private half = 0;
  private utf8 = true;
  private cut: Uint8Array = Buffer.alloc(0);

  add(bytes: Buffer): void {
    if (this.refuted || (this.half === 0 && this.cut.length === 0 && isAscii(bytes))) return;
    this.half = followKorean(bytes, this.half);
    if (this.refuted || !this.utf8) return;
    const all = this.cut.length > 0 ? Buffer.concat([this.cut, bytes]) : bytes;
    const end = wholeCharacters(all);
    this.utf8 = isUtf8(all.subarray(0, end));
    this.cut = Buffer.from(all.subarray(end));
  }

  /** Nothing that follows can make it Korean. */
  get refuted(): boolean {
    return this.half < 0;
  }

  get holds(): boolean {
    return this.half === 0 && !(this.utf8 && this.cut.length === 0);
  }
}

/** How many bytes there are without a UTF-8 character that goes on behind them. */
function wholeCharacters(bytes: Uint8Array): number {
  for (let back = 1; back <= Math.min(3, bytes.length); back += 1) {
    const byte = bytes[bytes.length - back]!;
    if ((byte & 0xc0) === 0x80) continue;
    const length = byte >= 0xf0 ? 4 : byte >= 0xe0 ? 3 : byte >= 0xc0 ? 2 : 1;
    return length > back ? bytes.length - back : bytes.length;
  }
  return bytes.length;
}

const lineFeed = 0x0a;

/**
 * Reads what a program says, as it comes. In Korea, cmd and Windows' own programs speak in the Korean code page, also
 * between the lines of others. Without bytes it gives what has waited for more.
 */
export function programText(): (bytes?: Buffer) => string {
  let cut: Buffer = Buffer.alloc(0);
  const startOf = (piece: Buffer): string => {
    const end = wholeCharacters(piece);
    const isWhole = isUtf8(piece.subarray(0, end));
    const korean = isWhole ? null : readKorean(piece);
    cut = piece.subarray(korean?.length ?? (isWhole ? end : piece.length));
    return korean?.text ?? piece.toString('utf8', 0, piece.length - cut.length);
  };
  return bytes => {
    if (!bytes) return readableText(cut);
    const all = cut.length > 0 ? Buffer.concat([cut, bytes]) : bytes;
    if (isUtf8(all.subarray(0, wholeCharacters(all)))) return startOf(all);
    const texts: string[] = [];
    let start = 0;
    for (let end = all.indexOf(lineFeed); end >= 0; end = all.indexOf(lineFeed, start)) {
      texts.push(readableText(all.subarray(start, end + 1)));
      start = end + 1;
    }
    return texts.join('') + startOf(all.subarray(start));
  };
}
