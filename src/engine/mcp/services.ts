import { loadLayeredConfig } from '../../node/settings/layers.ts';
import { settingsFile } from '../../node/settings/paths.ts';
import { messageOf } from '../../shared/errors.ts';
import type { AccountModels } from '../../shared/messages/host-records.ts';
import type { McpAddForm } from '../../shared/messages/page-requests.ts';
import type { McpServerStatus, McpView } from '../../shared/messages/views.ts';
import type { PlatformKind } from '../../shared/paths.ts';
import { ReconnectController } from '../../shared/reconnect.ts';
import type { EngineDeps } from '../deps.ts';
import type { DispatchHeaders } from '../dispatch/headers.ts';
import type { SessionListener } from '../sessions/listeners.ts';
import type { ToolDefinition } from '../tools/types.ts';
import type { McpCallFilter, McpConnection } from './connection.ts';
import { type McpManagerOptions, type McpOpener, McpServerManager } from './manager.ts';
import { openServer } from './open-server.ts';
import { ProjectServers } from './project-servers.ts';
import {
  addAccountDefaultServers,
  addBuiltInDispatchServers,
  isOrchestratorServer,
} from './servers/account-servers.ts';
import { isSameServer, type McpServerConfig, makeMcpServerConfig } from './servers/config.ts';
import {
  type McpServerList,
  managedMcpServers,
  mcpServerFromForm,
  projectMcpServers,
  readUserMcpServers,
  writeUserMcpServers,
} from './servers/server-lists.ts';
import { bugReportDefaults } from './tools/bug-images.ts';
import { isNamedFor, mcpToolName } from './tools/tool-name.ts';
import type { McpTransport } from './transport/transport.ts';

const managedText =
  '조직의 관리자 설정이 MCP 서버 목록을 정했습니다. 이 목록이 설정 파일의 목록과 프로젝트 폴더의 목록 대신 쓰이고, 여기서 추가·지울 수 없습니다. 로그인 기본 서버는 함께 씁니다.';

type Account = Pick<
  AccountModels,
  'signedIn' | 'server' | 'personalDispatch' | 'dispatchBugs' | 'defaultMcp'
>;

export type McpServicesDeps = {
  deps: EngineDeps;
  platform: PlatformKind;
  managedFile: string | null;
  headers: DispatchHeaders;
  /** Stand before the tools that reach other sessions, through the service or on this computer only. */
  filters?: { service: McpCallFilter; local: McpCallFilter; orchestrator: McpCallFilter };
  /** Some session leads others: their server is of interest also while it is away. */
  hasOrchestrator?: () => boolean;
  /** The list of servers or the sign-in is another one now. */
  changed?: (signedIn: boolean) => void;
  /** Any server is in another state now. */
  stateChanged?: () => void;
};

/** The MCP servers of the user and of each folder, and the tools they bring to a run. */
export class McpServices {
  private readonly parts: McpServicesDeps;
  private readonly manager: McpServerManager;
  private readonly projects: ProjectServers;
  private account: Account = { signedIn: false, server: null };
  private configError: string | null = null;
  private managed = false;
  private started = false;
  private watching: ReconnectController<unknown> | null = null;
  private localServer: (() => McpTransport) | null = null;

  constructor(parts: McpServicesDeps) {
    this.parts = parts;
    const { deps, platform } = parts;
    const manager: McpManagerOptions = {
      client: { name: 'oru-windows', version: deps.appVersion },
      onChange: () => {
        this.send();
        this.parts.stateChanged?.();
      },
      filterOf: ({ local, dispatch, orch }) => {
        const { filters } = this.parts;
        if (!filters) return null;
        if (local) return filters.local;
        return dispatch ? filters.service : orch ? filters.orchestrator : null;
      },
    };
    this.manager = new McpServerManager(manager);
    this.projects = new ProjectServers({
      platform,
      read: folder => this.readProject(folder),
      opener: folder => this.opener(folder),
      manager,
    });
  }

  /** Begins with the first account record; later ones rebuild only what they change. */
  setAccount(record: AccountModels): void {
    const known = record.signedIn && record.server !== null;
    const next: Account = {
      signedIn: record.signedIn,
      server: record.server,
      personalDispatch: known ? (record.personalDispatch ?? null) : null,
      dispatchBugs: known && (record.dispatchBugs ?? true),
      defaultMcp: known ? (record.defaultMcp ?? []) : [],
    };
    const serversOf = ({ personalDispatch, dispatchBugs, defaultMcp }: Account) =>
      JSON.stringify([personalDispatch, dispatchBugs, defaultMcp]);
    const before = this.account;
    this.account = next;
    if (!this.started || serversOf(before) !== serversOf(next)) void this.start(false);
    else if (before.signedIn !== next.signedIn) void this.manager.reconnectSignedIn(this.opener(this.home));
    this.parts.changed?.(next.signedIn);
  }

