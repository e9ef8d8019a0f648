import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';

/** The mode of an entry that stands for another repository. */
const gitlink = Buffer.from([0, 0, 0xe0, 0]);
const modeAt = 24;
const flagsAt = 60;
/** The version that keeps only the end of a name. */
const shortened = 4;
const mostPaths = 4_000;

/**
 * Where the index of a repository places other repositories. ".gitmodules" does not tell: git also looks into those
 * it does not name. A few paths too many do no harm, they name nothing. Null when there are some, but not where.
 */
export function submodulePaths(gitFolder: string): string[] | null {
  const found: string[] = [];
  for (const index of indexFiles(gitFolder)) {
    for (let mode = index.indexOf(gitlink, modeAt); mode >= 0; mode = index.indexOf(gitlink, mode + 1)) {
      if (index.readUInt32BE(4) === shortened || found.length > mostPaths) return null;
      const flags = mode - modeAt + flagsAt;
      // Names stand behind the flags: two bytes, or four; in a repository with long hashes twelve bytes later.
      for (const start of [flags + 2, flags + 4, flags + 14, flags + 16]) {
        const end = index.indexOf(0, start);
        if (end > start && end - start < 4096) found.push(index.toString('utf8', start, end));
      }
    }
  }
  return found;
}

function indexFiles(gitFolder: string): Buffer[] {
  try {
    const names = readdirSync(gitFolder).filter(name => /^(?:index|sharedindex\..*)$/.test(name));
    return names.map(name => readFileSync(join(gitFolder, name)));
  } catch {
    return [];
  }
}
