import { readFile, realpath } from 'node:fs/promises';
import { extname, join, sep } from 'node:path';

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

/** A file of the page by the path of its address. Null for whatever does not lie in the folder. */
export async function readPageFile(folder: string, pathname: string): Promise<PageFile | null> {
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
