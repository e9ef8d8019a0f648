/*
 * Checks a detached signature over the exact bytes of a list against several public keys, of which
 * one match is enough. The form of the input is looked at before anything is verified, and the
 * first thing that does not fit is the reason returned.
 */
import { createPublicKey, type KeyObject, verify } from 'node:crypto';

export type ListRefusal = 'emptySums' | 'badSigFormat' | 'badKey' | 'mismatch';

/** Null when one of the keys has signed exactly this list, else why it is refused. */
export function refuseList(
  list: Uint8Array,
  signatureText: string,
  keys: readonly string[],
): ListRefusal | null {
  if (list.length === 0) return 'emptySums';
  const signature = parseSignatureText(signatureText);
  if (!signature) return 'badSigFormat';
  // An unreadable key becomes an empty array and drops out, so it does not spoil the others.
  const usable = keys.flatMap(parseKey);
  if (usable.length === 0) return 'badKey';
  return usable.some(key => verify('sha256', list, { key, dsaEncoding: 'der' }, signature))
    ? null
    : 'mismatch';
}

/** An ECDSA signature in DER, as base64. */
function parseSignatureText(signatureText: string): Buffer | null {
  const text = signatureText.trim();
  if (text.length > 200 || text.length % 4 !== 0 || !/^[A-Za-z0-9+/]+={0,2}$/.test(text)) return null;
  const bytes = Buffer.from(text, 'base64');
  // 0x30 opens a DER sequence and the next byte counts what follows: 8 bytes in all need a 6
  // there.
  const sound = bytes.length >= 8 && bytes.length <= 72 && bytes[0] === 0x30 && bytes[1] === bytes.length - 2;
  return sound ? bytes : null;
}

function parseKey(text: string): KeyObject[] {
  try {
    return [createPublicKey({ key: Buffer.from(text, 'base64'), format: 'der', type: 'spki' })];
  } catch {
    return [];
  }
}
