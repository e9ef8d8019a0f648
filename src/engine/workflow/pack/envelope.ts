/*
 * Packs named byte entries into one payload and seals it, and does the reverse. Sealing deflates
 * the payload, encrypts it with AES-256-GCM and puts a readable line with the pack name in front;
 * after that line come nonce, ciphertext and tag. Opening needs the same name, key and additional
 * data as sealing. The entry functions know nothing of the envelope: a caller writes entries
 * before sealing and reads them after opening.
 */
import { createCipheriv, createDecipheriv, randomBytes } from 'node:crypto';
import { deflateRawSync, inflateRawSync } from 'node:zlib';
import { messageOf } from '../../../shared/errors.ts';

const cipherName = 'aes-256-gcm';
const nonceLength = 12;
const tagLength = 16;

const prefixOf = (name: string): string => `oru-workflow-pack-v1:${name}`;

/** The key is never stored whole. */
export function packKeyFromHalves(a: Uint8Array, b: Uint8Array): Uint8Array {
  if (a.length !== 32 || b.length !== 32) {
    throw new Error('workflow pack: the key halves are not 32 bytes each');
  }
  // XOR joins the halves byte by byte, for example 0x0f and 0xf0 to 0xff; which half comes first
  // makes no difference.
  return a.map((byte, index) => byte ^ b[index]!);
}

/** Binds a pack to the version and the distribution it says it is. */
export const packAdditionalData = (name: string, version: string, distributionDigest: string): Uint8Array =>
  Buffer.from(`${name}\0${version}\0${distributionDigest}`);

export function openPackEnvelope(
  name: string,
  envelope: Uint8Array,
  key: Uint8Array,
  additionalData: Uint8Array,
): Uint8Array {
  const prefix = Buffer.from(`${prefixOf(name)}\n`);
  // subarray stops at the end of the data, so an envelope shorter than the prefix compares as
  // unequal and does not fail otherwise.
  if (!prefix.equals(envelope.subarray(0, prefix.length))) {
    throw new Error(`pack: blob does not start with ${JSON.stringify(prefixOf(name))}`);
  }
  const sealed = envelope.subarray(prefix.length);
  // 12 bytes of nonce and 16 of tag make 28, the least that can be cut apart below.
  if (sealed.length < nonceLength + tagLength) throw new Error('pack: blob is truncated');
  return inflateRawSync(decrypted(sealed, key, additionalData));
}

function decrypted(sealed: Uint8Array, key: Uint8Array, additionalData: Uint8Array): Uint8Array {
  try {
    const nonce = sealed.subarray(0, nonceLength);
    const decipher = createDecipheriv(cipherName, key, nonce, { authTagLength: tagLength });
    decipher.setAAD(additionalData);
    decipher.setAuthTag(sealed.subarray(-tagLength));
    // final throws when the tag does not fit the key, the nonce, the additional data or the
    // ciphertext, so no altered plaintext is returned.
    return Buffer.concat([decipher.update(sealed.subarray(nonceLength, -tagLength)), decipher.final()]);
  } catch (error) {
    throw new Error(`pack: decrypt: ${messageOf(error)}`);
  }
}

/** What `openPackEnvelope` opens. */
export function sealPackEnvelope(
  name: string,
  payload: Uint8Array,
  key: Uint8Array,
  additionalData: Uint8Array,
): Uint8Array {
  // GCM must not see a nonce twice under one key. Drawing a new one also means that sealing the
  // same payload again gives other bytes.
  const nonce = randomBytes(nonceLength);
  const cipher = createCipheriv(cipherName, key, nonce, { authTagLength: tagLength });
  cipher.setAAD(additionalData);
  const sealed = [cipher.update(deflateRawSync(payload)), cipher.final()];
  // The tag can be asked for only after final, which has run in the line before.
  return Buffer.concat([Buffer.from(`${prefixOf(name)}\n`), nonce, ...sealed, cipher.getAuthTag()]);
}

/** Names and data, each after its length. */
export function readPackEntries(payload: Uint8Array): Map<string, Uint8Array> {
  const entries = new Map<string, Uint8Array>();
  // A view of the same memory, not a copy; the offset matters when the payload is itself part of a
  // larger buffer. The entries returned are views too.
  const bytes = Buffer.from(payload.buffer, payload.byteOffset, payload.length);
  let at = 0;
  const next = (): Buffer => {
    if (bytes.length - at < 4) throw new Error('pack payload: truncated');
    const start = at + 4;
    // With at = 0 and a length of 5, the data starts at 4 and at moves to 9, where the next length
    // stands.
    at = start + bytes.readUInt32BE(at);
    // Needed because subarray would quietly return a shorter piece.
    if (at > bytes.length) throw new Error('pack payload: truncated');
    return bytes.subarray(start, at);
  };
  while (at < bytes.length) {
    const name = next().toString('utf8');
    const data = next();
    if (entries.has(name)) throw new Error(`pack payload: duplicate entry ${JSON.stringify(name)}`);
    entries.set(name, data);
  }
  return entries;
}

/** What `readPackEntries` reads. */
export function writePackEntries(entries: Iterable<[string, Uint8Array]>): Uint8Array {
  const pieces = [...entries].flatMap(([name, data]) => [Buffer.from(name), data]);
  return Buffer.concat(
    pieces.flatMap(piece => {
      // The length counts bytes, not characters, since names are already encoded as UTF-8 here.
      const length = Buffer.alloc(4);
      length.writeUInt32BE(piece.length);
      return [length, piece];
    }),
  );
}
