import { lookup as systemLookup } from 'node:dns/promises';
import { type IncomingMessage, request as plainRequest, type RequestOptions } from 'node:http';
import { request as secureRequest } from 'node:https';
import type { LookupFunction } from 'node:net';
import { hostClass, isPrivateAddress } from '../../places/private-addresses.ts';
import type { ToolContext } from '../types.ts';
import { plainBody } from './page-body.ts';

export const privateNameRefusal =
  'refused: the host name resolves to a private address (사설 주소); ask the user to approve it';

/** Every address of a host name, in the system's order. */
export type Resolver = (host: string) => Promise<string[]>;

/** What a `Response` has too. This one may also carry a status that no `Response` can have. */
export type PageAnswer = {
  status: number;
  headers: Pick<Headers, 'get'>;
  body: AsyncIterable<Uint8Array> | null;
};
export type PageRequest = (
  url: URL,
  options: { headers: { [name: string]: string }; signal: AbortSignal },
) => Promise<PageAnswer>;

type PrivateAccess = ToolContext['webfetchPrivate'];

export class PrivateAddressError extends Error {
  override readonly name = 'PrivateAddressError';
}

export const systemResolver: Resolver = async host => {
  const found = await systemLookup(host, { all: true, verbatim: true });
  return found.map(({ address }) => address);
};

/** Without a question to the user, only an address that the URL itself names may be a private one. */
export function privateFetchAllowed(access: PrivateAccess, host: string): boolean {
  return access === 'approved' || (access === 'bypass' && hostClass(host) !== 'public');
}

/** For the gate: a public name that leads into an inner network. */
export async function resolvesToPrivateAddress(host: string, resolver: Resolver): Promise<boolean> {
  if (hostClass(host) !== 'public' || /^[\d.]+$/.test(host) || host.includes(':')) return false;
  return (await resolver(host).catch(() => [])).some(isPrivateAddress);
}

/**
 * Connects only to an address it has looked at: a name that changes its mind in between gains nothing. Follows no
 * redirects. Until the signal fires, an answer that nobody reads keeps its connection.
 */
export function guardedHttpGet(access: PrivateAccess, resolver: Resolver): PageRequest {
  return (url, { headers, signal }) =>
    new Promise((resolve, reject) => {
      const options: RequestOptions = {
        headers: { ...headers, Connection: 'close' },
        agent: false,
        lookup: checkedLookup(privateFetchAllowed(access, url.hostname), resolver),
      };
      const request = (url.protocol === 'https:' ? secureRequest : plainRequest)(url, options);
      const stop = () => request.destroy(new Error('cancelled'));
      request.on('response', message => resolve(answerOf(message, plainBody(message))));
      // Nobody asked for another protocol. Left alone, such an answer would end without any event.
      request.on('upgrade', (message, socket) => {
        socket.destroy();
        resolve(answerOf(message, null));
      });
      // A host with several addresses fails with a list of failures that says nothing itself.
      request.on('error', error => reject(error instanceof AggregateError ? error.errors.at(-1) : error));
      request.on('close', () => {
        signal.removeEventListener('abort', stop);
        reject(new Error('connection closed'));
      });
      if (signal.aborted) stop();
      else signal.addEventListener('abort', stop, { once: true });
      request.end();
    });
}

function checkedLookup(privateAllowed: boolean, resolver: Resolver): LookupFunction {
  return (host, options, callback) => {
    const answer = async () => {
      const addresses = await resolver(host);
      if (addresses.length === 0) throw Object.assign(new Error('no address'), { code: 'ENOTFOUND' });
      if (!privateAllowed && addresses.some(isPrivateAddress))
        throw new PrivateAddressError(privateNameRefusal);
      return addresses.map(address => ({ address, family: address.includes(':') ? 6 : 4 }));
    };
    answer().then(
      found => (options.all ? callback(null, found) : callback(null, found[0]!.address, found[0]!.family)),
      error => callback(error, '', 0),
    );
  };
}

function answerOf({ statusCode = 0, headers }: IncomingMessage, body: PageAnswer['body']): PageAnswer {
  return { status: statusCode, headers: { get: name => headers[name]?.toString() ?? null }, body };
}
