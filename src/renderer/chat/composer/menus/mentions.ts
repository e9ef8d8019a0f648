import { isImagePath } from '../../../../shared/images.ts';
import { isHangul } from '../../../../shared/prompt/mentions.ts';

/** The "@" word around the caret, and what it looks for: paths have "/", whatever was typed. */
export type AtToken = { start: number; end: number; query: string };

const isSeparator = (text: string, at: number): boolean =>
  text[at] === '\n' || text[at] === '\t' || (text[at] === ' ' && text[at - 1] !== '\\');

const withBlanks = (path: string) => path.replaceAll('\\ ', ' ');
const withoutBlanks = (path: string) => path.replaceAll(' ', '\\ ');

export function findAtToken(text: string, caret: number): AtToken | null {
  if (caret < 0 || caret > text.length) return null;
  let start = caret;
  while (start > 0 && !isSeparator(text, start - 1)) start -= 1;
  if (start === caret || text[start] !== '@') return null;
  let end = caret;
  while (end < text.length && !isSeparator(text, end)) end += 1;
  return { start, end, query: withBlanks(text.slice(start + 1, caret)).replaceAll('\\', '/') };
}

/** The text with a path in the place of the "@" word, and where the caret goes. */
export function insertAtPath(
  text: string,
  caret: number,
  path: string,
): { text: string; caret: number } | null {
  const token = findAtToken(text, caret);
  if (!token) return null;
  const rest = text.slice(token.end);
  // Within a folder one types on.
  const gap = path.endsWith('/') || rest.startsWith(' ') ? '' : ' ';
  const before = `${text.slice(0, token.start)}@${withoutBlanks(path)}${gap}`;
  return { text: before + rest, caret: before.length };
}

export type ImageMention = { start: number; end: number; path: string };

/** The image files that a prompt names with "@". A Korean particle may follow the name. */
export function findImageMentions(text: string): ImageMention[] {
  return [...text.matchAll(/(?<!\S)@((?:\\ |\S)+)/g)].flatMap(({ index, 1: word }) => {
    const path = imagePathIn(word!.replace(/(?<![,.;:!?)])[,.;:!?)]+$/, ''));
    return path ? [{ start: index, end: index + 1 + path.length, path: withBlanks(path) }] : [];
  });
}

function imagePathIn(word: string): string | null {
  let end = word.length;
  while (end > 1 && isHangul(word.charCodeAt(end - 1))) end -= 1;
  const path = word.slice(0, end);
  return isImagePath(path) ? path : null;
}

/** How a file of the session's folder is named in a prompt; null for one that lies elsewhere. */
export function mentionForPath(
  path: string,
  isFolder: boolean,
  folder: string,
  ignoreCase = true,
): string | null {
  const plain = plainPath(path);
  const base = plainPath(folder).replace(/\/?$/, '/');
  const same = (text: string) => (ignoreCase ? text.toLowerCase() : text);
  if (plain.length <= base.length || !same(plain).startsWith(same(base))) return null;
  return `@${withoutBlanks(plain.slice(base.length))}${isFolder ? '/' : ''} `;
}

function plainPath(path: string): string {
  const parts: string[] = [];
  for (const [at, part] of path.replaceAll('\\', '/').split('/').entries()) {
    if (part === '.' || (part === '' && at > 0)) continue;
    if (part === '..' && parts.length > 1) parts.pop();
    else parts.push(part);
  }
  const joined = parts.join('/');
  return /^[a-z]:$/i.test(joined) ? `${joined}/` : joined;
}

/** What to insert so that the mention stands for itself. */
export const appendMention = (mention: string, before: string): string =>
  mention === '' || before === '' || /[ \n]$/.test(before) ? mention : ` ${mention}`;

export const outsideFolderText = (names: readonly string[]): string =>
  `작업 폴더 밖 파일은 붙일 수 없습니다: ${names.join(', ')}\n세션 작업 폴더 안의 파일만 @경로로 붙습니다(oru CLI와 같음).`;
