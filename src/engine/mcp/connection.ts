import { isRecord, type PlainRecord } from '../../shared/checks.ts';
import { McpError } from './errors.ts';
import { resultContent } from './tools/result-content.ts';
import { McpToolList } from './tools/tool-list.ts';
import { startLimit, within } from './transport/time-limits.ts';
import type { McpTransport } from './transport/transport.ts';

const protocolVersion = '2025-06-18';
const pageLimit = 100;
const stopNoteMs = 5_000;

export type McpCallResult = {
  text: string;
  isError: boolean;
  /** What the result has beside its plain texts, in words for the model. */
  more?: string;
};
export type McpCall = (tool: string, input: PlainRecord, signal?: AbortSignal) => Promise<McpCallResult>;
/** May answer a call itself, or change it before it goes out. */
export type McpCallFilter = (call: McpCall, tool: string, input: PlainRecord) => Promise<McpCallResult>;
export type McpClient = { name: string; version: string };

export type McpConnectionOptions = {
  /** Makes the way to the server; asked again whenever the last one is lost. It may throw. */
  open: () => McpTransport;
  client: McpClient;
  /** How long the server may take to be ready. */
  limitMs: number;
  /** How long a call waits for that. The server goes on starting, and a later call finds it ready. */
  waitMs?: number;
  filter?: McpCallFilter | null;
};

const closedError = () => new McpError('closed', 'the connection was closed');

/** One client session with a server. When the server forgets it or dies, the next call begins a new one. */
export class McpConnection {
  private readonly options: McpConnectionOptions;
  private transport: McpTransport;
  private starting: Promise<unknown> | null = null;
  private nextId = 0;
  private closed = false;
  private ready = false;

  constructor(options: McpConnectionOptions) {
    this.options = options;
    this.transport = options.open();
  }

  /** Shakes hands and gives the server's tools. */
  connect(): Promise<McpToolList> {
    const tools = within(startLimit(this.options.limitMs), async signal => {
      await this.shakeHands(signal);
      return this.listTools(signal);
    });
    return this.start(tools);
  }

  /** The server may still become ready, for the first time or again. */
  get isStarting(): boolean {
    return this.starting !== null && !this.closed;
  }

  /** Ends with the signal at once. The server hears of it, and what it answers later is dropped. */
  callTool: McpCall = (tool, input, signal) =>
    within({ signal }, async own => {
      if (this.closed) throw closedError();
      await this.beReady();
      const call: McpCall = (name, given) => this.rawCallTool(name, given, own);
      const { filter } = this.options;
      return filter ? filter(call, tool, input) : call(tool, input);
    });

  readonly rawCallTool: McpCall = async (tool, input, signal = new AbortController().signal) => {
    const params = { name: tool, arguments: input };
    const result = await this.call('tools/call', params, signal).catch(async error => {
      // A call that may have run is never repeated.
      if (!(error instanceof McpError) || error.kind !== 'unknownSession' || this.closed) throw error;
      await this.beReady();
      return this.call('tools/call', params, signal);
    });
    return { ...resultContent(result), isError: result.isError === true };
  };

  close(): Promise<void> {
    this.closed = true;
    return this.transport.close();
  }

  private async beReady(): Promise<void> {
    if (this.ready && !this.transport.lost) return;
    const starting = this.starting ?? this.start(this.replaceTransport());
    const { waitMs } = this.options;
    await within(waitMs === undefined ? {} : startLimit(waitMs), () => starting);
  }

  private start<T>(work: Promise<T>): Promise<T> {
    const starting = work.finally(() => {
      this.starting = null;
    });
    this.starting = starting;
    return starting;
  }

  private async replaceTransport(): Promise<void> {
    this.ready = false;
    // What is left of a program may still hold the port or the file that the next one needs.
    await this.transport.close();
    if (this.closed) throw closedError();
    this.transport = this.options.open();
    try {
      await within(startLimit(this.options.limitMs), signal => this.shakeHands(signal));
    } catch (error) {
      void this.transport.close();
      throw error;
    }
  }

  private async shakeHands(signal: AbortSignal): Promise<void> {
    const { transport } = this;
    const params = { protocolVersion, capabilities: {}, clientInfo: this.options.client };
    const result = await this.call('initialize', params, signal);
    if (typeof result.protocolVersion === 'string') transport.setProtocolVersion(result.protocolVersion);
    await transport.notify({ jsonrpc: '2.0', method: 'notifications/initialized' }, signal);
    // An answer that came too late is that of a server given up since.
    if (transport === this.transport) this.ready = true;
  }

  private async listTools(signal: AbortSignal): Promise<McpToolList> {
    const list = new McpToolList();
    let cursor: unknown;
    for (let page = 0; page < pageLimit && !list.full; page += 1) {
      const result = await this.call('tools/list', cursor === undefined ? {} : { cursor }, signal);
      list.add(result.tools);
      cursor = result.nextCursor;
      if (typeof cursor !== 'string' || cursor === '') break;
    }
    return list;
  }

  private async call(method: string, params: object, signal: AbortSignal): Promise<PlainRecord> {
    // Whatever came before took time, and what is stopped meanwhile must not be sent.
    signal.throwIfAborted();
    this.nextId += 1;
    const id = this.nextId;
    const { transport } = this;
    const stopped = () => tellStopped(transport, id);
    // A handshake is not taken back: it ends with its connection.
    if (method !== 'initialize') signal.addEventListener('abort', stopped);
    const { error, result } = await transport
      .request({ jsonrpc: '2.0', id, method, params }, signal)
      .finally(() => signal.removeEventListener('abort', stopped));
    if (error !== undefined && error !== null) {
      const { message, code } = isRecord(error) ? error : {};
      const text = typeof message === 'string' ? message : 'error';
      throw new McpError('rpc', `${text} (${typeof code === 'number' ? code : 0})`);
    }
    return isRecord(result) ? result : {};
  }
}

function tellStopped(transport: McpTransport, requestId: number) {
  const note = { jsonrpc: '2.0', method: 'notifications/cancelled', params: { requestId } } as const;
  // A server that hears nothing of it is left to itself.
  within({ ms: stopNoteMs }, signal => transport.notify(note, signal)).catch(() => {});
}
