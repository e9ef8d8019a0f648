import { type Environment, environmentWithout, withEnvironment } from '../../node/programs/environment.ts';
import { type GitSetting, hardenedGitEnv, withGitSettings } from '../../node/programs/git-env.ts';
import {
  commandVariable,
  envCommandPrelude,
  powerShellLaunch,
  shellEnvironment,
} from '../../node/programs/powershell.ts';
import type { CommandOrder } from './command.ts';

export type Launch = { file: string; args: string[]; env: Environment };

/**
 * Nobody turns the pages of a pager for the agent. Most users of Windows have no `cat`: tools that would start it
 * there, and lose what they show, have an empty variable of their own.
 */
const plainOutput = {
  PAGER: 'cat',
  GIT_PAGER: 'cat',
  MANPAGER: 'cat',
  AWS_PAGER: '',
  PSQL_PAGER: '',
  LESS: '-FRX',
  TERM: 'xterm-256color',
};

/** Else git names every Korean file in numbers. */
const plainNames: GitSetting = ['core.quotePath', 'false'];

/** Tools that see a terminal go on for somebody who looks at it, until he ends them. Nobody does. */
const unattended = {
  AI_AGENT: '1',
  GIT_MERGE_AUTOEDIT: 'no',
  NG_FORCE_TTY: '0',
  NX_TUI: 'false',
  PLAYWRIGHT_HTML_OPEN: 'never',
  TURBO_UI: 'false',
};

/**
 * Nobody sees the editor that git would open. It takes its own messages as they are, without the hints below them:
 * some users have told it to keep those. `rebase -i` wants a GIT_SEQUENCE_EDITOR or GIT_EDITOR from the command.
 */
const noEditor: GitSetting[] = [
  ['core.editor', ':'],
  ['commit.status', 'false'],
  ['sequence.editor', `eval "\${GIT_EDITOR:-false}" '"$@"' #`],
];

type Command = Pick<CommandOrder, 'command' | 'userShell'>;

function environmentFor({ userShell }: Command, env: NodeJS.ProcessEnv): Environment {
  const git = withGitSettings(hardenedGitEnv(shellEnvironment(env)), [plainNames]);
  const plain = withEnvironment(git, plainOutput);
  if (userShell) return plain;
  const own = environmentWithout(plain, /^GIT_(?:SEQUENCE_)?EDITOR$/i);
  return withEnvironment(withGitSettings(own, noEditor), unattended);
}

/** The command travels in the environment: the command line is too short for it. */
export function powerShellCommand(order: Command, env: NodeJS.ProcessEnv, home: string): Launch {
  return {
    file: powerShellLaunch(env, home).file,
    args: ['-NoLogo', '-NoProfile', '-Command', envCommandPrelude],
    env: withEnvironment(environmentFor(order, env), {
      // Python's help hands over a file, for which no `cat` is needed.
      MANPAGER: 'type',
      [commandVariable]: order.command,
    }),
  };
}

/** How this system runs a command of the agent, or the user's own. */
export function commandLaunch(
  order: Command,
  env: NodeJS.ProcessEnv,
  home: string,
  platform: NodeJS.Platform = process.platform,
): Launch {
  if (platform === 'win32') return powerShellCommand(order, env, home);
  return { file: '/bin/sh', args: ['-c', order.command], env: environmentFor(order, env) };
}
