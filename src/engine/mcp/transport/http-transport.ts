/*
 * Carries JSON-RPC messages to an MCP server over HTTP. Requests and notifications share one path
 * that builds the headers, posts, and tries again after a renewed token or a short rate limit; a
 * request then looks for its answer in the body. The session id a server hands out is remembered
 * and sent along from then on. Once the server refuses connections or no longer knows the session,
 * `lost` is set, and closing sends nothing more.
 */
import { setTimeout as sleep } from 'node:timers/promises';
import { linesOf } from '../../../node/programs/output.ts';
import { isRecord, type PlainRecord } from '../../../shared/checks.ts';
import { retryAfterMs } from '../../dispatch/retry-after.ts';
import { McpError, rateLimitedError } from '../errors.ts';
import { mcpBody, mcpHttpExchange, readMcpBody } from './http-exchange.ts';
import { findJsonRpcAnswer, type JsonRpcMessage, parseMessage, replyTo, sseMessages } from './json-rpc.ts';
import { within } from './time-limits.ts';
import type { McpTransport } from './transport.ts';

const requestLimit = { ms: 300_000 };
const closeLimit = { ms: 5_000 };
/**
 * In milliseconds. A longer wait is reported to the caller instead of being slept through.
 */
const longestRateWait = 2_000;
const excerptBytes = 300;
/** Replies to one call's questions that may be on their way at once. */
const openReplies = 16;

