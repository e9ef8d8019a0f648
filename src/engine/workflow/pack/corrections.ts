/*
 * Reads the JSON document that lists the corrections to a pack and throws at the first fault.
 * parseCorrections checks the top level, then gives each correction to problemOf, which answers
 * with a sentence or null; the caller puts index and id before that sentence. Which fields an
 * operation needs or refuses stands in the operations table, so the checking code is shared by the
 * three. Nothing is applied here, and digests are checked for being filled, not for matching
 * anything.
 */
import { isRecord, type PlainRecord } from '../../../shared/checks.ts';
import { type PackKind, packKinds } from './paths.ts';

export type Expectation = { json_pointer: string; equals: unknown };

type Facts = {
  id: string;
  decision: string;
  reason: string;
  target: string;
  /** What the corrected JSON has to say. */
  expect?: Expectation[];
  oru_authored?: boolean;
};

/** As it stands in the corrections document. */
export type Correction = Facts &
  (
    | { op: 'text_replace'; base_digest: string; old: string; new?: string; count: number }
    | { op: 'replace_file'; base_digest: string; source: string; source_digest: string }
    | { op: 'add_file'; source: string; source_digest: string; kind: PackKind }
  );

export type CorrectionsDocument = {
  format: string;
  pack: string;
  base: {
    distribution_id: string;
    release_version: string;
    source_revision: string;
    distribution_digest: string;
  };
  revision: number;
  /** Applied in this order. */
  corrections: Correction[];
};

export const correctionsFormat = 'oru-workflow-corrections/1';

const documentKeys = ['format', 'pack', 'base', 'revision', 'corrections'];
const baseKeys = ['distribution_id', 'release_version', 'source_revision', 'distribution_digest'];
const factKeys = ['id', 'decision', 'reason', 'target'];
const correctionKeys = [
  ...factKeys,
  ...['op', 'base_digest', 'old', 'new', 'count', 'expect'],
  ...['source', 'source_digest', 'kind', 'oru_authored'],
];

/** What an operation needs and refuses, and the sentences that say so. */
const operations = new Map([
  [
    'text_replace',
    {
      needs: ['base_digest', 'old', 'count'],
      missing: 'text_replace needs base_digest, old and count >= 1',
      refuses: ['source', 'source_digest', 'kind'],
      extra: 'text_replace takes no source, source_digest or kind',
    },
  ],
  [
    'replace_file',
    {
      needs: ['base_digest', 'source', 'source_digest'],
      missing: 'replace_file needs base_digest, source and source_digest',
      refuses: ['old', 'new', 'count', 'kind'],
      extra: 'replace_file takes no old, new, count or kind',
    },
  ],
  [
    'add_file',
    {
      needs: ['source', 'source_digest', 'kind'],
      missing: 'add_file needs source, source_digest and kind',
      refuses: ['base_digest', 'old', 'new', 'count'],
      extra: 'add_file takes no base_digest, old, new or count',
    },
  ],
]);

const isFilled = (value: unknown): boolean => typeof value === 'string' && value !== '';

/** Every fault ends it: a pack is taken whole or not at all. */
export function parseCorrections(text: string, packName: string): CorrectionsDocument {
  const document: unknown = JSON.parse(text);
  if (!isRecord(document)) throw new Error('corrections: not an object');
  const unknown = Object.keys(document).find(key => !documentKeys.includes(key));
  if (unknown !== undefined) throw new Error(`corrections: unknown field "${unknown}"`);
  const { format, pack, revision, base, corrections } = document;
  if (format !== correctionsFormat) {
    throw new Error(`corrections: format ${JSON.stringify(format)}, want "${correctionsFormat}"`);
  }
  if (pack !== packName) throw new Error(`corrections: pack ${JSON.stringify(pack)}, want "${packName}"`);
  // Number.isInteger refuses the text "1" as well as 1.5, but does not narrow the type, hence the
  // cast.
  if (!Number.isInteger(revision) || (revision as number) < 1) {
    throw new Error(`corrections: revision ${revision}, want >= 1`);
  }
  if (!isRecord(base)) throw new Error('corrections: base is missing');
  const missing = baseKeys.find(key => typeof base[key] !== 'string');
  if (missing !== undefined) throw new Error(`corrections: base.${missing} is missing`);
  if (!Array.isArray(corrections)) throw new Error('corrections: corrections is not a list');
  // Holds the ids of the corrections before the current one. An id goes in after its own check;
  // added earlier, it would be reported as a duplicate of itself.
  const ids = new Set<unknown>();
  for (const [index, item] of corrections.entries()) {
    // An item that is no object is treated as an empty one, so it fails in problemOf for its
    // lacking facts and is labelled like "corrections[0] undefined".
    const correction = isRecord(item) ? item : {};
    const problem = problemOf(correction, ids);
    const label = `corrections[${index}] ${JSON.stringify(correction.id)}`;
    if (problem !== null) throw new Error(`${label}: ${problem}`);
    ids.add(correction.id);
  }
  return document as CorrectionsDocument;
}

function problemOf(correction: PlainRecord, ids: Set<unknown>): string | null {
  // One list of names serves all operations here; whether a known field suits this operation is
  // decided further down by its refuses list.
  const unknown = Object.keys(correction).find(key => !correctionKeys.includes(key));
  if (unknown !== undefined) return `unknown field "${unknown}"`;
  // From here on target is known to be a filled string, which the cast in the path check relies
  // on.
  if (!factKeys.every(key => isFilled(correction[key])))
    return 'id, decision, reason and target are required';
  if (ids.has(correction.id)) return 'duplicate id';
  const { op, kind, target, source } = correction;
  // An op of another type, such as a number or undefined, finds nothing in the map and ends as an
  // unknown op.
  const operation = operations.get(op as string);
  if (!operation) return `unknown op ${JSON.stringify(op)}`;
  // A needed field is a filled text, except count, which is a number from 1. For text_replace, new
  // is neither needed nor refused, so a replacement that deletes text can leave it empty or out.
  const given = (key: string) =>
    key === 'count'
      ? typeof correction.count === 'number' && correction.count >= 1
      : isFilled(correction[key]);
  if (!operation.needs.every(given)) return operation.missing;
  // Empty values count as not given: replace_file with count 0 passes, with count 1 it is refused.
  const isAbsent = (value: unknown) => value === undefined || value === '' || value === 0;
  if (!operation.refuses.every(key => isAbsent(correction[key]))) return operation.extra;
  if (op === 'add_file') {
    if (correction.oru_authored !== true) return 'an added file is written by oru; set oru_authored';
    if (!packKinds.includes(kind as PackKind)) return `unknown kind "${kind}"`;
  }
  // The added slashes make ".." match as a whole segment at either end too: "a/../b" becomes
  // "/a/../b/" and is refused, while "a..b" becomes "/a..b/" and passes. In source, two dots in a
  // row are refused anywhere, even within a name.
  const leaves = (target as string).startsWith('/') || `/${target}/`.includes('/../');
  if (leaves || String(source ?? '').includes('..')) {
    return 'target and source must be relative paths inside the pack';
  }
  return null;
}