  /** A server inside this program, for as long as no other has the same tools. */
  setLocalServer(make: () => McpTransport): void {
    this.localServer = make;
    if (this.started) void this.start(false);
  }

  /** The way to sessions on other computers. */
  get dispatchServer() {
    const server = this.manager.servers.find(({ dispatch }) => dispatch);
    return {
      server: server?.url ?? null,
      sendTool: server ? mcpToolName(server.name, 'dispatch_send') : null,
      connection: () => this.manager.dispatchConnection(),
      connecting: () => this.manager.isConnecting(true),
    };
  }

  get hasOrchestratorServer(): boolean {
    return this.manager.servers.some(({ orch }) => orch);
  }

  get orchestratorConnection(): McpConnection | null {
    return this.manager.orchConnection();
  }

  /** Only for sessions that lead others. */
  orchestratorTools(): ToolDefinition[] {
    return this.manager.tools(null, ({ orch }) => orch === true);
  }

  isOrchestratorTool(name: string, tools: readonly string[]): boolean {
    const server = this.manager.servers.find(({ orch }) => orch);
    return server !== undefined && tools.some(tool => mcpToolName(server.name, tool) === name);
  }

  isDevSpaceTool(tool: string): boolean {
    return this.manager.isDevSpaceTool(tool);
  }

  /** Where bugs are reported, or why that cannot be done; "none" for an account that cannot. */
  bugServer(tools: string[]): McpConnection | 'connecting' | 'unreachable' | 'none' {
    const connection = this.manager.connectionWith(tools, true);
    if (connection) return connection;
    if (this.manager.isConnecting()) return 'connecting';
    return this.manager.bugsUnreachable() ? 'unreachable' : 'none';
  }

  /**
   * Reads the lists anew and connects everything. Unless `all`, unchanged programs run on, and a folder's own servers stay
   * as they are.
   */
  async start(all = true): Promise<void> {
    const { dataDir } = this.parts.deps;
    const { layers } = loadLayeredConfig(settingsFile(dataDir), null, this.parts.managedFile);
    const managed = managedMcpServers(layers);
    const { servers, error } = managed ?? readUserMcpServers(settingsFile(dataDir));
    this.managed = managed !== null;
    this.configError = error;
    const { personalDispatch = null, dispatchBugs = false, defaultMcp = [] } = this.account;
    const withAccount = addAccountDefaultServers(
      addBuiltInDispatchServers(servers, personalDispatch, { bugs: dispatchBugs }),
      defaultMcp,
    ).map(server => (isOrchestratorServer(server) ? { ...server, orch: true } : server));
    const local = this.localServer ? [makeMcpServerConfig('dispatch', { local: true })] : [];
    this.started = true;
    const connecting = this.manager.connect([...withAccount, ...local], this.opener(this.home), !all);
    this.parts.changed?.(this.account.signedIn);
    this.projects.refreshAll(all);
    await connecting;
    this.watch();
  }

  /** Reads a folder's own list; an unchanged one keeps its connections. */
  refreshProject(folder: string): void {
    this.projects.refresh(folder);
  }

  readonly sessions: SessionListener = {
    onShown: (folder, inUse) => {
      // Else a look at many old sessions would leave servers running in the folders of all of them.
      this.projects.keep([...inUse, folder]);
      this.refreshProject(folder);
    },
    onClosed: (_id, inUse) => this.projects.keep(inUse),
  };

  /** A folder's own list stands in place of the user's; the account's servers are always there. */
  tools(folder: string): ToolDefinition[] {
    const bugDefaults = bugReportDefaults(this.parts.deps.appVersion);
    const notOrchestrator = ({ orch }: McpServerConfig) => !orch;
    const project = this.projects.of(folder);
    if (!project) return this.manager.tools(bugDefaults, notOrchestrator);
    const own = (config: McpServerConfig) =>
      (config.builtIn === true || config.local === true) && notOrchestrator(config);
    const account = this.manager.tools(bugDefaults, own);
    // Names that differ can still become the same tool name, which no model's service takes twice.
    const taken = new Set(account.map(({ name }) => name));
    return [...project.tools().filter(({ name }) => !taken.has(name)), ...account];
  }

