import { existsSync, readFileSync } from 'node:fs';
import { type PlatformKind, resolvePath } from '../../../../shared/tools/paths.ts';

/** Settings that make git start a program when it only shows something; LFS, which many repositories name, is known. */
const startsProgram =
  /(?:^|\])[ \t]*(?:external|textconv|command|clean|process|program|sshcommand|uploadpack|gitproxy)[ \t]*=(?![ \t]*"?git-lfs )/im;
const includesMore = /^[ \t]*\[[ \t]*include(?:if)?\b/im;

/**
 * Whether git would start programs that a repository's own files name. A folder that was unpacked and not cloned
 * brings such settings along.
 */
export function repositoryStartsPrograms(
  folder: string,
  platform: PlatformKind,
  configuredHooks: string | null,
): boolean {
  const at = (base: string, path: string) => resolvePath(base, path, platform);
  const gitFolder = findGitFolder(folder, at);
  if (!gitFolder) return false;
  const shared = readText(at(gitFolder, 'commondir'))?.trim();
  const common = shared ? at(gitFolder, shared) : gitFolder;
  const settings = [at(common, 'config'), at(gitFolder, 'config.worktree')].map(file => readText(file) ?? '');
  if (settings.some(text => startsProgram.test(text) || includesMore.test(text))) return true;
  // "git status" may write down what it found about the files, and calls this hook then.
  return existsSync(at(configuredHooks ?? at(common, 'hooks'), 'post-index-change'));
}

function findGitFolder(folder: string, at: (base: string, path: string) => string): string | null {
  for (let current = folder; ; ) {
    const git = at(current, '.git');
    if (existsSync(git)) {
      // In a linked worktree or submodule ".git" is a file that names the folder.
      const named = /^gitdir:\s*(.+)$/m.exec(readText(git) ?? '')?.[1];
      return named ? at(current, named.trim()) : git;
    }
    const parent = at(current, '..');
    if (parent === current) return null;
    current = parent;
  }
}

function readText(file: string): string | null {
  try {
    return readFileSync(file, 'utf8');
  } catch {
    return null;
  }
}
