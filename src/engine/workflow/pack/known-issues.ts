/*
 * Finds where the documents of a pack contradict its files or its registry. findKnownIssues builds
 * the registry and the known places from all files first, since a document may refer to any of
 * them, and then checks each file by line and as a whole. Both checks return findings without a
 * path; the caller adds it, drops duplicates and sorts.
 */
import { isRecord } from '../../../shared/checks.ts';
import { standardHeaderVersion } from './headers.ts';
import type { PackFile } from './pack.ts';
import { comparePaths } from './paths.ts';
import { KnownPlaces, pathReferences } from './references.ts';
import { buildRegistry, type PackRegistry, parsePackJson } from './registry.ts';

export type KnownIssue = {
  kind: 'missing_ref' | 'stale_version_ref' | 'schema_id_mismatch' | 'version_mismatch';
  path: string;
  /** From 1; 0 for an issue of the whole file. */
  line: number;
  /** The reference or name it is about. */
  ref: string;
  /** Empty when there is none. */
  detail: string;
};

type Found = Omit<KnownIssue, 'path'>;

const versionReferences = /(?<![A-Za-z0-9._-])[._-]*([A-Za-z0-9][A-Za-z0-9._-]*)@([0-9]+\.[0-9]+\.[0-9]+)/g;

/** What the documents of a pack say that is not so. Seeds are not looked at: they speak of other projects. */
export function findKnownIssues(files: readonly PackFile[], targets: Iterable<string>): KnownIssue[] {
  const kinds = new Map(files.map(({ path, kind }) => [path, kind]));
  const contents = new Map(files.map(({ path, data }) => [path, data]));
  const registry = buildRegistry(contents, path => kinds.get(path) ?? null);
  const places = new KnownPlaces([...contents.keys(), ...targets]);
  // Keyed by the whole issue as text, so a reference repeated within one line is reported once.
  const issues = new Map<string, KnownIssue>();
  for (const file of files) {
    if (file.kind === 'seed') continue;
    const { path } = file;
    const lines = Buffer.from(file.data).toString('utf8').split('\n');
    const found = [
      ...lines.flatMap((line, index) => issuesOfLine(line, index + 1, path, registry, places)),
      ...issuesOfFile(file, lines, registry),
    ];
    for (const { kind, line, ref, detail } of found) {
      const issue = { kind, path, line, ref, detail };
      issues.set(JSON.stringify(issue), issue);
    }
  }
  return [...issues.values()].sort(
    (a, b) =>
      compareTexts(a.kind, b.kind) ||
      comparePaths(a.path, b.path) ||
      a.line - b.line ||
      compareTexts(a.ref, b.ref),
  );
}

/**
 * Compares code units, not by locale, so the order is the same on each machine.
 */
const compareTexts = (a: string, b: string): number => (a < b ? -1 : a > b ? 1 : 0);

function issuesOfLine(
  text: string,
  line: number,
  path: string,
  registry: PackRegistry,
  places: KnownPlaces,
): Found[] {
  const stale = [...text.matchAll(versionReferences)].flatMap(([ref, name, version]): Found[] => {
    const [entry, ...others] = registry.byName.get(name!) ?? [];
    // A name that is unknown or stands for several entries is passed over, as there is no single
    // version to compare with.
    if (!entry || others.length > 0 || version === entry.version) return [];
    // Naming the predecessor together with its own version is a correct reference, not a stale
    // one.
    if (name === entry.predecessorId && version === entry.predecessorVersion) return [];
    return [{ kind: 'stale_version_ref', line, ref, detail: `registered ${entry.id} ${entry.version}` }];
  });
  // Lines were split at the line feed, so a carriage return may be left at the end and would cling
  // to a reference.
  const missing = pathReferences(text.replace(/\r$/, ''))
    .filter(ref => !places.resolves(ref, path))
    .map((ref): Found => ({ kind: 'missing_ref', line, ref, detail: '' }));
  return [...stale, ...missing];
}

function issuesOfFile({ path, kind, data }: PackFile, lines: string[], registry: PackRegistry): Found[] {
  if (kind === 'schema') {
    const schema = parsePackJson(path, data);
    const id = isRecord(schema) ? schema.$id : null;
    const name = path.slice(path.lastIndexOf('/') + 1);
    // Just the part after the last slash of the $id has to equal the file name.
    if (typeof id !== 'string' || id === '' || id.slice(id.lastIndexOf('/') + 1) === name) return [];
    // When no line holds the key in this spelling, findIndex gives -1 and the line becomes 0,
    // which stands for the whole file.
    const line = lines.findIndex(text => text.includes('"$id"')) + 1;
    return [{ kind: 'schema_id_mismatch', line, ref: id, detail: `file ${name}` }];
  }
  const entry = (kind === 'standard' ? registry.standards : registry.profiles).get(path);
  // Other kinds were looked up among the profiles above, so the kind is checked again here.
  if (!entry || (kind !== 'standard' && kind !== 'profile')) return [];
  const own = kind === 'standard' ? standardHeaderVersion(data) : profileVersion(data);
  if (own === entry.version) return [];
  const detail = `${kind === 'standard' ? 'header' : 'file'} ${own}, registry ${entry.version}`;
  return [{ kind: 'version_mismatch', line: 0, ref: entry.id, detail }];
}

function profileVersion(data: Uint8Array): string {
  try {
    const profile: unknown = JSON.parse(Buffer.from(data).toString('utf8'));
    return isRecord(profile) && typeof profile.version === 'string' ? profile.version : '';
  } catch {
    // A profile that cannot be parsed counts as one without a version, so it shows up as a
    // mismatch and does not end the search.
    return '';
  }
}
