import { createHash, X509Certificate } from 'node:crypto';
import { Agent, type ClientRequest, request } from 'node:http';
import { connect, type TLSSocket } from 'node:tls';
import { responseOf } from '../../../node/http-response.ts';

class PinMismatch extends Error {
  override readonly name = 'PinMismatch';

  constructor(sent: string) {
    super(`server certificate key does not match tls_pin_sha256: the server sent ${sent}`);
  }
}

const abortReason = (signal: AbortSignal) =>
  signal.reason instanceof Error ? signal.reason : new Error('This operation was aborted');

/** A connection to the one server that holds the pinned key; who signed its certificate does not matter. */
function connectPinnedTls(url: URL, pin: string, signal?: AbortSignal): Promise<TLSSocket> {
  const host = url.hostname.replace(/^\[|\]$/g, '');
  const isLiteral = /^[\d.]+$/.test(host) || host.includes(':');
  return new Promise((resolve, reject) => {
    const socket = connect({
      host,
      port: Number(url.port || 443),
      ...(isLiteral ? {} : { servername: host }),
      minVersion: 'TLSv1.2',
      // The key is checked below, before a byte of ours is sent.
      rejectUnauthorized: false,
    });
    const fail = (error: Error) => {
      socket.destroy();
      reject(error);
    };
    const stop = () => fail(abortReason(signal!));
    signal?.addEventListener('abort', stop, { once: true });
    // It stays on the socket: an error that nobody hears would reach the whole engine.
    socket.on('error', fail);
    socket.once('secureConnect', () => {
      signal?.removeEventListener('abort', stop);
      const sent = keyHash(socket);
      if (sent === null) fail(new Error('server certificate could not be read'));
      else if (sent !== pin) fail(new PinMismatch(sent));
      else resolve(socket);
    });
  });
}

function keyHash(socket: TLSSocket): string | null {
  try {
    const { publicKey } = new X509Certificate(socket.getPeerCertificate().raw);
    const key = publicKey.export({ type: 'spki', format: 'der' });
    return createHash('sha256').update(key).digest('base64');
  } catch {
    return null;
  }
}

/** Hands out one socket that is connected already. */
class PinnedSocketAgent extends Agent {
  private readonly socket: TLSSocket;

  constructor(socket: TLSSocket) {
    super({ keepAlive: false });
    this.socket = socket;
  }

  override createConnection(): TLSSocket {
    return this.socket;
  }
}

/** A fetch that speaks only to the server with the pinned key. */
export function pinnedFetch(pin: string): typeof fetch {
  return async (target, init = {}) => {
    const url = new URL(target instanceof Request ? target.url : target);
    const signal = init.signal ?? undefined;
    if (signal?.aborted) throw abortReason(signal);
    if (url.protocol !== 'https:') throw new Error('tls_pin_sha256 is for https servers');
    const socket = await connectPinnedTls(url, pin, signal);
    const headers = Object.fromEntries(new Headers(init.headers));
    headers.host = url.host;
    const sent = request({
      agent: new PinnedSocketAgent(socket),
      method: init.method ?? 'GET',
      path: url.pathname + url.search,
      headers,
    });
    const stop = () => sent.destroy(abortReason(signal!));
    signal?.addEventListener('abort', stop, { once: true });
    sent.on('close', () => {
      signal?.removeEventListener('abort', stop);
      socket.destroy();
    });
    return exchange(sent, typeof init.body === 'string' ? init.body : '');
  };
}

function exchange(sent: ClientRequest, body: string): Promise<Response> {
  return new Promise((resolve, reject) => {
    sent.on('error', reject);
    sent.on('response', answer => {
      try {
        resolve(responseOf(answer));
      } catch (error) {
        // Such as a status that no response can have.
        reject(error);
        answer.destroy();
      }
    });
    sent.on('close', () => reject(new Error('the server closed the connection')));
    sent.end(body);
  });
}
