import { type Dirent, lstatSync, readdirSync } from 'node:fs';
import { join } from 'node:path';

export type FolderEntry = Pick<Dirent, 'name' | 'isFile' | 'isDirectory' | 'isSymbolicLink'>;

/**
 * What lies in a folder. Windows lists what OneDrive keeps, the desktop and the documents of many users, with the
 * mark that links have as well: only a look at the entry itself tells them apart.
 */
export function folderEntries(
  folder: string,
  onWindows = process.platform === 'win32',
  list = (folder: string): FolderEntry[] => readdirSync(folder, { withFileTypes: true }),
): FolderEntry[] {
  const entries = list(folder);
  return onWindows
    ? entries.map(entry => (entry.isSymbolicLink() ? lookedAt(folder, entry) : entry))
    : entries;
}

function lookedAt(folder: string, entry: FolderEntry): FolderEntry {
  try {
    return Object.assign(lstatSync(join(folder, entry.name)), { name: entry.name });
  } catch {
    // It is gone, or nobody may look: one entry must not hide the others.
    return entry;
  }
}
