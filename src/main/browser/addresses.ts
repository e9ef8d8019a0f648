import { basename, dirname, win32 } from 'node:path';
import { fileURLToPath, pathToFileURL } from 'node:url';
import { type PlatformKind, resolvePath, unquotedPath } from '../../shared/paths.ts';

/** What the pane shows: pages of the web, and files of this computer. */
export const isShownAddress = (address: string): boolean => /^(?:https?|file):/i.test(address);

export const isWebAddress = (address: string): boolean => /^https?:\/\//i.test(address);

/** The web engine shows a PDF file in a frame of its own. */
const pdfViewer = 'chrome-extension://mhjfbmdgcfjbbpaeojofohoefgiehjai/';

/** What only a frame within a page may hold. */
export const isOfFrames = (address: string): boolean =>
  /^(?:about|data):/i.test(address) || address.startsWith(pdfViewer);

export const isFileAddress = (address: string): boolean => /^file:/i.test(address);

/** The path of a local file by its address; null for every other address. */
export function fileAt(address: string, platform: PlatformKind): string | null {
  try {
    return isFileAddress(address) ? fileURLToPath(address, { windows: platform === 'win32' }) : null;
  } catch {
    // A file of another computer, or a path that no file can have.
    return null;
  }
}

export function folderOf(file: string, platform: PlatformKind): string {
  return platform === 'win32' ? win32.dirname(file) : dirname(file);
}

const harmless = /^[^:]+\.(?:html?|pdf|png|jpe?g|gif|webp|avif|bmp|ico|svg)$/i;

/** Whether opening the file with the system only shows it: a program or a script would run. */
export function isOnlyShown(file: string, platform: PlatformKind): boolean {
  return harmless.test(platform === 'win32' ? win32.basename(file) : basename(file));
}

export type AddressSurroundings = {
  folder: string;
  home: string;
  platform: PlatformKind;
  exists(path: string): boolean;
};

const onlyHere = new Set(['localhost', '127.0.0.1']);

/** The address that the user means by what he has typed, or null. */
export function resolveBrowserAddress(typed: string, surroundings: AddressSurroundings): string | null {
  const { folder, home, platform, exists } = surroundings;
  const windows = platform === 'win32';
  const text = unquotedPath(typed, platform).trim();
  if (!text) return null;
  const file = (path: string) => pathToFileURL(path, { windows }).href;

  try {
    const absolute = windows ? /^(?:[a-z]:[\\/]|\\\\[^\\/])/i : /^\//;
    if (absolute.test(text)) return file(resolvePath(folder, text, platform));
    if ((windows ? /^~(?:[\\/]|$)/ : /^~(?:\/|$)/).test(text)) {
      return file(resolvePath(home, `.${text.slice(1)}`, platform));
    }
    if (/^[a-z][a-z0-9+.-]*:\/\//i.test(text)) {
      const { href } = new URL(text);
      return isShownAddress(href) ? href : null;
    }
    // The host itself counts, not what the text begins with: "localhost.example.com" is somebody else's.
    const local = `http://${text}`;
    if (URL.canParse(local) && onlyHere.has(new URL(local).hostname)) return new URL(local).href;
    const path = resolvePath(folder, text, platform);
    return exists(path) ? file(path) : new URL(`https://${text}`).href;
  } catch {
    return null;
  }
}
