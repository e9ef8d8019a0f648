import { closeSync, fstatSync, openSync, readSync } from 'node:fs';
import { looksBinary, readableText } from '../../../node/text-encoding.ts';

const maxFileBytes = 1_048_576;
/** Enough to know a binary file, and all there is of most others. */
const firstBytes = 65_536;
const probedBytes = 8_192;

const buffer = Buffer.allocUnsafe(maxFileBytes);

/** Null for a large or binary file, and for one that cannot be read. */
export function searchableText(path: string): string | null {
  let file: number | undefined;
  try {
    file = openSync(path, 'r');
    let length = readSync(file, buffer, 0, firstBytes, null);
    if (looksBinary(buffer.subarray(0, Math.min(length, probedBytes)))) return null;
    if (length === firstBytes) {
      if (fstatSync(file).size > maxFileBytes) return null;
      length += readSync(file, buffer, length, maxFileBytes - length, null);
    }
    return readableText(buffer.subarray(0, length)).replace(/^\ufeff/, '');
  } catch {
    return null;
  } finally {
    if (file !== undefined) closeSync(file);
  }
}
