import http, { type IncomingMessage } from 'node:http';
import https from 'node:https';
import { Readable } from 'node:stream';
import { setImmediate as nextTurn } from 'node:timers/promises';
import { breather } from '../../../node/breather.ts';
import { responseOf } from '../../../node/http-response.ts';

const sliceSize = 262_144;
/** Longer than the way to a server on the other side of the world and back. */
const atOnceMs = 300;

export type PatientFetchLimits = {
  /** How long an unused connection is kept for the next call. */
  idleMs: number;
  connectMs: number;
};

/**
 * A fetch for answers that take their time. The platform's gives up after five minutes without a byte, and
 * closes unused connections after four seconds, so that a model call after most tool calls would start with
 * a new handshake. It follows no redirects and leaves the answer as encoded as it came. Its failures tell in
 * `written` whether a server may have read something of the request.
 */
export function patientFetch({ idleMs, connectMs }: PatientFetchLimits): typeof fetch {
  // An agent's time limit closes only connections that carry no request.
  const agents = {
    'http:': new http.Agent({ keepAlive: true, timeout: idleMs }),
    'https:': new https.Agent({ keepAlive: true, timeout: idleMs }),
  };

  return async (input, init = {}) => {
    // Bytes are sent as they are: a request would copy them, all at once.
    const bytes = init.body instanceof Uint8Array ? init.body : null;
    const request = new Request(input, { ...init, ...(bytes ? { body: null } : {}), signal: null });
    const signal = init.signal ?? (input instanceof Request ? input.signal : undefined);
    const body = bytes ?? new Uint8Array(await request.arrayBuffer());
    const url = new URL(request.url);
    const secure = url.protocol === 'https:';
    const options = {
      method: request.method,
      headers: {
        'accept-encoding': 'identity',
        ...Object.fromEntries(request.headers),
        ...(body.length > 0 ? { 'content-length': body.length } : {}),
      },
      agent: agents[secure ? 'https:' : 'http:'],
      signal,
    };

    let written = false;
    const send = () =>
      new Promise<IncomingMessage>((resolve, reject) => {
        let answered = false;
        let began = Number.POSITIVE_INFINITY;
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
        const write = () => {
          if (outgoing.destroyed) return;
          written = true;
          began = performance.now();
          Readable.from(slicesOf(body)).pipe(outgoing);
        };
        outgoing.on('socket', async socket => {
          // Notices a dead connection during a long silence.
          socket.setKeepAlive(true, 15_000);
          if (outgoing.reusedSocket) {
            // A connection that the server has closed meanwhile shows it now, before anything is lost on it.
            await nextTurn();
            await nextTurn();
            return write();
          }
          const timer = setTimeout(() => outgoing.destroy(connectTimeout(url.host)), connectMs);
          socket.once(secure ? 'secureConnect' : 'connect', () => {
            clearTimeout(timer);
            write();
          });
          socket.once('close', () => clearTimeout(timer));
        });
        outgoing.on('error', error => {
          // The server closed the unused connection just as it was taken again. One that breaks later may be
          // at work on the request, and would do it twice.
          const atOnce = outgoing.reusedSocket && performance.now() - began < atOnceMs;
          if (atOnce && !answered && isReset(error)) send().then(resolve, reject);
          else reject(error);
        });
      });

    try {
      return responseOf(await send(), request.method);
    } catch (error) {
      signal?.throwIfAborted();
      // Holds one failure for each address of the host, and no message of its own.
      const cause = error instanceof AggregateError ? error.errors.at(-1) : error;
      throw Object.assign(new TypeError('fetch failed', { cause }), { written });
    }
  };
}

/** To encrypt and send a long conversation in one go would hold up everybody. */
async function* slicesOf(body: Uint8Array): AsyncGenerator<Uint8Array> {
  const breathe = breather();
  for (let at = 0; at < body.length; at += sliceSize) {
    yield body.subarray(at, at + sliceSize);
    await breathe();
  }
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
