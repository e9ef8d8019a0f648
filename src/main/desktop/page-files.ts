import { readFile, realpath } from 'node:fs/promises';
import { extname, join, sep } from 'node:path';
import { pictureAt } from '../../shared/stored-pictures.ts';
import type { WindowOptions } from './shell.ts';

const mediaTypes: { [extension: string]: string } = {
  '.css': 'text/css; charset=utf-8',
  '.html': 'text/html; charset=utf-8',
  '.js': 'text/javascript; charset=utf-8',
  '.json': 'application/json',
  '.png': 'image/png',
  '.svg': 'image/svg+xml',
  '.wasm': 'application/wasm',
  '.woff2': 'font/woff2',
};

export type PageFile = { body: Buffer; mediaType: string };

/** What the page is given by the path of its address: nothing but its own files, and pictures of conversations. */
export function readForPage(
  { pageFolder, readPicture }: Pick<WindowOptions, 'pageFolder' | 'readPicture'>,
  pathname: string,
): Promise<PageFile | null> {
  const picture = pictureAt(pathname);
  return picture ? readPicture(picture) : readPageFile(pageFolder, pathname);
}

/** Null for whatever does not lie in the folder. */
async function readPageFile(folder: string, pathname: string): Promise<PageFile | null> {
  const mediaType = mediaTypes[extname(pathname)];
  if (!mediaType) return null;
  try {
    // Real paths, so that neither ".." nor a link leads out of the folder.
    const [root, file] = await Promise.all([
      realpath(folder),
      realpath(join(folder, decodeURIComponent(pathname))),
    ]);
    return file.startsWith(root + sep) ? { body: await readFile(file), mediaType } : null;
  } catch {
    return null;
  }
}
