/*
 * Serves the exchange, the orchestrators and the bug board over HTTP or TLS, with tool calls as
 * JSON-RPC, announcements as plain posts and news as event streams. A request passes the simulated
 * faults first, then the token check, then goes to the handler for its path. Tool calls and
 * streams name their session in two headers, and that session must have been announced before. New
 * messages go from the exchange through its hook to the streams that are open. The returned object
 * also holds the fault switches, which the handlers read while they work.
 */
import { createServer, type IncomingMessage, type RequestListener, type ServerResponse } from 'node:http';
import { createServer as createTlsServer } from 'node:https';
import type { PlainRecord } from '../../src/shared/checks.ts';
import { recordIn, textIn } from '../../src/shared/loose-json.ts';
import type { Certificate } from '../account-service/certificate.ts';
import { readBody, serveAgain } from '../serve.ts';
import { BugBoard } from './bug-board.ts';
import { type ActiveSession, Exchange, keyOf, Refusal } from './exchange.ts';
import { OrchestratorExchange } from './orchestrators.ts';
import { announced } from './presence.ts';

export type DispatchServiceOptions = {
  /** Who a token belongs to. */
  userOf(token: string): string | null;
  /** Without one it speaks plain HTTP, which only a server that the user has set up himself may do. */
  tls?: Certificate;
  port?: number;
};

/**
 * The switches are read from this very object at each request or message, so set them on it and
 * not on a copy.
 */
export type DispatchService = {
  /** The address of its tools. */
  url: string;
  port: number;
  exchange: Exchange;
  orchestrators: OrchestratorExchange;
  bugs: BugBoard;
  /** Answers to the next calls, announcements or streams: a status, and how long to wait then. */
  refuse(path: 'mcp' | 'mcp/bugs' | 'presence' | 'push', status: number, retryAfter?: number): void;
  /** Every answer comes that much later. */
  slowMs: number;
  /** Nobody reaches it; it knows all that it knew when they do again. */
  away: boolean;
  /** Takes the next message, and says so to nobody. */
  loseNext: boolean;
  /** Ends the streams that are open. */
  dropStreams(): void;
  /** Tells of the next message twice. */
  repeatNext: boolean;
  close(): Promise<void>;
};

const toolNames = ['sessions', 'send', 'inbox', 'read', 'workgroups'];
const groupTools = ['create', 'add', 'remove', 'leave'];
const tools = [
  ...toolNames.map(name => `dispatch_${name}`),
  ...groupTools.map(name => `dispatch_workgroup_${name}`),
].map(name => ({ name, description: name.replaceAll('_', ' '), inputSchema: { type: 'object' } }));

