import { type ChildProcess, spawn } from 'node:child_process';
import { setTimeout as sleep } from 'node:timers/promises';
import type { LaunchSpec } from '../../node/programs/launch-spec.ts';
import { killProcessTree } from '../../node/programs/process-tree.ts';
import { isRecord } from '../../shared/checks.ts';
import { type LspDiagnostic, readDiagnostics } from './diagnostics.ts';
import { LspFrames, writeLspFrame } from './frames.ts';
import type { LspServerConfig } from './settings.ts';

const defaultStartupMs = 10_000;
const keptErrorOutput = 8_192;
const shownErrorBytes = 400;
const closeMs = 2_000;
const killMs = 1_000;

export class LspStartError extends Error {
  override readonly name = 'LspStartError';
}

/** What a server published for one document, and when among all it published. */
export type DiagnosticNews = { mark: number; list: LspDiagnostic[] };

type StartConfig = Pick<LspServerConfig, 'command' | 'startupTimeoutMs'>;

/** Speaks to one language server. A server that has ended stays ended. */
export class LspClient {
  private readonly child: ChildProcess;
  private readonly frames = new LspFrames();
  private readonly windows: boolean;
  private readonly latest = new Map<string, DiagnosticNews>();
  private readonly waiters = new Map<string, Set<() => void>>();
  /** Counts what the server publishes, so that old news is told from new. */
  private published = 0;
  private errorOutput = '';
  private initError: string | null = null;
  private answered = false;
  private exited = false;
  private closed = false;
  private wakeStart = () => {};
  private readonly initialized: Promise<void>;
  private readonly processClosed: Promise<void>;
  private readonly errorsEnded: Promise<void>;

  /** Starts the program and shakes hands, or fails with `LspStartError`. */
  static async start(
    config: StartConfig,
    launch: LaunchSpec,
    rootUri: string,
    windows: boolean,
  ): Promise<LspClient> {
    const client = new LspClient(launch, windows);
    try {
      await client.shakeHands(config, rootUri);
      return client;
    } catch (error) {
      await client.close();
      throw error;
    }
  }

  private constructor(launch: LaunchSpec, windows: boolean) {
    this.windows = windows;
    this.child = spawn(launch.file, launch.args, {
      cwd: launch.cwd,
      env: launch.env,
      windowsHide: true,
      windowsVerbatimArguments: launch.verbatim,
      // Elsewhere than on Windows the server leads a group of its own, which can be ended as one.
      detached: !windows,
    });
    const { child } = this;
    this.initialized = new Promise(resolve => {
      this.wakeStart = resolve;
    });
    this.processClosed = new Promise(resolve => {
      child.once('close', () => resolve());
    });
    this.errorsEnded = new Promise(resolve => {
      child.stderr!.once('close', () => resolve());
    });
    child.stdin!.on('error', () => {});
    child.stdout!.on('data', chunk => this.receive(chunk));
    child.stderr!.setEncoding('utf8').on('data', text => {
      this.errorOutput = (this.errorOutput + text).slice(-keptErrorOutput);
    });
    child.on('error', error => {
      this.errorOutput ||= error.message;
      this.end();
    });
    child.on('exit', () => this.end());
    child.on('close', () => this.end());
  }

  get isRunning(): boolean {
    return !this.exited;
  }

  didOpen(uri: string, languageId: string, text: string): Promise<void> {
    return this.notify('textDocument/didOpen', { textDocument: { uri, languageId, version: 1, text } });
  }

  didChange(uri: string, text: string, version: number): Promise<void> {
    return this.notify('textDocument/didChange', {
      textDocument: { uri, version },
      contentChanges: [{ text }],
    });
  }

  /** Where the server's news stands now: `newsOf` tells what came after it. */
  get mark(): number {
    return this.published;
  }

  /** What the server said of a document after `mark`. What it said before was about another text. */
  newsOf(uri: string, mark: number): DiagnosticNews | null {
    const known = this.latest.get(uriKey(uri, this.windows));
    return known && known.mark > mark ? known : null;
  }

  async waitForNews(uri: string, mark: number, ms: number): Promise<DiagnosticNews | null> {
    if (!this.newsOf(uri, mark) && !this.exited) await this.nextPublish(uriKey(uri, this.windows), ms);
    return this.newsOf(uri, mark);
  }

  private nextPublish(key: string, ms: number): Promise<void> {
    return new Promise(resolve => {
      const waiting = this.waiters.get(key) ?? new Set();
      this.waiters.set(key, waiting);
      const done = () => {
        clearTimeout(timer);
        waiting.delete(done);
        resolve();
      };
      const timer = setTimeout(done, ms);
      waiting.add(done);
    });
  }

