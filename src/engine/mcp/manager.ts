import { isDeepStrictEqual } from 'node:util';
import type { McpServerStatus } from '../../shared/messages/views.ts';
import type { ToolDefinition } from '../tools/types.ts';
import { type McpCallFilter, type McpClient, McpConnection } from './connection.ts';
import { McpError, mcpErrorText } from './errors.ts';
import { isRefusedSignIn, type ServerFacts, serverStatus, shownError, shownText } from './server-status.ts';
import { isBugReportServer, isDevSpaceUrl } from './servers/account-servers.ts';
import { type McpServerConfig, mcpTransportKind, usesOrgSignIn } from './servers/config.ts';
import type { BugReportDefaults } from './tools/bug-images.ts';
import { adaptMcpTool } from './tools/tool-adapter.ts';
import { McpToolList } from './tools/tool-list.ts';
import { mcpToolName } from './tools/tool-name.ts';
import { startLimit, waitAtMost, within } from './transport/time-limits.ts';
import type { McpTransport } from './transport/transport.ts';

const defaultLimitMs = 15_000;
/** It may be installing itself, and what a killed npm leaves behind can keep it from ever starting again. */
const programLimitMs = 300_000;
const firstPauseMs = 2_000;
const longestPauseMs = 600_000;

type Entry = ServerFacts & {
  attempt: number;
  connection: McpConnection | null;
  /** All that the server has; `definitions` are those whose names no other server has taken. */
  offered: McpToolList;
  /** How long a program that failed is left alone after its next start, and until when it is now. */
  pauseMs: number;
  restartAt: number;
};

/** Makes the transport of a server; it may throw. */
export type McpOpener = (config: McpServerConfig) => McpTransport;

export type McpManagerOptions = {
  client: McpClient;
  onChange: () => void;
  timeoutMs?: number;
  filterOf?: (config: McpServerConfig) => McpCallFilter | null;
};

const disconnected = () => ({ connection: null, offered: new McpToolList(), definitions: [] });
const newEntry = (config: McpServerConfig): Entry => ({
  config,
  attempt: 0,
  state: 'connecting',
  error: null,
  pauseMs: firstPauseMs,
  restartAt: 0,
  ...disconnected(),
});

/** Keeps a list of servers connected, each for itself: what one does harms no other. */
export class McpServerManager {
  private readonly options: McpManagerOptions;
  private entries: Entry[] = [];
  /** Every connection from its first moment until it is closed, also those that come to nothing. */
  private readonly open = new Map<McpConnection, McpServerConfig>();
  private warningList: string[] = [];
  private retrying = false;

  constructor(options: McpManagerOptions) {
    this.options = options;
  }

  get warnings(): string[] {
    return [...this.warningList];
  }

  get servers(): McpServerConfig[] {
    return this.entries.map(({ config }) => config);
  }

  statuses(): McpServerStatus[] {
    return this.entries.filter(({ config }) => !config.local).map(serverStatus);
  }

  /**
   * Replaces every server but unchanged programs that still start and, with `keepsPrograms`, those that run: their end
   * would end what a session has them do. Settles when all others have been tried.
   */
  async connect(configs: McpServerConfig[], opener: McpOpener, keepsPrograms = false): Promise<void> {
    const runsOn = ({ state, config }: Entry) =>
      keepsPrograms && state === 'connected' && mcpTransportKind(config) === 'stdio';
    const kept = this.entries.filter(entry => this.isStarting(entry) || runsOn(entry));
    const entries = configs.map(
      next => kept.find(({ config }) => isDeepStrictEqual(config, next)) ?? newEntry(next),
    );
    void this.closeAll(undefined, entries);
    this.entries = entries;
    this.dropDuplicateTools();
    this.options.onChange();
    await this.connectSome(
      entries.filter(entry => !kept.includes(entry)),
      opener,
    );
  }

  /** The servers that know the user by their sign-in begin anew. */
  async reconnectSignedIn(opener: McpOpener): Promise<void> {
    const entries = this.entries.filter(({ config }) => usesOrgSignIn(config));
    if (entries.length === 0) return;
    const old = entries.map(({ connection }) => connection && this.close(connection));
    for (const entry of entries) {
      Object.assign(entry, newEntry(entry.config), { attempt: entry.attempt + 1 });
    }
    this.dropDuplicateTools();
    this.options.onChange();
    await Promise.all(old);
    await this.connectSome(entries, opener);
  }

