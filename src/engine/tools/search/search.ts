import { setMaxListeners } from 'node:events';
import { posix, sep, win32 } from 'node:path';
import { ToolError } from '../../../shared/errors.ts';
import { isInside, platformKind } from '../../../shared/paths.ts';
import { realPathOf } from '../../places/paths.ts';
import { WorkerPool } from '../../worker-pool.ts';
import type { ToolContext } from '../types.ts';
import { FoundEntries } from './found-entries.ts';
import { type FoundFiles, type GrepTask, type Names, nameEnd, type SearchTask } from './tasks.ts';

const workers = new WorkerPool<SearchTask>('search.worker');

const searchLimits = {
  limitMs: 600_000,
  tooSlow: 'the search took too long and was stopped — search a smaller folder or use a simpler pattern',
};
const matchLimits = {
  limitMs: 2_000,
  tooSlow: 'until took too long to match the output and was stopped — use a simpler expression',
};

const mostSecondsInFile = 30;

/** The files in an existing folder whose relative path the glob matches, in order; `most` 0 for all. */
export async function listFiles(
  folder: string,
  glob: string | null,
  most: number,
  context: ToolContext,
  begin?: string[],
): Promise<FoundFiles> {
  const { sessionId: session, signal, platform = platformKind(), readDenyRules: closed } = context;
  // The deny rules are matched by real paths.
  const real = realPathOf(folder, platform);
  if (real === null) throw new ToolError(`not a folder: ${folder}`);
  const root = withSeparator(real);
  return workers.run(
    { kind: 'find', root, begin, closed, platform, glob, most },
    { session, signal, ...searchLimits },
  );
}

/**
 * What stands in front of the names in a folder, so that every tool finds them as they are: they begin at the working
 * folder, or at the root for what lies elsewhere.
 */
export function frontOf(
  folder: string,
  { cwd, platform = platformKind() }: Pick<ToolContext, 'cwd' | 'platform'>,
): string {
  const { relative } = platform === 'win32' ? win32 : posix;
  const path = isInside(cwd, folder, platform) ? relative(cwd, folder) : folder;
  const slashed = platform === 'win32' ? path.replaceAll('\\', '/') : path;
  return slashed === '' || slashed.endsWith('/') ? slashed : `${slashed}/`;
}

export type Grep = Omit<GrepTask, 'kind' | 'root' | 'names' | 'place'>;

/** Searches the files of all lists, which hold names below the folder, or whole paths when there is none. */
export async function searchFiles(
  lists: Names[],
  folder: string | null,
  grep: Grep,
  { sessionId: session, signal }: ToolContext,
) {
  const root = folder === null ? '' : withSeparator(folder);
  const found = new FoundEntries(lists.length, grep.limit);
  const ending = new AbortController();
  const end = () => ending.abort();
  if (signal.aborted) end();
  signal.addEventListener('abort', end, { once: true });
  // Every list waits for it.
  setMaxListeners(0, ending.signal);
  const options = { session, goesOn: true, signal: ending.signal, ...searchLimits };
  let tooSlow: ToolError | null = null;

  const search = async (names: Names, index: number) => {
    const place = new Int32Array(new SharedArrayBuffer(4)).fill(-1);
    const unwatch = watchPlace(place, file => {
      const took = `took more than ${mostSecondsInFile} s on ${grep.front}${names.split(nameEnd)[file]}`;
      tooSlow = new ToolError(`the pattern ${took} and was stopped — use a simpler pattern`);
      end();
    });
    try {
      found.add(index, await workers.run({ kind: 'grep', ...grep, root, names, place }, options));
    } finally {
      unwatch();
    }
    // The other workers may be busy for long with files that no longer matter.
    if (found.complete) end();
  };

  try {
    await Promise.all(lists.map(search));
  } catch (error) {
    if (!found.complete) throw tooSlow ?? error;
  } finally {
    signal.removeEventListener('abort', end);
    end();
  }
  return found;
}

/** Tells when a search does not get past a file. Gives the function that ends the watch. */
function watchPlace(place: Int32Array, stuck: (file: number) => void): () => void {
  let last = -1;
  let seconds = 0;
  const timer = setInterval(() => {
    const file = Atomics.load(place, 0);
    seconds = file === last ? seconds + 1 : 0;
    last = file;
    if (file >= 0 && seconds === mostSecondsInFile) stuck(file);
  }, 1_000);
  return () => clearInterval(timer);
}

/** Whether the expression matches, found out where it cannot hold up the engine. */
export function textMatches(
  expression: RegExp,
  text: string,
  { sessionId: session, signal }: ToolContext,
): Promise<boolean> {
  const task = { kind: 'match', expression: expression.source, text } as const;
  return workers.run(task, { session, goesOn: true, signal, ...matchLimits });
}

const withSeparator = (folder: string) => (folder.endsWith(sep) ? folder : folder + sep);
