import { type ChildProcess, fork } from 'node:child_process';
import { createInterface } from 'node:readline';
import type { Log } from '../../log.ts';
import type { ShellChild } from '../shell.ts';

/** The programs of ours that run beside the host. */
export class Children {
  private readonly running = new Set<ChildProcess>();
  private readonly log: Log;

  constructor(log: Log) {
    this.log = log;
  }

  fork(program: string, serviceName: string): ShellChild {
    const child = fork(program, [], {
      serialization: 'advanced',
      // Ctrl+C in a terminal is for the host, which ends its children in order.
      detached: process.platform !== 'win32',
      execArgv: [`--title=${serviceName}`],
      stdio: ['ignore', 'ignore', 'pipe', 'ipc'],
    });
    this.running.add(child);
    child.on('exit', () => this.running.delete(child));
    child.on('error', error => this.log(`${serviceName} failed`, error));
    createInterface({ input: child.stderr! }).on('line', line => this.log(`${serviceName} says`, line));
    return {
      get pid() {
        return child.pid;
      },
      onSpawn: listener => void child.on('spawn', listener),
      onMessage: listener => void child.on('message', listener),
      onExit: listener => void child.on('exit', listener),
      post: record => {
        // A child that has just ended is told by its exit, not by a failed message.
        if (child.connected) child.send(record as object, () => {});
      },
      kill: () => void child.kill(),
    };
  }

  kill(): void {
    for (const child of this.running) child.kill('SIGKILL');
  }
}