  hasFailedRemote(skipRefused = false): boolean {
    return !this.retrying && this.failedRemote(skipRefused).length > 0;
  }

  /** True when any of the failed remote servers is connected now. */
  async retryFailed(opener: McpOpener, skipRefused = false): Promise<boolean> {
    if (!this.hasFailedRemote(skipRefused)) return false;
    const entries = this.failedRemote(skipRefused);
    this.retrying = true;
    try {
      for (const entry of entries) Object.assign(entry, { state: 'connecting', error: null });
      this.options.onChange();
      await this.connectSome(entries, opener);
      return entries.some(({ state }) => state === 'connected');
    } catch {
      return false;
    } finally {
      this.retrying = false;
    }
  }

  /**
   * Starts programs again that have failed, each after a pause twice as long as the one before: what they lacked may be
   * there now. One that still starts is left alone, or a long installation would never end.
   */
  async restartPrograms(opener: McpOpener): Promise<void> {
    const now = performance.now();
    const due = this.entries.filter(
      entry =>
        entry.state === 'failed' &&
        mcpTransportKind(entry.config) === 'stdio' &&
        entry.restartAt <= now &&
        !this.isStarting(entry),
    );
    for (const entry of due) {
      entry.restartAt = now + entry.pauseMs;
      entry.pauseMs = Math.min(2 * entry.pauseMs, longestPauseMs);
    }
    await this.connectSome(due, opener);
  }

  /**
   * Why the dispatch server cannot be used; empty when it can, or when there is none. It stands in front of conversations:
   * each new word there has the model's service read them anew.
   */
  dispatchDown(): '' | 'not signed in' | 'no connection' {
    const entry = this.entries.find(({ config }) => config.dispatch);
    if (!entry || entry.state === 'connected') return '';
    return entry.state === 'notSignedIn' ? 'not signed in' : 'no connection';
  }

  dispatchConnection(): McpConnection | null {
    return this.entries.find(({ config }) => config.dispatch)?.connection ?? null;
  }

  orchConnection(): McpConnection | null {
    return this.entries.find(({ config }) => config.orch)?.connection ?? null;
  }

  isConnecting(onlyDispatch = false): boolean {
    return this.entries.some(
      ({ state, config }) => state === 'connecting' && (!onlyDispatch || config.dispatch),
    );
  }

  /** Bugs could be reported if their server answered. */
  bugsUnreachable(): boolean {
    return this.entries.some(
      ({ config, state, error }) =>
        isBugReportServer(config) && state === 'failed' && !isRefusedSignIn(error),
    );
  }

  /** The first server that has all these tools. */
  connectionWith(tools: string[], onlySignedIn = false): McpConnection | null {
    const fits = ({ config, definitions }: Entry) =>
      (!onlySignedIn || usesOrgSignIn(config)) &&
      tools.every(tool => definitions.some(({ name }) => name === tool));
    return this.entries.find(entry => entry.connection && fits(entry))?.connection ?? null;
  }

  isDevSpaceTool(toolName: string): boolean {
    return this.entries.some(
      ({ config, definitions }) =>
        isDevSpaceUrl(config.url) &&
        definitions.some(({ name }) => mcpToolName(config.name, name) === toolName),
    );
  }

  tools(
    bugDefaults: BugReportDefaults | null = null,
    wanted: (config: McpServerConfig) => boolean = () => true,
  ): ToolDefinition[] {
    return this.entries.flatMap(({ config, connection, definitions }) => {
      if (!connection || !wanted(config)) return [];
      const server = {
        name: config.name,
        connection,
        bugDefaults: isBugReportServer(config) ? bugDefaults : null,
        devSpace: isDevSpaceUrl(config.url),
        dispatchLike: config.dispatch || config.local === true,
      };
      return definitions.map(info => adaptMcpTool(server, info));
    });
  }

  /** Programs are waited for; a remote server gets the grace to say goodbye. */
  async closeAll(graceMs?: number, kept: Entry[] = []): Promise<void> {
    for (const entry of this.entries) {
      // The higher number makes every attempt that still runs a late one.
      if (!kept.includes(entry)) Object.assign(entry, disconnected(), { attempt: entry.attempt + 1 });
    }
    await Promise.all(
      Array.from(this.open, async ([connection, config]) => {
        if (kept.some(entry => entry.config === config)) return;
        await waitAtMost(this.close(connection), mcpTransportKind(config) === 'http' ? graceMs : undefined);
      }),
    );
  }

