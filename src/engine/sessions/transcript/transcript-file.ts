import {
  closeSync,
  createReadStream,
  createWriteStream,
  fstatSync,
  ftruncateSync,
  openSync,
  readSync,
  writeSync,
} from 'node:fs';
import { pipeline } from 'node:stream/promises';
import { StringDecoder } from 'node:string_decoder';
import { breather } from '../../../node/breather.ts';
import { onceFree } from '../../../node/replace-file.ts';
import { isRecord } from '../../../shared/checks.ts';
import { parseLine } from './transcript-reader.ts';

const lineFeed = 0x0a;
const blanks = new Set([...' \t\r\n'].map(character => character.charCodeAt(0)));
const tailWindow = 1_048_576;
const sliceSize = 262_144;
/** As much base64 text as tells the size of nearly every picture. */
export const pictureHead = 65_536;

/** The lines of a file, each with its line feed; a torn last one has none. */
export function linesIn(file: string, encoding: 'utf8' | 'latin1'): AsyncGenerator<string> {
  return linesOf(createReadStream(file, { encoding, highWaterMark: sliceSize }));
}

/** The same, and of every picture only the start, which tells its size: they may be nearly all that there is. */
export function linesWithoutPictures(file: string): AsyncGenerator<string> {
  return linesOf(decoded(startsOfPictures(createReadStream(file, { highWaterMark: sliceSize }))));
}

async function* linesOf(chunks: AsyncIterable<string>): AsyncGenerator<string> {
  let rest = '';
  for await (const chunk of chunks) {
    const lines = chunk.split('\n');
    lines[0] = rest + lines[0];
    rest = lines.pop()!;
    for (const line of lines) yield `${line}\n`;
  }
  yield rest;
}

async function* decoded(chunks: AsyncIterable<Buffer>): AsyncGenerator<string> {
  const decoder = new StringDecoder('utf8');
  for await (const chunk of chunks) yield decoder.write(chunk);
  yield decoder.end();
}

const kind = '"media_type":"image/';
const pictureStart = /^"media_type":"image\/[a-z]+","data":"/;
const longestMark = 100;
const quote = '"'.charCodeAt(0);

async function* startsOfPictures(chunks: AsyncIterable<Buffer>): AsyncGenerator<Buffer> {
  let held: Buffer = Buffer.alloc(0);
  /** How much is still wanted of the picture; null between pictures. */
  let wanted: number | null = null;
  for await (const chunk of chunks) {
    let rest = held.length > 0 ? Buffer.concat([held, chunk]) : chunk;
    held = Buffer.alloc(0);
    while (rest.length > 0) {
      if (wanted !== null) {
        const last = rest.indexOf(quote);
        const end = last < 0 ? rest.length : last;
        const start = rest.subarray(0, Math.min(end, wanted));
        yield start;
        wanted = last < 0 ? wanted - start.length : null;
        rest = rest.subarray(end);
        continue;
      }
      const mark = rest.indexOf(kind);
      const from = mark < 0 ? Math.max(0, rest.length - longestMark) : mark;
      if (rest.length - from <= longestMark) {
        yield rest.subarray(0, from);
        held = rest.subarray(from);
        break;
      }
      const begun = pictureStart.exec(rest.toString('latin1', from, from + longestMark))?.[0];
      const next = from + (begun ?? kind).length;
      yield rest.subarray(0, next);
      rest = rest.subarray(next);
      if (begun) wanted = pictureHead;
    }
  }
  yield held;
}

/** Copies a transcript without the records that give the session its dispatch name. */
export async function copyWithoutNames(from: string, to: string): Promise<void> {
  async function* kept() {
    const breathe = breather();
    // One character for each byte: so every line stays as it was, also one torn within a character.
    for await (const line of linesIn(from, 'latin1')) {
      if (!line.includes('"dispatch_name"') || !isDispatchNameLine(line)) yield line;
      await breathe();
    }
  }
  await pipeline(
    kept(),
    createWriteStream(to, { flags: 'wx', encoding: 'latin1', highWaterMark: sliceSize }),
  );
}

function isDispatchNameLine(line: string): boolean {
  const value = parseLine(line);
  return isRecord(value) && value.type === 'dispatch_name';
}

/**
 * Makes a transcript fit to be written on. A crash can leave a last line that is half written or damaged: readers
 * pass over it, but behind it nothing could be read any more, so it is cut. Gives the size that stays.
 */
export function mendEnd(file: string): number {
  const handle = onceFree(() => openSync(file, 'r+'));
  try {
    const { size } = fstatSync(handle);
    const { start, line, isEnded } = lastLine(handle, size);
    if (parseLine(line) === undefined) {
      ftruncateSync(handle, start);
      return start;
    }
    return isEnded ? size : size + writeSync(handle, '\n', size);
  } finally {
    closeSync(handle);
  }
}

/** The last line that is not blank, looked for in an ever longer piece of the file's end. */
function lastLine(handle: number, size: number): { start: number; line: string; isEnded: boolean } {
  for (let length = tailWindow; ; length *= 4) {
    const from = Math.max(0, size - length);
    const tail = readBytes(handle, from, size - from);
    let end = tail.length;
    while (end > 0 && blanks.has(tail[end - 1]!)) end -= 1;
    const before = tail.subarray(0, end).lastIndexOf(lineFeed);
    if (before < 0 && from > 0) continue;
    const line = tail.toString('utf8', before + 1, end);
    return { start: from + before + 1, line, isEnded: tail.includes(lineFeed, end) };
  }
}

function readBytes(handle: number, position: number, length: number): Buffer {
  const bytes = Buffer.alloc(length);
  return bytes.subarray(0, readSync(handle, bytes, 0, length, position));
}
