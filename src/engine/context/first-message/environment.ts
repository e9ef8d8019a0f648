import { release, type } from 'node:os';
import type { PlatformKind } from '../../../shared/paths.ts';

export type EnvironmentFacts = {
  cwd: string;
  platform: string;
  date: string;
  branch: string | null;
  /** Checked out without a branch. */
  commit: string | null;
  /** Git wants nothing to do with the repository. */
  refused: boolean;
};

/** The text stands there all day, and models take it for the present. */
const then = ' (when this was written; ask git for the current one)';

/** Tells the model where it is. */
export function envBlock({ cwd, platform, date, branch, commit, refused }: EnvironmentFacts): string {
  const none = refused
    ? 'git: git refuses this repository, since it belongs to another user (safe.directory)'
    : 'git: not a git repository';
  const detached = commit === null ? none : `git: detached HEAD at ${commit}${then}`;
  return [
    '<env>',
    `working directory: ${cwd}`,
    `platform: ${platform}`,
    `date: ${date}`,
    branch === null ? detached : `git branch: ${branch}${then}`,
    '</env>',
  ].join('\n');
}

export function platformText(platform: PlatformKind, architecture: string): string {
  const system = platform === 'win32' ? 'Windows' : type();
  return `${system} ${release()} ${architecture === 'x64' ? 'x86_64' : architecture}`;
}
