import { existsSync, statSync } from 'node:fs';
import { dirname, join, resolve } from 'node:path';
import { gitHooksPath, gitHooksPathSync } from '../../node/programs/git.ts';
import { isInside, platformKind, resolvePath } from '../../shared/paths.ts';
import { readPlainFile } from '../permissions/shell/git/settings.ts';
import { otherMachine, realPathThroughAncestor } from '../places/paths.ts';

export type HooksPathLookup = {
  /** Asks git ahead of `of`, which answers at once then. To be called before every permission decision. */
  prepare: (folder: string) => Promise<void>;
  /** The folder in which git looks for the hooks of the repository around `folder`; null when none is configured. */
  of: (folder: string) => string | null;
};

/** Git is asked again only after one of its settings files has changed. */
export function hooksPathLookup(home: string): HooksPathLookup {
  const known = new Map<string, { stamp: string; value: string | null }>();
  const lookUp = (folder: string) => {
    const { root, git } = repositoryOf(folder);
    if (git === null) return { fresh: { value: null }, keep: () => null };
    const files = [join(git, 'config'), join(home, '.gitconfig'), join(home, '.config', 'git', 'config')];
    const stamp = files.map(stampOf).join('|');
    const before = known.get(folder);
    const keep = (configured: string | null) => {
      const value = configured === null ? null : hooksFolder(configured, root, home);
      known.set(folder, { stamp, value });
      return value;
    };
    return { fresh: before?.stamp === stamp ? before : null, keep };
  };
  return {
    async prepare(folder) {
      const { fresh, keep } = lookUp(folder);
      if (!fresh) keep(await gitHooksPath(folder));
    },
    of(folder) {
      const { fresh, keep } = lookUp(folder);
      return fresh ? fresh.value : keep(gitHooksPathSync(folder));
    },
  };
}

function hooksFolder(configured: string, root: string, home: string): string {
  const path = /^~[\\/]/.test(configured) ? join(home, configured.slice(2)) : resolve(root, configured);
  // Another machine is not asked where the path leads.
  return realPathThroughAncestor(path, platformKind(), place => isInside(root, place)) ?? path;
}

/** The nearest folder with a ".git", and where its repository is kept; null on another machine. */
function repositoryOf(folder: string): { root: string; git: string | null } {
  for (let root = folder; ; root = dirname(root)) {
    const dot = join(root, '.git');
    if (isElsewhere(dot, root) || existsSync(dot)) return { root, git: gitFolder(root) };
    if (dirname(root) === root) return { root: folder, git: join(folder, '.git') };
  }
}

/**
 * In a submodule or a linked worktree ".git" is a file that leads to the folder, or on to the one it shares. Null
 * when it leads to another machine: neither this program nor git is to look there without a question.
 */
export function gitFolder(root: string, platform = platformKind()): string | null {
  let found = join(root, '.git');
  let from = root;
  for (const name of ['', 'commondir']) {
    const file = join(found, name);
    if (isElsewhere(file, root, platform)) return null;
    const named = (readPlainFile(file) ?? '').replace(/^gitdir:/, '').trim();
    // It is a folder, or shares nothing.
    if (!named) return found;
    found = resolvePath(from, named, platform);
    from = found;
  }
  return isElsewhere(found, root, platform) ? null : found;
}

const isElsewhere = (path: string, root: string, platform = platformKind()) =>
  otherMachine(path, platform, place => isInside(root, place, platform)) !== null;

function stampOf(file: string): string {
  try {
    const { size, mtimeMs } = statSync(file);
    return `${size}.${mtimeMs}`;
  } catch {
    return '';
  }
}
