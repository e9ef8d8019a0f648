/*
 * Connects a list of MCP servers side by side and offers their tools under names that do not
 * clash. Each server has an entry that is changed in place while attempts run, and each attempt
 * carries a number, so that a result arriving late cannot overwrite a newer one. Whenever an
 * attempt's result is accepted, the tool names are shared out again and onChange is called. The
 * settings rows and the tool definitions are derived from the entries at the time they are asked
 * for.
 */
import type { ToolDefinition } from '../types.ts';
import { isBugReportServer, isDefaultOrgServer, isDevSpaceUrl } from './account-servers.ts';
import type { BugReportDefaults } from './bug-images.ts';
import {
  describeMcpServer,
  type McpServerConfig,
  mcpToolName,
  mcpTransportKind,
  usesOrgSignIn,
} from './config.ts';
import { type McpCallFilter, type McpClient, McpConnection, type McpToolInfo } from './connection.ts';
import { McpError, mcpErrorText } from './errors.ts';
import { adaptMcpTool } from './tool-adapter.ts';
import type { McpTransport } from './transport.ts';

const defaultLimitMs = 15_000;

export type McpServerState = 'connecting' | 'connected' | 'notSignedIn' | 'failed';

/** One row of the settings. */
export type McpServerStatus = {
  name: string;
  transport: 'http' | 'stdio';
  detail: string;
  state: McpServerState;
  error: string | null;
  tools: string[];
  dispatch: boolean;
  builtIn: boolean;
  clientId?: string;
  reason?: 'sign_in_required' | 'token_rejected' | 'unavailable';
};

type Entry = {
  config: McpServerConfig;
  /**
   * Number of the latest attempt; a result that belongs to a lower number is discarded.
   */
  attempt: number;
  state: McpServerState;
  /**
   * Null also for a server that is not signed in: the state alone says so.
   */
  error: string | null;
  connection: McpConnection | null;
  /** All that the server has. */
  offered: McpToolInfo[];
  /** Those whose names no other server has taken. */
  definitions: McpToolInfo[];
};

/** Makes the transport of a server; it may throw. */
export type McpOpener = (config: McpServerConfig) => McpTransport;

export type McpManagerOptions = {
  client: McpClient;
  onChange: () => void;
  timeoutMs?: number;
  filterOf?: (config: McpServerConfig) => McpCallFilter | null;
};

const newEntry = (config: McpServerConfig): Entry => ({
  config,
  attempt: 0,
  state: 'connecting',
  error: null,
  connection: null,
  offered: [],
  definitions: [],
});

