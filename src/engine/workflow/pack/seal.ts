/*
 * Turns a folder of pack sources into one sealed record. The sources are read as text, the digests
 * are filled in, and the corrections are applied once to obtain the digest of the corrected files.
 * The record then seals the originals, the corrections and their source files, not the corrected
 * result. Order matters: each digest has to be computed after the bytes it covers are final and
 * before the text that quotes it is written.
 */
import { randomBytes } from 'node:crypto';
import { readdirSync, readFileSync } from 'node:fs';
import { join, relative, sep } from 'node:path';
import { applyCorrections } from './apply-corrections.ts';
import { type CorrectionsDocument, parseCorrections } from './corrections.ts';
import { computePackDigest, packCanonicalJson, sha256Digest } from './digest.ts';
import { packAdditionalData, packKeyFromHalves, sealPackEnvelope, writePackEntries } from './envelope.ts';
import { packEntryNames, type WorkflowPackRecord } from './load.ts';
import { packName } from './pack.ts';
import { comparePaths } from './paths.ts';

/** What a pack is made of, as it lies in the sources. Only the build and tests need this file. */
export type PackSources = {
  /** By their paths in a project, and the distribution manifest. */
  documents: Map<string, Uint8Array>;
  /** The corrections document, and the files it names. */
  corrections: Map<string, Uint8Array>;
};

/**
 * Drops the two-character prefix of the entry name; the source folders hold the files without it,
 * and makePackRecord puts "o/" and "c/" before the others.
 */
const manifestName = packEntryNames.manifest.slice(2);
const correctionsName = packEntryNames.corrections.slice(2);

export function readPackSources(folder: string): PackSources {
  // The file is decoded as UTF-8 and encoded again, so sources have to be text.
  const filesIn = (name: string) => {
    const top = join(folder, name);
    const files = readdirSync(top, { recursive: true, withFileTypes: true }).filter(entry => entry.isFile());
    return new Map(
      files
        .map(({ parentPath, name }) => join(parentPath, name))
        .map((file): [string, Uint8Array] => [
          relative(top, file).split(sep).join('/'),
          // A checkout on Windows may have changed the line ends.
          Buffer.from(readFileSync(file, 'utf8').replaceAll('\r\n', '\n')),
        ])
        .sort(([a], [b]) => comparePaths(a, b)),
    );
  };
  return { documents: filesIn('documents'), corrections: filesIn('corrections') };
}

const jsonOf = (files: Map<string, Uint8Array>, name: string) => {
  const data = files.get(name);
  if (!data) throw new Error(`workflow pack: no ${name}`);
  return JSON.parse(Buffer.from(data).toString('utf8'));
};

/**
 * The corrections digest covers this exact form, so another indent or a lost final newline would
 * change it.
 */
const bytesOf = (value: unknown): Uint8Array => Buffer.from(`${JSON.stringify(value, null, 2)}\n`);

/** Seals a pack under a key of its own. The digests that prove it are computed here and nowhere written down. */
export function makePackRecord({ documents, corrections }: PackSources): WorkflowPackRecord {
  // A copy, so that taking out the manifest leaves the caller's map as it was.
  const originals = new Map(documents);
  originals.delete(manifestName);
  const facts = jsonOf(documents, manifestName);
  // Computed before the digest is put into the manifest, since a digest cannot cover itself.
  const distributionDigest = sha256Digest(packCanonicalJson(facts));
  const manifest = bytesOf({ distribution_digest: distributionDigest, ...facts });

  const sources = new Map(corrections);
  sources.delete(correctionsName);
  const document = withDigests(jsonOf(corrections, correctionsName), originals, sources);
  // Has to be set before the document becomes bytes, or the sealed corrections and their digest
  // would lack it.
  document.base.distribution_digest = distributionDigest;
  const correctionsText = bytesOf(document);
  // Reads back the very text that will be sealed, so a corrections document that does not parse or
  // apply stops the build here.
  const { files } = applyCorrections(
    parseCorrections(Buffer.from(correctionsText).toString('utf8'), packName),
    originals,
    sources,
  );

  const correctionsDigest = sha256Digest(correctionsText);
  // A release 1.0.0 with revision 3 becomes "1.0.0+oru.3".
  const meta = {
    version: `${document.base.release_version}+oru.${document.revision}`,
    distribution_digest: distributionDigest,
    corrections_digest: correctionsDigest,
    pack_digest: computePackDigest(distributionDigest, correctionsDigest, files),
  };
  const entries = new Map([
    [packEntryNames.manifest, manifest],
    ...[...originals].map(([path, data]): [string, Uint8Array] => [`o/${path}`, data]),
    [packEntryNames.corrections, correctionsText],
    ...[...sources].map(([path, data]): [string, Uint8Array] => [`c/${path}`, data]),
  ]);
  return sealedRecord(entries, meta);
}

export function sealedRecord(
  entries: Iterable<[string, Uint8Array]>,
  meta: WorkflowPackRecord['meta'],
): WorkflowPackRecord {
  // The key is made anew from two random halves on each call, so sealing the same sources twice
  // gives different records.
  const a = randomBytes(32);
  const b = randomBytes(32);
  const additionalData = packAdditionalData(packName, meta.version, meta.distribution_digest);
  const blob = sealPackEnvelope(packName, writePackEntries(entries), packKeyFromHalves(a, b), additionalData);
  // The record carries the two halves in different forms, one as base64 text and one as a list of
  // numbers, and not the joined key.
  return { blob: Buffer.from(blob).toString('base64'), meta, a: a.toString('base64'), b: [...b] };
}

/** The sources name no digests: who changes a document would have to compute them by hand. */
function withDigests(
  document: CorrectionsDocument,
  originals: Map<string, Uint8Array>,
  sources: Map<string, Uint8Array>,
): CorrectionsDocument {
  const digestOf = (files: Map<string, Uint8Array>, name: string) => sha256Digest(files.get(name) ?? '');
  // An added file has no original to digest, and a text replacement has no source file; other
  // operations get both digests. They are spread last, so they replace values already in the
  // document.
  const corrections = document.corrections.map(correction => ({
    ...correction,
    ...(correction.op === 'add_file' ? {} : { base_digest: digestOf(originals, correction.target) }),
    ...(correction.op === 'text_replace' ? {} : { source_digest: digestOf(sources, correction.source) }),
  }));
  return { ...document, corrections };
}