/**
 * `renewToken` is only used together with `token`. `extraHeaders` is asked anew for each message
 * and wins over configured headers of the same spelling.
 */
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
  /**
   * Nothing in this class sets it back to false, so a lost transport stays lost.
   */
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

  request(message: JsonRpcMessage & { id: number }, signal: AbortSignal): Promise<PlainRecord> {
    // `own` is the signal to pass on from here, as it is the one that `within` hands out for the
    // limited run.
    return within({ ...requestLimit, signal }, async own => {
      const response = await this.post(message, own);
      const type = response.headers.get('content-type') ?? '';
      const answer = type.includes('text/event-stream')
        ? await this.answerInStream(response, message.id, own)
        : findJsonRpcAnswer(parseMessage(await readMcpBody(response)), message.id);
      if (!answer) throw new McpError('protocol', `the server sent no answer to ${message.method}`);
      return answer;
    });
  }

  notify(message: object, signal: AbortSignal): Promise<void> {
    return within({ ...requestLimit, signal }, async own => {
      const response = await this.post(message, own);
      // Nobody reads the answer to a notification, so its body is cancelled to let go of the
      // connection.
      await response.body?.cancel().catch(() => {});
    });
  }

  async close(): Promise<void> {
    // A lost session is none that could be ended. Any other the server forgets in its own time.
    if (this.sessionId !== null && !this.lost) {
      // Ending the session is a courtesy: it gets 5 seconds, and a failure does not reach whoever
      // closes.
      await within(closeLimit, signal => this.endSession(signal)).catch(() => {});
    }
    this.sessionId = null;
  }

  /** Reads no further than the answer: some servers leave the stream open behind it. */
  private async answerInStream(
    response: Response,
    id: number,
    signal: AbortSignal,
  ): Promise<PlainRecord | null> {
    // Holds the replies still under way. Each one removes itself when it settles, so the size is
    // the number of open ones.
    const replies = new Set<Promise<void>>();
    for await (const message of sseMessages(linesOf(mcpBody(response)))) {
      const answer = findJsonRpcAnswer(message, id);
      // Replies still under way are not waited for once the answer is there.
      if (answer) return answer;
      // The server may want them before it goes on, or take them only once the call has ended.
      for (const reply of [message].flat().map(replyTo)) {
        if (!reply) continue;
        // With 16 open, the next reply waits for one to finish: of 20 pings in a batch, the 17th
        // has to wait. The race cannot reject, because each reply swallows its own failure; a
        // reply that fails does not fail the call.
        if (replies.size >= openReplies) await Promise.race(replies);
        const sent = this.notify(reply, signal)
          .catch(() => {})
          .finally(() => replies.delete(sent));
        replies.add(sent);
      }
    }
    return null;
  }

  private async endSession(signal: AbortSignal): Promise<void> {
    const headers = await this.makeHeaders(false);
    const { url, fetchImpl } = this.options;
    const response = await mcpHttpExchange(url, { method: 'DELETE', headers }, fetchImpl, signal);
    await response.body?.cancel();
  }

  private async makeHeaders(withBody: boolean): Promise<{ [name: string]: string }> {
    const { headers, token, extraHeaders } = this.options;
    // With a token, a configured Authorization header is dropped in any spelling. Object keys are
    // case-sensitive, so "authorization" would otherwise stand beside the new one instead of being
    // replaced.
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

  /**
   * The order matters: the token is renewed first, so a 429 to the repeated message is still
   * handled. Each repeat happens at most once, and a second 401 ends as an error.
   */
  private async post(message: object, signal: AbortSignal): Promise<Response> {
    const { token, renewToken } = this.options;
    let response = await this.send(message, signal);
    if (response.status === 401 && token && renewToken) {
      const renewed = await renewToken().then(
        () => true,
        () => false,
      );
      // If the renewal fails, the 401 stays unread, so its text can still go into the error.
      if (renewed) response = await this.sendAgain(message, response, signal);
    }
    // Without a token, a 429 is reported like any other bad status.
    if (response.status === 429 && token) response = await this.afterRateLimit(message, response, signal);
    const sessionId = response.headers.get('mcp-session-id');
    if (sessionId) this.sessionId = sessionId;
    if (!response.ok) throw await this.statusError(response);
    return response;
  }

  /**
   * Headers are built anew on each attempt, which is how a repeat picks up the renewed token.
   */
  private async send(message: object, signal: AbortSignal): Promise<Response> {
    const { url, fetchImpl } = this.options;
    const headers = await this.makeHeaders(true);
    const body = JSON.stringify(message);
    try {
      return await mcpHttpExchange(url, { method: 'POST', headers, body }, fetchImpl, signal);
    } catch (error) {
      if (isRefusedConnection(error)) this.lost = true;
      throw error;
    }
  }

  private async sendAgain(message: object, refused: Response, signal: AbortSignal): Promise<Response> {
    await refused.body?.cancel().catch(() => {});
    return this.send(message, signal);
  }

  private async afterRateLimit(message: object, refused: Response, signal: AbortSignal): Promise<Response> {
    const wait = retryAfterMs(refused.headers.get('retry-after'));
    // A wait of 1,500 ms is slept through, while 0 or 3,000 fails at once.
    if (wait <= 0 || wait > longestRateWait) throw rateLimitedError(wait);
    await sleep(wait, undefined, { signal });
    const response = await this.sendAgain(message, refused, signal);
    // No third attempt: the error carries the wait named in the second refusal.
    if (response.status === 429) throw rateLimitedError(retryAfterMs(response.headers.get('retry-after')));
    return response;
  }

  private async statusError(response: Response): Promise<McpError> {
    // A body that cannot be read must not hide the status, so the error then names the status
    // alone.
    const excerpt = (await readMcpBody(response, excerptBytes).catch(() => '')).trim();
    const { status } = response;
    // What servers that were started anew say of a session they do not know.
    const isUnknown = status === 404 || (status === 400 && /session|not initialized/i.test(excerpt));
    // A 404 before any session was given is an ordinary HTTP error, such as a wrong address. With
    // a session it becomes "unknownSession" and marks the transport as lost.
    const isForgotten = isUnknown && (this.lost || this.sessionId !== null);
    if (isForgotten) this.lost = true;
    return new McpError(
      isForgotten ? 'unknownSession' : 'http',
      excerpt === '' ? `HTTP ${status}` : `HTTP ${status}: ${excerpt}`,
    );
  }
}

/** Nothing listens there any more: with the server its session has ended. */
function isRefusedConnection(error: unknown): boolean {
  // Node's fetch wraps the socket error in the `cause` of its own. Where there is no cause, the
  // error itself is examined.
  const { cause = error } = error instanceof Error ? error : {};
  return isRecord(cause) && cause.code === 'ECONNREFUSED';
}
