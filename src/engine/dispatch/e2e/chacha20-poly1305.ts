/*
 * Encrypts bytes and guards them with a tag, by ChaCha20 and Poly1305. sealBytes lays the key
 * stream over the text from block 1 on, and tagOf draws its one-time key from block 0, so the two
 * never share stream bytes. openBytes recomputes the tag over the encrypted text and decrypts only
 * once it matches. A nonce must not be used twice with one key, since both texts would then lie
 * under the same stream.
 */
import { timingSafeEqual } from 'node:crypto';

// RFC 8439. Not every platform's own library has this cipher.

export const keyBytes = 32;
export const nonceBytes = 12;
const tagBytes = 16;
const blockBytes = 64;
const constants = [0x61707865, 0x3320646e, 0x79622d32, 0x6b206574];

/**
 * The result may be a negative number; storing it in a Uint32Array turns it back into an unsigned
 * word.
 */
const rotate = (value: number, by: number) => (value << by) | (value >>> (32 - by));

/** Sixteen words of a block, mixed in ten double rounds. */
function block(state: Uint32Array): Buffer {
  // Mixes a copy, because the untouched state is added at the end and serves the caller for its
  // next block.
  const mixed = Uint32Array.from(state);
  const quarter = (a: number, b: number, c: number, d: number) => {
    for (const [at, with_, target, by] of [
      [a, b, d, 16],
      [c, d, b, 12],
      [a, b, d, 8],
      [c, d, b, 7],
    ] as const) {
      // The sum may pass 32 bits; the typed array keeps it modulo 2^32, as the cipher needs.
      mixed[at] = mixed[at]! + mixed[with_]!;
      mixed[target] = rotate(mixed[target]! ^ mixed[at]!, by);
    }
  };
  for (let round = 0; round < 10; round += 1) {
    for (let column = 0; column < 4; column += 1) quarter(column, column + 4, column + 8, column + 12);
    for (let diagonal = 0; diagonal < 4; diagonal += 1) {
      // Diagonal 1 mixes words 1, 6, 11 and 12: the last index wraps round from 16 to 12.
      quarter(diagonal, 4 + ((diagonal + 1) % 4), 8 + ((diagonal + 2) % 4), 12 + ((diagonal + 3) % 4));
    }
  }
  const bytes = Buffer.alloc(blockBytes);
  // Without the unsigned shift, a sum above 32 bits would make writeUInt32LE throw.
  for (const [at, word] of mixed.entries()) bytes.writeUInt32LE((word + state[at]!) >>> 0, at * 4);
  return bytes;
}

/** The stream from a block number on, laid over the text. */
function chacha20(key: Uint8Array, nonce: Uint8Array, counter: number, text: Uint8Array): Buffer {
  const words = [...wordsOf(key), counter, ...wordsOf(nonce)];
  const state = Uint32Array.from([...constants, ...words]);
  const result = Buffer.from(text);
  for (let from = 0; from < result.length; from += blockBytes) {
    const stream = block(state);
    const end = Math.min(from + blockBytes, result.length);
    for (let at = from; at < end; at += 1) result[at] = result[at]! ^ stream[at - from]!;
    // Word 12 is the block number, behind four constants and eight key words. A text of 65 bytes
    // takes two blocks and one byte of the second.
    state[12] = state[12]! + 1;
  }
  return result;
}

function wordsOf(bytes: Uint8Array): number[] {
  const view = Buffer.from(bytes);
  return Array.from({ length: view.length / 4 }, (_, at) => view.readUInt32LE(at * 4));
}

const littleEndian = (bytes: Uint8Array): bigint =>
  BigInt(`0x${Buffer.from(bytes).reverse().toString('hex') || '0'}`);

const prime = (1n << 130n) - 5n;
const clamp = 0x0ffffffc0ffffffc0ffffffc0fffffffn;

function poly1305(key: Uint8Array, message: Uint8Array): Buffer {
  const factor = littleEndian(key.subarray(0, 16)) & clamp;
  let sum = 0n;
  for (let from = 0; from < message.length; from += 16) {
    const part = message.subarray(from, from + 16);
    // The bit above the part's top byte makes its length count: 2^128 for a full part, 2^24 for a
    // last one of 3 bytes.
    sum = ((sum + littleEndian(part) + (1n << BigInt(part.length * 8))) * factor) % prime;
  }
  // This sum is cut to 128 bits, not reduced by the prime. Padding the hex text keeps leading
  // zeros, so the tag has 16 bytes.
  const tag = (sum + littleEndian(key.subarray(16))) & ((1n << 128n) - 1n);
  return Buffer.from(tag.toString(16).padStart(32, '0'), 'hex').reverse();
}

function tagOf(key: Uint8Array, nonce: Uint8Array, sealed: Uint8Array, associated: Uint8Array): Buffer {
  const once = chacha20(key, nonce, 0, new Uint8Array(keyBytes));
  // 20 bytes get 12 of padding; the outer remainder gives 32 bytes none instead of 16.
  const padding = ({ length }: Uint8Array) => Buffer.alloc((16 - (length % 16)) % 16);
  const lengths = Buffer.alloc(16);
  lengths.writeBigUInt64LE(BigInt(associated.length));
  lengths.writeBigUInt64LE(BigInt(sealed.length), 8);
  return poly1305(once, Buffer.concat([associated, padding(associated), sealed, padding(sealed), lengths]));
}

function check(key: Uint8Array, nonce: Uint8Array): void {
  if (key.length !== keyBytes) throw new Error('chacha20-poly1305: the key is not 32 bytes');
  if (nonce.length !== nonceBytes) throw new Error('chacha20-poly1305: the nonce is not 12 bytes');
}

/** The encrypted text with its tag behind it. */
export function sealBytes(
  key: Uint8Array,
  nonce: Uint8Array,
  plain: Uint8Array,
  associated: Uint8Array,
): Buffer {
  check(key, nonce);
  const sealed = chacha20(key, nonce, 1, plain);
  return Buffer.concat([sealed, tagOf(key, nonce, sealed, associated)]);
}

export function openBytes(
  key: Uint8Array,
  nonce: Uint8Array,
  sealed: Uint8Array,
  associated: Uint8Array,
): Buffer {
  check(key, nonce);
  if (sealed.length < tagBytes) throw new Error('chacha20-poly1305: too short');
  const text = sealed.subarray(0, -tagBytes);
  if (!timingSafeEqual(tagOf(key, nonce, text, associated), sealed.subarray(-tagBytes))) {
    throw new Error('chacha20-poly1305: the tag does not match');
  }
  return chacha20(key, nonce, 1, text);
}
