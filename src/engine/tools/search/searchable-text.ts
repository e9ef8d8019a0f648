import { closeSync, openSync, readSync } from 'node:fs';

const maxFileBytes = 1_048_576;
const probedBytes = 8_192;
const byteOrderMark = Buffer.from('\ufeff');

/** One byte more than is read tells that a file is too large. */
const buffer = Buffer.allocUnsafe(maxFileBytes + 1);

/** Null for a large or binary file, and for one that cannot be read. */
export function searchableText(path: string): string | null {
  const length = readInto(path);
  const bytes = buffer.subarray(0, length);
  if (length > maxFileBytes || bytes.subarray(0, probedBytes).includes(0)) return null;
  const start = bytes.subarray(0, 3).equals(byteOrderMark) ? 3 : 0;
  return bytes.toString('utf8', start);
}

/** 0 when the file cannot be read. */
function readInto(path: string): number {
  let file: number | undefined;
  try {
    file = openSync(path, 'r');
    return readSync(file, buffer);
  } catch {
    return 0;
  } finally {
    if (file !== undefined) closeSync(file);
  }
}
