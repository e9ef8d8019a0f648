import { execFile, execFileSync } from 'node:child_process';
import { accessSync, appendFileSync, constants, mkdirSync, readFileSync } from 'node:fs';
import { dirname, posix, resolve } from 'node:path';
import { envValueAnyCase } from './environment.ts';
import { findWindowsCommand, isExistingFile } from './find-command.ts';
import { forReading, hardenedGitEnv } from './git-env.ts';

const shortAnswer = 4_096;
const fileList = 64 * 1_048_576;

type GitOptions = {
  timeoutMs: number;
  /** Bytes; a longer answer is none. */
  maxOutput?: number;
  input?: string;
  /** Beside 0, a status that is an answer too. */
  alsoStatus?: number;
};

/** What git prints in a folder; null for every kind of failure. */
function runGit(folder: string, args: string[], options: GitOptions): Promise<string | null> {
  const { input = '', alsoStatus = 0 } = options;
  const file = findGit();
  if (file === null) return Promise.resolve(null);
  return new Promise<string | null>(answer => {
    const child = execFile(file, args, childOptions(folder, options), (error, output) => {
      answer(error === null || error.code === alsoStatus ? output : null);
    });
    // Git may end without reading what it is given.
    child.stdin?.on('error', () => {});
    child.stdin?.end(input);
  }).catch(() => null);
}

function childOptions(folder: string, { timeoutMs, maxOutput = shortAnswer }: GitOptions) {
  return {
    cwd: folder,
    env: forReading(hardenedGitEnv(process.env)),
    timeout: timeoutMs,
    maxBuffer: maxOutput,
    windowsHide: true,
    encoding: 'utf8',
  } as const;
}

/** By the PATH alone: a repository could hold a program of this name. */
export function findGit(env = process.env): string | null {
  if (process.platform === 'win32') return findWindowsCommand('git.exe', env, '');
  const folders = (envValueAnyCase(env, 'PATH') ?? '').split(':').filter(folder => posix.isAbsolute(folder));
  return folders.map(folder => posix.join(folder, 'git')).find(isProgram) ?? null;
}

function isProgram(file: string): boolean {
  try {
    accessSync(file, constants.X_OK);
    return isExistingFile(file);
  } catch {
    return false;
  }
}

const lineOf = (output: string | null): string | null => output?.replace(/\r?\n$/, '') || null;

/**
 * The root is null for a folder outside every work tree, the branch when none is checked out. A bare repository that
 * the folder points to, with its work trees beside it, has a branch but no root.
 */
export async function gitRootAndBranch(
  folder: string,
): Promise<{ root: string | null; branch: string | null }> {
  const limit = { timeoutMs: 3_000 };
  const [top, branch] = await Promise.all([
    runGit(folder, ['rev-parse', '--show-toplevel'], limit),
    runGit(folder, ['branch', '--show-current'], limit),
  ]);
  const root = lineOf(top);
  return { root: root === null ? null : resolve(root), branch: lineOf(branch) };
}

/** True when git wants nothing to do with the folder's repository, because it belongs to somebody else. */
export async function isRefusedByGit(folder: string): Promise<boolean> {
  const file = findGit();
  if (file === null) return false;
  return new Promise<boolean>(answer => {
    const options = childOptions(folder, { timeoutMs: 3_000 });
    // In every language the advice names the setting.
    execFile(file, ['rev-parse'], options, (error, _output, advice) => {
      answer(error !== null && advice.includes('safe.directory'));
    });
  }).catch(() => false);
}

/** The short name of the commit that is checked out. */
export async function gitCommit(folder: string): Promise<string | null> {
  return lineOf(await runGit(folder, ['rev-parse', '--short', 'HEAD'], { timeoutMs: 3_000 }));
}

/** All files that git tracks or would offer to track, as paths below the folder. */
export async function gitFiles(folder: string): Promise<string[] | null> {
  const args = ['ls-files', '-z', '--cached', '--others', '--exclude-standard'];
  return names(await runGit(folder, args, { timeoutMs: 20_000, maxOutput: fileList }));
}

/** Those of the paths that git ignores. */
export async function gitIgnored(root: string, paths: string[]): Promise<string[] | null> {
  if (paths.length === 0) return [];
  const input = paths.map(path => `${path}\0`).join('');
  const options = { timeoutMs: 20_000, maxOutput: fileList, input, alsoStatus: 1 };
  return names(await runGit(root, ['check-ignore', '-z', '--stdin'], options));
}

const names = (output: string | null) => output?.split('\0').filter(name => name !== '') ?? null;

export async function gitUserEmail(folder: string): Promise<string | null> {
  return lineOf(await runGit(folder, ['config', 'user.email'], { timeoutMs: 5_000 }));
}

const hooksPathArgs = ['config', '--get', 'core.hooksPath'];
const hooksPathOptions = { timeoutMs: 5_000 };

/** The folder that the settings name for git's hooks, as it stands there. */
export async function gitHooksPath(folder: string): Promise<string | null> {
  return lineOf(await runGit(folder, hooksPathArgs, hooksPathOptions));
}

/** The same at once, for a decision that cannot wait. */
export function gitHooksPathSync(folder: string): string | null {
  const file = findGit();
  if (file === null) return null;
  try {
    return lineOf(
      execFileSync(file, hooksPathArgs, { ...childOptions(folder, hooksPathOptions), stdio: 'pipe' }),
    );
  } catch {
    return null;
  }
}

/**
 * The top of the folder's repository, the way from there to the folder ("" or "a/b/"), and the file in which this machine
 * alone leaves files out of it.
 */
export async function excludeFileOf(
  folder: string,
): Promise<{ top: string; way: string; file: string } | null> {
  const args = ['rev-parse', '--show-toplevel', '--show-prefix', '--git-path', 'info/exclude'];
  const [top, way = '', file] = (await runGit(folder, args, { timeoutMs: 5_000 }))?.split(/\r?\n/) ?? [];
  // Git names the file as seen from where the folder really lies.
  return top && file ? { top, way, file: resolve(top, way, file) } : null;
}

/** Gives the lines that were not there. */
export function addExcludes(file: string, heading: string, lines: string[]): string[] {
  let text = '';
  try {
    text = readFileSync(file, 'utf8');
  } catch {
    // There is none before the first line.
  }
  const known = new Set(text.split('\n').map(line => line.trim()));
  const news = lines.filter(line => !known.has(line));
  if (news.length === 0) return [];
  mkdirSync(dirname(file), { recursive: true });
  const start = text === '' || text.endsWith('\n') ? '' : '\n';
  // Only added to: somebody else may write there at the same time.
  appendFileSync(file, `${start}${[heading, ...news].join('\n')}\n`);
  return news;
}

/** Leaves a file of the folder out of all commits from here, unless it is tracked or ignored already. */
export async function excludeUntracked(folder: string, name: string, heading: string): Promise<void> {
  const args = ['ls-files', '-z', '--others', '--exclude-standard', '--', name];
  if (!(await runGit(folder, args, { timeoutMs: 5_000 }))) return;
  const found = await excludeFileOf(folder);
  // Otherwise a folder called "[shop]" would stand for one of its letters.
  const line = found && `/${(found.way + name).replace(/[\\*?[]/g, '\\$&')}`;
  if (line) addExcludes(found.file, heading, [line]);
}

/** Where the folder's repository was cloned from; empty when nobody knows. */
export async function originOf(folder: string): Promise<string> {
  return lineOf(await runGit(folder, ['remote', 'get-url', 'origin'], { timeoutMs: 2_000 })) ?? '';
}
