import {
  closeSync,
  createWriteStream,
  fstatSync,
  ftruncateSync,
  openSync,
  read,
  readSync,
  writeSync,
} from 'node:fs';
import { pipeline } from 'node:stream/promises';
import { promisify } from 'node:util';
import { breather } from '../../../node/breather.ts';
import { onceFree } from '../../../node/replace-file.ts';
import { isRecord } from '../../../shared/checks.ts';
import { parseLine } from './transcript-reader.ts';

const lineFeed = 0x0a;
const blanks = new Set([...' \t\r\n'].map(character => character.charCodeAt(0)));
const tailWindow = 1_048_576;
const sliceSize = 262_144;
const readSlice = promisify(read);

/**
 * The lines of a file, each with its line feed; a torn last one has none. The bytes of a line are its own only until the
 * next one is asked for: new memory for each picture would take longer than reading it.
 */
export async function* linesIn(path: string): AsyncGenerator<Buffer> {
  const handle = onceFree(() => openSync(path, 'r'));
  try {
    let bytes = Buffer.allocUnsafe(2 * sliceSize);
    let length = 0;
    for (;;) {
      if (bytes.length - length < sliceSize) bytes = Buffer.concat([bytes], 2 * bytes.length);
      const { bytesRead } = await readSlice(handle, bytes, length, sliceSize, null);
      if (bytesRead === 0) break;
      const looked = length;
      length += bytesRead;
      let start = 0;
      for (let end = lineEnd(bytes, looked, length); end > 0; end = lineEnd(bytes, start, length)) {
        yield bytes.subarray(start, end);
        start = end;
      }
      bytes.copyWithin(0, start, length);
      length -= start;
    }
    yield bytes.subarray(0, length);
  } finally {
    closeSync(handle);
  }
}

/** Behind the next line feed; 0 when there is none before `length`. */
function lineEnd(bytes: Buffer, from: number, length: number): number {
  return bytes.subarray(0, length).indexOf(lineFeed, from) + 1;
}

/** Copies a transcript without the records that give the session its dispatch name. */
export async function copyWithoutNames(from: string, to: string): Promise<void> {
  async function* kept() {
    const breathe = breather();
    for await (const line of linesIn(from)) {
      if (!line.includes('"dispatch_name"') || !isDispatchNameLine(line)) yield Buffer.from(line);
      await breathe();
    }
  }
  await pipeline(kept(), createWriteStream(to, { flags: 'wx', highWaterMark: sliceSize }));
}

function isDispatchNameLine(line: Buffer): boolean {
  const value = parseLine(line.toString());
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
