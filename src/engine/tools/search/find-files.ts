import { globMatches } from '../../places/globs.ts';
import { isClosedPath } from '../../places/path-rules.ts';
import { type FindTask, type FoundFiles, type Names, nameEnd } from './tasks.ts';
import { walkFiles } from './walk.ts';

/** Names in one list; each list is one piece of work for a search. */
const namesInList = 1_024;

export function findFiles(task: FindTask): FoundFiles {
  const { root, begin = [''], closed, platform, glob, most } = task;
  const windows = platform === 'win32';
  const rules = closed.map(rule => quickTest(rule, windows, path => isClosedPath([rule], path, platform)));
  const isClosed = (path: string) => rules.some(covers => covers(path));
  const tests =
    glob &&
    withAlternatives(glob.normalize()).map(each =>
      quickTest(each, windows, name => globMatches(each, name.normalize(), windows)),
    );

  const lists: Names[] = [];
  let names: string[] = [];
  let count = 0;
  const packages: string[] = [];
  let endedIn: string | null = null;
  const leftOut = (folder: string) => {
    endedIn ??= folder;
  };
  for (const name of walkFiles(root, begin, isClosed, leftOut)) {
    if (name.endsWith('/')) {
      packages.push(name);
      continue;
    }
    if (tests && !tests.some(matches => matches(name))) continue;
    names.push(name);
    count += 1;
    if (count === most) break;
    if (names.length < namesInList) continue;
    lists.push(names.join(nameEnd));
    names = [];
  }
  if (names.length > 0) lists.push(names.join(nameEnd));
  if (count === 0 && packages.length > 0) return findFiles({ ...task, begin: packages });
  return { lists, endedIn, packages };
}

const mostGlobs = 100;

/** Models write "*.{ts,tsx}" whatever they are told. A file may also be named like that. */
function withAlternatives(glob: string): string[] {
  const globs = [glob];
  for (const each of globs) {
    const [, before, list, after] = /^(.*?)\{([^{},]*,[^{}]*)\}(.*)$/s.exec(each) ?? [];
    const parts = list?.split(',', mostGlobs) ?? [];
    if (globs.length < mostGlobs) globs.push(...parts.map(part => before + part + after));
  }
  return globs;
}

/** Looks for the fixed parts of a path pattern first, which spares most paths the full test. */
function quickTest(pattern: string, ignoreCase: boolean, test: (path: string) => boolean) {
  const folded = (text: string) => {
    // A file from a Mac holds the Hangul of its name in pieces.
    const slashed = text.normalize().replaceAll('\\', '/');
    return ignoreCase ? slashed.toLowerCase() : slashed;
  };
  const parts = folded(pattern)
    .replace(/^\.\//, '')
    .split(/\*\*\/|[*?]/);
  return (path: string) => {
    const text = folded(path);
    return parts.every(part => text.includes(part)) && test(path);
  };
}
