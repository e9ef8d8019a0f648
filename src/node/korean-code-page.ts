/**
 * CP949, in which Excel and older programs save Korean texts. Node's own decoder stops at the 2,350 syllables of the
 * old standard; Windows has put all others, in their order, where that left room.
 */
type Tables = {
  /** The character of each pair of bytes; 0 where there is none. */
  characters: Uint16Array;
  /** The pair of each character. */
  pairs: Uint16Array;
};

const firstSyllable = 0xac00;
const syllables = 11_172;
/** What Windows has added beside the syllables. */
const later: [pair: number, character: string][] = [
  [0xa2e6, '€'],
  [0xa2e7, '®'],
];

let made: Tables | null = null;

function tables(): Tables {
  made ??= makeTables();
  return made;
}

function makeTables(): Tables {
  const characters = new Uint16Array(0x1_0000);
  const pairs = new Uint16Array(0x1_0000);
  const add = (pair: number, character: number) => {
    characters[pair] = character;
    pairs[character] = pair;
  };
  const old = pairsBetween(0xa1, 0xfe, trail => trail >= 0xa1);
  const bytes = Uint8Array.from(old.flatMap(pair => [pair >> 8, pair & 0xff, 0x0a]));
  const decoded = new TextDecoder('euc-kr').decode(bytes).split('\n');
  for (const [index, pair] of old.entries()) {
    const character = decoded[index]!;
    // What users may give a meaning of their own says nothing elsewhere.
    if (/^[^\ufffd\ue000-\uf8ff]$/.test(character)) add(pair, character.charCodeAt(0));
  }
  for (const [pair, character] of later) add(pair, character.charCodeAt(0));
  const free = [...pairsBetween(0x81, 0xa0, () => true), ...pairsBetween(0xa1, 0xc6, trail => trail < 0xa1)];
  const missing = Array.from({ length: syllables }, (_, index) => firstSyllable + index).filter(
    syllable => pairs[syllable] === 0,
  );
  for (const [index, syllable] of missing.entries()) add(free[index]!, syllable);
  return { characters, pairs };
}

function pairsBetween(first: number, last: number, fits: (trail: number) => boolean): number[] {
  const found: number[] = [];
  for (let lead = first; lead <= last; lead += 1) {
    for (let trail = 0x41; trail <= 0xfe; trail += 1) {
      const isLetter = (trail & 0xdf) >= 0x41 && (trail & 0xdf) <= 0x5a;
      if ((trail >= 0x81 || isLetter) && fits(trail)) found.push((lead << 8) | trail);
    }
  }
  return found;
}

/** The text and how many bytes it took, all but maybe the first half of a last character. Null for other bytes. */
export function readKorean(bytes: Uint8Array): { text: string; length: number } | null {
  const { characters } = tables();
  const units = new Uint16Array(bytes.length);
  let count = 0;
  let at = 0;
  while (at < bytes.length) {
    const byte = bytes[at]!;
    if (byte >= 0x80) {
      if (at + 1 === bytes.length) break;
      const character = characters[(byte << 8) | bytes[at + 1]!]!;
      if (character === 0) return null;
      units[count] = character;
      at += 2;
    } else {
      units[count] = byte;
      at += 1;
    }
    count += 1;
  }
  return { text: Buffer.from(units.buffer, 0, 2 * count).toString('utf16le'), length: at };
}

/** Whether bytes that come in pieces can be Korean text. Gives the first half of a cut character, or -1 for no. */
export function followKorean(bytes: Uint8Array, cut: number): number {
  const { characters } = tables();
  let lead = cut;
  for (let at = 0; at < bytes.length; at += 1) {
    const byte = bytes[at]!;
    if (lead === 0) {
      if (byte >= 0x80) lead = byte;
    } else {
      if (characters[(lead << 8) | byte] === 0) return -1;
      lead = 0;
    }
  }
  return lead;
}

/** Fails with a reason for the first character that the code page does not have. */
export function writeKorean(text: string): Buffer {
  const { pairs } = tables();
  const bytes = Buffer.allocUnsafe(2 * text.length);
  let length = 0;
  for (let at = 0; at < text.length; at += 1) {
    const unit = text.charCodeAt(at);
    if (unit < 0x80) {
      length = bytes.writeUInt8(unit, length);
      continue;
    }
    const pair = pairs[unit]!;
    if (pair === 0) {
      const character = String.fromCodePoint(text.codePointAt(at)!);
      const reason = `it is in the Korean code page CP949, which has no "${character}"`;
      const start = 'U+FEFF, that of a batch file with the line `@chcp 65001 >nul`';
      throw new Error(
        `${reason} — write something else for it, or the whole file in UTF-8: with Write, its text begins with ${start}`,
      );
    }
    length = bytes.writeUInt16BE(pair, length);
  }
  return bytes.subarray(0, length);
}
