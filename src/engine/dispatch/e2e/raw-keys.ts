/*
 * Converts between bare 32-byte keys and Node's KeyObject by putting a fixed DER header in front
 * of the key, and by keeping just the last 32 bytes on export.
 */
import { createPrivateKey, createPublicKey, type KeyObject } from 'node:crypto';

// Keys travel as their 32 bytes; the platform wants them in their usual wrapping.

const algorithms = { x25519: '6e', ed25519: '70' };
export type KeyAlgorithm = keyof typeof algorithms;

/**
 * The lengths are constants within the header, so it fits only a key of exactly 32 bytes.
 */
const wrapped = (start: string, algorithm: KeyAlgorithm, end: string, key: Uint8Array) =>
  Buffer.concat([Buffer.from(`${start}300506032b65${algorithms[algorithm]}${end}`, 'hex'), key]);

export const privateKeyOf = (algorithm: KeyAlgorithm, key: Uint8Array): KeyObject =>
  createPrivateKey({
    key: wrapped('302e020100', algorithm, '04220420', key),
    format: 'der',
    type: 'pkcs8',
  });

export const publicKeyOf = (algorithm: KeyAlgorithm, key: Uint8Array): KeyObject =>
  createPublicKey({ key: wrapped('302a', algorithm, '032100', key), format: 'der', type: 'spki' });

/** The 32 bytes of the public half. */
export const publicBytes = (key: KeyObject): Buffer =>
  Buffer.from(
    createPublicKey(key as never)
      .export({ format: 'der', type: 'spki' })
      .subarray(-32),
  );
