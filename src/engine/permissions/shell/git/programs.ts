import { existsSync, readdirSync } from 'node:fs';
import { resolvePath } from '../../../../shared/paths.ts';
import { findRepository, showsOtherFolder } from './repository.ts';
import { type GitPlaces, type GitSetting, readGitSettings, readPlainFile } from './settings.ts';
import { submodulePaths } from './submodules.ts';

/**
 * The settings that name what git starts, or where it looks, when it only shows something, by what it does for that.
 */
export const programSettings = {
  /** Looks into the folder. */
  folder: ['core.worktree'],
  /** Looks for changes in the files of the folder. */
  files: ['filter.clean', 'filter.process'],
  /** Shows how files differ. */
  patch: ['diff.textconv'],
  /** `git diff` lets another program do that. */
  diff: ['diff.external', 'diff.command'],
  /** Says who signed a commit, when it is told to. */
  signer: ['gpg.program'],
};

const everySetting = Object.values(programSettings).flat();

/** Many repositories name LFS. Git gives the whole value to a shell, so it must hold nothing else. */
const largeFiles = /^git-lfs (?:clean|filter-process)(?: --skip)?(?: -- %f)?$/;
const signerField = /%[-+ ]?G/;

/** Git fetches what such a repository lacks from its remote as soon as it is to be shown. */
const fetchesUnasked = /promisor|partialclone/;
const remoteProgram =
  /\.(?:helper|allow|vcs|insteadof|proxy|askpass|sshcommand|gitproxy|uploadpack|alternaterefscommand)$/;
const plainRemote = /^(?:https:\/\/|ssh:\/\/|git@)/;
const share = /^[\\/](?:[\\/]|\?\?)/;

/** No honest repository holds so many others. */
const mostRepositories = 200;

export type Surroundings = GitPlaces & {
  /** Where the repository around a folder has its hooks, when that is configured. */
  hooks: (folder: string) => string | null;
  command: string;
  /** Nothing has changed files since they were looked at. */
  settled: boolean;
};

/**
 * Whether git would start programs, or reach machines, that a repository's own files name. A folder that was
 * unpacked and not cloned brings such settings along. A yes to the command answers for "programs"; "objects" means
 * that the command may tell a remote what it likes.
 */
export function repositoryReaches(
  folder: string,
  follows: string[],
  around: Surroundings,
  seen = new Set<string>(),
): 'programs' | 'objects' | null {
  const { platform, isElsewhere } = around;
  const at = (base: string, path: string) => resolvePath(base, path, platform);
  const found = findRepository(folder, around);
  if (!found || seen.has(found.root)) return null;
  seen.add(found.root);
  const { root, git, common, valid } = found;
  if (seen.size > mostRepositories || common === null) return 'programs';
  const above = valid ? null : repositoryReaches(at(root, '..'), follows, around, seen);
  if (above) return above;
  const settings = readGitSettings([at(common, 'config'), at(git, 'config.worktree')], around);
  if (!settings || (!around.settled && settings.some(({ name }) => name.startsWith('include')))) {
    return 'programs';
  }
  if (follows.includes('core.worktree') && showsOtherFolder(found, settings, around)) return 'programs';
  const fetches = settings.some(({ name }) => fetchesUnasked.test(name));
  // The remote is told the id of what is missing, and an id can be any twenty bytes; a pattern may stand for a file
  // that is named like one.
  if (fetches && /[0-9a-f]{40}|[*?[]/i.test(around.command)) return 'objects';
  if (settings.some(each => startsProgram(each, follows, fetches)) || asksSigner(settings, follows, around)) {
    return 'programs';
  }
  const alternates = at(common, 'objects/info/alternates');
  const borrowed = isElsewhere(alternates) ? null : readPlainFile(alternates);
  if (borrowed === null || (platform === 'win32' && /^[ \t]*"?[\\/]{2}/m.test(borrowed))) return 'programs';

  // "git status" may write down what it found about the files, and calls the first hook then; a fetch the others.
  const looksAtFiles = follows.includes('filter.clean');
  const hooks = [
    ...(looksAtFiles ? ['post-index-change'] : []),
    ...(fetches ? ['pre-auto-gc', 'reference-transaction'] : []),
  ];
  const configured = seen.size === 1 || settings.some(({ name }) => name === 'core.hookspath');
  const place = (hooks.length > 0 && configured && around.hooks(folder)) || at(common, 'hooks');
  if (hooks.some(name => isElsewhere(at(place, name)) || existsSync(at(place, name)))) return 'programs';
  // Remotes were once kept in files of their own, and git still reads them.
  if (fetches && ['remotes', 'branches'].some(name => holdsFiles(at(common, name)))) return 'programs';

  // It also looks into the repositories inside this one, each with its own settings.
  const showsPatch = follows.includes('diff.textconv');
  if (!looksAtFiles && !showsPatch) return null;
  const inner = submodulePaths(git)?.map(path => at(root, `./${path}`));
  if (!inner) return 'programs';
  // "git status" may show the log of what is new in one.
  const followedInside = [...follows, ...programSettings.signer];
  for (const path of inner) {
    if (isElsewhere(at(path, '.git'))) return 'programs';
    if (!existsSync(at(path, '.git'))) continue;
    const reached = repositoryReaches(path, showsPatch ? everySetting : followedInside, around, seen);
    if (reached) return reached;
  }
  return null;
}

function holdsFiles(folder: string): boolean {
  try {
    return readdirSync(folder).length > 0;
  } catch (error) {
    return (error as NodeJS.ErrnoException).code !== 'ENOENT';
  }
}

function startsProgram({ name, value }: GitSetting, follows: string[], fetches: boolean): boolean {
  if (name === 'gpg.program' || name === 'core.worktree') return false;
  if (follows.includes(name)) return !largeFiles.test(value);
  if (fetches && (remoteProgram.test(name) || (name === 'remote.url' && !plainRemote.test(value))))
    return true;
  // A file on another machine that git would read by itself; it asks a remote only when it is told to.
  return share.test(value) && !/\.(?:push)?url$/.test(name);
}

function asksSigner(
  settings: GitSetting[],
  follows: string[],
  { command, ...places }: Surroundings,
): boolean {
  if (!follows.includes('gpg.program') || !settings.some(({ name }) => name === 'gpg.program')) return false;
  const own = [`${places.home}/.gitconfig`, `${places.home}/.config/git/config`];
  const shown = [
    ...settings,
    ...(readGitSettings(own, places) ?? [{ name: 'log.showsignature', value: '' }]),
  ];
  return (
    signerField.test(command) ||
    shown.some(({ name, value }) => name === 'log.showsignature' || signerField.test(value))
  );
}