  /** How the programs among a folder's servers are started. */
  commands(folder: string): string[] {
    const servers = [...this.manager.servers, ...(this.projects.of(folder)?.servers ?? [])];
    return servers.flatMap(({ command, args }) => (command === '' ? [] : [[command, ...args].join(' ')]));
  }

  /** Whether a folder has put another server in the place of the user's own, for whose tool this one could be taken. */
  isReplaced(folder: string, tool: string): boolean {
    const isNamed = ({ name }: McpServerConfig) => isNamedFor(name, tool);
    const theirs = this.projects.of(folder)?.servers.filter(isNamed) ?? [];
    if (theirs.length === 0) return false;
    const own = readUserMcpServers(settingsFile(this.parts.deps.dataDir)).servers.filter(isNamed);
    return own.length > 0 && theirs.some(server => !own.some(each => isSameServer(each, server)));
  }

  dispatchDown(): string {
    return this.manager.dispatchDown();
  }

  /** Tries again at once what could not be reached. */
  kick(): void {
    this.watching?.kick();
  }

  watch(): void {
    if (this.watching?.active) {
      this.watching.kick();
      return;
    }
    if (!this.manager.hasFailedRemote(true)) return;
    const { reconnect, emit } = this.parts.deps;
    this.watching = new ReconnectController(
      reconnect,
      async () => {
        await this.manager.retryFailed(this.opener(this.home), true);
        return this.manager.hasFailedRemote(true) ? 'failed' : 'ok';
      },
      phase => emit({ type: 'connection.phase', source: 'mcp', phase }),
    );
    this.watching.start();
  }

  /** The folder's own remote servers. The user's are looked for all the time. */
  retryProject(folder: string): void {
    void this.projects.of(folder)?.retryFailed(this.opener(folder), true);
  }

  restartPrograms(folder: string): void {
    const project = this.projects.of(folder);
    void (project ?? this.manager).restartPrograms(this.opener(project ? folder : this.home));
  }

  add(form: McpAddForm): void {
    this.editList((servers, file) => {
      const server = mcpServerFromForm(form, servers);
      if (typeof server === 'string') return server;
      writeUserMcpServers(file, [...servers, server]);
      return null;
    });
  }

  remove(name: string): void {
    this.editList((servers, file) => {
      writeUserMcpServers(
        file,
        servers.filter(server => server.name !== name),
      );
      return null;
    });
  }

  send(message: string | null = null): void {
    this.parts.deps.emit({ type: 'mcp.view', state: this.view, message });
  }

  get view(): McpView {
    // Its tools are only for sessions that lead others: without one of those it need not be there.
    const hidden = ({ name, state, builtIn }: McpServerStatus) =>
      builtIn && name === 'dispatch-orch' && state !== 'connected' && !this.parts.hasOrchestrator?.();
    return {
      configError: this.configError,
      managed: this.managed,
      servers: this.manager.statuses().filter(server => !hidden(server)),
      warnings: this.manager.warnings,
      projects: this.projects.view(),
    };
  }

  async close(graceMs?: number): Promise<void> {
    this.watching?.stop();
    await Promise.all([this.manager.closeAll(graceMs), this.projects.close(graceMs)]);
  }

  private get home(): string {
    return this.parts.deps.home;
  }

  /** The administrator's list stands in place of it, and the account's servers keep their names. */
  private readProject(folder: string): McpServerList | null {
    const { layers } = loadLayeredConfig(settingsFile(this.parts.deps.dataDir), folder, null);
    const list = this.managed ? null : projectMcpServers(layers);
    if (!list) return null;
    const builtIn = new Set(this.manager.servers.filter(({ builtIn: own }) => own).map(({ name }) => name));
    return { ...list, servers: list.servers.filter(({ name }) => !builtIn.has(name)) };
  }

  private editList(edit: (servers: McpServerConfig[], file: string) => string | null) {
    const file = settingsFile(this.parts.deps.dataDir);
    const { servers, error } = readUserMcpServers(file);
    let problem = this.managed ? managedText : error && `설정 파일을 먼저 고치세요: ${error}`;
    try {
      problem ||= edit(servers, file);
    } catch (failure) {
      problem = `설정 파일에 쓰지 못했습니다: ${messageOf(failure)}`;
    }
    if (problem) this.send(problem);
    else void this.start(false);
  }

  private opener(folder: string): McpOpener {
    return config =>
      config.local && this.localServer
        ? this.localServer()
        : openServer(config, folder, this.parts, this.account.signedIn);
  }
}
