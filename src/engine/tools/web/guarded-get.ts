import { lookup as systemLookup } from 'node:dns/promises';
import { type IncomingMessage, request as plainRequest, type RequestOptions } from 'node:http';
import { request as secureRequest } from 'node:https';
import type { LookupFunction } from 'node:net';
import { Readable } from 'node:stream';
import { createBrotliDecompress, createUnzip } from 'node:zlib';
import { hostClass, isPrivateAddress } from '../permissions/private-addresses.ts';
import type { ToolContext } from '../types.ts';

export const privateNameRefusal =
  'refused: the host name resolves to a private address (사설 주소); ask the user to approve it';

/** Every address of a host name, in the system's order. */
export type Resolver = (host: string) => Promise<string[]>;
export type PageRequest = (
  url: URL,
  options: { headers: { [name: string]: string }; signal: AbortSignal },
) => Promise<Response>;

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

/** Connects only to an address it has looked at: a name that changes its mind in between gains nothing. */
export function guardedHttpGet(access: PrivateAccess, resolver: Resolver): PageRequest {
  return (url, { headers, signal }) =>
    new Promise<Response>((resolve, reject) => {
      const options: RequestOptions = {
        headers: { ...headers, Connection: 'close' },
        agent: false,
        lookup: checkedLookup(privateFetchAllowed(access, url.hostname), resolver),
      };
      const open = url.protocol === 'https:' ? secureRequest : plainRequest;
      const request = open(url, options, message => resolve(toResponse(message)));
      const stop = () => request.destroy(new Error('cancelled'));
      request.on('error', reject);
      request.on('close', () => signal.removeEventListener('abort', stop));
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

function toResponse(message: IncomingMessage): Response {
  const status = message.statusCode ?? 0;
  const headers = new Headers();
  for (const [name, values] of Object.entries(message.headersDistinct)) {
    for (const value of values ?? []) headers.append(name, value);
  }
  if (status === 204 || status === 205 || status === 304) {
    message.resume();
    return new Response(null, { status, headers });
  }
  return new Response(Readable.toWeb(plainBody(message)) as ReadableStream, { status, headers });
}

/** Some servers compress although nobody asked for it. */
function plainBody(message: IncomingMessage): Readable {
  const encoding = message.headers['content-encoding']?.trim().toLowerCase();
  if (!encoding || encoding === 'identity') return message;
  const inflated = message.pipe(encoding === 'br' ? createBrotliDecompress() : createUnzip());
  message.on('error', error => inflated.destroy(error));
  inflated.on('close', () => message.destroy());
  return inflated;
}
