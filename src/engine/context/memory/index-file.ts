import { readdirSync, readFileSync, statSync } from 'node:fs';
import { join } from 'node:path';
import { breather } from '../../../node/breather.ts';
import { replaceFile } from '../../../node/replace-file.ts';
import { comparablePath } from '../../../shared/paths.ts';
import { type MemoryEntry, parseMemoryMarker } from './marker.ts';

const indexName = 'MEMORY.md';
const maxEntries = 200;
export const maxIndexBytes = 32_768;

/** One digest file, as far as the index and the first message need it. */
export type Digest = {
  /** The session's id, by the file's name. */
  sessionId: string;
  folder: string | null;
  /** The only service that may hear of it; null when all may. */
  onlyFor: string | null;
  entry: MemoryEntry | null;
  modified: number;
  size: number;
};

/** What was read of each digest file. A file is read again only when it has changed. */
const known = new Map<string, Digest>();

export const memoryIndexFile = (memoryDir: string): string => join(memoryDir, indexName);

function digestNames(memoryDir: string): string[] {
  try {
    return readdirSync(memoryDir).filter(name => name.endsWith('.md') && name !== indexName);
  } catch {
    return [];
  }
}

function readDigest(memoryDir: string, name: string): Digest | null {
  const file = join(memoryDir, name);
  try {
    const { mtimeMs: modified, size } = statSync(file);
    const before = known.get(file);
    if (before?.modified === modified && before.size === size) return before;
    const text = readFileSync(file, 'utf8');
    // Prompts may read like any other line.
    const [head = ''] = text.split('\nPrompts:\n', 1);
    const said = (what: string) => new RegExp(`^- ${what}: (.*)$`, 'm').exec(head)?.[1] ?? null;
    const digest = {
      sessionId: name.slice(0, -3),
      folder: said('cwd'),
      onlyFor: said('only for'),
      entry: parseMemoryMarker(text),
      modified,
      size,
    };
    known.set(file, digest);
    return digest;
  } catch {
    known.delete(file);
    return null;
  }
}

/** Every digest of a folder, read without holding up anyone. */
export async function readDigests(memoryDir: string): Promise<Digest[]> {
  const breathe = breather();
  const digests: Digest[] = [];
  for (const name of digestNames(memoryDir)) {
    await breathe();
    const digest = readDigest(memoryDir, name);
    if (digest) digests.push(digest);
  }
  return digests;
}

/** Of a folder's own sessions: other folders may share the memory. */
export function isOf(folder: string): (digest: Digest) => boolean {
  const own = comparablePath(folder);
  return digest => digest.folder !== null && comparablePath(digest.folder) === own;
}

/**
 * Writes MEMORY.md anew. There is no wait in here: two sessions that end together would each write an index without
 * the other.
 */
export function rebuildMemoryIndex(memoryDir: string): void {
  const digests = digestNames(memoryDir).map(name => readDigest(memoryDir, name));
  replaceFile(memoryIndexFile(memoryDir), indexOf(digests.filter(digest => digest !== null)));
}

/** The newest sessions first, as far as there is room. */
export function indexOf(digests: readonly Digest[]): string {
  const lines = digests
    .filter(digest => digest.entry !== null)
    .map(digest => ({ ...digest.entry!, modified: digest.modified }))
    .sort((a, b) => descending(a.date, b.date) || b.modified - a.modified || descending(a.id, b.id))
    .map(({ date, id, hook }) => `- [${date}](${id}.md) — ${hook}\n`);

  let text = '# oru auto memory\n\n';
  let bytes = Buffer.byteLength(text);
  let added = 0;
  const add = (line: string) => {
    const size = Buffer.byteLength(line);
    if (bytes + size > maxIndexBytes) return false;
    text += line;
    bytes += size;
    return true;
  };
  for (const line of lines) if (added < maxEntries && add(line)) added += 1;
  const left = lines.length - added;
  if (left > 0) add(`\n… ${left} older session(s) trimmed (32KiB cap)\n`);
  return text;
}

const descending = (a: string, b: string) => (a < b ? 1 : a > b ? -1 : 0);
