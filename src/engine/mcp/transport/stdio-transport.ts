import { type ChildProcessWithoutNullStreams, spawn } from 'node:child_process';
import { setTimeout as sleep } from 'node:timers/promises';
import type { LaunchSpec } from '../../../node/programs/launch-spec.ts';
import { killProcessTree } from '../../../node/programs/process-tree.ts';
import { isRecord, type PlainRecord } from '../../../shared/checks.ts';
import { plainTerminalText } from '../../../shared/text/terminal-text.ts';
import { McpError } from '../errors.ts';
import { isJsonRpcAnswer, type JsonRpcMessage, jsonRpcIdKey, parseMessage } from './json-rpc.ts';
import { linesOf } from './lines.ts';
import type { McpTransport } from './transport.ts';

const keptErrorOutput = 2_048;
const shownErrorLines = 3;
const closeMs = 2_000;
const killMs = 1_000;
/** How long the last words of a program may take through its pipes. */
const drainMs = 200;
/** Reading a long message holds up the engine, so a server may send one only when it was asked. */
const unaskedLimit = 1_048_576;

type Waiting = { resolve: (answer: PlainRecord) => void; reject: (error: Error) => void };

/** A server that is a program: one message a line. Its process begins with the first message. */
export class McpStdioTransport implements McpTransport {
  private readonly launch: LaunchSpec;
  private child: ChildProcessWithoutNullStreams | null = null;
  /** The program has ended, and nothing holds its pipes any more. */
  private over: Promise<unknown> = Promise.resolve();
  private errorOutput = '';
  private ended: string | null = null;
  private closing: Promise<void> | null = null;
  private readonly pending = new Map<string, Waiting>();

  constructor(launch: LaunchSpec) {
    this.launch = launch;
  }

  get lost(): boolean {
    return this.ended !== null;
  }

  get pid(): number | null {
    return this.ended === null ? (this.child?.pid ?? null) : null;
  }

  setProtocolVersion(): void {}

  async request(message: JsonRpcMessage & { id: number }): Promise<PlainRecord> {
    this.start();
    return new Promise((resolve, reject) => {
      this.pending.set(jsonRpcIdKey(message.id), { resolve, reject });
      this.write(message);
    });
  }

  async notify(message: JsonRpcMessage): Promise<void> {
    this.start();
    this.write(message);
  }

  close(): Promise<void> {
    this.closing ??= this.shutDown();
    return this.closing;
  }

  private async shutDown(): Promise<void> {
    this.ended ??= 'the connection was closed';
    const { child } = this;
    if (child?.pid !== undefined) {
      child.stdin.end();
      if (!(await this.isOverWithin(closeMs))) {
        killProcessTree(child.pid);
        await this.isOverWithin(killMs);
      }
    }
    this.failPending('the connection was closed');
  }

  private start() {
    if (this.ended !== null) throw new McpError('closed', this.ended);
    if (this.child) return;
    const child = this.spawn();
    this.child = child;
    const closed = new Promise<void>(resolve => {
      child.once('close', () => resolve());
    });
    const read = this.read(child.stdout);
    this.over = Promise.all([closed, read]);
    child.stderr.setEncoding('utf8').on('data', text => {
      this.errorOutput = (this.errorOutput + text).slice(-keptErrorOutput);
    });
    child.on('error', error => this.end(`cannot start ${this.launch.file}: ${error.message}`));
    // Each of them alone is the end of the conversation, also when the program or a child of it lives on.
    child.once('exit', () => this.lose(child));
    child.stdin.on('error', () => this.lose(child));
    void read.then(() => this.lose(child));
  }

  private spawn(): ChildProcessWithoutNullStreams {
    const { file, args, cwd, env, verbatim } = this.launch;
    // Elsewhere than on Windows the server leads a group of its own, which can be ended as one.
    const detached = process.platform !== 'win32';
    try {
      return spawn(file, args, { cwd, env, detached, windowsHide: true, windowsVerbatimArguments: verbatim });
    } catch (error) {
      throw new McpError('closed', `cannot start ${file}: ${(error as Error).message}`);
    }
  }

  /** Whoever waits for an answer learns of a failure by the end of the program. */
  private write(message: object) {
    this.child?.stdin.write(`${JSON.stringify(message)}\n`, () => {});
  }

  private async read(output: AsyncIterable<string> & { setEncoding(encoding: 'utf8'): unknown }) {
    output.setEncoding('utf8');
    try {
      for await (const line of linesOf(output)) {
        if (!this.handle(parseMessage(line)) && line.length > unaskedLimit) {
          throw new McpError('protocol', 'the server sent a long message that nobody had asked for');
        }
      }
    } catch (error) {
      // Any other failure is that of a pipe whose program has ended.
      if (error instanceof McpError) this.stop(error.message);
    }
  }

  /** True for an answer that was waited for. */
  private handle(message: unknown): boolean {
    if (isJsonRpcAnswer(message)) {
      const key = jsonRpcIdKey(message.id);
      this.pending.get(key)?.resolve(message);
      return this.pending.delete(key);
    }
    if (isRecord(message) && message.id !== undefined && typeof message.method === 'string') {
      const { id, method } = message;
      const error = { code: -32601, message: 'method not supported by oru-windows' };
      const answer = method === 'ping' ? { result: {} } : { error };
      // A server that asks without reading the answers gets no more of them.
      if (!this.child?.stdin.writableNeedDrain) this.write({ jsonrpc: '2.0', id, ...answer });
    }
    return false;
  }

  private async lose(child: ChildProcessWithoutNullStreams) {
    await this.isOverWithin(drainMs);
    const { exitCode, signalCode } = child;
    if (signalCode) this.end(`the server exited (signal ${signalCode})`);
    else if (exitCode !== null) this.end(`the server exited (status ${exitCode})`);
    else this.end('the server closed the connection');
  }

  private stop(reason: string) {
    this.end(reason);
    if (this.child?.pid !== undefined) killProcessTree(this.child.pid);
  }

  private end(reason: string) {
    const lines = plainTerminalText(this.errorOutput)
      .split('\n')
      .map(line => line.trim())
      .filter(line => line !== '');
    const details = lines.length === 0 ? '' : `: ${lines.slice(-shownErrorLines).join(' / ')}`;
    this.ended ??= reason + details;
    this.failPending(this.ended);
  }

  private failPending(reason: string) {
    for (const { reject } of this.pending.values()) reject(new McpError('closed', reason));
    this.pending.clear();
  }

  private isOverWithin(ms: number): Promise<boolean> {
    const late = sleep(ms, false, { ref: false });
    return Promise.race([this.over.then(() => true), late]);
  }
}
