import { setTimeout as sleep } from 'node:timers/promises';
import type { LaunchSpec } from '../../node/programs/launch-spec.ts';
import { frameOf } from '../../node/programs/output.ts';
import { PipedProgram } from '../../node/programs/piped-program.ts';
import { isRecord, type PlainRecord } from '../../shared/checks.ts';
import { type LspDiagnostic, readDiagnostics } from './diagnostics.ts';
import { lspBodies } from './frames.ts';
import type { LspServerConfig } from './settings.ts';
import { uriKey } from './uris.ts';

const defaultStartupMs = 10_000;
const longestStartMs = 300_000;
const brokenStartMs = 500;
const shownErrorLength = 400;
const shortestWaitMs = 500;
/** Bytes of replies that a server may leave unread. */
const unreadLimit = 4_194_304;
const fileEvents = { created: 1, deleted: 3 };

class LspStartError extends Error {
  override readonly name = 'LspStartError';
}

/** What a server published for one document, and when among all it published. */
export type DiagnosticNews = { mark: number; list: LspDiagnostic[] };

/** Speaks to one language server, whose program runs from the first moment. One that has ended stays ended. */
export class LspClient {
  private readonly program: PipedProgram;
  private readonly windows: boolean;
  /** The documents it was given, and its news of each. */
  private readonly latest = new Map<string, DiagnosticNews | null>();
  private readonly versions = new Map<string, number>();
  private readonly waiters = new Map<string, Set<() => void>>();
  /** The document that was sent last, until the server answers it. */
  private question: { key: string; sent: number } | null = null;
  /** How long its last answer took; null before the first. */
  private answerMs: number | null = null;
  /** Counts what the server publishes, so that old news is told from new. */
  private published = 0;
  private unread = 0;
  private initError: string | null = null;
  private answered = false;
  private ready = false;
  private ended = false;
  private wakeStart = () => {};
  private readonly answeredOrEnded = new Promise<void>(resolve => {
    this.wakeStart = resolve;
  });

  constructor(launch: LaunchSpec, windows: boolean) {
    this.windows = windows;
    this.program = new PipedProgram(launch);
    void Promise.race([this.program.ended, this.read()]).then(() => this.end());
  }

  /** It has shaken hands and is still there. */
  get isRunning(): boolean {
    return this.ready && !this.ended;
  }

  /** Shakes hands, or fails with `LspStartError`. */
  async start(
    { command, startupTimeoutMs }: Pick<LspServerConfig, 'command' | 'startupTimeoutMs'>,
    rootUri: string,
  ): Promise<void> {
    const timeout = startupTimeoutMs > 0 ? startupTimeoutMs : defaultStartupMs;
    const params = {
      processId: process.pid,
      rootUri,
      // Some find the modules of a project only by these.
      workspaceFolders: [{ uri: rootUri, name: rootUri.split('/').at(-1) }],
      capabilities: { textDocument: { publishDiagnostics: {} } },
    };
    const unsent = await this.send({ id: 1, method: 'initialize', params }).then(
      () => null,
      error => error as Error,
    );
    const limit = sleep(unsent ? brokenStartMs : timeout, undefined, { ref: false });
    await Promise.race([this.answeredOrEnded, limit]);

    const fail = (problem: string) => new LspStartError(`lsp: ${problem}`);
    const startError = this.program.startError ?? (this.ended ? null : unsent);
    if (startError) throw fail(`start ${command}: ${startError.message}`);
    if (this.ended) throw fail(`${command} exited before responding to initialize: ${this.errorText()}`);
    if (this.initError !== null) throw fail(`${command} failed to initialize: ${this.initError}`);
    if (!this.answered) {
      const seconds = timeout / 1_000;
      const shown = Number.isInteger(seconds) ? seconds : seconds.toFixed(1);
      throw fail(`${command}: initialize handshake timed out after ${shown}s`);
    }
    this.ready = true;
    this.notify('initialized', {}).catch(() => {});
  }

  didOpen(uri: string, languageId: string, text: string): Promise<void> {
    this.latest.set(uriKey(uri, this.windows), null);
    this.versions.set(uriKey(uri, this.windows), 1);
    this.question = { key: uriKey(uri, this.windows), sent: performance.now() };
    return this.notify('textDocument/didOpen', { textDocument: { uri, languageId, version: 1, text } });
  }

