import type { EventEmitter } from 'node:events';
import { readSync, writeSync } from 'node:fs';
import { createRequire } from 'node:module';
import type { IPty } from '@lydell/node-pty';
import { killInConsole } from '../../node/programs/process-tree.ts';
import { pagePace } from './page-pace.ts';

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

/** The nearest size that a terminal takes. */
export function terminalSize(columns: number, rows: number): TerminalSize {
  return { columns: Math.min(Math.floor(columns), 1_000), rows: Math.min(Math.floor(rows), 500) };
}

/** Five megabytes a second: far more than anybody can read. */
const burst = 131_072;
const restMs = 25;

const load = createRequire(__filename);

/** On Windows, the console's own pseudo-terminal. */
export const spawnTerminal: SpawnTerminal = (file, args, { columns, rows, cwd, env }) => {
  const { spawn } = load('@lydell/node-pty') as typeof import('@lydell/node-pty');
  const terminal = spawn(file, args, { name: 'xterm-256color', cols: columns, rows, cwd, env });
  holdBack(terminal);
  if (process.platform === 'win32') return windowsTerminal(terminal);
  typeWithoutWaiting(terminal);
  readToTheEnd(terminal);
  return terminal;
};

/** What the library has no public name for, elsewhere than on Windows. */
type UnixTerminal = {
  fd: number;
  _socket: EventEmitter & {
    destroyed: boolean;
    _handle: { readStart(): void; readStop(): void } | null;
  };
};

/** A program that writes without end waits now and then. Otherwise its output piles up before the page. */
function holdBack(terminal: IPty) {
  const { _socket: socket } = terminal as unknown as UnixTerminal;
  const onWindows = process.platform === 'win32';
  // A paused terminal of Unix reads on, and loses what it has read when the program ends.
  const stop = () => (onWindows ? terminal.pause() : socket._handle?.readStop());
  const goOn = () => (onWindows ? terminal.resume() : socket._handle?.readStart());
  let received = 0;
  terminal.onData(data => {
    const full = received >= burst;
    received += data.length;
    pagePace.wrote(data.length);
    if (full || received < burst) return;
    stop();
    setTimeout(() => {
      pagePace.ready(() => {
        received = 0;
        goOn();
      });
    }, restMs);
  });
}

/**
 * Elsewhere than on Windows, the library would hold up this whole program until the one in the terminal has read
 * what was typed or pasted.
 */
function typeWithoutWaiting(terminal: IPty) {
  const { fd, _socket: socket } = terminal as unknown as UnixTerminal;
  let unread = Buffer.alloc(0);
  const type = () => {
    try {
      // The number of a closed file may soon be that of another one.
      while (unread.length > 0 && !socket.destroyed) unread = unread.subarray(writeSync(fd, unread));
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code === 'EAGAIN') setTimeout(type, 10);
      else unread = Buffer.alloc(0);
    }
  };
  terminal.write = text => {
    const idle = unread.length === 0;
    unread = Buffer.concat([unread, Buffer.from(text)]);
    if (idle) type();
  };
}

/** The library takes the end of the program for the end of its output, some of which may still wait in the system. */
function readToTheEnd(terminal: IPty) {
  const { fd, _socket: socket } = terminal as unknown as UnixTerminal;
  socket.on('end', () => {
    const rest: Buffer[] = [];
    try {
      for (;;) {
        const chunk = Buffer.alloc(65_536);
        const length = readSync(fd, chunk);
        if (length === 0) break;
        rest.push(chunk.subarray(0, length));
      }
    } catch {
      // An error is how a terminal says that nothing is left.
    }
    // A character that was cut in two has been shown as a broken one already.
    const text = Buffer.concat(rest)
      .toString()
      .replace(/^\ufffd+/, '');
    if (text !== '') socket.emit('data', text);
  });
}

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
      if (pty.pid !== undefined) killInConsole(pty.pid);
      free();
    },
  };
  return pty;
}

/** As shells count it: a program ended by a signal has no exit code of its own. */
export const exitCodeOf = ({ exitCode, signal }: { exitCode: number; signal?: number }) =>
  signal ? 128 + signal : exitCode;
