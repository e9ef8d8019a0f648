import { readFileSync } from 'node:fs';
import { isExistingFile } from '../../node/programs/find-command.ts';

/** The names of a path, each as its characters. */
type Names = string[][];
type Pattern = { matches: (names: Names) => boolean; foldersOnly: boolean; rooted: boolean };

export const alwaysIgnored: ReadonlySet<string> = new Set(['.git', 'node_modules']);

/** The plain half of one .gitignore file, for folders that git itself cannot speak for. */
export class GitignoreMatcher {
  private readonly patterns: Pattern[];

  constructor(file: string) {
    this.patterns = readLines(file)
      .map(line => line.trim())
      .filter(line => line !== '' && !line.startsWith('#') && !line.startsWith('!'))
      .map(line => {
        const foldersOnly = line.endsWith('/');
        const pattern = foldersOnly ? line.slice(0, -1) : line;
        const matches = ignoreGlob(pattern.replace(/^\//, ''));
        return { matches, foldersOnly, rooted: pattern.includes('/') };
      });
  }

  match(path: string, isFolder: boolean): boolean {
    const names = namesOf(path);
    const last = names.slice(-1);
    return this.patterns.some(
      ({ matches, foldersOnly, rooted }) => (isFolder || !foldersOnly) && matches(rooted ? names : last),
    );
  }

  /** The path itself or a folder above it is left out. */
  covers(path: string, isFolder: boolean): boolean {
    const parts = path.split('/');
    return parts.some((name, index) => {
      const folder = isFolder || index < parts.length - 1;
      const prefix = parts.slice(0, index + 1).join('/');
      return (folder && alwaysIgnored.has(name)) || this.match(prefix, folder);
    });
  }
}

function readLines(file: string): string[] {
  try {
    // Reading a pipe or a device in its place might never end.
    return isExistingFile(file) ? readFileSync(file, 'utf8').split(/\r?\n|\r/) : [];
  } catch {
    return [];
  }
}

/** What one character of a name must be; a star stands for any number of characters. */
type Part = '*' | ((char: string) => boolean);

/**
 * Walks a name by the parts of a pattern. Only the last star is ever tried again, so a pattern made to be
 * slow is not.
 */
function nameMatches(parts: Part[], chars: string[]): boolean {
  let part = 0;
  let star = -1;
  let retry = 0;
  for (let at = 0; at < chars.length; ) {
    const wanted = parts[part];
    if (wanted === '*') {
      star = part;
      retry = at;
      part += 1;
    } else if (wanted?.(chars[at]!)) {
      part += 1;
      at += 1;
    } else if (star >= 0) {
      retry += 1;
      at = retry;
      part = star + 1;
    } else {
      return false;
    }
  }
  return parts.slice(part).every(rest => rest === '*');
}

const partPattern = /\\([\s\S])|\[(!?)([^\]]+)\]|([\s\S])/gu;
const plainPart = /\\([\s\S])|()()([\s\S])/gu;

function partsOf(pattern: string): Part[] {
  // Behind the last "]" no bracket opens anything, and each would look for its end.
  const closed = pattern.lastIndexOf(']') + 1;
  const found = [
    ...pattern.slice(0, closed).matchAll(partPattern),
    ...pattern.slice(closed).matchAll(plainPart),
  ];
  return found.map(([, escaped, negated, members, plain]): Part => {
    if (members) return oneOfMembers(members, negated === '!');
    if (plain === '*') return '*';
    return plain === '?' ? () => true : char => char === (escaped ?? plain);
  });
}

function oneOfMembers(members: string, negated: boolean): Part {
  const ranges = Array.from(members.matchAll(/([\s\S])-([\s\S])|([\s\S])/gu), ([, from, to, single]) => [
    from ?? single!,
    to ?? single!,
  ]);
  return char => ranges.some(([from, to]) => char >= from! && char <= to!) !== negated;
}

export const namesOf = (path: string): Names => path.split('/').map(name => [...name]);

/** No part of a pattern crosses a "/", so a path is matched name by name. */
export function ignoreGlob(pattern: string): (names: Names) => boolean {
  const wanted = pattern.split('/').map(partsOf);
  return names =>
    names.length === wanted.length && wanted.every((parts, index) => nameMatches(parts, names[index]!));
}
