import { existsSync, readFileSync } from 'node:fs';
import { type PlatformKind, resolvePath } from '../../../shared/paths.ts';
import { submodulePaths } from './git-submodules.ts';

// These look at a settings file without its quotes.
/**
 * Settings that make git start a program when it only shows something. LFS, which many repositories name, is known;
 * git gives the whole value to a shell, so it must hold nothing else.
 */
const startsProgram =
  /(?:^|\])[ \t]*(?:external|textconv|command|clean|process|program|sshcommand|uploadpack|gitproxy)[ \t]*=(?![ \t]*git-lfs (?:clean|filter-process)(?: --skip)?(?: -- %f)?[ \t]*$)/im;
const includesMore = /\[[ \t]*include/i;
/** A file on another machine that git would read by itself; it asks a remote only when it is told to. */
const namesShare = /(?:^|\])[ \t]*(?!(?:push)?url\b)[\w-]+[ \t]*=[ \t]*[\\/]{2}/im;
/** Git fetches what such a repository lacks from its remote as soon as it is to be shown. */
const fetchesUnasked = /promisor|partialclone/i;
const strangeRemote =
  /(?:^|\])[ \t]*(?:(?:helper|allow|vcs|insteadof|proxy)[ \t]*=|url[ \t]*=(?![ \t]*(?:https:\/\/|ssh:\/\/|git@)))/im;
const listsShare = /^[ \t]*"?[\\/]{2}/m;

/** No honest repository holds so many others. */
const mostRepositories = 200;

export type Surroundings = {
  platform: PlatformKind;
  /** Where the repository around a folder has its hooks, when that is configured. */
  hooks: (folder: string) => string | null;
  /** Whether a path leads to another machine, told without looking there. */
  isElsewhere: (path: string) => boolean;
  /** The command may ask for any object by its id. */
  namesObjects: boolean;
};

/**
 * Whether git would start programs, or reach machines, that a repository's own files name. A folder that was
 * unpacked and not cloned brings such settings along.
 */
export function repositoryStartsPrograms(
  folder: string,
  around: Surroundings,
  seen = new Set<string>(),
): boolean {
  const { platform, hooks, isElsewhere, namesObjects } = around;
  const at = (base: string, path: string) => resolvePath(base, path, platform);
  const found = findRepository(folder, at, isElsewhere);
  if (!found || seen.has(found.root)) return false;
  seen.add(found.root);
  const { root, git } = found;
  if (seen.size > mostRepositories || isElsewhere(git) || isElsewhere(at(git, 'commondir'))) return true;
  const shared = readText(at(git, 'commondir'))?.trim();
  const common = shared ? at(git, shared) : git;
  const settings = [at(common, 'config'), at(git, 'config.worktree')];
  const alternates = at(common, 'objects/info/alternates');
  if ([...settings, alternates].some(isElsewhere)) return true;
  const text = settings.map(file => readText(file)?.replaceAll('"', '') ?? '').join('\n');
  // A value may go on in the next line, a comment does not.
  if (areUnsafe(text) || areUnsafe(text.replace(/\\\r?\n/g, ''))) return true;
  // The remote is told the id of what is missing, and an id can be any twenty bytes.
  if (namesObjects && fetchesUnasked.test(text)) return true;
  if (platform === 'win32' && listsShare.test(readText(alternates) ?? '')) return true;
  // "git status" may write down what it found about the files, and calls this hook then.
  const configured = seen.size === 1 || /hookspath/i.test(text) ? hooks(folder) : null;
  const hook = at(configured ?? at(common, 'hooks'), 'post-index-change');
  if (isElsewhere(hook) || existsSync(hook)) return true;

  // It also looks into the repositories inside this one, each with its own settings.
  const inner = submodulePaths(git)?.map(path => at(root, `./${path}`));
  if (!inner) return true;
  return inner.some(path => {
    if (isElsewhere(at(path, '.git'))) return true;
    return existsSync(at(path, '.git')) && repositoryStartsPrograms(path, around, seen);
  });
}

function areUnsafe(settings: string): boolean {
  const unsafe = [startsProgram, includesMore, namesShare].some(expression => expression.test(settings));
  return unsafe || (fetchesUnasked.test(settings) && strangeRemote.test(settings));
}

function findRepository(
  folder: string,
  at: (base: string, path: string) => string,
  isElsewhere: (path: string) => boolean,
): { root: string; git: string } | null {
  for (let root = folder; ; ) {
    const git = at(root, '.git');
    if (isElsewhere(git)) return { root, git };
    if (existsSync(git)) {
      // In a linked worktree or submodule ".git" is a file that names the folder.
      const named = /^gitdir:\s*(.+)$/m.exec(readText(git) ?? '')?.[1];
      return { root, git: named ? at(root, named.trim()) : git };
    }
    const parent = at(root, '..');
    if (parent === root) return null;
    root = parent;
  }
}

function readText(file: string): string | null {
  try {
    return readFileSync(file, 'utf8');
  } catch {
    return null;
  }
}
