/*
 * Runs a program as a child process and exchanges JSON-RPC messages with it, one JSON text per
 * line over stdin and stdout. A request is registered under its id before it is written; the
 * output is cut into lines, and an answer settles the promise waiting under the same id. The
 * reason in ended is set once and never cleared, so an ended transport refuses further messages
 * instead of starting the program again. Exit, a failed start, an oversized line and close all
 * reject whatever is still pending.
 */
import { type ChildProcess, spawn } from 'node:child_process';
import { setTimeout as sleep } from 'node:timers/promises';
import type { LaunchSpec } from '../../../node/launch-spec.ts';
import { killProcessTree } from '../../../node/process-tree.ts';
import { isRecord, type PlainRecord } from '../../../shared/checks.ts';
import { McpError } from './errors.ts';
import { bodyLimit } from './http-exchange.ts';
import { isJsonRpcAnswer, type JsonRpcMessage, jsonRpcIdKey, parseJson } from './json-rpc.ts';
import type { McpTransport } from './transport.ts';

const keptErrorOutput = 2_048;
const shownErrorLines = 3;
const closeMs = 2_000;
const killMs = 1_000;

type Waiting = { resolve: (answer: PlainRecord) => void; reject: (error: Error) => void };

/** A server that is a program: one message a line. Its process begins with the first message. */
export class McpStdioTransport implements McpTransport {
  private readonly launch: LaunchSpec;
  private child: ChildProcess | null = null;
  private exited: Promise<void> = Promise.resolve();
  /**
   * Parts of a line whose end has not come yet, joined once the newline arrives, so that a long
   * line is not copied again with each chunk.
   */
  private pieces: string[] = [];
  private size = 0;
  private errorOutput = '';
  private ended: string | null = null;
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
    const key = jsonRpcIdKey(message.id);
    return new Promise((resolve, reject) => {
      // Registered before the write, so that an answer cannot come before its entry exists.
      this.pending.set(key, { resolve, reject });
      this.write(message).catch(error => {
        this.pending.delete(key);
        reject(error);
      });
    });
  }

  async notify(message: JsonRpcMessage): Promise<void> {
    this.start();
    await this.write(message);
  }

  async close(): Promise<void> {
    // Set before the waits below: start then refuses new messages meanwhile, and the exit that
    // follows does not replace this reason.
    this.ended ??= 'the connection was closed';
    const { child } = this;
    if (child) {
      child.stdin?.end();
      await Promise.race([this.exited, pause(closeMs)]);
      // Both codes are null while the process still runs; pid is undefined if it never started.
      if (child.exitCode === null && child.signalCode === null && child.pid !== undefined) {
        killProcessTree(child.pid);
        await Promise.race([this.exited, pause(killMs)]);
      }
    }
    this.failPending('the connection was closed');
  }

  private start() {
    if (this.ended !== null) throw new McpError('closed', this.ended);
    if (this.child) return;
    const { file, args, cwd, env, verbatim } = this.launch;
    const detached = process.platform !== 'win32';
    const child = spawn(file, args, {
      cwd,
      env,
      detached,
      windowsHide: true,
      windowsVerbatimArguments: verbatim,
    });
    this.child = child;
    this.exited = new Promise(resolve => {
      child.once('close', () => resolve());
    });
    // Without a listener, a broken pipe would surface as an uncaught error; write learns of it
    // through its callback.
    child.stdin.on('error', () => {});
    child.stdout.setEncoding('utf8').on('data', text => this.receive(text));
    child.stderr.setEncoding('utf8').on('data', text => {
      this.errorOutput = (this.errorOutput + text).slice(-keptErrorOutput);
    });
    child.on('error', error => this.end(`cannot start ${file}: ${error.message}`));
    // After "close", so that the last lines it wrote are here.
    child.on('close', (code, signal) => {
      this.end(`the server exited (${signal ? `signal ${signal}` : `status ${code}`})`);
    });
  }

  private write(message: object): Promise<void> {
    return new Promise((resolve, reject) => {
      const stdin = this.child?.stdin;
      if (!stdin?.writable) {
        reject(new McpError('closed', this.ended ?? 'the server is not running'));
        return;
      }
      stdin.write(`${JSON.stringify(message)}\n`, error => (error ? reject(error) : resolve()));
    });
  }

  private receive(text: string) {
    // Of the chunks '{"id"' and ':1}\n{', the first waits in pieces; the second completes
    // '{"id":1}' and leaves '{' as the new rest.
    const lines = text.split('\n');
    const rest = lines.pop()!;
    for (const line of lines) {
      const whole = [...this.pieces, line].join('');
      this.pieces = [];
      this.size = 0;
      this.handle(parseJson(whole));
    }
    this.pieces.push(rest);
    this.size += rest.length;
    if (this.size <= bodyLimit || this.ended !== null) return;
    this.pieces = [];
    // Comes before the kill, so that this reason is kept and not the exit status which the kill
    // brings about.
    this.end('the server sent a line larger than 32 MiB');
    if (this.child?.pid !== undefined) killProcessTree(this.child.pid);
  }

  private handle(message: unknown) {
    if (isJsonRpcAnswer(message)) {
      const key = jsonRpcIdKey(message.id);
      this.pending.get(key)?.resolve(message);
      this.pending.delete(key);
    } else if (isRecord(message) && message.id !== undefined && typeof message.method === 'string') {
      const { id, method } = message;
      const error = { code: -32601, message: 'method not supported by oru-windows' };
      // A request from the server needs some reply, or it would wait for one; -32601 is JSON-RPC's
      // code for an unknown method.
      const answer = method === 'ping' ? { result: {} } : { error };
      this.write({ jsonrpc: '2.0', id, ...answer }).catch(() => {});
    }
  }

  private end(reason: string) {
    // Empty output splits into one empty string, which adds no details; "a\nb\n" becomes ": a /
    // b".
    const lines = this.errorOutput.trim().split('\n').slice(-shownErrorLines);
    const details = lines.join('') === '' ? '' : `: ${lines.map(line => line.trim()).join(' / ')}`;
    this.ended ??= reason + details;
    this.failPending(this.ended);
  }

  private failPending(reason: string) {
    for (const { reject } of this.pending.values()) reject(new McpError('closed', reason));
    this.pending.clear();
  }
}

/**
 * Without a ref, the timer that loses the race does not keep the program running.
 */
const pause = (ms: number) => sleep(ms, undefined, { ref: false });
