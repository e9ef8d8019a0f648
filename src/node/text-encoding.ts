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
  const text = decodeAs(encoding ?? 'utf-8', bytes, more);
  const isAllAscii = text?.length === bytes.length;
  if (encoding !== null || isAllAscii || (text !== null && !isKoreanByChance(text))) return text;
  const korean = readKorean(bytes);
  return korean && (more || korean.length === bytes.length) ? korean.text : text;
}

function decodeAs(encoding: MarkedEncoding, bytes: Buffer, more: boolean): string | null {
  if (encoding === 'utf-8' && !more && isUtf8(bytes)) return bytes.toString('utf8');
  try {
    return new TextDecoder(encoding, { fatal: true, ignoreBOM: true }).decode(bytes, { stream: more });
  } catch {
    return null;
  }
}

/** Bytes that make more than syllables, and signs in a Latin word: "café". */
const noSyllables = /[^\0-\u023f]|[A-Za-z][^\0-\x7f]|[^\0-\x7f][A-Za-z]/;
/** Signs that stand alone, and those that Western Europe writes: "[äöü]", "¼½". */
const tooFew = /(?<![^\0-\x7f])(?:[^\0-\x7f]|[\xa0-\xffŒœŠšŸŽžƒ]+)(?![^\0-\x7f])/;

/** Whether what was read as UTF-8 makes more sense as Korean, if it can be that: "체크" reads as "üũ". */
const isKoreanByChance = (text: string): boolean =>
  /[^\0-\x7f]/.test(text) && !noSyllables.test(text) && !tooFew.test(text);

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
  /** Null while there was nothing but ASCII. */
  private byChance: boolean | null = null;
  /** A run beyond ASCII that may go on, behind the sign before it. */
  private open = '\n';

  add(piece: Buffer): void {
    if (this.refuted) return;
    const bytes = piece.length > 2 && isAscii(piece) ? Buffer.of(piece[0]!, piece.at(-1)!) : piece;
    this.half = followKorean(bytes, this.half);
    if (this.refuted || !this.utf8) return;
    const all = this.cut.length > 0 ? Buffer.concat([this.cut, bytes]) : bytes;
    const end = wholeCharacters(all);
    this.utf8 = isUtf8(all.subarray(0, end));
    this.cut = Buffer.from(all.subarray(end));
    // One run that is no Korean settles it.
    if (!this.utf8 || this.byChance === false) return;
    const text = this.open + all.toString('utf8', 0, end);
    let last = text.length - 1;
    while (text.charCodeAt(last) > 0x7f) last -= 1;
    this.byChance = this.judged(text.slice(0, last + 1));
    this.open = text.slice(last);
  }

  private judged(runs: string): boolean | null {
    const isSettled = this.byChance === false || !/[^\0-\x7f]/.test(runs);
    return isSettled ? this.byChance : isKoreanByChance(runs);
  }

  /** Nothing that follows can make it Korean. */
  get refuted(): boolean {
    return this.half < 0;
  }

  get holds(): boolean {
    return this.half === 0 && (!this.utf8 || this.cut.length > 0 || this.judged(this.open) === true);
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