/** Keeps a list of servers connected, each for itself: what one does harms no other. */
export class McpServerManager {
  private readonly options: McpManagerOptions;
  private entries: Entry[] = [];
  private warningList: string[] = [];
  /**
   * While true, hasFailedRemote answers false, which keeps a second retry from starting beside the
   * first.
   */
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
    // Local servers do not appear in the settings, though their tools are offered like the others.
    return this.entries.filter(({ config }) => !config.local).map(statusOf);
  }

  /** Replaces every server; settles when all have been tried. */
  async connect(configs: McpServerConfig[], opener: McpOpener): Promise<void> {
    // Not awaited, so slow goodbyes do not hold up the new servers. The old entries are still
    // emptied before the next line, because closeAll does that ahead of its first await.
    void this.closeAll();
    // A new array each time: attempts still running for the old list recognise by its identity
    // that they are late.
    this.entries = configs.map(newEntry);
    this.warningList = [];
    this.options.onChange();
    await this.connectSome(this.entries, opener);
  }

  /** The servers that know the user by their sign-in begin anew. */
  async reconnectSignedIn(opener: McpOpener): Promise<void> {
    const entries = this.entries.filter(({ config }) => usesOrgSignIn(config));
    if (entries.length === 0) return;
    // Collected before the reset below, which sets the connections in the entries to null.
    const old = entries.map(({ connection }) => connection);
    // The attempt number is carried over. If attempt 1 is still running, the next becomes 2 and
    // the old result is late; counting from 0 again would give both the number 1.
    for (const entry of entries) Object.assign(entry, { ...newEntry(entry.config), attempt: entry.attempt });
    // The reset entries offer nothing now, so names they held can pass to other servers in the
    // meantime.
    this.dropDuplicateTools();
    this.options.onChange();
    // The old sessions are ended before new ones begin, and one that fails to close does not stop
    // the rest.
    await Promise.allSettled(old.map(connection => connection?.close()));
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
      // The same entries are changed rather than replaced, so the list keeps its order and its
      // identity.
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

  /** Why the dispatch server cannot be used; empty when it can, or when there is none. */
  dispatchDown(): string {
    const entry = this.entries.find(({ config }) => config.dispatch);
    if (!entry || entry.state === 'connected') return '';
    if (entry.state === 'failed') return `error: ${entry.error || 'unknown'}`;
    // What remains here is 'connecting', which is returned as it stands.
    return entry.state === 'notSignedIn' ? 'not signed in' : entry.state;
  }

  isConnecting(onlyDispatch = false): boolean {
    return this.entries.some(
      ({ state, config }) => state === 'connecting' && (!onlyDispatch || config.dispatch),
    );
  }

  tools(
    bugDefaults: BugReportDefaults | null = null,
    wanted: (config: McpServerConfig) => boolean = () => true,
  ): ToolDefinition[] {
    return this.entries.flatMap(({ config, state, connection, definitions }) => {
      // The connection is checked besides the state, because closeAll takes the connection away
      // but leaves the state at 'connected'.
      if (state !== 'connected' || !connection || !wanted(config)) return [];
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
  async closeAll(graceMs?: number): Promise<void> {
    // Gathered first, since the loop below removes the connections from the entries.
    const open = this.entries.flatMap(({ config, connection }) =>
      connection ? [{ config, connection }] : [],
    );
    for (const entry of this.entries)
      Object.assign(entry, { connection: null, offered: [], definitions: [] });
    await Promise.all(
      open.map(({ config, connection }) => {
        // A failed close is swallowed, or it would end the waiting for the other servers too.
        const closing = connection.close().catch(() => {});
        return mcpTransportKind(config) === 'http' ? waitAtMost(closing, graceMs) : closing;
      }),
    );
  }

  private failedRemote(skipRefused: boolean): Entry[] {
    return this.entries.filter(
      ({ state, config, error }) =>
        state === 'failed' && mcpTransportKind(config) === 'http' && !(skipRefused && isRefused(error)),
    );
  }

  private async connectSome(wanted: Entry[], opener: McpOpener): Promise<void> {
    // Remembers which list this round belongs to, for the comparison after the wait.
    const { entries } = this;
    await Promise.all(
      wanted.map(async entry => {
        entry.attempt += 1;
        const { attempt } = entry;
        // Failures become values, so that one server's error does not reject the whole round.
        const outcome = await this.connectOne(entry.config, opener).catch((error: unknown) => ({ error }));
        // A later attempt, or another list, has taken over meanwhile.
        const late = entries !== this.entries || entry.attempt !== attempt;
        if ('error' in outcome) {
          // Nothing is left to close here: connectOne closes its connection itself when it fails.
          if (late) return;
          const signedOut = outcome.error instanceof McpError && outcome.error.kind === 'notSignedIn';
          const error = signedOut ? null : mcpErrorText(outcome.error);
          Object.assign(entry, { state: signedOut ? 'notSignedIn' : 'failed', error });
        } else if (late) {
          // No entry will hold this connection, so it has to be closed here or it would stay open
          // unused.
          await outcome.connection.close().catch(() => {});
          return;
        } else {
          // Brings in the connection and the offered tools; which of them may be used is settled
          // by dropDuplicateTools right after.
          Object.assign(entry, { ...outcome, state: 'connected', error: null });
        }
        this.dropDuplicateTools();
        this.options.onChange();
      }),
    );
  }

  private async connectOne(config: McpServerConfig, opener: McpOpener) {
    const filter = this.options.filterOf?.(config) ?? null;
    // The constructor calls the opener at once. If that throws, the async function turns it into a
    // rejection, which is recorded as this server's failure. The opener is also used again when
    // the connection reopens later.
    const connection = new McpConnection(config.name, () => opener(config), filter);
    // The server's own limit goes before the manager's, and that before the default. It covers the
    // handshake and all tool pages together, not each request.
    const limit = config.timeoutMs ?? this.options.timeoutMs ?? defaultLimitMs;
    let timer: NodeJS.Timeout | undefined;
    const tooLate = new Promise<never>((_resolve, reject) => {
      // Rounded for the message only: a limit of 1500 ms is reported as 2s.
      const seconds = Math.round(limit / 1_000);
      timer = setTimeout(() => reject(new McpError('timedOut', `no answer within ${seconds}s`)), limit);
    });
    try {
      const offered = await Promise.race([connection.connect(this.options.client), tooLate]);
      return { connection, offered };
    } catch (error) {
      // Losing the race does not stop connect, so the connection is closed. This is not awaited,
      // to report the failure without delay.
      void connection.close().catch(() => {});
      throw error;
    } finally {
      // A timer left running would keep the process alive until the limit is over.
      clearTimeout(timer);
    }
  }

  /** A tool's name must mean one tool: the first server in the list keeps it. */
  private dropDuplicateTools() {
    // Warnings and definitions are worked out afresh from what is offered, so a name that has
    // become free goes to the next server in the list.
    this.warningList = [];
    const owners = new Map<string, { server: string; tool: string }>();
    // The place in the list counts, not who connected first. If the second server is up and holds
    // a name, it loses it once the first connects and offers the same one.
    for (const entry of this.entries) {
      const { config, offered } = entry;
      entry.definitions = offered.filter(({ name: tool }) => {
        // Compared by the full name the model sees, so two tools of one server can clash as well.
        const name = mcpToolName(config.name, tool);
        const owner = owners.get(name);
        if (!owner) {
          owners.set(name, { server: config.name, tool });
          return true;
        }
        // Tools of local servers are left out without a warning.
        if (!config.local) {
          this.warningList.push(
            `mcp: tool "${tool}" of server "${config.name}" left out: its name ${name} is already used by tool "${owner.tool}" of server "${owner.server}"`,
          );
        }
        return false;
      });
    }
  }
}

/**
 * Relies on the wording of the stored error text: a change to how HTTP errors are phrased would
 * also change which servers are skipped and the reason shown.
 */
const isRefused = (error: string | null) => error?.startsWith('HTTP 401') ?? false;

function statusOf({ config, state, error, definitions }: Entry): McpServerStatus {
  return {
    name: config.name,
    transport: mcpTransportKind(config),
    detail: describeMcpServer(config),
    state,
    error,
    tools: definitions.map(({ name }) => mcpToolName(config.name, name)),
    dispatch: config.dispatch,
    builtIn: config.builtIn === true,
    ...(config.authClientId ? { clientId: config.authClientId } : {}),
    ...(isDefaultOrgServer(config) ? reasonOf(state, error) : {}),
  };
}

function reasonOf(state: McpServerState, error: string | null): Pick<McpServerStatus, 'reason'> {
  if (state === 'notSignedIn') return { reason: 'sign_in_required' };
  if (state !== 'failed') return {};
  // 'HTTP 401' gives 'token_rejected'; 'no answer within 15s' gives 'unavailable'.
  return { reason: isRefused(error) ? 'token_rejected' : 'unavailable' };
}

/** Settles with the promise, or when the time is over. */
export async function waitAtMost(promise: Promise<unknown>, ms?: number): Promise<void> {
  // No limit at all, unlike 0, which still sets a timer.
  if (ms === undefined) {
    await promise;
    return;
  }
  let timer: NodeJS.Timeout | undefined;
  const over = new Promise<void>(resolve => {
    timer = setTimeout(resolve, ms);
  });
  // The end of the time stops the waiting, not the work behind the promise. A rejection that comes
  // before it is passed on to the caller.
  await Promise.race([promise, over]).finally(() => clearTimeout(timer));
}
