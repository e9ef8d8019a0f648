import { delimiter, isAbsolute } from 'node:path';
import { type Environment, envValueAnyCase, withEnvironment } from '../../../node/programs/environment.ts';
import { findGit } from '../../../node/programs/git.ts';
import {
  forReading,
  type GitSetting,
  hardenedGitEnv,
  withGitSettings,
} from '../../../node/programs/git-env.ts';
import { redact } from './redact.ts';
import { runProgram } from './run-program.ts';

const readingMs = 10_000;
/** Commit and push run the user's own hooks, and a push takes what it takes. */
const writingMs = 600_000;
const writing = new Set(['add', 'commit', 'push', 'fetch']);

const questions = { GIT_TERMINAL_PROMPT: '0', GCM_INTERACTIVE: 'never', SSH_ASKPASS_REQUIRE: 'never' };

/**
 * For git, and for programs that start it: nobody is there to answer a question, unless the user's own environment
 * says otherwise, and what they look for themselves they do not find in the folder.
 */
export function nonInteractiveGitEnv(base: NodeJS.ProcessEnv = process.env): Environment {
  const env = hardenedGitEnv(withEnvironment(questions, withEnvironment(base, {})));
  const path = (envValueAnyCase(env, 'PATH') ?? '').split(delimiter).filter(isPlace).join(delimiter);
  return withEnvironment(env, { PATH: path, NoDefaultCurrentDirectoryInExePath: '1' });
}

/** A relative or empty entry would lead into the working folder. */
const isPlace = (entry: string) => isAbsolute(entry.trim().replace(/^"(.*)"$/, '$1'));

export type GitOptions = {
  signal?: AbortSignal;
  env?: { [name: string]: string };
  settings?: GitSetting[];
  maxOutput?: number;
};

export type GitResult = {
  /** Null when git was not found, or was ended by the signal or its time limit. */
  code: number | null;
  /** As git wrote it: an address in it may hold a password. */
  stdout: string;
  /** What git complains about, without secrets; never empty when the code is not 0. */
  problem: string;
};

/** Runs git in a folder, by its full path and without a shell. It never fails. */
export async function runGit(folder: string, args: string[], options: GitOptions = {}): Promise<GitResult> {
  const file = findGit();
  if (file === null) return { code: null, stdout: '', problem: 'git을 찾을 수 없다(PATH)' };
  const writes = writing.has(args[0] ?? '');
  const env = withGitSettings(nonInteractiveGitEnv(), options.settings ?? []);
  const { code, stdout, stderr, timedOut } = await runProgram({
    file,
    args,
    cwd: folder,
    env: withEnvironment(writes ? env : forReading(env), options.env ?? {}),
    timeoutMs: writes ? writingMs : readingMs,
    maxOutput: options.maxOutput ?? 8 * 1_048_576,
    signal: options.signal,
  });
  const ended = timedOut ? 'git이 제시간에 끝나지 않았다' : `git이 끝까지 실행되지 않았다(${code ?? '중단'})`;
  return { code, stdout, problem: code === 0 ? '' : redact(lastLines(stderr).trim()) || ended };
}

const longestProblem = 8_192;

/** Why it failed stands at the end; a server or a hook may have said megabytes before. */
const lastLines = (text: string) =>
  text.length > longestProblem ? text.slice(-longestProblem).replace(/^.*/, '') : text;

/** What git prints, trimmed. Fails with what it complains about, without secrets. */
export async function gitOutput(folder: string, args: string[], options?: GitOptions): Promise<string> {
  const { code, stdout, problem } = await runGit(folder, args, options);
  if (code !== 0) throw new Error(problem);
  return stdout.trim();
}

/** The tracked files that differ from the last commit. What has changed within a submodule is its own affair. */
export async function changedFiles(folder: string): Promise<string[]> {
  // Without the setting, git writes Korean names as numbers.
  const args = ['-c', 'core.quotePath=false', 'diff', '--name-only', '--ignore-submodules=dirty', 'HEAD'];
  // It tidies the index, which has a hook.
  const settings: GitSetting[] = [['core.hooksPath', '/dev/null'], ...(await ownFilters(folder))];
  const names = await gitOutput(folder, args, { settings });
  return names.split('\n').filter(Boolean);
}

/** Where the user's own settings stand. */
const usersScopes = new Set(['system', 'global', 'command']);

/**
 * Git compares a touched file as its filter would store it. The user's filters do that, such as git-lfs, and none that
 * the repository names: each of its settings for them gets the value that the user has given it, or none.
 */
async function ownFilters(folder: string): Promise<GitSetting[]> {
  const names = '^(filter|lfs\\.extension)\\.';
  const { code, stdout, problem } = await runGit(folder, [
    'config',
    '-z',
    '--show-scope',
    '--get-regexp',
    names,
  ]);
  // With 1 there are none.
  if (code !== 0 && code !== 1) throw new Error(problem);
  const own = new Map<string, string>();
  const foreign = new Set<string>();
  const parts = stdout.split('\0');
  for (let at = 0; at + 1 < parts.length; at += 2) {
    const [key = '', ...value] = parts[at + 1]!.split('\n');
    if (usersScopes.has(parts[at]!)) own.set(key, value.join('\n'));
    else foreign.add(key);
  }
  return [...foreign].map(key => [key, own.get(key) ?? '']);
}

const answerOf = async (folder: string, ...args: string[]) => {
  const { code, stdout } = await runGit(folder, args);
  return code === 0 ? stdout.trim() : '';
};

/** Empty when none is checked out. */
export async function currentBranch(folder: string): Promise<string> {
  const branch = await answerOf(folder, 'rev-parse', '--abbrev-ref', 'HEAD');
  return branch === 'HEAD' ? '' : branch;
}

/** Of "origin", or else of the first remote; empty when there is none. It may hold a password. */
export async function folderRemoteUrl(folder: string): Promise<string> {
  const origin = await answerOf(folder, 'remote', 'get-url', 'origin');
  if (origin) return origin;
  const [first] = (await answerOf(folder, 'remote')).split(/\s+/);
  return first ? answerOf(folder, 'remote', 'get-url', first) : '';
}

export const folderRemoteHost = async (folder: string) => remoteUrlHost(await folderRemoteUrl(folder));
export const folderProjectPath = async (folder: string) =>
  remoteUrlProjectPath(await folderRemoteUrl(folder));

/** The host, with its port unless that is one of ssh; empty for a folder on this machine. */
export function remoteUrlHost(url: string): string {
  const { authority } = partsOf(url.trim());
  const host = authority.slice(authority.lastIndexOf('@') + 1);
  return /^\s*ssh:\/\//.test(url) ? host.replace(/:.*$/, '') : host;
}

/** "group/name", or "group/sub/name"; empty when the address names no project. */
export function remoteUrlProjectPath(url: string): string {
  const path = (partsOf(url.trim()).rest ?? '').replace(/^\/+|\/+$/g, '').replace(/\.git$/, '');
  return path.includes('/') ? path : '';
}

/** What stands before and behind the first slash of an address, or the colon of the form user@host:path. */
function partsOf(url: string): { authority: string; rest: string | null } {
  const scheme = url.indexOf('://');
  if (scheme >= 0) {
    const place = url.slice(scheme + 3);
    const slash = place.indexOf('/');
    return {
      authority: place.split(/[/?#]/, 1)[0]!,
      rest: slash < 0 ? '' : place.slice(slash + 1).split(/[?#]/, 1)[0]!,
    };
  }
  const [, authority = '', rest = null] = /^([^/:]+):(.*)$/s.exec(url) ?? [];
  return { authority, rest };
}
