/*
 * Seals one message for the owner of an X25519 public key, and opens it with the private one. Both
 * ways run the same path: sharedSecret gives a secret, keySchedule turns it and info into a key
 * and a nonce, and the cipher uses these with the associated bytes. The two sides must therefore
 * agree on info and associated exactly.
 */
import { createHmac, diffieHellman, type KeyObject } from 'node:crypto';
import { openBytes, sealBytes } from './cipher.ts';
import { publicBytes, publicKeyOf } from './raw-keys.ts';

// RFC 9180 in its base mode, for a single message: DHKEM(X25519, HKDF-SHA256), HKDF-SHA256, ChaCha20Poly1305.

const kemSuite = Buffer.from('KEM\0\x20', 'latin1');
const suite = Buffer.from('HPKE\0\x20\0\x01\0\x03', 'latin1');
const version = Buffer.from('HPKE-v1');
const none = Buffer.alloc(0);

const hmac = (key: Uint8Array, ...data: Uint8Array[]): Buffer =>
  createHmac('sha256', key).update(Buffer.concat(data)).digest();

/** HKDF of RFC 5869; the salt of an extraction may be empty. */
export const hkdfExtract = (salt: Uint8Array, secret: Uint8Array): Buffer => hmac(salt, secret);

export function hkdfExpand(key: Uint8Array, info: Uint8Array, length: number): Buffer {
  let part: Buffer = none;
  let result: Buffer = none;
  for (let counter = 1; result.length < length; counter += 1) {
    // Each part is 32 bytes and feeds the next. The counter is a single byte, so at most 255
    // parts, 8160 bytes, can be asked for; the 32 and 12 asked for here take one part each.
    part = hmac(key, part, info, Buffer.from([counter]));
    result = Buffer.concat([result, part]);
  }
  return result.subarray(0, length);
}

const labelledExtract = (id: Uint8Array, salt: Uint8Array, label: string, secret: Uint8Array) =>
  hkdfExtract(salt, Buffer.concat([version, id, Buffer.from(label), secret]));

function labelledExpand(id: Uint8Array, key: Uint8Array, label: string, info: Uint8Array, length: number) {
  // The length goes in as two bytes, high one first: 32 becomes 00 20 in hex.
  const size = Buffer.from([length >> 8, length & 255]);
  return hkdfExpand(key, Buffer.concat([size, version, id, Buffer.from(label), info]), length);
}

/** The secret that both sides come to, from the one's private key and the other's public one. */
function sharedSecret(own: KeyObject, other: KeyObject, enc: Uint8Array, receiver: Uint8Array): Buffer {
  const agreed = diffieHellman({ privateKey: own, publicKey: other });
  const extracted = labelledExtract(kemSuite, none, 'eae_prk', agreed);
  return labelledExpand(kemSuite, extracted, 'shared_secret', Buffer.concat([enc, receiver]), 32);
}

/**
 * The base nonce is used as it is, which holds for the first message under a key. A second one
 * with the same ephemeral key, receiver and info would repeat both key and nonce.
 */
function keySchedule(secret: Uint8Array, info: Uint8Array) {
  const context = Buffer.concat([
    Buffer.from([0]),
    labelledExtract(suite, none, 'psk_id_hash', none),
    labelledExtract(suite, none, 'info_hash', info),
  ]);
  const extracted = labelledExtract(suite, secret, 'secret', none);
  return {
    key: labelledExpand(suite, extracted, 'key', context, 32),
    nonce: labelledExpand(suite, extracted, 'base_nonce', context, 12),
  };
}

/** Encrypts for the owner of a public key, with a private key that is used only once. */
export function hpkeSeal(
  receiver: Uint8Array,
  ephemeral: KeyObject,
  info: Uint8Array,
  associated: Uint8Array,
  plain: Uint8Array,
): { enc: Buffer; sealed: Buffer } {
  const enc = publicBytes(ephemeral);
  const secret = sharedSecret(ephemeral, publicKeyOf('x25519', receiver), enc, receiver);
  const { key, nonce } = keySchedule(secret, info);
  return { enc, sealed: sealBytes(key, nonce, plain, associated) };
}

export function hpkeOpen(
  enc: Uint8Array,
  own: KeyObject,
  info: Uint8Array,
  associated: Uint8Array,
  sealed: Uint8Array,
): Buffer {
  // The order enc, receiver has to match hpkeSeal; here the receiver's public half is worked out
  // from its private key.
  const secret = sharedSecret(own, publicKeyOf('x25519', enc), enc, publicBytes(own));
  const { key, nonce } = keySchedule(secret, info);
  return openBytes(key, nonce, sealed, associated);
}
