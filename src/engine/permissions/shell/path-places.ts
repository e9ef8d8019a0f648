import { readdirSync } from 'node:fs';
import { type PlatformKind, resolvePath } from '../../../shared/paths.ts';
import { wildcardMatches } from '../../places/globs.ts';
import { stripSegmentSuffix } from '../rules/protected-names.ts';

/** What is longer, or stands for more, is not followed. */
const longestPath = 1_000;
const mostPlaces = 1_000;

export type Lookup = {
  platform: PlatformKind;
  /** Whether the names in a folder may be read. */
  mayLookUp: (folder: string) => boolean;
  /** Of what a pattern stands for in the end, only links may lead on. */
  linksOnly: boolean;
};

/**
 * The places that a path in a command may lead to, its patterns looked up as the shell does. Null when that cannot be
 * told.
 */
export function placesOf(path: string, from: string, lookup: Lookup): string[] | null {
  if (path.length > longestPath) return null;
  const { platform } = lookup;
  const windows = platform === 'win32';
  const [, start = '', rest = ''] = (windows ? /^((?:[a-z]:)?[\\/]*)(.*)$/is : /^(\/*)(.*)$/s).exec(path)!;
  if (windows && /^[\\/]{2}/.test(start)) return [resolvePath(from, path, platform)];
  const names = rest.split(windows ? /[\\/]/ : '/').filter(name => name !== '' && name !== '.');
  const passed: string[] = [];
  let places = [resolvePath(from, start || '.', platform)];
  for (const [at, name] of names.entries()) {
    const isLast = at === names.length - 1;
    // Elsewhere than on Windows the folder above a link is the one above its target.
    if (name === '..' && !windows) passed.push(...places);
    const plain = windows && name !== '..' ? stripSegmentSuffix(name) : name;
    if (plain === '') return null;
    places = places.flatMap(place => {
      const children = (windows ? /[*?[`]/ : /[*?[]/).test(plain)
        ? matchesOf(plain, place, isLast, lookup)
        : [plain];
      return children.map(child => resolvePath(place, `./${child}`, platform));
    });
    if (places.length > mostPlaces) return null;
  }
  return [...passed, ...places];
}

/** With a name for what the pattern may come to stand for. */
function matchesOf(name: string, folder: string, isLast: boolean, lookup: Lookup): string[] {
  const { platform, mayLookUp, linksOnly } = lookup;
  const lower = (text: string) => (platform === 'win32' ? text.toLowerCase() : text);
  // In a string PowerShell takes a sign behind a backtick for a letter.
  const plain = platform === 'win32' ? name.replace(/`(.)/gs, '$1') : name;
  // What is no simple choice of letters may stand for anything.
  const pattern = lower(plain.replace(/\[[\w.-]+\]/g, '?').replace(/\[.*/s, '*'));
  const matches = (text: string) => wildcardMatches(pattern, lower(text));
  const found = (mayLookUp(folder) ? entriesOf(folder) : [])
    .filter(entry => entry.isSymbolicLink() || (isLast ? !linksOnly : entry.isDirectory()))
    .map(entry => entry.name)
    .filter(matches);
  // To some shells ".*" is also the folder above.
  if (platform === 'posix' && name.startsWith('.') && matches('..')) found.push('..');
  return [...found, ...new Set([name, plain].map(each => each.replace(/[*?]/g, 'x')))];
}

function entriesOf(folder: string) {
  try {
    return readdirSync(folder, { withFileTypes: true });
  } catch {
    return [];
  }
}
