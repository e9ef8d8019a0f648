import { readFile } from 'node:fs/promises';
import { extname, resolve } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import type { LaunchSpec } from '../../node/programs/launch-spec.ts';
import { type DiagnosticNews, LspClient } from './client.ts';
import { diagnosticsForModel, diagnosticsRow, type LspDiagnostic } from './diagnostics.ts';
import { type LspServerConfig, parseLspSettings } from './settings.ts';
import { fileUri } from './uris.ts';

export type LspServiceOptions = {
  cwd: string;
  windows: boolean;
  /** Null when the program cannot be found. */
  launch: (config: LspServerConfig) => LaunchSpec | null;
  diagWaitMs?: number;
  drainWaitMs?: number;
};

type CheckedFile = { path: string; language: string; version: number; mark: number };

/**
 * The language servers of one folder. They hear of every edit, one after the other, and what they find goes
 * to the user at once and to the model before its next turn. A language whose server fails stays off.
 */
export class LspService {
  onUpdate: (path: string, row: string, list: LspDiagnostic[]) => void = () => {};
  onWarning: (text: string) => void = () => {};
  private readonly options: Required<LspServiceOptions>;
  private readonly servers: Map<string, LspServerConfig>;
  private readonly byExtension = new Map<string, string>();
  private readonly clients = new Map<string, LspClient>();
  private readonly failed = new Set<string>();
  /** By address: the files that were edited, and up to where the news about them was told. */
  private readonly files = new Map<string, CheckedFile>();
  private pending: string[] = [];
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
  afterEdit(path: string): void {
    if (this.closed || path === '') return;
    const file = resolve(this.options.cwd, path);
    const language = this.language(file);
    if (language === null || this.failed.has(language)) return;
    const reading = readFile(file, 'utf8').catch(() => null);
    this.checks = this.checks
      .then(async () => {
        const text = await reading;
        if (text !== null) await this.check(file, language, text);
      })
      .catch(() => {});
  }

  /** What the model has not heard yet; waits a moment for edits still being checked. */
  async drain(signal: AbortSignal = new AbortController().signal): Promise<string | null> {
    // A run that was stopped has no next answer to tell it with.
    await Promise.race([
      this.checks,
      sleep(this.options.drainWaitMs, undefined, { ref: false, signal }),
    ]).catch(() => {});
    if (signal.aborted) return null;
    // A server often says more once it has looked at the whole project.
    for (const [uri, file] of this.files) {
      this.tell(file, this.clients.get(file.language)?.newsOf(uri, file.mark) ?? null);
    }
    return this.pending.length > 0 ? this.pending.splice(0).join('\n') : null;
  }

  async close(): Promise<void> {
    this.closed = true;
    await Promise.all([...this.clients.values()].map(client => client.close()));
  }

  private async check(path: string, language: string, text: string): Promise<void> {
    const client = this.closed ? null : await this.clientOf(language);
    if (!client) return;
    const uri = fileUri(path, this.options.windows);
    const file = { path, language, version: (this.files.get(uri)?.version ?? 0) + 1, mark: client.mark };
    try {
      if (file.version === 1) await client.didOpen(uri, language, text);
      else await client.didChange(uri, text, file.version);
    } catch (error) {
      this.switchOff(language, `lsp: ${language} server stream failed: ${(error as Error).message}`);
      return;
    }
    this.files.set(uri, file);
    this.tell(file, await client.waitForNews(uri, file.mark, this.options.diagWaitMs));
  }

  private tell(file: CheckedFile, news: DiagnosticNews | null) {
    if (!news || news.mark <= file.mark) return;
    file.mark = news.mark;
    if (news.list.length === 0) return;
    this.pending.push(diagnosticsForModel(file.path, news.list));
    this.onUpdate(file.path, diagnosticsRow(file.path, news.list), news.list);
  }

  private async clientOf(language: string): Promise<LspClient | null> {
    const config = this.servers.get(language);
    if (!config || this.failed.has(language)) return null;
    const known = this.clients.get(language);
    if (known?.isRunning) return known;
    if (known) return this.switchOff(language, `lsp: ${language} language server exited`);

    const launch = this.options.launch(config);
    if (!launch) {
      const help = `(set lsp.${language}.command to point at a server)`;
      return this.switchOff(language, `lsp: ${config.command} not found on PATH`, help);
    }
    const client = new LspClient(launch, this.options.windows);
    // Known from its first moment: one that is still starting must end with the others.
    this.clients.set(language, client);
    try {
      await client.start(config, fileUri(this.options.cwd, this.options.windows));
      return client;
    } catch (error) {
      await client.close();
      const { message } = error as Error;
      return this.switchOff(language, `lsp: ${language} language server failed to start: ${message}`);
    }
  }

  private switchOff(language: string, problem: string, help = ''): null {
    if (this.closed || this.failed.has(language)) return null;
    this.failed.add(language);
    const ending = help === '' ? '' : ` ${help}`;
    this.onWarning(`${problem} — ${language} diagnostics disabled for this session${ending}`);
    return null;
  }
}
