import http, { type IncomingMessage } from 'node:http';
import https from 'node:https';
import { responseOf } from '../../../node/http-response.ts';

export type PatientFetchLimits = {
  /** How long an unused connection is kept for the next call. */
  idleMs: number;
  connectMs: number;
};

/**
 * A fetch for answers that take their time. The platform's gives up after five minutes without a byte, and
 * closes unused connections after four seconds, so that a model call after most tool calls would start with
 * a new handshake. It follows no redirects and leaves the answer as encoded as it came.
 */
export function patientFetch({ idleMs, connectMs }: PatientFetchLimits): typeof fetch {
  // An agent's time limit closes only connections that carry no request.
  const agents = {
    'http:': new http.Agent({ keepAlive: true, timeout: idleMs }),
    'https:': new https.Agent({ keepAlive: true, timeout: idleMs }),
  };

  return async (input, init) => {
    const request = new Request(input, { ...init, signal: null });
    const signal = init?.signal ?? (input instanceof Request ? input.signal : undefined);
    const body = Buffer.from(await request.arrayBuffer());
    const url = new URL(request.url);
    const secure = url.protocol === 'https:';
    const options = {
      method: request.method,
      headers: { 'accept-encoding': 'identity', ...Object.fromEntries(request.headers) },
      agent: agents[secure ? 'https:' : 'http:'],
      signal,
    };

    const send = () =>
      new Promise<IncomingMessage>((resolve, reject) => {
        let answered = false;
        const outgoing = (secure ? https : http).request(url, options, message => {
          answered = true;
          if (isAnswer(message)) return resolve(message);
          message.destroy();
          reject(unexpectedStatus(message));
        });
        // Without this a server that changes the protocol would leave the call waiting for ever.
        outgoing.on('upgrade', (message, socket) => {
          socket.destroy();
          reject(unexpectedStatus(message));
        });
        outgoing.on('socket', socket => {
          // Notices a dead connection during a long silence.
          socket.setKeepAlive(true, 15_000);
          if (outgoing.reusedSocket) return;
          const timer = setTimeout(() => outgoing.destroy(connectTimeout(url.host)), connectMs);
          socket.once(secure ? 'secureConnect' : 'connect', () => clearTimeout(timer));
          socket.once('close', () => clearTimeout(timer));
        });
        outgoing.on('error', error => {
          // The server closed the unused connection just as it was taken again.
          if (outgoing.reusedSocket && !answered && isReset(error)) send().then(resolve, reject);
          else reject(error);
        });
        outgoing.end(body);
      });

    try {
      return responseOf(await send(), request.method);
    } catch (error) {
      signal?.throwIfAborted();
      // Holds one failure for each address of the host, and no message of its own.
      const cause = error instanceof AggregateError ? error.errors.at(-1) : error;
      throw new TypeError('fetch failed', { cause });
    }
  };
}

function connectTimeout(host: string): Error {
  const error = new Error(`no connection to ${host} in time`);
  return Object.assign(error, { code: 'UND_ERR_CONNECT_TIMEOUT' });
}

/** A `Response` takes no other status. */
function isAnswer({ statusCode = 0 }: IncomingMessage): boolean {
  return statusCode >= 200 && statusCode <= 599;
}

function unexpectedStatus({ statusCode }: IncomingMessage): Error {
  return new Error(`unexpected HTTP status ${statusCode}`);
}

function isReset(error: NodeJS.ErrnoException): boolean {
  return error.code === 'ECONNRESET' || error.code === 'ECONNABORTED' || error.code === 'EPIPE';
}
