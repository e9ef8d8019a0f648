/*
 * Applies a list of corrections to packed files held in memory and returns the corrected set. Each
 * correction is bound to its input by digests: of the original file it was written for, and of the
 * source it brings along. Corrections run in their given order on a growing result, and JSON is
 * checked after each of them. The first failure throws, so no partly corrected set is returned.
 */
import { isRecord } from '../../../shared/checks.ts';
import { messageOf } from '../../../shared/errors.ts';
import type { Correction, CorrectionsDocument } from './corrections.ts';
import { sha256Digest } from './digest.ts';
import type { PackKind } from './paths.ts';

type Files = ReadonlyMap<string, Uint8Array>;

export type CorrectedFiles = {
  /** The originals in their order, then the added files. */
  files: Map<string, Uint8Array>;
  added: Map<string, PackKind>;
  /** Every target, added files included. */
  corrected: Set<string>;
};

export function applyCorrections(
  { corrections }: CorrectionsDocument,
  originals: Files,
  sources: Files,
): CorrectedFiles {
  // A copy of the map, so `originals` still gives the untouched bytes for the digest checks of
  // later corrections.
  const result: CorrectedFiles = { files: new Map(originals), added: new Map(), corrected: new Set() };
  for (const correction of corrections) {
    const { id, target } = correction;
    try {
      // Gets the result so far, so a second text correction of a file continues from what the
      // first one left.
      const data = correctedData(correction, result, originals, sources);
      result.files.set(target, data);
      if (correction.op === 'add_file') result.added.set(target, correction.kind);
      result.corrected.add(target);
      // Runs after every correction, so a JSON file must also be valid between two corrections of
      // it.
      checkCorrectedJson(correction, data);
    } catch (error) {
      // Names the correction and its target, which the inner messages leave out.
      throw new Error(`correction ${JSON.stringify(id)} (${target}): ${messageOf(error)}`);
    }
  }
  return result;
}

function correctedData(
  correction: Correction,
  { files, added }: CorrectedFiles,
  originals: Files,
  sources: Files,
): Uint8Array {
  const { target } = correction;
  const original = originals.get(target);
  if (correction.op === 'add_file') {
    if (original) throw new Error('the original already has this file');
    if (added.has(target)) throw new Error('file added twice');
    return sourceOf(correction, sources);
  }
  // Also refuses a file that an earlier correction added: only originals can be replaced or
  // edited.
  if (!original) throw new Error('target is not a packed original file');
  // Also a second correction of a file was written with the original in view.
  const actual = sha256Digest(original);
  if (actual !== correction.base_digest) {
    throw new Error(`original digest ${actual}, correction was written for ${correction.base_digest}`);
  }
  // Takes the whole source, so earlier corrections of the same file are lost.
  if (correction.op === 'replace_file') return sourceOf(correction, sources);
  // Splitting counts and replaces in one go: two occurrences give three pieces. Occurrences do not
  // overlap, so `aa` is found once in `aaa`.
  const pieces = Buffer.from(files.get(target)!).toString('utf8').split(correction.old);
  const found = pieces.length - 1;
  if (found !== correction.count) throw new Error(`old text occurs ${found} times, want ${correction.count}`);
  // Without `new` the old text is deleted. Joining puts the new text in literally, whereas
  // `replace` would interpret `$&` in it.
  return Buffer.from(pieces.join(correction.new ?? ''));
}

function sourceOf({ source, source_digest }: { source: string; source_digest: string }, sources: Files) {
  const data = sources.get(source);
  if (!data) throw new Error(`source ${source} not found`);
  const actual = sha256Digest(data);
  if (actual !== source_digest) {
    throw new Error(`source ${source} digest ${actual}, correction says ${source_digest}`);
  }
  return data;
}

/** A corrected JSON file is still JSON, and says what the correction wanted it to say. */
export function checkCorrectedJson({ target, expect }: Correction, data: Uint8Array): void {
  // Expectations make the check apply to any file name, so a target without `.json` must then
  // parse as JSON too.
  if (!target.endsWith('.json') && !expect?.length) return;
  let value: unknown;
  try {
    value = JSON.parse(Buffer.from(data).toString('utf8'));
  } catch (error) {
    throw new Error(`result is not valid JSON: ${messageOf(error)}`);
  }
  for (const { json_pointer, equals } of expect ?? []) {
    // Compared as JSON text, so the order of members counts: `{"a":1,"b":2}` does not equal
    // `{"b":2,"a":1}`.
    const found = JSON.stringify(jsonPointerGet(value, json_pointer));
    const wanted = JSON.stringify(equals);
    if (found !== wanted) throw new Error(`expect ${json_pointer} = ${wanted}, got ${found}`);
  }
}

/** RFC 6901, without "-": there is nothing after the end of a list. */
export function jsonPointerGet(value: unknown, pointer: string): unknown {
  const label = `json pointer ${JSON.stringify(pointer)}`;
  if (pointer === '') return value;
  if (!pointer.startsWith('/')) throw new Error(`${label} must start with /`);
  let found = value;
  // The pointer `/` gives one empty token and so looks for a member whose name is empty.
  for (const part of pointer.slice(1).split('/')) {
    // `~1` has to be decoded first: `~01` means `~1`, but the other order would turn it into a
    // slash.
    const token = part.replaceAll('~1', '/').replaceAll('~0', '~');
    const quoted = JSON.stringify(token);
    if (Array.isArray(found)) {
      // Leading zeros are refused, as is an index equal to the length: a list of two has only 0
      // and 1.
      if (!/^(?:0|[1-9][0-9]*)$/.test(token) || Number(token) >= found.length) {
        throw new Error(`${label}: bad index ${quoted}`);
      }
      found = found[Number(token)];
    } else if (isRecord(found)) {
      // Own members only; otherwise `/toString` would find what every object inherits.
      if (!Object.hasOwn(found, token)) throw new Error(`${label}: no key ${quoted}`);
      found = found[token];
    } else throw new Error(`${label}: ${quoted} is not in a container`);
  }
  return found;
}
