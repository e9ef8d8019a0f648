import { setTimeout as sleep } from 'node:timers/promises';
import { isRecord, type PlainRecord } from '../../../shared/checks.ts';
import { retryAfterMs } from '../../dispatch/retry-after.ts';
import { McpError, rateLimitedError } from '../errors.ts';
import { mcpBodyText, mcpHttpExchange, readMcpBody } from './http-exchange.ts';
import { findJsonRpcAnswer, type JsonRpcMessage, parseMessage, sseMessages } from './json-rpc.ts';
import { linesOf } from './lines.ts';
import { waitAtMost } from './time-limits.ts';
import type { McpTransport } from './transport.ts';

const longestRateWait = 2_000;
const excerptBytes = 300;
const closeLimitMs = 5_000;

export type McpHttpOptions = {
  url: string;
  headers: { [name: string]: string };
  /** Asked for every request, so that a renewed token counts at once. */
  token?: () => Promise<string>;
  fetchImpl: typeof fetch;
  extraHeaders?: () => { [name: string]: string };
  renewToken?: () => Promise<unknown>;
};

/** One POST for each message; the answer comes as JSON or as an event stream. */
export class McpHttpTransport implements McpTransport {
  lost = false;
  private readonly options: McpHttpOptions;
  private sessionId: string | null = null;
  private protocolVersion: string | null = null;

  constructor(options: McpHttpOptions) {
    this.options = options;
  }

  setProtocolVersion(version: string): void {
    this.protocolVersion = version;
  }

  async request(message: JsonRpcMessage & { id: number }): Promise<PlainRecord> {
    const response = await this.post(message);
    const type = response.headers.get('content-type') ?? '';
    const answer = type.includes('text/event-stream')
      ? await answerInStream(response, message.id)
      : findJsonRpcAnswer(parseMessage(await readMcpBody(response)), message.id);
    if (!answer) throw new McpError('protocol', `the server sent no answer to ${message.method}`);
    return answer;
  }

  async notify(message: JsonRpcMessage): Promise<void> {
    const response = await this.post(message);
    await response.body?.cancel().catch(() => {});
  }

  async close(): Promise<void> {
    // A lost session is none that could be ended.
    if (this.sessionId !== null && !this.lost) await waitAtMost(this.endSession(), closeLimitMs);
    this.sessionId = null;
  }

  private async endSession(): Promise<void> {
    try {
      const headers = await this.makeHeaders(false);
      const { url, fetchImpl } = this.options;
      const response = await mcpHttpExchange(url, { method: 'DELETE', headers }, fetchImpl, closeLimitMs);
      await response.body?.cancel();
    } catch {
      // The server forgets the session in its own time.
    }
  }

  private async makeHeaders(withBody: boolean): Promise<{ [name: string]: string }> {
    const { headers, token, extraHeaders } = this.options;
    const own = Object.entries(headers).filter(([name]) => !token || name.toLowerCase() !== 'authorization');
    return {
      ...Object.fromEntries(own),
      ...(token ? { Authorization: `Bearer ${await token()}` } : {}),
      ...extraHeaders?.(),
      ...(this.sessionId ? { 'Mcp-Session-Id': this.sessionId } : {}),
      ...(this.protocolVersion ? { 'MCP-Protocol-Version': this.protocolVersion } : {}),
      ...(withBody
        ? { 'Content-Type': 'application/json', Accept: 'application/json, text/event-stream' }
        : {}),
    };
  }

  private async post(message: JsonRpcMessage): Promise<Response> {
    const { token, renewToken } = this.options;
    let response = await this.send(message);
    if (response.status === 401 && token && renewToken) {
      const renewed = await renewToken().then(
        () => true,
        () => false,
      );
      if (renewed) response = await this.sendAgain(message, response);
    }
    if (response.status === 429 && token) response = await this.afterRateLimit(message, response);
    const sessionId = response.headers.get('mcp-session-id');
    if (sessionId) this.sessionId = sessionId;
    if (!response.ok) throw await this.statusError(response);
    return response;
  }

  private async send(message: JsonRpcMessage): Promise<Response> {
    const { url, fetchImpl } = this.options;
    const headers = await this.makeHeaders(true);
    const body = JSON.stringify(message);
    try {
      return await mcpHttpExchange(url, { method: 'POST', headers, body }, fetchImpl);
    } catch (error) {
      if (isRefusedConnection(error)) this.lost = true;
      throw error;
    }
  }

  private async sendAgain(message: JsonRpcMessage, refused: Response): Promise<Response> {
    await refused.body?.cancel().catch(() => {});
    return this.send(message);
  }

  private async afterRateLimit(message: JsonRpcMessage, refused: Response): Promise<Response> {
    const wait = retryAfterMs(refused.headers.get('retry-after'));
    if (wait <= 0 || wait > longestRateWait) throw rateLimitedError(wait);
    await sleep(wait);
    const response = await this.sendAgain(message, refused);
    if (response.status === 429) throw rateLimitedError(retryAfterMs(response.headers.get('retry-after')));
    return response;
  }

  private async statusError(response: Response): Promise<McpError> {
    const excerpt = (await readMcpBody(response, excerptBytes).catch(() => '')).trim();
    const { status } = response;
    // What servers that were started anew say of a session they do not know.
    const unknownSession = status === 404 || (status === 400 && /session|not initialized/i.test(excerpt));
    if (this.sessionId !== null && unknownSession) this.lost = true;
    return new McpError('http', excerpt === '' ? `HTTP ${status}` : `HTTP ${status}: ${excerpt}`);
  }
}

/** Reads no further than the answer: some servers leave the stream open behind it. */
async function answerInStream(response: Response, id: number): Promise<PlainRecord | null> {
  for await (const message of sseMessages(linesOf(mcpBodyText(response)))) {
    const answer = findJsonRpcAnswer(message, id);
    if (answer) return answer;
  }
  return null;
}

/** Nothing listens there any more: with the server its session has ended. */
function isRefusedConnection(error: unknown): boolean {
  const { cause = error } = error instanceof Error ? error : {};
  return isRecord(cause) && cause.code === 'ECONNREFUSED';
}
