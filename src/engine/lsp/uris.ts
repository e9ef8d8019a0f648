import { pathToFileURL } from 'node:url';

export function fileUri(path: string, windows: boolean): string {
  if (!windows) return pathToFileURL(path).href;
  const slashed = path.replaceAll('\\', '/');
  const address = slashed.split('/').map(encodeURIComponent).join('/');
  // A share begins with two slashes and the name of its server.
  return slashed.startsWith('//') ? `file:${address}` : `file:///${address.replace(/^([A-Za-z])%3A/, '$1:')}`;
}

/** Servers spell an address in their own way: those of the same file have the same key. */
export function uriKey(uri: string, windows: boolean): string {
  let path = uri;
  try {
    path = decodeURIComponent(uri);
  } catch {}
  path = path.replace(/^file:\/*/i, '').replaceAll('\\', '/');
  return windows ? path.toLowerCase() : path;
}
