/*
 * Reads which standards, profiles and skills a pack holds and under which names they can be found.
 * Standards and profiles come from list files, skills from the front matter of their own
 * documents, and all become the same kind of entry, keyed by path. A last pass gathers the entries
 * of the three maps under their names. The first malformed list, entry or skill stops the reading
 * with an error that names the file.
 */
import { isRecord } from '../../../shared/checks.ts';
import { messageOf } from '../../../shared/errors.ts';
import { textIn } from '../../../shared/loose-json.ts';
import { frontMatterFields } from './headers.ts';
import type { PackKind } from './paths.ts';

export type RegistryEntry = {
  id: string;
  version: string;
  path: string;
  /** Empty when the document follows no other. */
  predecessorId: string;
  predecessorVersion: string;
  aliases: string[];
};

export type PackRegistry = {
  standards: Map<string, RegistryEntry>;
  profiles: Map<string, RegistryEntry>;
  skills: Map<string, RegistryEntry>;
  /** Every entry under its ID, its predecessor's ID and each alias. */
  byName: Map<string, RegistryEntry[]>;
};

type Files = ReadonlyMap<string, Uint8Array>;

const registryFolder = '.agent-workflow/registry';

export function parsePackJson(path: string, data: Uint8Array): unknown {
  try {
    return JSON.parse(Buffer.from(data).toString('utf8'));
  } catch (error) {
    // The parser's message does not say which file was at fault, so the path goes in front.
    throw new Error(`${path}: ${messageOf(error)}`);
  }
}

/**
 * Keeps the order of the list, with the path of the document as the key.
 */
export function readRegistryList(files: Files, registry: string, key: string): Map<string, RegistryEntry> {
  const data = files.get(registry);
  if (!data) throw new Error(`${registry}: missing`);
  const value = parsePackJson(registry, data);
  const list = isRecord(value) ? value[key] : null;
  if (!Array.isArray(list)) throw new Error(`${registry}: ${key}: not a list`);
  const entries = new Map<string, RegistryEntry>();
  for (const item of list as unknown[]) {
    // An item that is no object is read as an empty one, so the check below refuses it and quotes
    // the item.
    const record = isRecord(item) ? item : {};
    const { aliases } = record;
    const entry = {
      id: textIn(record, 'id'),
      version: textIn(record, 'version'),
      path: textIn(record, 'path'),
      predecessorId: textIn(record, 'predecessor_id'),
      predecessorVersion: textIn(record, 'predecessor_version'),
      aliases: Array.isArray(aliases) ? aliases.filter(alias => typeof alias === 'string') : [],
    };
    if (!entry.id || !entry.version || !entry.path) {
      throw new Error(`${registry}: entry ${JSON.stringify(item)} lacks id, version or path`);
    }
    // Only paths have to be unique here; a second entry with the same path would otherwise replace
    // the first in the map.
    if (entries.has(entry.path)) throw new Error(`${registry}: path ${entry.path} registered twice`);
    entries.set(entry.path, entry);
  }
  return entries;
}

/** Standards and profiles stand in registry files; a skill says itself what it is. */
export function buildRegistry(files: Files, kindOf: (path: string) => PackKind | null): PackRegistry {
  // These files end in .yaml but are parsed as JSON, so other YAML notation fails.
  const standards = readRegistryList(files, `${registryFolder}/standards.yaml`, 'standards');
  const profiles = readRegistryList(files, `${registryFolder}/profiles.yaml`, 'profiles');
  const skills = new Map<string, RegistryEntry>();
  for (const [path, data] of files) {
    if (kindOf(path) !== 'skill') continue;
    const fields = frontMatterFields(data);
    const id = fields.get('name');
    const version = fields.get('version');
    if (!id || !version) throw new Error(`${path}: front matter lacks name or version`);
    skills.set(path, { id, version, path, predecessorId: '', predecessorVersion: '', aliases: [] });
  }
  // A name may lead to several entries, listed with standards first, then profiles, then skills.
  const byName = new Map<string, RegistryEntry[]>();
  for (const entry of [...standards.values(), ...profiles.values(), ...skills.values()]) {
    // The set keeps an entry from being listed twice under one name, as when an alias repeats its
    // ID.
    for (const name of new Set([entry.id, entry.predecessorId, ...entry.aliases])) {
      if (name !== '') byName.set(name, [...(byName.get(name) ?? []), entry]);
    }
  }
  return { standards, profiles, skills, byName };
}