  async close(): Promise<void> {
    if (this.closed) return;
    this.send({ id: 9_000, method: 'shutdown' }).catch(() => {});
    this.send({ method: 'exit' }).catch(() => {});
    this.closed = true;
    this.child.stdin!.end();
    await Promise.race([this.processClosed, pause(closeMs)]);
    const { exitCode, signalCode, pid } = this.child;
    if (exitCode !== null || signalCode !== null || pid === undefined) return;
    killProcessTree(pid);
    await Promise.race([this.processClosed, pause(killMs)]);
  }

  private async shakeHands({ command, startupTimeoutMs }: StartConfig, rootUri: string): Promise<void> {
    const timeout = startupTimeoutMs > 0 ? startupTimeoutMs : defaultStartupMs;
    const params = {
      processId: process.pid,
      rootUri,
      capabilities: { textDocument: { publishDiagnostics: {} } },
    };
    const sent = await this.send({ id: 1, method: 'initialize', params }).then(
      () => null,
      error => error as Error,
    );
    await Promise.race([this.initialized, pause(sent ? 500 : timeout)]);
    if (this.exited) {
      if (this.child.pid === undefined) throw new LspStartError(`lsp: start ${command}: ${this.errorOutput}`);
      await Promise.race([this.errorsEnded, pause(killMs)]);
      throw new LspStartError(`lsp: ${command} exited before responding to initialize: ${this.errorText()}`);
    }
    if (sent) throw new LspStartError(`lsp: start ${command}: ${sent.message}`);
    if (this.initError !== null) {
      throw new LspStartError(`lsp: ${command} failed to initialize: ${this.initError}`);
    }
    if (!this.answered) {
      const seconds = timeout / 1_000;
      const shown = Number.isInteger(seconds) ? seconds : seconds.toFixed(1);
      throw new LspStartError(`lsp: ${command}: initialize handshake timed out after ${shown}s`);
    }
    this.notify('initialized', {}).catch(() => {});
  }

  private errorText(): string {
    const bytes = Buffer.from(this.errorOutput);
    return bytes.toString('utf8', Math.max(0, bytes.length - shownErrorBytes)).trim() || '(no stderr)';
  }

  private notify(method: string, params: object): Promise<void> {
    if (this.closed || this.exited) return Promise.reject(new Error('client closed'));
    return this.send({ method, params });
  }

  private send(message: object): Promise<void> {
    return new Promise((resolve, reject) => {
      const { stdin } = this.child;
      if (this.closed || !stdin?.writable) {
        reject(new Error('client closed'));
        return;
      }
      stdin.write(writeLspFrame({ jsonrpc: '2.0', ...message }), error =>
        error ? reject(error) : resolve(),
      );
    });
  }

  private receive(chunk: Buffer) {
    if (this.exited) return;
    try {
      this.frames.add(chunk);
      for (let body = this.frames.read(); body !== null; body = this.frames.read()) this.handle(body);
    } catch {
      // The stream makes no sense any more: whatever came next would be read wrongly.
      this.end();
      if (this.child.pid !== undefined) killProcessTree(this.child.pid);
    }
  }

  private handle(body: Buffer) {
    let message: unknown;
    try {
      message = JSON.parse(body.toString('utf8'));
    } catch {
      return;
    }
    if (!isRecord(message)) return;
    const { id, method, params, error } = message;
    if (id !== undefined && typeof method === 'string') {
      this.send({ id, result: null }).catch(() => {});
    } else if (id !== undefined) {
      if (isRecord(error)) this.initError ??= typeof error.message === 'string' ? error.message : 'error';
      this.answered = true;
      this.wakeStart();
    } else if (method === 'textDocument/publishDiagnostics' && isRecord(params)) {
      if (typeof params.uri === 'string') this.publish(params.uri, readDiagnostics(params.diagnostics));
    }
  }

  private publish(uri: string, list: LspDiagnostic[]) {
    const key = uriKey(uri, this.windows);
    this.published += 1;
    this.latest.set(key, { mark: this.published, list });
    for (const wake of [...(this.waiters.get(key) ?? [])]) wake();
  }

  private end() {
    if (this.exited) return;
    this.exited = true;
    this.wakeStart();
    for (const waiting of this.waiters.values()) for (const wake of [...waiting]) wake();
  }
}

/** Servers spell an address in their own way. */
export function uriKey(uri: string, windows: boolean): string {
  let path = uri;
  try {
    path = decodeURIComponent(uri);
  } catch {}
  path = path.replace(/^file:\/*/i, '').replaceAll('\\', '/');
  return windows ? path.toLowerCase() : path;
}

const pause = (ms: number) => sleep(ms, undefined, { ref: false });
