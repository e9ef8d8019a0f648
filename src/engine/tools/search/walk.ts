import { type FolderEntry, folderEntries } from '../../../node/folder-entries.ts';

/** Folder entries that one walk looks at. */
const maxEntries = 200_000;

/** They hold much that others wrote or a program made, and it is seldom what somebody looks for. */
const lastFolders = new Set(['node_modules', 'vendor', 'venv', 'target', 'dist', 'build']);

/** Package managers put there what others wrote. */
const inPackages = /[\\/](?:node_modules|site-packages)[\\/]/i;

/**
 * The files below a folder, as paths relative to it with "/", in the order of their UTF-16 units; what lies in
 * `lastFolders` comes last. Links and what lies in hidden folders are left out. The root ends with a separator.
 * `leftOut` learns of each folder that was not read whole because there was too much to look at.
 *
 * Folders with packages are not entered, but given at the end, with "/" behind their names, so that a second walk can
 * begin in them. A walk that begins among packages finds all.
 */
export function* walkFiles(
  root: string,
  begin: string[],
  isClosed: (path: string) => boolean,
  leftOut: (folder: string) => void,
  room = maxEntries,
): Generator<string> {
  const packages: string[] = [];
  const amongPackages = inPackages.test(root + begin[0]);
  for (let folders = begin; folders.length > 0; ) {
    const last: string[] = [];
    // Folders end with "/", so that they are sorted as the paths inside them are.
    const waiting = folders.sort().reverse();
    for (let path = waiting.pop(); path !== undefined; path = waiting.pop()) {
      if (path !== '' && !path.endsWith('/')) {
        yield path;
        continue;
      }
      const entries = room > 0 ? entriesOf(root + path) : [];
      if (room === 0 || entries.length > room) leftOut(path);
      const found: string[] = [];
      for (const entry of entries.slice(0, room)) {
        const { name } = entry;
        if (isClosed(root + path + name)) continue;
        if (entry.isFile()) found.push(path + name);
        else if (entry.isDirectory() && !name.startsWith('.')) {
          const folder = `${path}${name}/`;
          if (!amongPackages && inPackages.test(root + folder)) packages.push(folder);
          else (lastFolders.has(name) ? last : found).push(folder);
        }
      }
      room = Math.max(0, room - entries.length);
      found.sort();
      while (found.length > 0) waiting.push(found.pop()!);
    }
    folders = last;
  }
  if (room > 0) yield* packages;
}

/** What a model is told of a walk that ended in a folder before it had seen everything. */
export function earlyEndNote(endedIn: string | null): string {
  if (endedIn === null) return '';
  const end = `the search ended in ${endedIn || './'} after ${maxEntries} folder entries`;
  return `\n[${end}; what comes after it was not looked at — search a smaller folder]`;
}

/** What a model is told of packages that were not searched: the folder with the shortest path stands for all. */
export function packagesNote(folders: string[], front: string): string {
  const [shortest] = folders.sort((a, b) => a.length - b.length);
  if (shortest === undefined) return '';
  const name = (front + shortest).slice(0, -1);
  return `\n[packages in folders like ${name} were not searched; to search one, pass its folder as path]`;
}

function entriesOf(folder: string): FolderEntry[] {
  try {
    return folderEntries(folder);
  } catch {
    return [];
  }
}
