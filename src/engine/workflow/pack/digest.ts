import { createHash } from 'node:crypto';
import { isRecord } from '../../../shared/checks.ts';
import { comparePaths, compareUtf8 } from './paths.ts';

/** "sha256:" and 64 lower-case hexadecimal digits; a text is digested as its UTF-8 bytes. */
export const sha256Digest = (data: Uint8Array | string): string =>
  `sha256:${createHash('sha256').update(data).digest('hex')}`;

/** One text for equal values: no white space, sorted keys, whole numbers only. */
export function packCanonicalJson(value: unknown): string {
  if (value === null || typeof value === 'boolean') return String(value);
  if (typeof value === 'string') return canonicalText(value);
  if (typeof value === 'number') {
    if (!Number.isSafeInteger(value)) throw new Error(`canonical json: non-integer number ${value}`);
    return String(value);
  }
  if (Array.isArray(value)) return `[${value.map(packCanonicalJson).join(',')}]`;
  if (!isRecord(value)) throw new Error(`canonical json: ${typeof value} has no form`);
  const members = Object.keys(value)
    .sort(compareUtf8)
    .map(key => `${canonicalText(key)}:${packCanonicalJson(value[key])}`);
  return `{${members.join(',')}}`;
}

function canonicalText(text: string): string {
  if (/\p{Surrogate}/u.test(text)) throw new Error('canonical json: invalid UTF-16 (lone surrogate)');
  // For well-formed texts these are the escapes that are wanted.
  return JSON.stringify(text);
}

/** Names the corrected files of a pack together with where they came from. */
export function computePackDigest(
  distributionDigest: string,
  correctionsDigest: string,
  files: ReadonlyMap<string, Uint8Array>,
): string {
  const listed = [...files]
    .sort(([a], [b]) => comparePaths(a, b))
    .map(([target, data]) => ({ target, digest: sha256Digest(data) }));
  const facts = {
    distribution_digest: distributionDigest,
    corrections_digest: correctionsDigest,
    files: listed,
  };
  return sha256Digest(packCanonicalJson(facts));
}
