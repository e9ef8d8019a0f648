import { createRequire } from 'node:module';
import type { IPty } from '@lydell/node-pty';
import { killProcessTree } from '../../node/process-tree.ts';

export type PseudoTerminal = {
  /** Absent on Windows once the program has ended: the number may soon be that of another one. */
  readonly pid: number | undefined;
  onData(listener: (data: string) => void): unknown;
  /** After the last output. */
  onExit(listener: (exit: { exitCode: number; signal?: number }) => void): unknown;
  write(text: string): void;
  resize(columns: number, rows: number): void;
  kill(): void;
};

export type TerminalSize = { columns: number; rows: number };
export type TerminalOptions = TerminalSize & { cwd: string; env: NodeJS.ProcessEnv };
export type SpawnTerminal = (file: string, args: string[], options: TerminalOptions) => PseudoTerminal;

const load = createRequire(__filename);

/** On Windows, the console's own pseudo-terminal. */
export const spawnTerminal: SpawnTerminal = (file, args, { columns, rows, cwd, env }) => {
  const { spawn } = load('@lydell/node-pty') as typeof import('@lydell/node-pty');
  const terminal = spawn(file, args, { name: 'xterm-256color', cols: columns, rows, cwd, env });
  return process.platform === 'win32' ? windowsTerminal(terminal) : terminal;
};

/** What the library has no public name for. */
type ConsoleAgent = {
  readonly exitCode: number | undefined;
  readonly inSocket: { destroy(): void };
  kill(): void;
  _getConsoleProcessList(): Promise<number[]>;
};

/**
 * The library keeps a console, the thread that reads it and its pipes until it is told to kill the terminal, even
 * when the program in it has long ended. And before it kills, it starts this very program again to list what runs
 * in the console: in Electron that would be a second application.
 */
function windowsTerminal(terminal: IPty): PseudoTerminal {
  const agent = (terminal as unknown as { _agent: ConsoleAgent })._agent;
  agent._getConsoleProcessList = async () => [];
  let open = true;
  const free = () => {
    open = false;
    agent.kill();
    agent.inSocket.destroy();
  };
  terminal.onExit(() => {
    if (open) free();
  });
  const pty: PseudoTerminal = {
    get pid() {
      return agent.exitCode === undefined ? terminal.pid : undefined;
    },
    onData: listener => terminal.onData(listener),
    onExit: listener => terminal.onExit(listener),
    write: text => {
      if (open) terminal.write(text);
    },
    resize: (columns, rows) => {
      if (open) terminal.resize(columns, rows);
    },
    kill: () => {
      if (!open) return;
      // Older versions of Windows wait for the programs in a console before they close it.
      if (pty.pid !== undefined) killProcessTree(pty.pid);
      free();
    },
  };
  return pty;
}

/** As shells count it: a program ended by a signal has no exit code of its own. */
export const exitCodeOf = ({ exitCode, signal }: { exitCode: number; signal?: number }) =>
  signal ? 128 + signal : exitCode;
