import { homedir } from 'node:os';
import { hardenedGitEnv } from '../../../node/programs/git-env.ts';
import { runPiped } from '../../../node/programs/piped-program.ts';
import {
  powerShellLaunch,
  shellEnvironment,
  stdinCommandPrelude,
} from '../../../node/programs/powershell.ts';
import type { CommandOutcome } from '../../../shared/messages/fields.ts';
import { type PlatformKind, platformKind } from '../../../shared/paths.ts';
import { OutputFeed } from '../../../shared/text/output-feed.ts';
import type { ShellRunner, ShellRunRequest, TerminalCommandResult } from '../types.ts';
import { ErrorOutput } from './clixml.ts';
import { maxShellOutput } from './shell-output.ts';

/** Room for every character that is shown, however many bytes it takes. */
const maxOutputBytes = 4 * maxShellOutput + 4;

export type ShellLaunch = { file: string; args: string[]; input: string };

export type LocalShellOptions = {
  platform?: PlatformKind;
  launch?: (command: string) => ShellLaunch;
  env?: NodeJS.ProcessEnv;
};

/** Runs commands as children of this program, where the host offers no runner of its own. */
export function powerShellRunner(options: LocalShellOptions = {}): ShellRunner {
  const { platform = platformKind(), env = process.env } = options;
  const launch = options.launch ?? (platform === 'win32' ? windowsLaunch(env) : posixLaunch);
  return { interactive: false, run: request => run(launch(request.command), env, request) };
}

const posixLaunch = (command: string): ShellLaunch => ({ file: '/bin/sh', args: ['-c', command], input: '' });

const windowsLaunch = (env: NodeJS.ProcessEnv) => (command: string) => ({
  file: powerShellLaunch(env, homedir()).file,
  args: ['-NoLogo', '-NoProfile', '-NonInteractive', '-Command', stdinCommandPrelude],
  input: command,
});

async function run(
  launch: ShellLaunch,
  env: NodeJS.ProcessEnv,
  { cwd, timeoutMs, signal, onOutput }: ShellRunRequest,
): Promise<TerminalCommandResult> {
  const output = new LimitedOutput();
  const feed = onOutput && new OutputFeed(onOutput);
  const errors = new ErrorOutput();
  const receive = (text: string) => {
    output.add(text);
    feed?.add(text);
  };
  try {
    const end = await runPiped({
      ...launch,
      cwd,
      env: hardenedGitEnv(shellEnvironment(env)),
      timeoutMs,
      signal,
      onOutput: receive,
      onErrorOutput: text => receive(errors.add(text)),
    });
    output.add(errors.rest());
    return { output: output.text, truncated: output.truncated, outcome: outcomeOf(end) };
  } catch (error) {
    const message = `could not start the shell: ${(error as Error).message}`;
    return { output: '', outcome: { kind: 'failedToStart', message } };
  } finally {
    feed?.stop();
  }
}

function outcomeOf({ stopped, code, signal }: Awaited<ReturnType<typeof runPiped>>): CommandOutcome {
  if (stopped) return { kind: stopped };
  if (code !== null) return { kind: 'exited', code };
  return { kind: 'failedToStart', message: `ended by signal ${signal ?? 'unknown'}` };
}

/** Keeps the beginning of an output; what comes once the limit is reached is lost. */
class LimitedOutput {
  text = '';
  truncated = false;
  private bytes = 0;

  add(chunk: string) {
    if (chunk === '') return;
    if (this.bytes >= maxOutputBytes) {
      this.truncated = true;
      return;
    }
    this.text += chunk;
    this.bytes += Buffer.byteLength(chunk);
  }
}
