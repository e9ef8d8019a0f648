import type { ChildProcess, SpawnOptions } from 'node:child_process';
import { afterAwake } from '../../node/awake.ts';
import { programText } from '../../node/text-encoding.ts';
import type { CommandOutcome } from '../../shared/messages/fields.ts';
import {
  type CommandDone,
  type CommandOrder,
  Containment,
  commandOutput,
  defaultStopGrace,
  failedToStart,
  type RunnerDeps,
  withMemoryNote,
} from './command.ts';
import { commandLaunch } from './launch.ts';

export type PipeRunnerDeps = RunnerDeps & {
  spawn(file: string, args: string[], options: SpawnOptions): ChildProcess;
};

type Run = {
  child: ChildProcess;
  job: Containment;
  why: CommandOutcome | null;
  /** Nothing ends it for want of time any more. */
  clearLimit?: () => void;
  end(outcome: CommandOutcome): void;
};

/** How long output may still come once the command has ended: what it has written is in the pipe by then. */
const drainMs = 200;
const cannotStart = 'could not start the shell';

/** Runs the commands of subagents, which nobody watches. */
export class PipeCommandRunner {
  private readonly deps: PipeRunnerDeps;
  private readonly running = new Map<string, Run>();

  constructor(deps: PipeRunnerDeps) {
    this.deps = deps;
  }

  run({ id, command, cwd, sandbox, timeoutMs }: CommandOrder, done: CommandDone): void {
    const { spawn, env, homedir, log } = this.deps;
    let child: ChildProcess;
    try {
      const launch = commandLaunch({ command }, env, homedir);
      child = spawn(launch.file, launch.args, {
        cwd,
        env: launch.env,
        stdio: ['ignore', 'pipe', 'pipe'],
        windowsHide: true,
        // Elsewhere than on Windows, the leader of its own group can be ended with all its children.
        detached: process.platform !== 'win32',
      });
    } catch (error) {
      done('', failedToStart(cannotStart, error), null);
      return;
    }
    const output = commandOutput();
    const streams = [child.stdout, child.stderr].filter(stream => stream !== null);
    const rest = streams.map(stream => {
      const textOf = programText();
      stream.on('data', chunk => output.add(textOf(chunk)));
      return () => output.add(textOf());
    });
    const job = new Containment('pipe', child.pid, sandbox, this.deps);
    log('pipe command start', { id, job: job.held, sandboxError: job.warning });

    const run: Run = {
      child,
      job,
      why: null,
      end: outcome => {
        if (!this.running.delete(id)) return;
        run.clearLimit?.();
        for (const finishText of rest) finishText();
        const text = withMemoryNote(output.text, job.memoryNote());
        job.release();
        // What still holds the pipes can write on, but reaches nobody.
        for (const stream of streams) stream.destroy();
        log('pipe command exit', { id, kind: outcome.kind });
        done(text, outcome, job.warning);
      },
    };
    this.running.set(id, run);
    run.clearLimit = afterAwake(timeoutMs, () => this.stopRunning(run, { kind: 'timedOut' }));
    child.on('error', error => run.end(failedToStart(cannotStart, error)));
    const ended = (code: number | null) =>
      run.end(run.why ?? (code === null ? { kind: 'cancelled' } : { kind: 'exited', code }));
    child.on('close', ended);
    // A program that it leaves running may hold the pipes for ever.
    child.on('exit', code => {
      // After a busy moment the timer comes before the output that waits: one more turn reads it.
      setTimeout(() => setImmediate(ended, code), drainMs);
    });
  }

  stop(id: string): void {
    const run = this.running.get(id);
    if (run) this.stopRunning(run, { kind: 'cancelled' });
  }

  stopAll(): void {
    for (const id of [...this.running.keys()]) this.stop(id);
  }

  private stopRunning(run: Run, outcome: CommandOutcome) {
    if (run.why) return;
    run.why = outcome;
    const { killTree, stopGraceMs = defaultStopGrace } = this.deps;
    const { pid, exitCode } = run.child;
    // Windows soon gives the number of an ended process to another one; elsewhere its group still has it.
    const runs = pid !== undefined && (exitCode === null || process.platform !== 'win32');
    run.clearLimit?.();
    void (runs ? killTree(pid, { members: () => run.job.members }) : Promise.resolve()).then(() => {
      // Something that left the tree may hold the pipes open.
      run.clearLimit = afterAwake(stopGraceMs, () => run.end(outcome));
    });
  }
}
