import { type Dirent, readdirSync } from 'node:fs';

/** Folder entries that one walk looks at. */
const maxEntries = 200_000;

/**
 * The files below a folder, as paths relative to it with "/", in the order of their UTF-16 units. Links and what
 * lies in hidden folders are left out. The root ends with a separator.
 */
export function* walkFiles(root: string, isClosed: (path: string) => boolean): Generator<string> {
  let entries = 0;
  // Folders end with "/", so that they are sorted as the paths inside them are.
  const waiting = [''];
  for (let path = waiting.pop(); path !== undefined; path = waiting.pop()) {
    if (path !== '' && !path.endsWith('/')) {
      yield path;
      continue;
    }
    const found: string[] = [];
    for (const entry of entries < maxEntries ? entriesOf(root + path) : []) {
      entries += 1;
      if (entries > maxEntries) break;
      const { name } = entry;
      if (isClosed(root + path + name)) continue;
      if (entry.isFile()) found.push(path + name);
      else if (entry.isDirectory() && !name.startsWith('.')) found.push(`${path}${name}/`);
    }
    found.sort();
    while (found.length > 0) waiting.push(found.pop()!);
  }
}

function entriesOf(folder: string): Dirent[] {
  try {
    return readdirSync(folder, { withFileTypes: true });
  } catch {
    return [];
  }
}
