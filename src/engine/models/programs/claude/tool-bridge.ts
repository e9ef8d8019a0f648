/*
 * Serves the engine's tools as a small MCP server over HTTP on the loopback address. A request
 * passes the token and method check, then has its body read and parsed, and is answered as
 * JSON-RPC by `reply`. A `tools/call` stays open until the handler settles, so a slow tool simply
 * holds its response back. `start` must finish before `url` or `config` is used, since the port is
 * known only then.
 */
import { randomBytes, timingSafeEqual } from 'node:crypto';
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import type { PlainRecord } from '../../../../shared/checks.ts';
import { recordOf, textOf } from '../../../../shared/loose-json.ts';
import type { ToolSchema } from '../../types.ts';
import { inputOf } from '../record-values.ts';
import type { ToolResult } from './tool-calls.ts';

/**
 * 64 MiB, that is 67,108,864 bytes; a body of exactly this size still passes.
 */
const mostBodyBytes = 64 * 1024 * 1024;
const oldestProtocol = '2025-06-18';

/** Null when the session is gone. */
export type BridgeHandler = (name: string, input: PlainRecord) => Promise<ToolResult | null>;

type Reply = { result: unknown } | { error: { code: number; message: string } };

/**
 * Offers the engine's tools to a program that takes tools from MCP servers only. It listens on this computer alone
 * and answers nobody who does not know its token.
 */
export class McpToolBridge {
  /**
   * 32 random bytes as 64 hex characters, new for each bridge.
   */
  private readonly token = randomBytes(32).toString('hex');
  private readonly tools: readonly ToolSchema[];
  private readonly handler: BridgeHandler;
  /**
   * Zero switches off Node's limit on the time for receiving a whole request; the headers still
   * have to come within a minute.
   */
  private readonly server = createServer(
    { requestTimeout: 0, headersTimeout: 60_000, keepAliveTimeout: 60_000 },
    (request, response) => void this.answer(request, response),
  );

  private constructor(tools: readonly ToolSchema[], handler: BridgeHandler) {
    this.tools = tools;
    this.handler = handler;
  }

  static async start(tools: readonly ToolSchema[], handler: BridgeHandler): Promise<McpToolBridge> {
    const bridge = new McpToolBridge(tools, handler);
    await new Promise<void>((resolve, reject) => {
      // Port 0 lets the system choose a free one. A failure to listen is an event and not an
      // exception, so it has to be turned into a rejection.
      bridge.server.once('error', reject).listen(0, '127.0.0.1', resolve);
    });
    return bridge;
  }

  get url(): string {
    return `http://127.0.0.1:${(this.server.address() as AddressInfo).port}/mcp`;
  }

  /** The text of the file that leads the program here. It holds the token. */
  config(): string {
    const headers = { Authorization: `Bearer ${this.token}` };
    return JSON.stringify({ mcpServers: { oru: { type: 'http', url: this.url, headers } } });
  }

  /**
   * Compares serialized text, so another order of tools or of keys counts as a difference.
   */
  sameTools(tools: readonly ToolSchema[]): boolean {
    return JSON.stringify(tools) === JSON.stringify(this.tools);
  }

  close(): void {
    this.server.close();
    // `close` alone takes no new connections but leaves busy ones open, and a waiting tool call
    // would hold the server up.
    this.server.closeAllConnections();
  }

  private async answer(request: IncomingMessage, response: ServerResponse): Promise<void> {
    const refusal = this.refusal(request);
    if (refusal) {
      // The body is read and thrown away, so that its bytes do not stand in the way of the next
      // request on a kept connection.
      request.resume();
      response
        .writeHead(refusal, { 'Content-Length': 0, ...(refusal === 405 ? { Allow: 'POST' } : {}) })
        .end();
      return;
    }
    const body = await readBody(request);
    if (body === null) return send(response, 400, null, failure(-32_700, 'request too large'));
    let message: unknown;
    try {
      message = JSON.parse(body);
    } catch {
      return send(response, 400, null, failure(-32_700, 'parse error'));
    }
    const { id = null, method, params } = recordOf(message);
    // A message without an id is a notification in JSON-RPC and gets no reply body, whatever its
    // method.
    if (id === null) {
      response.writeHead(202, { 'Content-Length': 0 }).end();
      return;
    }
    send(response, 200, id, await this.reply(String(method), recordOf(params)));
  }

  /** The status of a request that is not looked at any further. */
  private refusal({ headers, method }: IncomingMessage): number | null {
    const given = Buffer.from(headers.authorization ?? '');
    const wanted = Buffer.from(`Bearer ${this.token}`);
    // `timingSafeEqual` throws for buffers of different length, so the lengths are compared first.
    if (given.length !== wanted.length || !timingSafeEqual(given, wanted)) return 401;
    // Ending a session is accepted but changes nothing here; it shares this path because its body
    // does not matter.
    if (method === 'DELETE') return 200;
    return method === 'POST' ? null : 405;
  }

  private async reply(method: string, params: PlainRecord): Promise<Reply> {
    if (method === 'initialize') {
      // The version the client names is given back unchanged; the constant serves only when none
      // is given as a string.
      const { protocolVersion } = params;
      return {
        result: {
          protocolVersion: typeof protocolVersion === 'string' ? protocolVersion : oldestProtocol,
          capabilities: { tools: { listChanged: false } },
          serverInfo: { name: 'oru', version: '1' },
        },
      };
    }
    if (method === 'ping') return { result: {} };
    if (method === 'tools/list') return { result: { tools: this.tools.map(offered) } };
    if (method !== 'tools/call') return failure(-32_601, `method not found: ${method}`);
    const { name, arguments: input } = params;
    const result = await this.handler(textOf(name), inputOf(input));
    // Null from the handler means that nobody is left to answer, which becomes a protocol error. A
    // tool that failed is an ordinary result with `isError` set.
    if (!result) return failure(-32_603, 'oru session closed');
    const text = result.content || '(no output)';
    return { result: { content: [{ type: 'text', text }], isError: result.isError } };
  }
}

const failure = (code: number, message: string): Reply => ({ error: { code, message } });

const offered = ({ name, description, parameters }: ToolSchema) => ({
  name,
  description,
  inputSchema: parameters ?? { type: 'object' },
});

function send(response: ServerResponse, status: number, id: unknown, reply: Reply): void {
  const body = JSON.stringify({ jsonrpc: '2.0', id, ...reply });
  // The length is counted in bytes, which is more than `body.length` once the text has characters
  // outside ASCII.
  const headers = { 'Content-Type': 'application/json', 'Content-Length': Buffer.byteLength(body) };
  response.writeHead(status, headers).end(body);
}

/** Null for a body that is too large. */
async function readBody(request: IncomingMessage): Promise<string | null> {
  const chunks: Buffer[] = [];
  let size = 0;
  try {
    for await (const chunk of request as AsyncIterable<Buffer>) {
      size += chunk.length;
      // Past the limit the chunks are still read but no longer kept, so memory stays bounded and
      // the request can still be answered with 400.
      if (size <= mostBodyBytes) chunks.push(chunk);
    }
  } catch {
    // The program has gone; nobody reads the answer.
  }
  return size > mostBodyBytes ? null : Buffer.concat(chunks).toString('utf8');
}
