/*
 * Gives a fetch that accepts one extra certificate for https addresses and leaves other addresses
 * to the usual fetch.
 */
import { once } from 'node:events';
import type { IncomingMessage } from 'node:http';
import { request } from 'node:https';
import { responseOf } from '../../src/node/http-response.ts';

/** What fetch does in a process that was started with this certificate in NODE_EXTRA_CA_CERTS. */
export function fetchTrusting(ca: string): typeof fetch {
  return async (input, init = {}) => {
    if (!String(input).startsWith('https:')) return fetch(input, init);
    const { method = 'GET', headers, body, signal } = init;
    // The given ca stands in place of Node's own authorities, so only servers vouched for by it
    // are accepted here.
    const sent = request(String(input), {
      ca,
      method,
      headers: Object.fromEntries(new Headers(headers)),
      ...(signal ? { signal } : {}),
    });
    sent.end(body);
    // Rejects when the request emits an error first.
    const [message] = (await once(sent, 'response')) as [IncomingMessage];
    return responseOf(message, method);
  };
}