  private failedRemote(skipRefused: boolean): Entry[] {
    return this.entries.filter(
      ({ state, config, error }) =>
        state === 'failed' && mcpTransportKind(config) === 'http' && !(skipRefused && isRefusedSignIn(error)),
    );
  }

  private async connectSome(wanted: Entry[], opener: McpOpener): Promise<void> {
    await Promise.all(
      wanted.map(async entry => {
        entry.attempt += 1;
        const { attempt } = entry;
        await this.predecessorEnded(entry.config);
        if (entry.attempt !== attempt) return;
        const connecting = this.connectOne(entry.config, opener);
        await this.settle(
          entry,
          within(startLimit(this.limitOf(entry.config)), () => connecting),
        );
        // It counts as failed, but may still answer.
        if (this.isStarting(entry)) void this.settle(entry, connecting);
      }),
    );
  }

  private async settle(entry: Entry, answer: ReturnType<typeof this.connectOne>): Promise<void> {
    const { attempt } = entry;
    const outcome = await answer.catch((error: unknown) => ({ error }));
    // A later attempt, or another list, has taken over meanwhile.
    if (entry.attempt !== attempt) {
      if ('connection' in outcome) await this.close(outcome.connection);
      return;
    }
    if ('connection' in outcome) Object.assign(entry, { ...outcome, state: 'connected', error: null });
    else Object.assign(entry, failureOf(outcome.error));
    this.dropDuplicateTools();
    this.options.onChange();
  }

  private limitOf({ timeoutMs }: McpServerConfig): number {
    return timeoutMs ?? this.options.timeoutMs ?? defaultLimitMs;
  }

  private isStarting({ config }: Entry): boolean {
    const open = Array.from(this.open).find(([, each]) => each === config);
    return mcpTransportKind(config) === 'stdio' && open?.[0].isStarting === true;
  }

  private async connectOne(config: McpServerConfig, opener: McpOpener) {
    const waitMs = this.limitOf(config);
    const connection = new McpConnection({
      open: () => opener(config),
      client: this.options.client,
      ...(mcpTransportKind(config) === 'stdio' ? { limitMs: programLimitMs, waitMs } : { limitMs: waitMs }),
      filter: this.options.filterOf?.(config) ?? null,
    });
    this.open.set(connection, config);
    try {
      return { connection, offered: await connection.connect() };
    } catch (error) {
      void this.close(connection);
      throw error;
    }
  }

  /** Two of the same program could fight over a port or a lock. */
  private async predecessorEnded({ name }: McpServerConfig): Promise<void> {
    const old = Array.from(this.open).filter(
      ([, config]) => config.name === name && mcpTransportKind(config) === 'stdio',
    );
    await Promise.all(old.map(([connection]) => this.close(connection)));
  }

  private async close(connection: McpConnection): Promise<void> {
    await connection.close().catch(() => {});
    this.open.delete(connection);
  }

  /** A tool's name must mean one tool: the first server in the list keeps it. */
  private dropDuplicateTools() {
    this.warningList = [];
    const owners = new Map<string, { server: string; tool: string }>();
    for (const entry of this.entries) {
      const { config, offered } = entry;
      const server = config.name;
      entry.definitions = offered.tools.filter(({ name: tool }) => {
        const name = mcpToolName(server, tool);
        const owner = owners.get(name);
        if (!owner) owners.set(name, { server, tool });
        else if (!config.local) {
          this.warn(
            `tool "${tool}" of server "${server}" left out: its name ${name} is already used by tool "${owner.tool}" of server "${owner.server}"`,
          );
        }
        return !owner;
      });
      if (offered.leftOut > 0) {
        this.warn(`tools of server "${server}" left out as too much for a model: ${offered.leftOut}`);
      }
    }
  }

  private warn(text: string) {
    this.warningList.push(shownText(`mcp: ${text}`));
  }
}

function failureOf(error: unknown): Pick<Entry, 'state' | 'error'> {
  const signedOut = error instanceof McpError && error.kind === 'notSignedIn';
  return signedOut
    ? { state: 'notSignedIn', error: null }
    : { state: 'failed', error: shownError(mcpErrorText(error)) };
}
