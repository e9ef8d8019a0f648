import { setTimeout as sleep } from 'node:timers/promises';
import type { Environment } from '../../../../node/programs/environment.ts';
import { linesOf, UnreadableOutput } from '../../../../node/programs/output.ts';
import { PipedProgram } from '../../../../node/programs/piped-program.ts';
import { WrapperError } from '../../errors.ts';
import { LineQueue } from './line-queue.ts';

const writeWaitMs = 10_000;
const graceMs = 1_000;
const keptErrorText = 4_096;
/** Logs between its records are no trouble; a program that writes nothing else has lost its way. */
const mostRubbish = 16 * 1024 * 1024;

export type CliLaunch = { path: string; args: string[]; env: Environment; folder: string };

/** A coding program at work. What it writes comes as lines, unless `onOutput` reads it in another way. */
export class CliProcess {
  readonly stdout = new LineQueue();
  /** Settles with its exit code; null when it was killed or could not be started. */
  readonly exited: Promise<number | null>;
  private readonly program: PipedProgram;
  private stallTimer: NodeJS.Timeout | undefined;
  private trouble = '';
  /** Why it was given up; what it says of that is no news. */
  private unreadable = '';

  constructor(
    { path, args, env, folder }: CliLaunch,
    onOutput?: (output: AsyncIterable<Buffer>) => Promise<void>,
  ) {
    this.program = new PipedProgram({ file: path, args, cwd: folder, env, verbatim: false });
    const reading = onOutput ? onOutput(this.program.output) : this.readLines();
    // Output that cannot be followed any further is as good as none.
    const giveUp = (error: unknown) => {
      if (error instanceof UnreadableOutput) this.unreadable = `${error.message}; the session was ended`;
      this.program.kill();
    };
    void reading.catch(giveUp).then(() => this.stdout.end());
    this.exited = this.program.ended.then(() => {
      clearTimeout(this.stallTimer);
      this.stdout.end();
      return this.program.exitCode;
    });
  }

  get running(): boolean {
    return this.program.running;
  }

  /** What was written last still waits until the program reads on. */
  get writing(): boolean {
    return this.stallTimer !== undefined;
  }

  /** Fails when there is no such program, or the system refuses to start it. */
  async started(): Promise<void> {
    if (this.program.pid !== null) return;
    await this.exited;
    throw new WrapperError(this.stderrText);
  }

  /** What it has said of its own end. */
  get stderrText(): string {
    if (this.unreadable) return this.unreadable;
    const { startError, errorOutput } = this.program;
    return [this.trouble, startError?.message ?? '', errorOutput.slice(-keptErrorText)]
      .map(text => text.trim())
      .filter(Boolean)
      .join('\n');
  }

  writeLine(text: string): void {
    this.write(`${text}\n`);
  }

  /** Ends a program that stops reading. */
  write(data: string | Uint8Array): void {
    if (!this.program.listening) throw new WrapperError('the CLI is not running');
    const taken = this.program.write(data);
    if (this.program.backedUp) this.stallTimer ??= setTimeout(() => this.stall(), writeWaitMs).unref();
    const look = () => {
      if (this.program.backedUp) return;
      clearTimeout(this.stallTimer);
      this.stallTimer = undefined;
    };
    taken.then(look, () => {});
  }

  closeInput(lastWords = ''): void {
    this.program.closeInput(lastWords);
  }

  /** Asks it to end, and kills what is left of it after a moment. Settles when nothing is. */
  async stop(): Promise<void> {
    clearTimeout(this.stallTimer);
    const { pid, running } = this.program;
    if (pid !== null && running && process.platform !== 'win32') {
      try {
        process.kill(-pid, 'SIGTERM');
      } catch {
        // It has just ended by itself.
      }
    }
    await this.program.close(graceMs);
    // What it had started may have outlived it.
    this.program.kill();
  }

  /** Waits for its end, but not long. */
  async settled(ms = 2_000): Promise<void> {
    await Promise.race([this.exited, sleep(ms, undefined, { ref: false })]);
  }

  private stall(): void {
    const seconds = Math.round(writeWaitMs / 1_000);
    this.trouble = `the CLI did not read its input for ${seconds}s; the session was ended`;
    void this.stop();
  }

  private async readLines(): Promise<void> {
    let rubbish = 0;
    for await (const line of linesOf(this.program.output)) {
      rubbish = line.startsWith('{') ? 0 : rubbish + line.length + 1;
      if (rubbish > mostRubbish) {
        throw new UnreadableOutput('the CLI writes without end what is no answer');
      }
      this.stdout.push(line);
      await this.stdout.room();
    }
  }
}

export type CliRunOptions = { input?: string; timeoutMs: number; signal?: AbortSignal };
export type CliRunResult = {
  /** Null after a time-out, or when there was none. */
  code: number | null;
  output: string;
  stderr: string;
  timedOut: boolean;
};

const mostOutput = 16 * 1024 * 1024;

/** Runs a program to its end. An abort ends it like a time-out; the caller looks at his signal. */
export async function runCliOnce(launch: CliLaunch, options: CliRunOptions): Promise<CliRunResult> {
  const { input, timeoutMs, signal } = options;
  let output = '';
  let timedOut = false;
  const proc = new CliProcess(launch, async pieces => {
    const decoder = new TextDecoder();
    for await (const piece of pieces) {
      output += decoder.decode(piece, { stream: true });
      if (output.length > mostOutput) throw new Error('more output than an answer can have');
    }
  });
  proc.closeInput(input);
  const stop = () => void proc.stop();
  const timer = setTimeout(() => {
    timedOut = true;
    stop();
  }, timeoutMs);
  if (signal?.aborted) stop();
  signal?.addEventListener('abort', stop, { once: true });
  try {
    const code = await proc.exited;
    return { code: timedOut ? null : code, output, stderr: proc.stderrText, timedOut };
  } finally {
    clearTimeout(timer);
    signal?.removeEventListener('abort', stop);
  }
}
