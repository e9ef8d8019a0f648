import { type ChildProcess, spawn } from 'node:child_process';
import type { Socket } from 'node:net';
import { Readable } from 'node:stream';
import { setImmediate as nextTurn, setTimeout as sleep } from 'node:timers/promises';
import { afterAwake } from '../awake.ts';
import { programText } from '../text-encoding.ts';
import type { LaunchSpec } from './launch-spec.ts';
import { killProcessTree } from './process-tree.ts';

const keptErrorOutput = 8_192;
/** How long output may still come once the program has ended: what it has written is in the pipe by then. */
const drainMs = 200;
const closeMs = 2_000;
/** How long a program may take to end once it was killed. */
const killMs = 1_000;

/** A program without a window that is spoken to over its pipes. Whatever fails, it is one that has ended. */
export class PipedProgram {
  /** For `linesOf` and `framesOf`. What nobody reads keeps the program waiting. */
  readonly output: Readable;
  /** Settles when it has ended and its last words are in, or soon after it was killed. */
  readonly ended: Promise<void>;
  /** Why it could not be started. */
  startError: Error | null = null;
  /** The last of what it has written to its error output. */
  errorOutput = '';
  private readonly child: ChildProcess | null;
  /** It has ended, and nothing holds its pipes any more. */
  private readonly closed: Promise<void>;
  private closing: Promise<void> | null = null;
  private giveUp = () => {};

  constructor(launch: LaunchSpec, onErrorOutput: (text: string) => void = () => {}) {
    this.child = this.start(launch);
    const { child } = this;
    this.output = child?.stdout ?? Readable.from([]);
    readText(child?.stderr, text => {
      this.errorOutput = (this.errorOutput + text).slice(-keptErrorOutput);
      onErrorOutput(text);
    });
    // Whoever writes hears of it.
    child?.stdin?.on('error', () => {});
    this.closed = new Promise(resolve => {
      if (!child) resolve();
      child?.on('close', () => resolve());
      child?.on('error', error => {
        this.startError = error;
        resolve();
      });
    });
    this.ended = this.waitForEnd();
  }

  /** Null for one that could not be started. */
  get pid(): number | null {
    return this.child?.pid ?? null;
  }

  get running(): boolean {
    return this.pid !== null && this.exitCode === null && this.exitSignal === null;
  }

  get exitCode(): number | null {
    return this.child?.exitCode ?? null;
  }

  get exitSignal(): string | null {
    return this.child?.signalCode ?? null;
  }

  /** False once its input was closed, from either side. */
  get listening(): boolean {
    return this.running && this.child?.stdin?.writable === true;
  }

  /** What was written last still waits until the program reads on. */
  get backedUp(): boolean {
    return this.child?.stdin?.writableNeedDrain ?? false;
  }

  /** Settles when the program's side has taken it. */
  write(data: string | Uint8Array): Promise<void> {
    return new Promise((resolve, reject) => {
      const done = (error?: Error | null) => (error ? reject(error) : resolve());
      if (this.child?.stdin) this.child.stdin.write(data, done);
      else done(new Error('the program does not run'));
    });
  }

  closeInput(lastWords = ''): void {
    this.child?.stdin?.end(lastWords);
  }

  /** Lets it end by itself; after the grace what is left of it is killed. */
  close(graceMs = closeMs): Promise<void> {
    this.closing ??= this.shutDown(graceMs);
    return this.closing;
  }

  /** Ends it and everything it has started. */
  kill(): void {
    // On Windows the number of a program that has ended may be another's by now.
    if (this.pid === null || (!this.running && process.platform === 'win32')) return;
    void killProcessTree(this.pid).then(() => setTimeout(() => this.giveUp(), killMs).unref());
  }

  private start({ file, args, cwd, env, verbatim }: LaunchSpec): ChildProcess | null {
    // Elsewhere than on Windows, the leader of its own process group can be ended with all its children.
    const detached = process.platform !== 'win32';
    try {
      return spawn(file, args, { cwd, env, detached, windowsHide: true, windowsVerbatimArguments: verbatim });
    } catch (error) {
      this.startError = error as Error;
      return null;
    }
  }

  private async waitForEnd(): Promise<void> {
    const { child } = this;
    await new Promise<void>(resolve => {
      this.giveUp = resolve;
      void this.closed.then(resolve);
      child?.on('exit', async () => {
        await pause(drainMs);
        // After a busy moment the timer comes before the output that waits: one more turn reads it.
        await nextTurn();
        resolve();
      });
    });
    // Whatever still holds the pipes can write on, but no longer keeps this process alive.
    for (const stream of [child?.stdout, child?.stderr]) (stream as Socket | undefined)?.unref();
    child?.unref();
  }

  private async shutDown(graceMs: number): Promise<void> {
    this.closeInput();
    const isClosed = this.closed.then(() => true);
    if (await Promise.race([isClosed, pause(graceMs)])) return;
    this.kill();
    await Promise.race([isClosed, pause(killMs)]);
  }
}

function readText(output: Readable | null | undefined, receive: (text: string) => void): void {
  const textOf = programText();
  const pass = (bytes?: Buffer) => {
    const text = textOf(bytes);
    if (text !== '') receive(text);
  };
  output?.on('data', pass).on('end', () => pass());
}

const pause = (ms: number) => sleep(ms, false, { ref: false });

export type PipedRun = Omit<LaunchSpec, 'verbatim'> & {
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
 * Runs a program to its end, its output decoded as it comes. Time-out and signal end everything it has started;
 * a program it leaves running in the background is not waited for. Fails when it cannot be started.
 */
export async function runPiped(run: PipedRun): Promise<ProgramEnd> {
  const { input, timeoutMs, signal } = run;
  if (signal.aborted) return { code: null, signal: null, stopped: 'cancelled' };
  let ended = false;
  const unlessEnded = (receive: (text: string) => void) => (text: string) => {
    if (!ended) receive(text);
  };
  const program = new PipedProgram({ ...run, verbatim: false }, unlessEnded(run.onErrorOutput));
  readText(program.output, unlessEnded(run.onOutput));
  program.closeInput(input);

  let stopped: ProgramEnd['stopped'] = null;
  const stop = (reason: 'timedOut' | 'cancelled') => {
    if (!program.running) return;
    stopped ??= reason;
    program.kill();
  };
  const cancel = () => stop('cancelled');
  const clearLimit = afterAwake(timeoutMs, () => stop('timedOut'));
  signal.addEventListener('abort', cancel);
  await program.ended;
  ended = true;
  clearLimit();
  signal.removeEventListener('abort', cancel);
  if (program.startError) throw program.startError;
  return { code: program.exitCode, signal: program.exitSignal, stopped };
}
