import { realpath } from 'node:fs/promises';
import { sep } from 'node:path';
import { platformKind } from '../../../shared/paths.ts';
import { WorkerPool } from '../../worker-pool.ts';
import type { ToolContext } from '../types.ts';
import { FoundEntries } from './found-entries.ts';
import type { GrepTask, Names, SearchTask } from './tasks.ts';

const workers = new WorkerPool<SearchTask>('search.worker');

const searchLimits = {
  limitMs: 600_000,
  tooSlow: 'the search took too long and was stopped — search a smaller folder or use a simpler pattern',
};
const matchLimits = {
  limitMs: 2_000,
  tooSlow: 'until took too long to match the output and was stopped — use a simpler expression',
};

/** With fewer lists of names than this, one more worker would cost more time than it saves. */
const listsForWorker = 4;

/** The files in an existing folder whose relative path the glob matches, in order; `most` 0 for all. */
export async function listFiles(
  folder: string,
  glob: string | null,
  most: number,
  context: ToolContext,
): Promise<Names[]> {
  const { signal, platform = platformKind(), readDenyRules: closed } = context;
  // The deny rules are matched by real paths.
  const root = withSeparator(await realpath(folder));
  return workers.run({ kind: 'find', root, closed, platform, glob, most }, { signal, ...searchLimits });
}

export type Grep = Omit<GrepTask, 'kind' | 'root' | 'names'>;

/** Searches the files of all lists, named as seen from the folder, or by their whole paths when there is none. */
export async function searchFiles(lists: Names[], folder: string | null, grep: Grep, signal: AbortSignal) {
  const root = folder === null ? '' : withSeparator(folder);
  const found = new FoundEntries(lists.length, grep.limit);
  const ending = new AbortController();
  const end = () => ending.abort();
  if (signal.aborted) end();
  signal.addEventListener('abort', end, { once: true });
  let next = 0;
  const work = async () => {
    while (next < lists.length && !found.complete) {
      const index = next;
      next += 1;
      const task = { kind: 'grep', ...grep, root, names: lists[index]! } as const;
      found.add(index, await workers.run(task, { signal: ending.signal, ...searchLimits }));
      // The other workers may be busy for long with files that no longer matter.
      if (found.complete) end();
    }
  };
  const wanted = Math.ceil(lists.length / listsForWorker);
  try {
    await Promise.all(Array.from({ length: Math.max(1, Math.min(wanted, workers.room)) }, work));
  } catch (error) {
    if (!found.complete) throw error;
  } finally {
    signal.removeEventListener('abort', end);
    end();
  }
  return found;
}

/** Whether the expression matches, found out where it cannot hold up the engine. */
export function textMatches(expression: RegExp, text: string, signal: AbortSignal): Promise<boolean> {
  return workers.run({ kind: 'match', expression: expression.source, text }, { signal, ...matchLimits });
}

const withSeparator = (folder: string) => (folder.endsWith(sep) ? folder : folder + sep);
