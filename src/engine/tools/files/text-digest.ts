import { createHash } from 'node:crypto';
import { looksBinary } from '../../../node/text-encoding.ts';

/** So much of a file's start tells whether it is a text. */
export const probedBytes = 8_000;

/** Stands for every file that is no text. */
export const noText = 'no text';

/** Knows a text again that comes in pieces, whatever its lines end in. */
export class TextDigest {
  private readonly hash = createHash('sha256');
  private isBinary: boolean | undefined;

  add(bytes: Uint8Array): this {
    this.isBinary ??= looksBinary(bytes.subarray(0, probedBytes));
    this.hash.update(withoutReturns(bytes));
    return this;
  }

  end(): string {
    return this.isBinary ? noText : this.hash.digest('base64url');
  }
}

export const emptyText = new TextDigest().end();

const carriageReturn = 13;

/** In UTF-16 a zero stands beside each of them. */
function withoutReturns(bytes: Uint8Array): Uint8Array {
  if (!bytes.includes(carriageReturn) && !bytes.includes(0)) return bytes;
  const kept = new Uint8Array(bytes.length);
  let length = 0;
  // Logs are long, and this is three times as fast as "of".
  for (let at = 0; at < bytes.length; at += 1) {
    const byte = bytes[at]!;
    kept[length] = byte;
    if (byte !== carriageReturn && byte !== 0) length += 1;
  }
  return kept.subarray(0, length);
}
