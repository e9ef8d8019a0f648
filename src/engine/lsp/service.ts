import { readFile, stat } from 'node:fs/promises';
import { extname, relative, resolve, sep } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import type { LaunchSpec } from '../../node/programs/launch-spec.ts';
import { readableText } from '../../node/text-encoding.ts';
import { type DiagnosticNews, LspClient } from './client.ts';
import { diagnosticsForModel, diagnosticsRow } from './diagnostics.ts';
import { type LspServerConfig, parseLspSettings } from './settings.ts';
import { lspMissingText, lspOffText } from './texts.ts';
import { fileUri, uriKey } from './uris.ts';

export type LspServiceOptions = {
  cwd: string;
  windows: boolean;
  /** Null when the program cannot be found. */
  launch: (config: LspServerConfig) => LaunchSpec | null;
  diagWaitMs?: number;
  drainWaitMs?: number;
};

type FileText = {
  text: string;
  /** Changes with the file. */
  stamp: string;
};

type CheckedFile = {
  path: string;
  /** As the server was told. */
  uri: string;
  language: string;
  version: number;
  stamp: string;
  /** Up to where the news about it was told. */
  mark: number;
  /** It was edited, and the server has not said anything since. */
  isOpenQuestion: boolean;
  /** The problems that were told last. */
  told: string;
  /** The sessions that have edited it. */
  editors: Set<string>;
};

/** What was said last of a file, and the sessions whose model has to hear it. */
type Pending = { line: string; unheard: Set<string> };

/** The server for TypeScript reads each kind of file by its own rules. */
const typescriptIds: { [extension: string]: string } = {
  '.tsx': 'typescriptreact',
  '.jsx': 'javascriptreact',
  '.js': 'javascript',
  '.mjs': 'javascript',
  '.cjs': 'javascript',
};

/**
 * The language servers of one folder. They hear of every edit, one after the other, and what they find goes
 * to the user at once and to the model before its next turn: in the sessions that have edited the file, and in the one
 * whose edit was the last, since that may have broken it. A language whose server fails stays off.
 */
export class LspService {
  onUpdate: (path: string, row: string, sessions: Set<string>) => void = () => {};
  /** `missing` is the program that is not there; `session` has made the edit. */
  onWarning: (text: string, missing: string | null, session: string) => void = () => {};
  private readonly options: Required<LspServiceOptions>;
  private readonly servers: Map<string, LspServerConfig>;
  private readonly byExtension = new Map<string, string>();
  private readonly clients = new Map<string, LspClient>();
  private readonly failed = new Set<string>();
  /** Those that were edited, by the key of their address. */
  private readonly files = new Map<string, CheckedFile>();
  /** The keys of edited files that wait for their check, in order. */
  private readonly waiting: string[] = [];
  /** By the key of the file. */
  private readonly pending = new Map<string, Pending>();
  /** The session whose edit was checked last. */
  private lastEditor = '';
  /** Ends when every edit so far was checked. */
  private checks: Promise<void> = Promise.resolve();
  private closed = false;

  /** Null when no server is configured; a settings error passes through. */
  static make(value: unknown, options: LspServiceOptions): LspService | null {
    const servers = parseLspSettings(value);
    return servers.size === 0 ? null : new LspService(servers, options);
  }

  private constructor(servers: Map<string, LspServerConfig>, options: LspServiceOptions) {
    this.servers = servers;
    this.options = { diagWaitMs: 1_500, drainWaitMs: 2_000, ...options };
    for (const language of [...servers.keys()].sort()) {
      for (const extension of servers.get(language)!.extensions) this.byExtension.set(extension, language);
    }
  }

  get running(): string[] {
    return [...this.clients]
      .filter(([, client]) => client.isRunning)
      .map(([language]) => language)
      .sort();
  }

  get failedLanguages(): string[] {
    return [...this.failed].sort();
  }

  language(path: string): string | null {
    return this.byExtension.get(extname(path).toLowerCase()) ?? null;
  }

  /** Returns at once; `drain` waits for the outcome. */
  afterEdit(path: string, session = ''): void {
    if (this.closed || path === '') return;
    const file = resolve(this.options.cwd, path);
    const language = this.language(file);
    if (language === null || this.failed.has(language)) return;
    const reading = readText(file);
    this.waiting.push(this.keyOf(file));
    this.checks = this.checks
      .then(async () => {
        const found = await reading;
        this.waiting.shift();
        this.lastEditor = session;
        if (found) await this.check(file, language, found);
      })
      .catch(() => {});
  }

  /** What the session's model has not heard yet; waits a moment for edits still being checked. */
  async drain(signal: AbortSignal = new AbortController().signal, session = ''): Promise<string | null> {
    this.checks = this.checks.then(() => this.checkAgain(session)).catch(() => {});
    // A run that was stopped has no next answer to tell it with.
    await Promise.race([
      this.checks,
      sleep(this.options.drainWaitMs, undefined, { ref: false, signal }),
    ]).catch(() => {});
    if (signal.aborted) return null;
    // A server often says more once it has looked at the whole project.
    for (const [key, file] of this.files) {
      this.tell(key, this.clients.get(file.language)?.newsOf(file.uri, file.mark) ?? null);
    }
    const lines = [...this.pending.values()].flatMap(({ line, unheard }) =>
      unheard.delete(session) ? [line] : [],
    );
    return lines.length > 0 ? lines.join('\n') : null;
  }

  /** The conversation goes on in another session. */
  moved(from: string, to: string): void {
    const known = [...this.files.values()].map(({ editors }) => editors);
    for (const sessions of [...known, ...Array.from(this.pending.values(), ({ unheard }) => unheard)]) {
      if (sessions.delete(from)) sessions.add(to);
    }
    if (this.lastEditor === from) this.lastEditor = to;
  }

