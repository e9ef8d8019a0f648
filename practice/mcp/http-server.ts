/*
 * Plays an MCP server over HTTP or HTTPS on the local machine, for clients that must cope with
 * lost sessions, refusals and odd streams. One listener records the headers of a message, spends a
 * queued refusal if there is one, checks the session, and then takes a reply, asks its own
 * questions, misbehaves or answers through `tools.answer`. It shares `received`, `refusals` and
 * `sessions` with the returned handle, so the caller can change its behaviour while it runs. A
 * client must send `initialize` first and repeat the session id it gets back.
 */
import { createServer, type IncomingHttpHeaders, type RequestListener, type ServerResponse } from 'node:http';
import { createServer as createTlsServer } from 'node:https';
import { readBody, serve } from '../serve.ts';
import tools from './tools.cjs';

export type McpHttpServer = {
  url: string;
  /** The headers of each message. */
  received: IncomingHttpHeaders[];
  /** Forgets every session, as a restart does. */
  forget(): void;
  /** Refuses the next messages with these statuses. */
  refuse(...answers: { status: number; headers?: { [name: string]: string } }[]): void;
  close(): Promise<void>;
};

/**
 * Each write starts from the callback of the one before, so the endless text goes out no faster
 * than the response takes it, and stops once the response is destroyed.
 */
function repeat(response: ServerResponse, text: string) {
  if (!response.destroyed) response.write(text, () => repeat(response, text));
}

const awkward: { [tool: string]: (response: ServerResponse, id: number) => unknown } = {
  die: response => response.destroy(),
  // No newline ever follows, so the client sees a single line that grows by 100,006 characters a
  // write and never becomes an event.
  flood: response => repeat(eventStream(response), `data: ${'x'.repeat(100_000)}`),
  chatter: response => repeat(eventStream(response), 'data: { still working\n\n'.repeat(5_000)),
  nonsense: (response, id) => {
    const events = tools.nonsense(id).map(message => `data: ${message}\n\n`);
    return eventStream(response).write(events.join(''));
  },
};

const eventStream = (response: ServerResponse) =>
  response.writeHead(200, { 'content-type': 'text/event-stream' });

/** An MCP server over HTTP. It answers calls as event streams and leaves them open, as some do. */
export async function startMcpServer(
  port = 0,
  tls: { key: string; cert: string } | null = null,
): Promise<McpHttpServer> {
  const received: IncomingHttpHeaders[] = [];
  const refusals: { status: number; headers?: { [name: string]: string } }[] = [];
  const sessions = new Set<string>();
  /** The call that waits for the client's replies, and those. */
  let asking: { response: ServerResponse; id: number; replies: unknown[] } | null = null;
  let made = 0;
  const listener: RequestListener = async (request, response) => {
    received.push(request.headers);
    // Taken before anything else is looked at, so a refusal also hits `initialize` and DELETE, one
    // message each, in the order queued.
    const refusal = refusals.shift();
    if (refusal) return response.writeHead(refusal.status, refusal.headers).end();
    if (request.method === 'DELETE') return response.writeHead(204).end();
    const { id, method, params, result: reply, error } = JSON.parse(await readBody(request));
    const session = String(request.headers['mcp-session-id'] ?? '');
    if (method !== 'initialize' && !sessions.has(session)) {
      return response.writeHead(404).end('Session not found');
    }
    if (id === undefined) return response.writeHead(202).end();
    // An id without a method is a reply to `ask`. The second one releases the answer on the stream
    // that `ask` left open, while this request gets a bare 202.
    if (method === undefined) {
      asking?.replies.push(reply ?? error.code);
      if (asking?.replies.length === 2) {
        const content = [{ type: 'text', text: JSON.stringify(asking.replies) }];
        const answer = { jsonrpc: '2.0', id: asking.id, result: { content } };
        asking.response.write(`data: ${JSON.stringify(answer)}\n\n`);
      }
      return response.writeHead(202).end();
    }
    if (params?.name === 'ask') {
      asking = { response: eventStream(response), id, replies: [] };
      const questions = ['ping', 'roots/list'].map(name => ({ jsonrpc: '2.0', id: name, method: name }));
      return response.write(questions.map(question => `data: ${JSON.stringify(question)}\n\n`).join(''));
    }
    const act = awkward[params?.name];
    if (act) return act(response, id);
    const result = tools.answer(method, params);
    // A call such as `hang` stops here, with no headers sent and the response left open.
    if (!result) return undefined;
    const message = JSON.stringify({ jsonrpc: '2.0', id, result });
    if (method !== 'initialize') {
      return eventStream(response).write(
        `event: message\r\ndata: {"method":"note"}\r\n\r\ndata: ${message}\r\n\r\n`,
      );
    }
    // `forget` does not reset the count, so a new session never gets the id of a forgotten one.
    made += 1;
    sessions.add(`session${made}`);
    const headers = { 'content-type': 'application/json', 'mcp-session-id': `session${made}` };
    return response.writeHead(200, headers).end(message);
  };
  const server = tls ? createTlsServer(tls, listener) : createServer(listener);
  const { port: given, close } = await serve(server, port);
  return {
    url: `${tls ? 'https' : 'http'}://127.0.0.1:${given}/mcp`,
    received,
    forget: () => sessions.clear(),
    refuse: (...answers) => refusals.push(...answers),
    close,
  };
}
