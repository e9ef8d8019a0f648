import { resolvePath } from '../../../shared/paths.ts';
import type { ToolInput } from '../../tools/types.ts';
import type { SessionFolder } from '../session-folder.ts';
import { repositoryStartsPrograms } from './git-programs.ts';
import type { ReadingStep } from './read-only.ts';
import { staysIn } from './ruled-steps.ts';

export type ReadingAsk = {
  source: 'rule' | 'protected' | 'outside-cwd' | 'default';
  why?: string;
};

const outsideText = (path: string) => `runs in ${path}, outside the working directory`;

/** Why a command that only reads is still put to the user; null when nothing speaks against it. */
export function readingAsks(
  steps: ReadingStep[],
  input: ToolInput,
  folder: SessionFolder,
  { readRules, hooks }: { readRules: boolean; hooks: (folder: string) => string | null },
): ReadingAsk | null {
  if (readRules && steps.some(step => step.use === 'contents' || step.use === 'facts')) {
    return { source: 'rule', why: 'a Read rule is set; shell commands that read files ask' };
  }
  const outside = folder.outsideDirectory(input);
  if (outside) return { source: 'outside-cwd', why: outsideText(outside) };
  const base = typeof input.directory === 'string' ? folder.abs(input.directory) : folder.path;

  // Many commands begin by going where they are already.
  const changes = steps.filter(step => step.use === 'folder' && !staysIn(base, step, folder.platform));
  const [newFolder] = changes[0]?.paths ?? [];
  if (changes.length > 1) return { source: 'default' };
  if (changes.length === 1 && (!newFolder || newFolder.startsWith('~'))) return { source: 'default' };
  if (steps.some(step => step.git)) {
    if (newFolder) return { source: 'default' };
    const isElsewhere = (path: string) => folder.otherMachine(path) !== null;
    // A pattern may stand for a file that is named like an id.
    const namesObjects = /[0-9a-f]{40}|[*?[]/i.test(String(input.command));
    const around = { platform: folder.platform, hooks, isElsewhere, namesObjects };
    if (repositoryStartsPrograms(base, around)) {
      return {
        source: 'protected',
        why: "git would start programs, or reach machines, that this repository's own settings name",
      };
    }
  }

  const bases = newFolder ? [base, resolvePath(base, newFolder, folder.platform)] : [base];
  for (const path of steps.flatMap(step => step.paths)) {
    if (path.startsWith('~')) return { source: 'outside-cwd', why: outsideText(path) };
    for (const from of bases) {
      const target = resolvePath(from, path.replace(/[*?]/g, 'x'), folder.platform);
      if (!folder.contains(target) || !folder.reallyContains(target)) {
        // The auto-mode classifier may judge an outside path, but it does not see where a link leads.
        const away = folder.otherMachine(target) !== null;
        return { source: away ? 'protected' : 'outside-cwd', why: outsideText(target) };
      }
    }
  }
  return null;
}
