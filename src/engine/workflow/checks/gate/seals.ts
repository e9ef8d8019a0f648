/*
 * Checks the two seal documents of a project and returns what is wrong as a list of findings. Each
 * document goes from raw bytes through strict parsing and schema validation, both writing into one
 * shared list. Only when both come out as valid objects are the digests recomputed and the lock
 * compared with the pack's inputs and with the binding. These later comparisons don't stop at the
 * first mismatch, so one run can report several.
 */
import { messageOf } from '../../../../shared/errors.ts';
import { contractDigest } from '../compose/digest.ts';
import { moreSchemaFindings } from '../contract/findings.ts';
import { jsonEqual } from '../json/equality.ts';
import { parseStrictJson } from '../json/parse.ts';
import { pyText } from '../json/python.ts';
import { JsonNumber, JsonObject, type JsonValue } from '../json/value.ts';
import type { CheckFinding } from '../results.ts';
import { findingPathText } from '../schema/findings.ts';
import type { CompiledSchema } from '../schema/index.ts';

export const bindingPath = '.agent-workflow/project.yaml';
export const lockPath = '.agent-workflow/lock.yaml';

/** What the seals of a project are checked against; it comes with the pack. */
export type BootstrapInputs = {
  releaseVersion: string;
  sourceRevision: string;
  distributionDigest: string;
  /** In plain text order. */
  consumers: string[];
  bootstrapEntry: string;
  bindingSchema: CompiledSchema;
  lockSchema: CompiledSchema;
};

/** The first number that other programs may write otherwise, which would change the digest. */
const nonIntegerNumber = (value: JsonValue): JsonNumber | undefined => {
  if (value instanceof JsonNumber) return value.isInt() ? undefined : value;
  const members = value instanceof JsonObject ? value.keys.map(key => value.value(key)) : value;
  if (!Array.isArray(members)) return undefined;
  for (const member of members) {
    const found = nonIntegerNumber(member);
    if (found) return found;
  }
  return undefined;
};

/** The digest of a seal without the member that holds the digest itself; "" leaves nothing out. */
export const sealDigest = (seal: JsonObject, leftOut: string): string => {
  // The check runs before any member is left out, so a non-integer inside the left-out member is
  // refused as well.
  const number = nonIntegerNumber(seal);
  if (number) throw new Error(`canonical json: non-integer number ${number.lit}`);
  const kept = seal.keys.filter(key => key !== leftOut);
  return contractDigest(new JsonObject(kept.map(key => [key, seal.value(key)])));
};

/** What is wrong with the two seals of a project: each by itself, with each other, and with the pack. */
export const checkSeals = (
  inputs: BootstrapInputs | null,
  bindingBytes: Uint8Array,
  lockBytes: Uint8Array,
): CheckFinding[] => {
  // Without inputs neither document is read; the single finding has no path because it concerns
  // neither seal.
  if (!inputs) {
    const message = 'bootstrap 입력(distribution manifest)이 없어 검증하지 못했다';
    return [{ code: 'inputs_unavailable', message }];
  }
  const findings: CheckFinding[] = [];
  const binding = readSeal(bindingPath, bindingBytes, inputs.bindingSchema, findings);
  const lock = readSeal(lockPath, lockBytes, inputs.lockSchema, findings);
  // Both seals have been read by now, so the faults of both are reported together. The comparisons
  // below need two valid objects.
  if (!binding || !lock) return findings;

  const compareDigest = (path: string, seal: JsonObject, leftOut: string, key: string, message: string) => {
    try {
      // A missing digest member reads as null and can't equal the computed text, so it ends as a
      // mismatch.
      if (lock.value(key) === sealDigest(seal, leftOut)) return;
      findings.push({ code: `${key}_mismatch`, path: lockPath, message });
    } catch (error) {
      // `sealDigest` throws on a non-integer number. The finding then names the document that was
      // digested, which for the binding is not the lock.
      findings.push({ code: 'not_json', path, message: messageOf(error) });
    }
  };
  compareDigest(
    bindingPath,
    binding,
    '',
    'binding_digest',
    'binding_digest가 project.yaml의 canonical digest와 다르다',
  );
  compareDigest(
    lockPath,
    lock,
    'lock_digest',
    'lock_digest',
    'lock_digest가 lock_digest를 뺀 문서의 canonical digest와 다르다',
  );

  const sources = lock.value('sources');
  // Only the first entry counts. If the list is empty or its first entry is no object, all three
  // comparisons below report a mismatch.
  const first = Array.isArray(sources) ? sources[0] : null;
  const expected = [
    ['manifest_digest', inputs.distributionDigest],
    ['source_revision', inputs.sourceRevision],
    ['release_version', inputs.releaseVersion],
  ] as const;
  for (const [key, value] of expected) {
    if (first instanceof JsonObject && first.value(key) === value) continue;
    const message = `sources 첫 항목의 ${key}가 distribution manifest의 값과 다르다`;
    findings.push({ code: `${key}_mismatch`, path: lockPath, message });
  }

  const [ours, theirs] = [binding.value('project_id'), lock.value('project_id')];
  // Compared as JSON values, not as texts, so two absent ids both read as null and are equal here.
  if (!jsonEqual(ours, theirs)) {
    const message = `project_id가 다르다(project.yaml ${pyText(ours)}, lock.yaml ${pyText(theirs)})`;
    findings.push({ code: 'project_id_mismatch', path: lockPath, message });
  }
  return findings;
};

/** The seal as an object, or null when it is no valid one; the reasons are added to the findings. */
const readSeal = (
  path: string,
  bytes: Uint8Array,
  schema: CompiledSchema,
  findings: CheckFinding[],
): JsonObject | null => {
  let seal: JsonValue;
  try {
    seal = parseStrictJson(bytes);
  } catch (error) {
    findings.push({ code: 'not_json', path, message: `strict JSON 문서가 아니다: ${messageOf(error)}` });
    return null;
  }
  // The failed keyword becomes part of the code: a fault of `type` gets the code `schema:type`.
  const faults = schema.validate(seal).map(fault => ({
    code: `schema:${fault.keyword}`,
    path,
    message: `${findingPathText(fault)}가 schema의 ${fault.keyword}를 만족하지 않는다`,
  }));
  const more = moreSchemaFindings(faults).map(finding => ({ ...finding, path }));
  findings.push(...faults, ...more);
  // The caller reads members by key, so only a fault-free object is handed on.
  return faults.length === 0 && seal instanceof JsonObject ? seal : null;
};
