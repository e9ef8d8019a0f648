import { fstatSync, ftruncateSync, readSync, writeSync } from 'node:fs';
import { encodeLike } from './text-encoding.ts';

/**
 * Replaces the text of an open file, in the file's encoding, and gives its new length in bytes. The file is never
 * emptied first: what the disk may have no room for is written behind the old text, and nothing is waited for in
 * between, so neither a full disk nor the end of this program costs the user's text.
 */
export function overwrite(file: number, text: string): number {
  const { size } = fstatSync(file);
  const start = Buffer.alloc(3);
  readSync(file, start, 0, start.length, 0);
  const bytes = encodeLike(start, text);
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

/** Each byte goes to the place in the file that it has in the text. */
function writeRange(file: number, bytes: Buffer, from: number, to: number): void {
  for (let at = from; at < to; ) at += writeSync(file, bytes, at, to - at, at);
}
