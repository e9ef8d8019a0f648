import { spawn } from 'node:child_process';
import type { Socket } from 'node:net';
import { killProcessTree } from './process-tree.ts';

/** How long output may still come once the program has ended: what it has written is in the pipe by then. */
const drainMs = 200;
/** How long a program may take to end once it was killed. */
const killMs = 2_000;

export type PipedProgram = {
  file: string;
  args: string[];
  cwd: string;
  env: NodeJS.ProcessEnv;
  /** The program's whole standard input. */
  input: string;
  timeoutMs: number;
  signal: AbortSignal;
  onOutput: (text: string) => void;
  onErrorOutput: (text: string) => void;
};

export type ProgramEnd = {
  code: number | null;
  signal: string | null;
  /** Why it was ended from here; null when it ended by itself. */
  stopped: 'timedOut' | 'cancelled' | null;
};

/**
 * Runs a program without a window, its output decoded as it comes. Time-out and signal end everything it has
 * started; a program it leaves running in the background is not waited for. Fails when it cannot be started.
 */
export async function runPiped(program: PipedProgram): Promise<ProgramEnd> {
  const { file, args, cwd, env, input, timeoutMs, signal } = program;
  if (signal.aborted) return { code: null, signal: null, stopped: 'cancelled' };
  // Elsewhere than on Windows, the leader of its own process group can be ended with all its children.
  const detached = process.platform !== 'win32';
  const child = spawn(file, args, { cwd, env, detached, windowsHide: true });

  let ended = false;
  const receive = (stream: typeof child.stdout, receiver: (text: string) => void) => {
    stream.setEncoding('utf8').on('data', text => {
      if (!ended) receiver(text);
    });
  };
  receive(child.stdout, program.onOutput);
  receive(child.stderr, program.onErrorOutput);
  // A program that does not read its input breaks the pipe.
  child.stdin.on('error', () => {});
  child.stdin.end(input);

  let stopped: ProgramEnd['stopped'] = null;
  let timer: NodeJS.Timeout | undefined;
  const after = (ms: number, action: () => void) => {
    clearTimeout(timer);
    timer = setTimeout(action, ms);
  };
  const stoppable = new AbortController();
  try {
    await new Promise<void>((resolve, reject) => {
      const stop = (reason: 'timedOut' | 'cancelled') => {
        stoppable.abort();
        stopped = reason;
        if (child.pid !== undefined) killProcessTree(child.pid);
        after(killMs, resolve);
      };
      after(timeoutMs, () => stop('timedOut'));
      signal.addEventListener('abort', () => stop('cancelled'), { once: true, signal: stoppable.signal });
      child.on('error', reject);
      child.on('close', () => resolve());
      child.on('exit', () => {
        stoppable.abort();
        // After a busy moment the timer comes before the output that waits: one more turn reads it.
        after(drainMs, () => setImmediate(resolve));
      });
    });
  } finally {
    clearTimeout(timer);
    stoppable.abort();
    ended = true;
  }
  // Whatever still holds the pipes can write on, but no longer keeps this process alive.
  for (const stream of [child.stdout, child.stderr]) (stream as Socket).unref();
  child.unref();
  return { code: child.exitCode, signal: child.signalCode, stopped };
}
