import { type Environment, withEnvironment } from '../../node/programs/environment.ts';
import { type GitSetting, hardenedGitEnv, withGitSettings } from '../../node/programs/git-env.ts';
import {
  commandVariable,
  envCommandPrelude,
  powerShellLaunch,
  shellEnvironment,
} from '../../node/programs/powershell.ts';

export type Launch = { file: string; args: string[]; env: Environment };

/** Nobody turns the pages of a pager for the agent. */
const plainOutput = { PAGER: 'cat', GIT_PAGER: 'cat', MANPAGER: 'cat', LESS: '-FRX', TERM: 'xterm-256color' };

/** Else git names every Korean file in numbers. */
const plainNames: GitSetting = ['core.quotePath', 'false'];

const withPlainOutput = (env: NodeJS.ProcessEnv, more: Environment = {}) =>
  withEnvironment(withGitSettings(hardenedGitEnv(shellEnvironment(env)), [plainNames]), {
    ...plainOutput,
    ...more,
  });

/** The command travels in the environment: the command line is too short for it. */
export function powerShellCommand(command: string, env: NodeJS.ProcessEnv, home: string): Launch {
  return {
    file: powerShellLaunch(env, home).file,
    args: ['-NoLogo', '-NoProfile', '-Command', envCommandPrelude],
    env: withPlainOutput(env, { [commandVariable]: command }),
  };
}

/** How this system runs a command of the agent. */
export function commandLaunch(
  command: string,
  env: NodeJS.ProcessEnv,
  home: string,
  platform: NodeJS.Platform = process.platform,
): Launch {
  if (platform === 'win32') return powerShellCommand(command, env, home);
  return { file: '/bin/sh', args: ['-c', command], env: withPlainOutput(env) };
}
