import { isImagePath } from '../../shared/images.ts';

/** The image file that a pasted or dropped text names, or null. */
export function imagePathFromText(text: string): string | null {
  const trimmed = text.trim();
  if (trimmed === '' || /[\r\n]/.test(trimmed)) return null;
  const path = pathFromLine(trimmed);
  return path && isImagePath(path) ? path : null;
}

function pathFromLine(line: string): string | undefined {
  const named = /^(["'])(.*)\1$/.exec(line)?.[2] ?? line;
  return (/^file:\/\//i.test(named) ? pathOfFileAddress(named) : named)?.replaceAll('\\ ', ' ');
}

function pathOfFileAddress(address: string): string | null {
  try {
    const { host, pathname } = new URL(address);
    const path = decodeURIComponent(pathname);
    if (host) return `\\\\${host}${path.replaceAll('/', '\\')}`;
    return /^\/[a-z]:/i.test(path) ? path.slice(1) : path;
  } catch {
    return null;
  }
}

/**
 * Whether a text was copied: spreadsheets and word processors put a picture of it beside it. The names of copied files
 * are no such text, nor is the address of a picture that was copied in a browser.
 */
export function holdsText(copied: DataTransfer): boolean {
  const text = copied.getData('text/plain').trim();
  const names = [...copied.files].map(({ name }) => name);
  const isName = (line: string) => names.includes(pathFromLine(line)?.split(/[\\/]/).at(-1) ?? '');
  const html = copied.getData('text/html');
  // An empty cell holds nothing, not a picture.
  if (text === '') return isOfCells(html);
  if (text.split(/[\r\n]+/).every(isName)) return false;
  if (!/<img/i.test(html)) return true;
  return new DOMParser().parseFromString(html, 'text/html').body.textContent!.trim() !== '';
}

/** The text that was copied. Behind a single cell, or row, spreadsheets put a line break that nobody has seen. */
export function copiedText(copied: DataTransfer): string {
  const text = copied.getData('text/plain');
  const isRow = text.indexOf('\n') === text.length - 1;
  return isRow && isOfCells(copied.getData('text/html')) ? text.replace(/\r?\n$/, '') : text;
}

const isOfCells = (html: string) => /<table/i.test(html) && !/<img/i.test(html);
