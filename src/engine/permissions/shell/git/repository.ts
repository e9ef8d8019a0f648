import { existsSync } from 'node:fs';
import { isInside, resolvePath } from '../../../../shared/paths.ts';
import { realPathOf } from '../../../places/paths.ts';
import { type GitPlaces, type GitSetting, pathFrom, readPlainFile } from './settings.ts';

export type Repository = {
  root: string;
  /** Where its own files lie. */
  git: string;
  /** Where those lie that it shares with its other working folders; null when that cannot be told. */
  common: string | null;
  /** Git takes it for a repository. Else it goes on to look in the folders above. */
  valid: boolean;
};

/** The nearest folder with a ".git". */
export function findRepository(folder: string, places: GitPlaces): Repository | null {
  const { platform, isElsewhere } = places;
  for (let root = folder; ; ) {
    const dot = resolvePath(root, '.git', platform);
    const unknown = { root, git: dot, common: null, valid: true };
    if (isElsewhere(dot)) return unknown;
    if (existsSync(dot)) {
      // In a linked worktree or submodule ".git" is a file that names the folder.
      const named = /^gitdir: (.*?)[\r\n]*$/s.exec(readPlainFile(dot) ?? '')?.[1];
      const git = realFolder(named === undefined ? dot : pathFrom(root, named, platform), places);
      const common = git && commonFolder(git, places);
      return git && common ? { root, git, common, valid: isValid(git, common, places) } : unknown;
    }
    const parent = resolvePath(root, '..', platform);
    if (parent === root) return null;
    root = parent;
  }
}

/** Whether git takes another folder's files for those of the repository. */
export function showsOtherFolder(
  { root, git, common }: Repository,
  settings: GitSetting[],
  places: GitPlaces,
): boolean {
  // In a linked worktree only its own settings say that.
  if (git !== common && !settings.some(({ name }) => name === 'extensions.worktreeconfig')) return false;
  const own = realFolder(root, places);
  return settings.some(({ name, value }) => {
    if (name !== 'core.worktree') return false;
    const folder = realFolder(pathFrom(git, value, places.platform), places);
    return !own || !folder || !isInside(own, folder, places.platform);
  });
}

function commonFolder(git: string, places: GitPlaces): string | null {
  const file = resolvePath(git, 'commondir', places.platform);
  const text = places.isElsewhere(file) ? null : readPlainFile(file);
  if (!text) return text === null ? null : git;
  return realFolder(pathFrom(git, text.replace(/(?<![\r\n])[\r\n]+$/, ''), places.platform), places);
}

function isValid(git: string, common: string, { platform }: GitPlaces): boolean {
  const head = readPlainFile(resolvePath(git, 'HEAD', platform)) ?? '';
  const folders = ['objects', 'refs'].map(name => resolvePath(common, name, platform));
  return /^(?:ref:\s*refs\/|[0-9a-f]{40})/.test(head) && folders.every(existsSync);
}

/** ".." behind a link then means what it says. */
function realFolder(path: string, { isElsewhere, platform }: GitPlaces): string | null {
  return isElsewhere(path) ? null : realPathOf(path, platform);
}
