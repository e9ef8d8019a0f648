/*
 * Runs the built engine as a child process and talks to it in records over Node's message channel.
 * `post` sends, each record that comes back is kept in `outputs` and handed to the waiting
 * listeners, and `next` turns such a listener into a promise. A test says `hello` first and calls
 * `kill` at the end.
 */
import { type ChildProcess, fork } from 'node:child_process';
import { dirname, join } from 'node:path';
import { fileURLToPath } from 'node:url';
import type { EngineOutput } from '../src/shared/messages/engine-outputs.ts';
import type { EngineRequest } from '../src/shared/messages/host-records.ts';

const program = join(dirname(dirname(fileURLToPath(import.meta.url))), 'dist', 'engine.js');

/** The built engine as any Node program can start it, driven by the tags alone. */
export class EngineProcess {
  readonly child: ChildProcess;
  readonly outputs: EngineOutput[] = [];
  private readonly listeners = new Set<(output: EngineOutput) => void>();

  constructor() {
    // 'advanced' keeps Maps and typed arrays whole, which JSON would not.
    this.child = fork(program, [], { serialization: 'advanced' });
    this.child.on('message', message => {
      const output = message as EngineOutput;
      this.outputs.push(output);
      // A host without stored secrets.
      if (output.type === 'secret.request') {
        this.post({ type: 'secret.reply', id: output.id, value: null, error: null });
      }
      // The copy keeps a listener that is added during the round from hearing this same output.
      for (const listener of [...this.listeners]) listener(output);
    });
  }

  post(record: EngineRequest | object): void {
    // Does nothing once the channel is closed. The empty callback takes a failed send, which would
    // otherwise be raised as an 'error' event on the child.
    if (this.child.connected) this.child.send(record, () => {});
  }

  hello(dataDir: string, protocol = 67): void {
    const facts = { home: dataDir, appVersion: '1.0.0', devModels: true, agentTerminal: false };
    this.post({ type: 'host.hello', protocol, dataDir, ...facts });
  }

  /** Hears every output from now on, until it has what it waits for. */
  next<T extends EngineOutput>(wanted: (output: EngineOutput) => output is T, timeoutMs?: number): Promise<T>;
  next(wanted: (output: EngineOutput) => boolean, timeoutMs?: number): Promise<EngineOutput>;
  /**
   * Earlier outputs do not count, so call this before posting what brings the answer. It rejects
   * when the time is up or the process exits.
   */
  next(wanted: (output: EngineOutput) => boolean, timeoutMs = 20_000): Promise<EngineOutput> {
    return new Promise((resolve, reject) => {
      const listener = (output: EngineOutput) => {
        if (!wanted(output)) return;
        stop();
        resolve(output);
      };
      const fail = () => {
        stop();
        reject(
          new Error(`the engine said nothing of the kind; last: ${JSON.stringify(this.outputs.slice(-3))}`),
        );
      };
      const timer = setTimeout(fail, timeoutMs);
      const stop = () => {
        clearTimeout(timer);
        this.listeners.delete(listener);
        this.child.off('exit', fail);
      };
      this.listeners.add(listener);
      this.child.once('exit', fail);
    });
  }

  async kill(): Promise<void> {
    // An ended process sends no second 'exit', and waiting for one would hang. After a signal only
    // `signalCode` is set.
    if (this.child.exitCode !== null || this.child.signalCode !== null) return;
    const ended = new Promise(resolve => this.child.once('exit', resolve));
    this.child.kill('SIGKILL');
    await ended;
  }
}
