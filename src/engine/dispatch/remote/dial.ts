import { createHash, randomBytes } from 'node:crypto';
import { request } from 'node:http';
import type { Socket } from 'node:net';
import type { RemoteHostFile } from './host-file.ts';
import { isProofOf, remoteProof } from './proofs.ts';

const answerMs = 3_000;

/** A connection on which both sides have proved who they are, and what came with its first bytes. */
export type OpenedSocket = { socket: Socket; head: Buffer };

/** What a WebSocket server has to answer to a key. */
export const acceptOf = (key: string): string =>
  createHash('sha1').update(`${key}258EAFA5-E914-47DA-95CA-C5AB0DC85B11`).digest('base64');

/** Null when no host is there. A program that only listens on its port cannot show that it knows the token. */
export function dialHost({ port, token }: RemoteHostFile, signal: AbortSignal): Promise<OpenedSocket | null> {
  const nonce = randomBytes(32).toString('hex');
  const key = randomBytes(16).toString('base64');
  return new Promise(resolve => {
    const asked = request({
      host: '127.0.0.1',
      port,
      path: '/provider',
      agent: false,
      timeout: answerMs,
      headers: {
        Connection: 'Upgrade',
        Upgrade: 'websocket',
        'Sec-WebSocket-Key': key,
        'Sec-WebSocket-Version': '13',
        'X-Oru-Nonce': nonce,
        'X-Oru-Proof': remoteProof(token, 'provider', nonce),
      },
    });
    const fail = () => {
      asked.destroy();
      resolve(null);
    };
    signal.addEventListener('abort', fail, { once: true });
    asked.on('error', fail).on('timeout', fail).on('response', fail);
    asked.on('upgrade', ({ headers, headersDistinct }, socket: Socket, head) => {
      signal.removeEventListener('abort', fail);
      socket.on('error', () => {});
      const proof = headersDistinct['x-oru-host-proof']?.[0];
      const isHost =
        headers['sec-websocket-accept'] === acceptOf(key) && isProofOf('host', token, nonce, proof);
      if (isHost && !signal.aborted) return resolve({ socket, head });
      socket.destroy();
      resolve(null);
    });
    asked.end();
  });
}
