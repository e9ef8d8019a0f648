/*
 * Keeps a table of running shells by id and passes text, sizes and stops to the right one. A start
 * picks the launch command and folder, spawns the shell and wires its output and end to the
 * callbacks in the deps. The table decides who is still live: calls for an id that it does not
 * hold do nothing, and an exit is reported only while the same shell stands under its id.
 */
import { statSync } from 'node:fs';
import { powerShellLaunch, shellEnvironment } from '../../node/programs/powershell.ts';
import type { Log } from '../log.ts';
import { exitCodeOf, type PseudoTerminal, type SpawnTerminal, type TerminalSize } from './pseudo-terminal.ts';

const maxTerminals = 32;

export type ShellTerminalsDeps = {
  spawn: SpawnTerminal;
  env: NodeJS.ProcessEnv;
  homedir: string;
  log: Log;
  data(id: number, text: string): void;
  /** The shell ended by itself. */
  exit(id: number, code: number): void;
};

/** The user's own shells, one for each shell tab of the page, which chooses the ids. */
export class ShellTerminals {
  private readonly deps: ShellTerminalsDeps;
  private readonly live = new Map<number, PseudoTerminal>();

  constructor(deps: ShellTerminalsDeps) {
    this.deps = deps;
  }

  /** Does nothing for an id that is live, or when too many are. */
  start(id: number, { columns, rows }: TerminalSize, folder: string | null): void {
    // At 32 live shells a further start is dropped without an error. A stopped shell frees its
    // place at once, even if its process is still ending.
    if (this.live.has(id) || this.live.size >= maxTerminals) return;
    const { spawn, env, homedir, log, data, exit } = this.deps;
    const launch = shellLaunch(env, homedir);
    const cwd = folder !== null && isFolder(folder) ? folder : launch.cwd;
    const pty = spawn(launch.file, launch.args, { columns, rows, cwd, env: shellEnvironment(env) });
    this.live.set(id, pty);
    log('terminal start', { id, pid: pty.pid, columns, rows });
    pty.onData(text => data(id, text));
    pty.onExit(ended => {
      const code = exitCodeOf(ended);
      log('terminal exit', { id, code });
      // After a stop the id may be gone or already belong to a newer shell; a late exit must not
      // remove or report that one.
      if (this.live.get(id) !== pty) return;
      this.live.delete(id);
      exit(id, code);
    });
  }

  write(id: number, text: string): void {
    this.live.get(id)?.write(text);
  }

  resize(id: number, { columns, rows }: TerminalSize): void {
    this.attempt('terminal resize failed', () => this.live.get(id)?.resize(columns, rows));
  }

  /** The page is told nothing of a shell that it has stopped. */
  stop(id: number): void {
    const pty = this.live.get(id);
    // Removed before the kill, so that the exit handler finds no match and stays silent.
    this.live.delete(id);
    this.attempt('terminal kill failed', () => pty?.kill());
  }

  stopAll(): void {
    for (const id of [...this.live.keys()]) this.stop(id);
  }

  private attempt(failure: string, action: () => void) {
    try {
      action();
    } catch (error) {
      this.deps.log(failure, error);
    }
  }
}

function shellLaunch(env: NodeJS.ProcessEnv, home: string) {
  if (process.platform === 'win32') return powerShellLaunch(env, home);
  // An empty SHELL counts as unset, hence `||` and not `??`.
  return { file: env.SHELL || '/bin/sh', args: [], cwd: home };
}

function isFolder(path: string): boolean {
  // A missing path gives false. Other errors, such as a denied access, still throw and end the
  // start before anything is spawned.
  return statSync(path, { throwIfNoEntry: false })?.isDirectory() ?? false;
}
