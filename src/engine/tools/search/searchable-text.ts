/*
 * Reads a file into one buffer that all calls share, and gives its text or the reason it was not
 * searched. The reads are synchronous, so calls in a thread cannot mix.
 */
import { closeSync, fstatSync, openSync, readSync } from 'node:fs';
import { looksBinary, readableText } from '../../../node/text-encoding.ts';

const maxFileBytes = 1_048_576;
/** Enough to know a binary file, and all there is of most others. */
const firstBytes = 65_536;
const probedBytes = 8_192;

const buffer = Buffer.allocUnsafe(maxFileBytes);

/** Why a file is not searched. */
export type Unsearched = 'large' | 'binary' | 'unreadable';

export function searchableText(path: string): { text: string } | { unsearched: Unsearched } {
  let file: number | undefined;
  try {
    file = openSync(path, 'r');
    let length = readSync(file, buffer, 0, firstBytes, null);
    if (looksBinary(buffer.subarray(0, Math.min(length, probedBytes)))) return { unsearched: 'binary' };
    // A shorter read is taken for the whole file. A full one continues behind those bytes; exactly
    // 1,048,576 bytes in total still pass.
    if (length === firstBytes) {
      if (fstatSync(file).size > maxFileBytes) return { unsearched: 'large' };
      length += readSync(file, buffer, length, maxFileBytes - length, null);
    }
    return { text: readableText(buffer.subarray(0, length)).replace(/^\ufeff/, '') };
  } catch {
    return { unsearched: 'unreadable' };
  } finally {
    if (file !== undefined) closeSync(file);
  }
}
