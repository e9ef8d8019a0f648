/*
 * Turns the stored record into a checked WorkflowPack. getWorkflowPack reads the JSON record
 * beside the program and keeps the result for that path; loadWorkflowPack joins the key halves,
 * opens the blob, splits its entries by prefix, applies the corrections and builds the pack. The
 * corrections and the corrected files must both match digests in the metadata before a pack comes
 * out. A missing record file gives null, while a damaged or mismatched one throws.
 */
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { isRecord } from '../../../shared/checks.ts';
import { applyCorrections } from './apply-corrections.ts';
import { parseCorrections } from './corrections.ts';
import { computePackDigest, sha256Digest } from './digest.ts';
import { openPackEnvelope, packAdditionalData, packKeyFromHalves, readPackEntries } from './envelope.ts';
import { type PackFile, packName, WorkflowPack } from './pack.ts';
import { packFileKind } from './paths.ts';

/**
 * version and distribution_digest go into the additional data for opening the blob; the two other
 * digests are compared with values computed after it is open.
 */
export type PackMeta = {
  version: string;
  distribution_digest: string;
  corrections_digest: string;
  pack_digest: string;
};

/** The pack as the build stores it. */
export type WorkflowPackRecord = {
  /** The sealed documents, in base64. */
  blob: string;
  meta: PackMeta;
  /** The two halves of the key: base64, and numbers from 0 to 255. */
  a: string;
  b: number[];
};

export const packEntryNames = { manifest: 'o/distribution-manifest.json', corrections: 'c/corrections.json' };

/** Where the build puts the record: beside the engine's own program. */
export const packPlace = { file: join(__dirname, 'workflow-pack.json') };

/**
 * Holds the path along with the pack, so pointing packPlace.file elsewhere causes a new read. A
 * null pack is held too: a record that appears later at the same path goes unnoticed.
 */
let held: { file: string; pack: WorkflowPack | null } | null = null;

/**
 * Null in a build without a pack. It is opened and proved once; a pack that is damaged fails every time, with
 * a sentence that says how.
 */
export function getWorkflowPack(): WorkflowPack | null {
  const { file } = packPlace;
  if (held?.file !== file) {
    const record = readRecord(file);
    // Assigned only once loading has succeeded. If it throws, the old value stays and the next
    // call tries again.
    held = {
      file,
      pack:
        record &&
        loadWorkflowPack(
          Buffer.from(record.blob, 'base64'),
          record.meta,
          Buffer.from(record.a, 'base64'),
          Uint8Array.from(record.b),
        ),
    };
  }
  return held.pack;
}

function readRecord(file: string): WorkflowPackRecord | null {
  let text: string;
  try {
    text = readFileSync(file, 'utf8');
  } catch (error) {
    // Only a file that does not exist means "no pack"; a permission error, for example, must not
    // pass for that.
    if ((error as NodeJS.ErrnoException).code === 'ENOENT') return null;
    throw error;
  }
  // Text that is no JSON becomes null, which fails the shape check below and ends in the same
  // error as a wrong shape.
  const record = jsonOr(text, null);
  const isWhole =
    isRecord(record) &&
    isRecord(record.meta) &&
    [record.blob, record.a, ...Object.values(record.meta)].every(value => typeof value === 'string') &&
    Array.isArray(record.b);
  // A cut file must not show the key's half that the parser would quote.
  if (!isWhole) throw new Error('workflow pack: the record is damaged');
  return record as WorkflowPackRecord;
}

function jsonOr(text: string, other: unknown): unknown {
  try {
    return JSON.parse(text);
  } catch {
    return other;
  }
}

export function loadWorkflowPack(
  blob: Uint8Array,
  meta: PackMeta,
  a: Uint8Array,
  b: Uint8Array,
): WorkflowPack {
  const { version, distribution_digest, corrections_digest, pack_digest } = meta;
  const key = packKeyFromHalves(a, b);
  const additionalData = packAdditionalData(packName, version, distribution_digest);
  const entries = readPackEntries(openPackEnvelope(packName, blob, key, additionalData));
  const { manifest, originals, corrections, sources } = sortedEntries(entries);
  if (!corrections) throw new Error('workflow pack: no corrections.json');
  // Compared on the raw bytes and before parsing, so corrections that differ from the metadata are
  // not applied.
  if (sha256Digest(corrections) !== corrections_digest) {
    throw new Error('workflow pack: the corrections differ from the metadata');
  }
  const document = parseCorrections(Buffer.from(corrections).toString('utf8'), packName);
  const { files, added, corrected } = applyCorrections(document, originals, sources);
  // Computed over the files after correction, so it also notices when the same inputs are applied
  // with a different result.
  const packDigest = computePackDigest(distribution_digest, corrections_digest, files);
  if (packDigest !== pack_digest) {
    throw new Error(`workflow pack: digest ${packDigest}, metadata says ${pack_digest}`);
  }
  const packFiles = [...files].map(([path, data]): PackFile => {
    // An added file brings its kind with its correction; for other files the path decides.
    const kind = added.get(path) ?? packFileKind(path);
    if (!kind) throw new Error(`workflow pack: ${path} has no kind`);
    return { path, kind, corrected: corrected.has(path), added: added.has(path), data };
  });
  if (!manifest) throw new Error('workflow pack: no distribution manifest');
  return new WorkflowPack({
    version,
    packDigest,
    distributionDigest: distribution_digest,
    correctionsDigest: corrections_digest,
    files: packFiles,
    originals,
    distTargets: targetsOf(manifest),
    corrections: document.corrections.map(correction => {
      // A correction without oru_authored counts as false.
      const { id, decision, reason, target, op, oru_authored } = correction;
      return { id, decision, reason, target, op, oruAuthored: oru_authored === true };
    }),
    manifest,
  });
}

function sortedEntries(entries: Map<string, Uint8Array>) {
  const originals = new Map<string, Uint8Array>();
  const sources = new Map<string, Uint8Array>();
  for (const [name, data] of entries) {
    // These two names carry the same prefixes as ordinary entries and would otherwise land in
    // originals and sources.
    if (name === packEntryNames.manifest || name === packEntryNames.corrections) continue;
    // The prefix is cut off: "o/AGENTS.md" becomes the original "AGENTS.md".
    if (name.startsWith('o/')) originals.set(name.slice(2), data);
    else if (name.startsWith('c/')) sources.set(name.slice(2), data);
    else throw new Error(`workflow pack: unknown entry ${JSON.stringify(name)}`);
  }
  const { manifest, corrections } = packEntryNames;
  return { originals, sources, manifest: entries.get(manifest), corrections: entries.get(corrections) };
}

/** What the distribution puts into a project besides the files of the pack. */
function targetsOf(manifest: Uint8Array): Set<string> {
  const value: unknown = JSON.parse(Buffer.from(manifest).toString('utf8'));
  // A manifest without an outputs array yields an empty set, and outputs without a string target
  // are skipped; text that is no JSON still throws.
  const outputs = isRecord(value) && Array.isArray(value.outputs) ? (value.outputs as unknown[]) : [];
  return new Set(
    outputs.flatMap(output => (isRecord(output) && typeof output.target === 'string' ? [output.target] : [])),
  );
}
