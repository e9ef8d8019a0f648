/*
 * Reads a single line of text as a path, without quotes, file address or escaped spaces, and
 * leaves the verdict to `isImagePath`.
 */
import { isImagePath } from '../../shared/images.ts';

/** The image file that a pasted or dropped text names, or null. */
export function imagePathFromText(text: string): string | null {
  const trimmed = text.trim();
  if (trimmed === '' || /[\r\n]/.test(trimmed)) return null;
  const named = /^(["'])(.*)\1$/.exec(trimmed)?.[2] ?? trimmed;
  const path = (/^file:\/\//i.test(named) ? pathOfFileAddress(named) : named)?.replaceAll('\\ ', ' ');
  return path && isImagePath(path) ? path : null;
}

function pathOfFileAddress(address: string): string | null {
  try {
    const { host, pathname } = new URL(address);
    const path = decodeURIComponent(pathname);
    if (host) return `\\\\${host}${path.replaceAll('/', '\\')}`;
    // `/C:/a.png` loses its first slash, `/home/a.webp` keeps it.
    return /^\/[a-z]:/i.test(path) ? path.slice(1) : path;
  } catch {
    return null;
  }
}