  async close(): Promise<void> {
    this.closed = true;
    await Promise.all([...this.clients.values()].map(client => client.close()));
  }

  private async check(path: string, language: string, { text, stamp }: FileText): Promise<void> {
    const client = this.closed ? null : await this.clientOf(language);
    if (!client) return;
    const key = this.keyOf(path);
    try {
      await this.followDisk(client, language, key);
      const before = this.files.get(key);
      const uri = before?.uri ?? fileUri(path, this.options.windows);
      const version = (before?.version ?? 0) + 1;
      const file: CheckedFile = {
        ...{ path, uri, language, version, stamp, mark: client.mark, isOpenQuestion: true, told: '' },
        editors: new Set(before?.editors).add(this.lastEditor),
      };
      this.files.set(key, file);
      if (before) await client.didChange(uri, text, version);
      else await client.didOpen(uri, documentLanguage(language, path), text);
      this.tell(key, await client.waitForNews(uri, file.mark, client.patience(this.options.diagWaitMs)));
      // It may be new, and others may have missed it. Before the answer, this would delay it.
      if (!before) client.fileEvent(uri, 'created');
    } catch (error) {
      const problem = `${language} server stream failed: ${(error as Error).message}`;
      this.switchOff(language, lspOffText(language, problem));
    }
  }

  /** What commands or others have changed since its check, before the session hears of what stood there. */
  private async checkAgain(session: string): Promise<void> {
    for (const [key, { unheard }] of [...this.pending]) {
      const file = unheard.has(session) ? this.files.get(key) : undefined;
      const client = file && this.clients.get(file.language);
      if (!file || !client?.isRunning || (await stampOf(file.path)) === file.stamp) continue;
      const { mark } = client;
      await this.followDisk(client, file.language, '');
      if (!this.files.has(key)) continue;
      this.tell(key, await client.waitForNews(file.uri, mark, client.patience(this.options.diagWaitMs)));
    }
  }

  /** Formatters, git and editors change files, too: a server that does not know finds errors in what is right. */
  private async followDisk(client: LspClient, language: string, edited: string): Promise<void> {
    const others = [...this.files].filter(
      ([key, file]) => file.language === language && key !== edited && !this.waiting.includes(key),
    );
    const stamps = await Promise.all(others.map(([, { path }]) => stampOf(path)));
    for (const [index, [key, file]] of others.entries()) {
      if (stamps[index] === file.stamp) continue;
      const found = await readText(file.path);
      if (found) {
        file.stamp = found.stamp;
        file.version += 1;
        await client.didChange(file.uri, found.text, file.version);
      } else {
        this.files.delete(key);
        this.pending.delete(key);
        await client.didClose(file.uri);
        client.fileEvent(file.uri, 'deleted');
      }
    }
  }

  /**
   * Servers publish the problems of all open files again and again. Those of an edited file are told once after the edit,
   * also when they are the same: silence would say that they are gone. Otherwise only what has changed is news.
   */
  private tell(key: string, news: DiagnosticNews | null) {
    const file = this.files.get(key);
    if (!file || !news || news.mark <= file.mark) return;
    file.mark = news.mark;
    const told = JSON.stringify(news.list);
    if (!file.isOpenQuestion && told === file.told) return;
    file.isOpenQuestion = false;
    file.told = told;
    this.pending.delete(key);
    if (news.list.length === 0) return;
    // A repository may have many of the same file name.
    const name = relative(this.options.cwd, file.path).split(sep).join('/');
    const sessions = new Set(file.editors).add(this.lastEditor);
    this.pending.set(key, { line: diagnosticsForModel(name, news.list), unheard: sessions });
    this.onUpdate(file.path, diagnosticsRow(name, news.list), sessions);
  }

  /** Windows takes every letter case of a path for the same file. */
  private keyOf(path: string): string {
    return uriKey(fileUri(path, this.options.windows), this.options.windows);
  }

  private async clientOf(language: string): Promise<LspClient | null> {
    const config = this.servers.get(language);
    if (!config || this.failed.has(language)) return null;
    const known = this.clients.get(language);
    if (known?.isRunning) return known;
    if (known) return this.switchOff(language, lspOffText(language, `${language} language server exited`));

    const launch = this.options.launch(config);
    if (!launch) {
      return this.switchOff(language, lspMissingText(language, config.command), config.command);
    }
    const client = new LspClient(launch, this.options.windows);
    // Known from its first moment: one that is still starting must end with the others.
    this.clients.set(language, client);
    try {
      await client.start(config, fileUri(this.options.cwd, this.options.windows));
      return client;
    } catch (error) {
      void client.closeOnceStarted();
      const problem = `${language} language server failed to start: ${(error as Error).message}`;
      return this.switchOff(language, lspOffText(language, problem));
    }
  }

  private switchOff(language: string, warning: string, missing: string | null = null): null {
    if (this.closed || this.failed.has(language)) return null;
    this.failed.add(language);
    this.onWarning(warning, missing, this.lastEditor);
    return null;
  }
}

function documentLanguage(language: string, path: string): string {
  return (language === 'typescript' && typescriptIds[extname(path).toLowerCase()]) || language;
}

/** Null for a file that is not there. */
async function readText(path: string): Promise<FileText | null> {
  const stamp = await stampOf(path);
  const bytes = stamp === null ? null : await readFile(path).catch(() => null);
  return stamp !== null && bytes ? { text: readableText(bytes), stamp } : null;
}

async function stampOf(path: string): Promise<string | null> {
  const status = await stat(path).catch(() => null);
  return status && `${status.mtimeMs}-${status.size}`;
}
