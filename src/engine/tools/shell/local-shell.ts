/*
 * Starts one shell process per request and turns whatever happens to it into a result with an
 * outcome. The launch function decides the program, its arguments and its input; run then passes
 * text from both output streams through one receiver, which keeps it for the result and feeds it
 * to the caller while the command goes on. Error output is decoded before it gets there.
 */
import { homedir } from 'node:os';
import { hardenedGitEnv } from '../../../node/programs/git-env.ts';
import { runPiped } from '../../../node/programs/piped-program.ts';
import {
  powerShellLaunch,
  shellEnvironment,
  stdinCommandPrelude,
} from '../../../node/programs/powershell.ts';
import { type CommandOutcome, maxCommandRaw } from '../../../shared/messages/fields.ts';
import { type PlatformKind, platformKind } from '../../../shared/paths.ts';
import { OutputEnds } from '../../../shared/text/output-ends.ts';
import { OutputFeed } from '../../../shared/text/output-feed.ts';
import type { ShellRunner, ShellRunRequest, TerminalCommandResult } from '../types.ts';
import { ErrorOutput } from './clixml.ts';

export type ShellLaunch = { file: string; args: string[]; input: string };

export type LocalShellOptions = {
  platform?: PlatformKind;
  launch?: (command: string) => ShellLaunch;
  env?: NodeJS.ProcessEnv;
};

/** Runs commands as children of this program, where the host offers no runner of its own. */
export function powerShellRunner(options: LocalShellOptions = {}): ShellRunner {
  // A launch given by the caller wins over the choice by platform.
  const { platform = platformKind(), env = process.env } = options;
  const launch = options.launch ?? (platform === 'win32' ? windowsLaunch(env) : posixLaunch);
  return { interactive: false, run: request => run(launch(request.command), env, request) };
}

const posixLaunch = (command: string): ShellLaunch => ({ file: '/bin/sh', args: ['-c', command], input: '' });

/**
 * The command goes in through standard input, while the arguments stay the same for every command;
 * so its quotes need no escaping for a command line.
 */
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
  const output = new OutputEnds(maxCommandRaw);
  const feed = onOutput && new OutputFeed(onOutput);
  const errors = new ErrorOutput();
  // Both streams share this receiver, so their texts are joined in the order in which they arrive.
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
      // The decoder may hold back the start of a text until it knows whether it is serialised, and
      // then adds an empty string here.
      onErrorOutput: text => receive(errors.add(text)),
    });
    // What is still held back at the end must be fetched, or a short error such as a lone # would
    // be lost. It goes to the result but not to the feed.
    output.add(errors.rest());
    return { output: output.text, outcome: outcomeOf(end) };
  } catch (error) {
    // A start that fails must not throw, as callers rely on getting an outcome. Output received
    // before the error is dropped.
    const message = `could not start the shell: ${(error as Error).message}`;
    return { output: '', outcome: { kind: 'failedToStart', message } };
  } finally {
    feed?.stop();
  }
}

/**
 * The order matters: a command stopped by time-out or cancellation may also carry a code or a
 * signal, and stopped must win. Without a code the process was ended by a signal, which is told as
 * a failure and not as an exit.
 */
function outcomeOf({ stopped, code, signal }: Awaited<ReturnType<typeof runPiped>>): CommandOutcome {
  if (stopped) return { kind: stopped };
  if (code !== null) return { kind: 'exited', code };
  return { kind: 'failedToStart', message: `ended by signal ${signal ?? 'unknown'}` };
}
