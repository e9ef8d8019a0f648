import { readdirSync, readFileSync, statSync } from 'node:fs';
import { join } from 'node:path';

/** The mode of an entry that stands for another repository. */
const gitlink = Buffer.from([0, 0, 0xe0, 0]);
const firstEntry = 12;
const modeAt = 24;
const hashAt = 40;
/** Of SHA-1 and SHA-256: the index does not say which one its repository uses. */
const hashLengths = [20, 32];
/** The version that writes of a name only how it differs from the one before. */
const shortened = 4;

/**
 * Where the index of a repository places other repositories. ".gitmodules" does not tell: git also looks into those
 * it does not name. Null when there may be some, but not where.
 */
export function submodulePaths(gitFolder: string): string[] | null {
  const found: string[] = [];
  for (const index of indexFiles(gitFolder)) {
    if (!index.includes(gitlink, firstEntry + modeAt)) continue;
    const paths = hashLengths.map(length => gitlinksIn(index, length)).find(each => each !== null);
    if (!paths) return null;
    found.push(...paths);
  }
  return found;
}

/** Null when the entries make no sense with hashes of this length. */
function gitlinksIn(index: Buffer, hashLength: number): string[] | null {
  const links: string[] = [];
  const version = index.readUInt32BE(4);
  let name = '';
  let at = firstEntry;
  for (let count = index.readUInt32BE(8); count > 0; count -= 1) {
    const flagsAt = at + hashAt + hashLength;
    if (flagsAt + 4 > index.length) return null;
    const flags = index.readUInt16BE(flagsAt);
    let start = flagsAt + (flags & 0x4000 ? 4 : 2);
    let kept = 0;
    if (version === shortened) {
      const dropped = varint(index, start);
      start = dropped.end;
      kept = name.length - dropped.value;
    }
    const end = index.indexOf(0, start);
    if (end < 0 || kept < 0) return null;
    name = name.slice(0, kept) + index.toString('latin1', start, end);
    if ((flags & 0xfff) !== Math.min(name.length, 0xfff)) return null;
    if (index.compare(gitlink, 0, 4, at + modeAt, at + modeAt + 4) === 0) {
      links.push(Buffer.from(name, 'latin1').toString());
    }
    // Elsewhere one to eight zeros fill an entry up.
    at = version === shortened ? end + 1 : at + ((end - at + 8) & ~7);
  }
  return links;
}

function varint(bytes: Buffer, at: number): { value: number; end: number } {
  let byte = bytes[at] ?? 0;
  let value = byte & 0x7f;
  let end = at + 1;
  for (; byte & 0x80; end += 1) {
    byte = bytes[end] ?? 0;
    value = (value + 1) * 0x80 + (byte & 0x7f);
  }
  return { value, end };
}

function indexFiles(gitFolder: string): Buffer[] {
  try {
    const names = readdirSync(gitFolder).filter(name => /^(?:index|sharedindex\..*)$/.test(name));
    const files = names.map(name => join(gitFolder, name)).filter(file => statSync(file).isFile());
    return files.map(file => readFileSync(file));
  } catch {
    return [];
  }
}