  didChange(uri: string, text: string, version: number): Promise<void> {
    this.versions.set(uriKey(uri, this.windows), version);
    this.question = { key: uriKey(uri, this.windows), sent: performance.now() };
    return this.notify('textDocument/didChange', {
      textDocument: { uri, version },
      contentChanges: [{ text }],
    });
  }

  didClose(uri: string): Promise<void> {
    this.latest.delete(uriKey(uri, this.windows));
    this.versions.delete(uriKey(uri, this.windows));
    return this.notify('textDocument/didClose', { textDocument: { uri } });
  }

  /** Some look for a module once, and again only when they hear of a file that came or went. */
  fileEvent(uri: string, event: keyof typeof fileEvents): void {
    const changes = [{ uri, type: fileEvents[event] }];
    this.notify('workspace/didChangeWatchedFiles', { changes }).catch(() => {});
  }

  /**
   * How long to wait for its next answer, `longest` at most. Some say nothing of a document that was and stays without
   * problems, so what is known of their speed counts.
   */
  patience(longest: number): number {
    return this.answerMs === null ? longest : Math.min(longest, Math.max(shortestWaitMs, 2 * this.answerMs));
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
    if (!this.newsOf(uri, mark) && !this.ended) await this.nextPublish(uriKey(uri, this.windows), ms);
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

  /** Also ends a server that is still starting. */
  close(): Promise<void> {
    if (this.program.listening) {
      this.send({ id: 9_000, method: 'shutdown' }).catch(() => {});
      this.send({ method: 'exit' }).catch(() => {});
    }
    return this.program.close();
  }

  /**
   * After a failed start. One that is only late may be installing itself, and what a killed npm leaves behind can keep
   * it from ever starting again: it ends once it answers.
   */
  async closeOnceStarted(): Promise<void> {
    const limit = setTimeout(this.wakeStart, longestStartMs);
    await this.answeredOrEnded;
    clearTimeout(limit);
    await this.close();
  }

  private errorText(): string {
    return this.program.errorOutput.slice(-shownErrorLength).trim() || '(no stderr)';
  }

  private async notify(method: string, params: object): Promise<void> {
    if (!this.program.listening) throw new Error('client closed');
    await this.send({ method, params });
  }

  private send(message: object): Promise<void> {
    return this.program.write(frameOf({ jsonrpc: '2.0', ...message }));
  }

  private async read(): Promise<void> {
    try {
      for await (const body of lspBodies(this.program.output)) this.handle(body);
    } catch {
      // The stream makes no sense any more: whatever came next would be read wrongly.
      this.program.kill();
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
      this.reply(id);
    } else if (id !== undefined) {
      if (isRecord(error)) this.initError ??= typeof error.message === 'string' ? error.message : 'error';
      this.answered = true;
      this.wakeStart();
    } else if (method === 'textDocument/publishDiagnostics' && isRecord(params)) {
      if (typeof params.uri === 'string') this.publish(params.uri, params);
    }
  }

  /** None is left out: a server may ask while a long text is on its way to it, and then wait for every reply. */
  private reply(id: unknown) {
    const frame = frameOf({ jsonrpc: '2.0', id, result: null });
    this.unread += frame.length;
    if (this.unread > unreadLimit) throw new Error('the server asks without reading the replies');
    const taken = () => {
      this.unread -= frame.length;
    };
    this.program.write(frame).then(taken, taken);
  }

  private publish(uri: string, { diagnostics, version }: PlainRecord) {
    const key = uriKey(uri, this.windows);
    // Some publish the problems of the whole project.
    if (!this.latest.has(key)) return;
    // About a text that was replaced meanwhile.
    if (typeof version === 'number' && version < this.versions.get(key)!) return;
    this.published += 1;
    this.latest.set(key, { mark: this.published, list: readDiagnostics(diagnostics) });
    if (this.question?.key === key) {
      // Before its first answer the server had to read the whole project.
      this.answerMs = this.answerMs === null ? 0 : performance.now() - this.question.sent;
      this.question = null;
    }
    for (const wake of [...(this.waiters.get(key) ?? [])]) wake();
  }

  private end() {
    this.ended = true;
    this.wakeStart();
    for (const waiting of this.waiters.values()) for (const wake of [...waiting]) wake();
  }
}
