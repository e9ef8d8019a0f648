/*
 * Turns the bytes of a distribution manifest into the values and compiled schemas that seals are
 * checked against. Reading goes from the plain text fields over the consumers and the binding
 * section to the two schemas, and the first fault ends it with an error. One entry point takes a
 * pack and also compares digests; the other takes bare bytes and a reader for the schema files.
 */
import { messageOf } from '../../../../shared/errors.ts';
import type { WorkflowPack } from '../../pack/pack.ts';
import { parseStrictJson } from '../json/parse.ts';
import { pyRepr } from '../json/python.ts';
import { goJsonQuote } from '../json/quote.ts';
import { JsonObject, type JsonValue } from '../json/value.ts';
import { type CompiledSchema, compileSchema } from '../schema/index.ts';
import type { BootstrapInputs } from './seals.ts';

const bootstrapEntry = 'BOOTSTRAP.md';

export const digestForm = /^sha256:[0-9a-f]{64}$/;
/**
 * Three number parts and at most one suffix: 1.0.0 and 1.0.0+oru.1 fit, 1.0 does not.
 */
const releaseForm = /^\d+\.\d+\.\d+(?:[-+][0-9A-Za-z.-]+)?$/;
const revisionForm = /^[0-9a-f]{40}$/;
const consumerForm = /^[a-z0-9][a-z0-9._-]*$/;

export const bootstrapInputs = (
  pack: Pick<WorkflowPack, 'manifest' | 'distributionDigest' | 'original'>,
): BootstrapInputs => {
  // The arrow function calls original on the pack itself; passing the bare method would lose its
  // this.
  const inputs = parseDistributionManifest(pack.manifest, path => pack.original(path));
  // Compared only after parsing, so a malformed manifest is reported by its own fault first.
  if (inputs.distributionDigest !== pack.distributionDigest) {
    throw new Error('팩의 distribution manifest가 팩이 고정한 원본과 다르다');
  }
  return inputs;
};

export const parseDistributionManifest = (
  bytes: Uint8Array,
  readOriginal: (path: string) => Uint8Array,
): BootstrapInputs => {
  const manifest = parse(bytes);
  const distributionDigest = textOfForm(manifest, 'distribution_digest', digestForm);
  const releaseVersion = textOfForm(manifest, 'release_version', releaseForm);
  const sourceRevision = textOfForm(manifest, 'source_revision', revisionForm);

  const surfaces = manifest.value('enabled_consumer_surfaces');
  if (!Array.isArray(surfaces) || surfaces.length === 0) {
    throw fault('enabled_consumer_surfaces is missing or empty');
  }
  // One bad consumer refuses the whole manifest; none is dropped silently.
  const consumers = surfaces.map(surface => {
    if (typeof surface === 'string' && consumerForm.test(surface)) return surface;
    throw fault(`consumer ${pyRepr(surface)} is not of its form`);
  });

  const binding = manifest.value('project_binding');
  if (!(binding instanceof JsonObject)) throw fault('project_binding is missing');
  const entry = textIn(binding, 'bootstrap_entry');
  if (entry !== bootstrapEntry) {
    throw fault(`bootstrap_entry ${goJsonQuote(entry)}, this procedure is ${bootstrapEntry}`);
  }
  const outputs = manifest.value('outputs');
  const isEntry = (output: JsonValue) =>
    output instanceof JsonObject && output.value('target') === bootstrapEntry;
  if (!Array.isArray(outputs) || !outputs.some(isEntry)) {
    throw fault(`${bootstrapEntry} is not one of its outputs`);
  }

  // The key is looked up outside the try, so a missing one counts as a fault of the manifest.
  // Failing to read, parse or compile is reported under the path of the schema.
  const schemaUnder = (key: string): CompiledSchema => {
    const path = textIn(binding, key);
    try {
      return compileSchema(parseStrictJson(readOriginal(path)));
    } catch (error) {
      throw new Error(`schema ${path}: ${messageOf(error)}`);
    }
  };
  // The sort works in place, but on the array that map has just made, so the parsed manifest keeps
  // its order.
  return {
    releaseVersion,
    sourceRevision,
    distributionDigest,
    consumers: consumers.sort(),
    bootstrapEntry,
    bindingSchema: schemaUnder('dc6_schema'),
    lockSchema: schemaUnder('dc7_schema'),
  };
};

const fault = (reason: string) => new Error(`distribution manifest: ${reason}`);

const parse = (bytes: Uint8Array): JsonObject => {
  let manifest: JsonValue;
  try {
    manifest = parseStrictJson(bytes);
  } catch (error) {
    // Gives a parser error the same prefix as the other manifest faults.
    throw fault(messageOf(error));
  }
  if (manifest instanceof JsonObject) return manifest;
  throw fault('not a JSON object');
};

const textIn = (object: JsonObject, key: string): string => {
  const value = object.value(key);
  if (typeof value !== 'string' || value === '') throw fault(`${key} is missing`);
  return value;
};

/**
 * An absent or empty value is reported as missing before its form is looked at.
 */
const textOfForm = (object: JsonObject, key: string, form: RegExp): string => {
  const value = textIn(object, key);
  if (!form.test(value)) throw fault(`${key} ${goJsonQuote(value)} is not of its form`);
  return value;
};
