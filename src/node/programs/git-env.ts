import { type Environment, environmentWithout, envValueAnyCase } from './environment.ts';

/** Keep a repository from running commands of its own choice, and git from waiting in a pager. */
const gitOverrides = [
  ['safe.bareRepository', 'explicit'],
  ['core.fsmonitor', 'false'],
  ['core.pager', 'cat'],
] as const;

/** The environment for a git process, or for a shell that may start one. */
export function hardenedGitEnv(env: NodeJS.ProcessEnv): Environment {
  const given = envValueAnyCase(env, 'GIT_CONFIG_COUNT')?.trim() ?? '';
  const count = /^\d+$/.test(given) ? Number(given) : 0;
  const hardened = environmentWithout(env, /^(?:GIT_CONFIG_COUNT|GIT_PAGER)$/i);
  for (const [index, [key, value]] of gitOverrides.entries()) {
    hardened[`GIT_CONFIG_KEY_${count + index}`] = key;
    hardened[`GIT_CONFIG_VALUE_${count + index}`] = value;
  }
  hardened.GIT_CONFIG_COUNT = String(count + gitOverrides.length);
  hardened.GIT_PAGER = 'cat';
  return hardened;
}
