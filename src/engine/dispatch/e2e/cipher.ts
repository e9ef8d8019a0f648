import { chacha20poly1305 } from '@noble/ciphers/chacha.js';

// RFC 8439. Not every platform's own library has this cipher.

export const keyBytes = 32;
export const nonceBytes = 12;

type Cipher = (key: Uint8Array, nonce: Uint8Array, text: Uint8Array, associated: Uint8Array) => Buffer;

/** The encrypted text with its tag behind it. */
export const sealBytes: Cipher = (key, nonce, plain, associated) =>
  Buffer.from(chacha20poly1305(key, nonce, associated).encrypt(plain));

/** Throws when anything of it is not as it was sealed. */
export const openBytes: Cipher = (key, nonce, sealed, associated) =>
  Buffer.from(chacha20poly1305(key, nonce, associated).decrypt(sealed));
