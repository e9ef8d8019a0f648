import { createRequire } from 'node:module';

export type PseudoTerminal = {
  readonly pid: number;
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
  return spawn(file, args, { name: 'xterm-256color', cols: columns, rows, cwd, env });
};

/** As shells count it: a program ended by a signal has no exit code of its own. */
export const exitCodeOf = ({ exitCode, signal }: { exitCode: number; signal?: number }) =>
  signal ? 128 + signal : exitCode;
