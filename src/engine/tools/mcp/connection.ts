/*
 * Holds a session with one MCP server over a replaceable transport: it shakes hands, lists the
 * tools page by page and passes tool calls on. connect has to come first, because it stores the
 * client data that later handshakes send again. A tool call first makes sure that the session is
 * usable and opens a new transport if not. Requests and handshakes share one path, which numbers
 * them and turns error answers into exceptions.
 */
import { isRecord, type PlainRecord } from '../../../shared/checks.ts';
import { McpError } from './errors.ts';
import type { McpTransport } from './transport.ts';

const protocolVersion = '2025-06-18';
/**
 * Bounds the listing when a server keeps returning a cursor: after 100 pages the tools gathered so
 * far are returned.
 */
const pageLimit = 100;

export type McpToolInfo = { name: string; description: string; inputSchema: PlainRecord };
export type McpCallResult = { text: string; isError: boolean };
export type McpCall = (tool: string, input: PlainRecord) => Promise<McpCallResult>;
/** May answer a call itself, or change it before it goes out. */
export type McpCallFilter = (call: McpCall, tool: string, input: PlainRecord) => Promise<McpCallResult>;
export type McpClient = { name: string; version: string };

/** One client session with a server. When the server forgets it or dies, the next call begins a new one. */
export class McpConnection {
  readonly server: string;
  private readonly open: () => McpTransport;
  private readonly filter: McpCallFilter | null;
  private transport: McpTransport;
  private client: McpClient = { name: '', version: '' };
  /**
   * Set while a replacement is under way, so that calls arriving together wait for the same one.
   */
  private reopening: Promise<void> | null = null;
  /**
   * Runs on across transports, so an id is not used twice within one connection.
   */
  private nextId = 0;
  private closed = false;
  private ready = false;

  constructor(server: string, open: () => McpTransport, filter: McpCallFilter | null = null) {
    this.server = server;
    this.open = open;
    this.filter = filter;
    // Opened right here, so whatever open throws comes out of the constructor.
    this.transport = open();
  }

  /** Shakes hands and gives the server's tools. */
  async connect(client: McpClient): Promise<McpToolInfo[]> {
    this.client = client;
    await this.shakeHands(this.transport);
    const tools: McpToolInfo[] = [];
    let cursor: unknown;
    for (let page = 0; page < pageLimit; page += 1) {
      const result = await this.call('tools/list', cursor === undefined ? {} : { cursor });
      tools.push(...toolsOf(result.tools));
      cursor = result.nextCursor;
      if (typeof cursor !== 'string' || cursor === '') break;
    }
    return tools;
  }

  callTool: McpCall = async (tool, input) => {
    // Before anything is sent: a call that has gone out is never repeated.
    if ((!this.ready || this.transport.lost) && !this.closed) await this.reopen();
    // The filter gets the bare function as a value, which works because it is an arrow property
    // and keeps its this. Calls the filter makes through it do not reopen the session.
    return this.filter ? this.filter(this.rawCallTool, tool, input) : this.rawCallTool(tool, input);
  };

  readonly rawCallTool: McpCall = async (tool, input) => {
    const { content, isError } = await this.call('tools/call', { name: tool, arguments: input });
    const texts = (Array.isArray(content) ? content : [])
      .filter(isRecord)
      .filter(item => item.type === 'text' && typeof item.text === 'string');
    // Texts are joined without a separator: 'a', an image and 'b' give 'ab'. Anything but a
    // literal true counts as no error.
    return { text: texts.map(item => item.text).join(''), isError: isError === true };
  };

  close(): Promise<void> {
    // Set before the transport closes, so that later calls do not reopen and a running replacement
    // notices it at its end.
    this.closed = true;
    return this.transport.close();
  }

  private reopen(): Promise<void> {
    this.reopening ??= this.replaceTransport().finally(() => {
      this.reopening = null;
    });
    return this.reopening;
  }

  private async replaceTransport(): Promise<void> {
    const old = this.transport;
    // Opened before the old transport is given up: if this throws, the connection still holds the
    // old one and the next call can try again.
    const transport = this.open();
    void old.close().catch(() => {});
    // Must be in place before the handshake, which sends its request through this field.
    this.transport = transport;
    this.ready = false;
    try {
      await this.shakeHands(transport);
    } catch (error) {
      // ready stays false after a failure, so the next tool call starts another replacement.
      await transport.close().catch(() => {});
      throw error;
    }
    // close may have been called while the handshake was awaited; the new transport must not
    // outlive it.
    if (this.closed) await transport.close();
  }

  private async shakeHands(transport: McpTransport): Promise<void> {
    const params = { protocolVersion, capabilities: {}, clientInfo: this.client };
    const result = await this.call('initialize', params);
    if (typeof result.protocolVersion === 'string') transport.setProtocolVersion(result.protocolVersion);
    await transport.notify({ jsonrpc: '2.0', method: 'notifications/initialized' });
    // Comes last: until the server has answered and been notified, a tool call may not rely on
    // this session.
    this.ready = true;
  }

  private async call(method: string, params: object): Promise<PlainRecord> {
    this.nextId += 1;
    const { error, result } = await this.transport.request({
      jsonrpc: '2.0',
      id: this.nextId,
      method,
      params,
    });
    if (error !== undefined && error !== null) {
      const { message, code } = isRecord(error) ? error : {};
      const text = typeof message === 'string' ? message : 'error';
      // An error with message 'x' and code -32601 becomes 'x (-32601)'; one that is no record
      // becomes 'error (0)'.
      throw new McpError('rpc', `${text} (${typeof code === 'number' ? code : 0})`);
    }
    // An empty record stands in for an unusable result, so callers can read fields from it without
    // checking.
    return isRecord(result) ? result : {};
  }
}

/**
 * Entries without a usable name are dropped, while a missing description or schema gets a plain
 * default, so one bad entry does not cost the others.
 */
function toolsOf(list: unknown): McpToolInfo[] {
  if (!Array.isArray(list)) return [];
  return list.filter(isRecord).flatMap(({ name, description, inputSchema }) => {
    if (typeof name !== 'string' || name === '') return [];
    return [
      {
        name,
        description: typeof description === 'string' ? description : '',
        inputSchema: isRecord(inputSchema) ? inputSchema : { type: 'object' },
      },
    ];
  });
}