/** Sessions of one user write to each other through it, from wherever they are. */
export async function startDispatchService(options: DispatchServiceOptions): Promise<DispatchService> {
  const exchange = new Exchange();
  const orchestrators = new OrchestratorExchange();
  const bugs = new BugBoard();
  // One open stream per place: the session key alone for messages, or "orch " and the key for
  // requests between orchestrators.
  const streams = new Map<string, ServerResponse>();
  // Each entry is used up by one request to its path.
  const refusals: { path: string; status: number; headers: { [name: string]: string } }[] = [];
  // A receiver without an open stream misses the event, but the message still waits in its inbox.
  const push = (response: ServerResponse | undefined, event: string, data: object) =>
    response?.write(`event: ${event}\r\ndata: ${JSON.stringify(data)}\r\n\r\n`);

  // Drops the envelope and the sender's keys and tells just the suite, so a receiver has to fetch
  // the body with dispatch_read.
  exchange.onMessage = ({ enc, from_keys, ...message }, receivers) => {
    const told = { schema_version: '1', ...message, e2e: { suite: recordIn({ enc }, 'enc').suite } };
    for (const receiver of receivers) {
      for (let times = service.repeatNext ? 2 : 1; times > 0; times -= 1) {
        push(streams.get(keyOf(receiver)), 'message.created', told);
      }
    }
    // Reset after the loop over the receivers, so all of them hear of the same message twice.
    service.repeatNext = false;
  };

  const answerMcp = async (
    request: IncomingMessage,
    response: ServerResponse,
    offered: object[],
    act: (tool: string, input: PlainRecord) => PlainRecord,
  ) => {
    // Answered before the body is read and parsed, as a DELETE need not have one.
    if (request.method === 'DELETE') return response.writeHead(204).end();
    const { id, method, params } = JSON.parse(await readBody(request)) as PlainRecord;
    // JSON-RPC calls without an id are notifications, which expect no result.
    if (id === undefined) return response.writeHead(202).end();
    const reply = (result: object) =>
      response
        .writeHead(200, { 'content-type': 'application/json' })
        .end(JSON.stringify({ jsonrpc: '2.0', id, result }));
    if (method === 'initialize') {
      return reply({
        protocolVersion: '2025-06-18',
        capabilities: { tools: {} },
        serverInfo: { name: 'dispatch' },
      });
    }
    if (method === 'tools/list') return reply({ tools: offered });
    const content = (answer: object, isError = false) =>
      reply({ content: [{ type: 'text', text: JSON.stringify(answer) }], isError });
    // The caller's session is looked up inside act, hence within this try: a session that is not
    // announced gets a tool error, not a failed HTTP call. Initializing and listing tools work
    // without any session.
    try {
      const call = params as PlainRecord;
      const answer = act(textIn(call, 'name'), recordIn(call, 'arguments'));
      // By now the message has been stored, so the sender loses the connection without learning
      // that it arrived. Other tools, and a send that is refused, leave the switch set for a later
      // one.
      if (!service.loseNext || call.name !== 'dispatch_send') return content(answer);
      service.loseNext = false;
      return request.socket.destroy();
    } catch (error) {
      // Anything but a refusal goes up to the listener, which answers 500.
      if (!(error instanceof Refusal)) throw error;
      return content({ error: error.code, message: error.message }, true);
    }
  };

  const callerOf = ({ headers }: IncomingMessage, user: string): ActiveSession => {
    const caller = exchange.sessions.get(
      keyOf({ client_kind: headers['x-dispatch-client-kind'], session_id: headers['x-dispatch-session-id'] }),
    );
    // A session of another user is refused in the same words as one that does not exist.
    if (caller?.user === user) return caller;
    throw new Refusal('inactive_session', 'this session is not announced');
  };

  orchestrators.onRequest = (request, key) =>
    push(streams.get(`orch ${key}`), 'orch.message.created', request);

  const openStream = (request: IncomingMessage, response: ServerResponse, start = '') => {
    const { headers } = request;
    const key = keyOf({
      client_kind: headers['x-dispatch-client-kind'],
      session_id: headers['x-dispatch-session-id'],
    });
    if (!exchange.sessions.has(key)) return response.writeHead(403).end();
    const place = start + key;
    // A second stream for the same place is turned away instead of replacing the first, so the
    // close handler below can only remove its own entry.
    if (streams.has(place)) return response.writeHead(409).end();
    streams.set(place, response);
    response.on('close', () => streams.delete(place));
    response.writeHead(200, { 'content-type': 'text/event-stream' });
    return push(response, 'ready', {});
  };

  const handle = async (request: IncomingMessage, response: ServerResponse) => {
    if (service.away) return request.socket.destroy();
    // Makes "/v1/presence" and "/presence" the same path.
    const path = (request.url ?? '').replace(/^\/(v1\/)?/, '');
    if (service.slowMs > 0) await new Promise(resolve => setTimeout(resolve, service.slowMs));
    // Takes the oldest refusal for this path, so several queued for it come in the order they were
    // added. It precedes the token check, so a call with a bad token uses one up too.
    const at = refusals.findIndex(refusal => refusal.path === path);
    const [refusal] = at === -1 ? [] : refusals.splice(at, 1);
    if (refusal) return response.writeHead(refusal.status, refusal.headers).end();
    const user = options.userOf(request.headers.authorization?.replace('Bearer ', '') ?? '');
    if (user === null) return response.writeHead(401).end();
    if (path === 'mcp') {
      return answerMcp(request, response, tools, (...call) =>
        exchange.call(callerOf(request, user), ...call),
      );
    }
    if (path === 'mcp/orch') {
      return answerMcp(request, response, orchestrators.tools, (...call) =>
        orchestrators.call(callerOf(request, user), ...call),
      );
    }
    if (path === 'mcp/bugs') {
      // Needs the user but no announced session, unlike the two tool paths above.
      return answerMcp(request, response, bugs.tools, (...call) => bugs.call(user, ...call));
    }
    if (path === 'push') return openStream(request, response);
    if (path === 'orch/push') return openStream(request, response, 'orch ');
    if (path !== 'presence') return response.writeHead(404).end();
    const answer = announced(exchange, user, JSON.parse(await readBody(request)));
    return response.writeHead(answer ? 200 : 400).end(JSON.stringify(answer ?? {}));
  };
  const listener: RequestListener = (request, response) => {
    handle(request, response).catch(error => {
      // Once the headers are out, as on an open stream, the status can no longer change.
      if (!response.headersSent) response.writeHead(500).end(String(error));
    });
  };
  const { tls } = options;
  const make = () => (tls ? createTlsServer(tls, listener) : createServer(listener));
  const { port, close } = await serveAgain(make, options.port ?? 0);
  const service: DispatchService = {
    url: `${tls ? 'https' : 'http'}://127.0.0.1:${port}/mcp`,
    port,
    exchange,
    orchestrators,
    bugs,
    slowMs: 0,
    away: false,
    loseNext: false,
    repeatNext: false,
    refuse(path, status, retryAfter) {
      // Without a waiting time, or with 0, no retry-after header is sent.
      refusals.push({ path, status, headers: retryAfter ? { 'retry-after': String(retryAfter) } : {} });
    },
    dropStreams() {
      // Destroying a stream sets off its close handler, which frees its place for a new
      // connection.
      for (const stream of streams.values()) stream.destroy();
    },
    close,
  };
  return service;
}
