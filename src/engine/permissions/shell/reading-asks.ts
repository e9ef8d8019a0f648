import { resolvePath } from '../../../shared/paths.ts';
import { escapeUnsafe } from '../../../shared/text/safe-text.ts';
import type { ToolInput } from '../../tools/types.ts';
import type { SessionFolder } from '../session-folder.ts';
import type { ReadingStep } from './read-only.ts';

export type ReadingAsk = {
  source: 'rule' | 'protected' | 'outside-cwd' | 'default';
  why?: string;
};

export const outsideText = (path: string) => `runs in ${escapeUnsafe(path)}, outside the working directory`;

/** Why a command is put to the user for what it reads; null when nothing speaks against it. */
export function readingAsks(
  steps: ReadingStep[],
  input: ToolInput,
  folder: SessionFolder,
  readRules: boolean,
): ReadingAsk | null {
  if (readRules && steps.some(step => step.use === 'contents' || step.use === 'facts')) {
    return { source: 'rule', why: 'a Read rule is set; shell commands that read files ask' };
  }
  const outside = folder.outsideDirectory(input);
  if (outside) return { source: 'outside-cwd', why: outsideText(outside) };
  const start = folder.startOf(input);

  // Many commands begin by going where they are already.
  const changes = steps.filter(step => leaves(start, step, folder));
  const [newFolder] = changes[0]?.paths ?? [];
  if (changes.length > 1) return { source: 'default' };
  if (changes.length === 1 && (!newFolder || newFolder.startsWith('~'))) return { source: 'default' };
  if (newFolder && steps.some(step => step.follows)) return { source: 'default' };

  // A pattern may stand for any of several folders. One that cannot be told is asked about for its own path.
  const bases = newFolder ? [start, ...(folder.placesOf(newFolder, start) ?? [])] : [start];
  for (const path of steps.flatMap(step => step.paths)) {
    for (const from of bases) {
      const place = folder.wayOut(path, from);
      if (place === null) continue;
      // The auto-mode classifier may judge an outside path, but it does not see where a link leads.
      const away = folder.otherMachine(place) !== null;
      return { source: away ? 'protected' : 'outside-cwd', why: outsideText(place) };
    }
  }
  return null;
}

/** Changes the folder, and not to the one it starts in. */
export function leaves(start: string, { use, paths: [path] }: ReadingStep, folder: SessionFolder): boolean {
  if (use !== 'folder') return false;
  return path === undefined || !folder.same(resolvePath(start, path, folder.platform), start);
}
