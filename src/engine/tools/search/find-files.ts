import { globMatches } from '../permissions/globs.ts';
import { isClosedPath } from '../permissions/path-rules.ts';
import { type FindTask, type Names, nameEnd } from './tasks.ts';
import { walkFiles } from './walk.ts';

/** Names in one list; each list is one piece of work for a search. */
const namesInList = 256;

export function findFiles({ root, closed, platform, glob, most }: FindTask): Names[] {
  const isClosed = closed.length > 0 ? (path: string) => isClosedPath(closed, path, platform) : () => false;
  const matches = glob === null ? () => true : globTest(glob, platform === 'win32');
  const lists: Names[] = [];
  let names: string[] = [];
  let count = 0;
  for (const name of walkFiles(root, isClosed)) {
    if (!matches(name)) continue;
    names.push(name);
    count += 1;
    if (count === most) break;
    if (names.length < namesInList) continue;
    lists.push(names.join(nameEnd));
    names = [];
  }
  if (names.length > 0) lists.push(names.join(nameEnd));
  return lists;
}

/** Looks for the fixed parts of the pattern first, which spares most names the full test. */
function globTest(glob: string, ignoreCase: boolean): (name: string) => boolean {
  const fold = (text: string) => (ignoreCase ? text.toLowerCase() : text);
  const parts = fold(glob.replaceAll('\\', '/').replace(/^\.\//, '')).split(/\*\*\/|[*?]/);
  return name => {
    const folded = fold(name);
    return parts.every(part => folded.includes(part)) && globMatches(glob, name, ignoreCase);
  };
}
