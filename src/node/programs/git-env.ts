import { randomUUID } from 'node:crypto';
import { type Environment, environmentWithout, envValueAnyCase, withEnvironment } from './environment.ts';

export type GitSetting = readonly [key: string, value: string];

/** Keep a repository from running commands of its own choice, and git from waiting in a pager. */
const gitOverrides: GitSetting[] = [
  ['safe.bareRepository', 'explicit'],
  ['core.fsmonitor', 'false'],
  ['core.pager', 'cat'],
];

/** The environment for a git that does what the user or the agent asks for, or for a shell that may start one. */
export function hardenedGitEnv(env: NodeJS.ProcessEnv): Environment {
  return { ...withGitSettings(environmentWithout(env, /^GIT_PAGER$/i), gitOverrides), GIT_PAGER: 'cat' };
}

/** Settings that hold before those of every file. */
export function withGitSettings(env: NodeJS.ProcessEnv, settings: GitSetting[]): Environment {
  const given = envValueAnyCase(env, 'GIT_CONFIG_COUNT')?.trim() ?? '';
  const count = /^\d+$/.test(given) ? Number(given) : 0;
  const changed = environmentWithout(env, /^GIT_CONFIG_COUNT$/i);
  for (const [index, [key, value]] of settings.entries()) {
    changed[`GIT_CONFIG_KEY_${count + index}`] = key;
    changed[`GIT_CONFIG_VALUE_${count + index}`] = value;
  }
  changed.GIT_CONFIG_COUNT = String(count + settings.length);
  return changed;
}

/**
 * Changes such an environment for a git that is only asked about a repository, which may be a stranger's: it would
 * fetch what is missing there, with programs that the repository names.
 */
export const forReading = (env: Environment): Environment =>
  withEnvironment(env, {
    GIT_NO_LAZY_FETCH: '1',
    // An older git knows only this. A repository could name a program for whatever is allowed, if it could guess it.
    GIT_ALLOW_PROTOCOL: randomUUID(),
  });
