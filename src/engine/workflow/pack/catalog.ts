/*
 * Builds a sorted list that describes each file of a corrected pack. Two registries are made, one
 * from the corrected files and one from the originals, so that a changed version can be told from
 * an unchanged one. `entryOf` starts every row with the same defaults and then fills in what the
 * file's kind offers: registry data, a schema title or just a name.
 */
import { isRecord } from '../../../shared/checks.ts';
import { firstHeadingTitle } from './headers.ts';
import type { PackFile } from './pack.ts';
import { comparePaths, type PackKind, packFileKind, packKinds } from './paths.ts';
import { buildRegistry, type PackRegistry, parsePackJson, type RegistryEntry } from './registry.ts';

export type CatalogEntry = {
  kind: PackKind;
  path: string;
  id: string;
  /** Empty when there is none. */
  title: string;
  /** Of standards, skills and profiles; else empty. */
  version: string;
  aliases: string[];
  /** Bytes of the corrected file. */
  size: number;
  corrected: boolean;
  added: boolean;
  /** The original registry gives another version, or does not know the document. */
  versionCorrected: boolean;
  originalVersion: string;
};

/**
 * Leads from a kind to the registry member that holds its documents by path.
 */
const lists = { standard: 'standards', profile: 'profiles', skill: 'skills' } as const;

const registered = (
  registry: PackRegistry,
  kind: keyof typeof lists,
  path: string,
): RegistryEntry | undefined => registry[lists[kind]].get(path);

/** One row a document, by kind and path. */
export function buildCatalog(
  files: readonly PackFile[],
  originals: ReadonlyMap<string, Uint8Array>,
): CatalogEntry[] {
  const kinds = new Map(files.map(({ path, kind }) => [path, kind]));
  const contents = new Map(files.map(({ path, data }) => [path, data]));
  // The kind comes from the file list here, so added files get the kind their correction gave
  // them; for the originals it is derived from the path.
  const registry = buildRegistry(contents, path => kinds.get(path) ?? null);
  const before = buildRegistry(originals, packFileKind);
  // `map` makes a new array, so sorting leaves `files` in its order. Kinds follow their place in
  // `packKinds`, and the path decides within a kind.
  return files
    .map(file => entryOf(file, registry, before))
    .sort((a, b) => packKinds.indexOf(a.kind) - packKinds.indexOf(b.kind) || comparePaths(a.path, b.path));
}

function entryOf(file: PackFile, registry: PackRegistry, before: PackRegistry): CatalogEntry {
  const { path, kind, data, corrected, added } = file;
  // The path serves as id until a kind sets a better one; seeds keep it.
  const entry: CatalogEntry = {
    kind,
    path,
    id: path,
    title: '',
    version: '',
    aliases: [],
    size: data.length,
    corrected,
    added,
    versionCorrected: false,
    originalVersion: '',
  };
  const name = path.slice(path.lastIndexOf('/') + 1);
  switch (kind) {
    case 'standard':
    case 'profile':
    case 'skill': {
      const known = registered(registry, kind, path);
      if (!known) throw new Error(`${path}: ${kind} is not registered`);
      const { id, version, predecessorId, aliases } = known;
      const old = registered(before, kind, path)?.version ?? '';
      // If the original had 1.0 and the file now has 1.1, the row is marked and keeps 1.0. A
      // document unknown to the original registry is marked with an empty version, but an added
      // file is not marked at all.
      if (!added && old !== version) Object.assign(entry, { versionCorrected: true, originalVersion: old });
      // The predecessor's id comes first; blanks, repetitions and the document's own id are left
      // out.
      const others = new Set([predecessorId, ...aliases].filter(alias => alias !== '' && alias !== id));
      const title = kind === 'profile' ? '' : firstHeadingTitle(data);
      return { ...entry, id, version, aliases: [...others], title };
    }
    case 'schema': {
      const schema = parsePackJson(path, data);
      const title = isRecord(schema) && typeof schema.title === 'string' ? schema.title : '';
      // `.json` must go first, as `.schema` is only then at the end: `plan.schema.json` becomes
      // `plan`.
      return { ...entry, id: name.replace(/\.json$/, '').replace(/\.schema$/, ''), title };
    }
    case 'seed':
      return { ...entry, title: path.endsWith('.md') ? firstHeadingTitle(data) : '' };
    default:
      // Only the last extension goes: `notes.en.md` becomes `notes.en`.
      return { ...entry, id: name.replace(/\.[^.]*$/, '') };
  }
}
