/*
 * Builds small requests, sends them and reads the answers. `formPost` and `jsonPost` make a
 * request, the function from `httpClient` sends it through the given `fetch`, and `isSuccess` and
 * `readJsonObject` help to judge what came back. An error status is returned like any other
 * answer; redirects, time-outs, aborts and network failures throw.
 */
import { isRecord, type PlainRecord } from '../../../shared/checks.ts';

export type HostHttpRequest = {
  url: string;
  method?: string;
  headers?: { [name: string]: string };
  body?: string;
  signal?: AbortSignal | undefined;
  timeoutMs?: number | undefined;
};
export type HostHttpResponse = {
  status: number;
  header(name: string): string | null;
  body: string;
};
export type HostHttp = (request: HostHttpRequest) => Promise<HostHttpResponse>;

/**
 * In bytes. A longer body is cut here without an error, so JSON that runs past it no longer parses
 * and reads as null.
 */
const maxBody = 1_048_576;

/** A server that sends its visitors elsewhere may send them, and their secrets, anywhere. */
export class RedirectError extends Error {
  override readonly name = 'RedirectError';
}
export class TimeoutError extends Error {
  override readonly name = 'TimeoutError';
}

/** Sends small requests, each with its time-out, and never follows a redirect. */
export function httpClient(send: typeof fetch, defaultTimeoutMs = 15_000, userAgent = ''): HostHttp {
  return async ({ url, method = 'GET', headers, body, signal, timeoutMs = defaultTimeoutMs }) => {
    signal?.throwIfAborted();
    // Not `AbortSignal.any`: it can lose a time-out.
    const own = new AbortController();
    // Hands the caller's own reason on, which keeps a cancel distinct from a `TimeoutError`.
    const cancel = () => own.abort(signal?.reason);
    signal?.addEventListener('abort', cancel);
    const timer = setTimeout(() => own.abort(new TimeoutError('no answer in time')), timeoutMs);
    try {
      const response = await send(url, {
        method,
        headers: { ...headers, ...(userAgent ? { 'User-Agent': userAgent } : {}) },
        ...(body === undefined ? {} : { body }),
        redirect: 'manual',
        signal: own.signal,
      });
      const { status } = response;
      // Browsers hide a redirect behind this type with status 0, while Node shows the real 3xx
      // status.
      if (response.type === 'opaqueredirect' || (status >= 300 && status < 400)) {
        // Nobody reads this body, so it is let go; a failure of that must not become an unhandled
        // rejection.
        void response.body?.cancel().catch(() => {});
        throw new RedirectError('the server answered with a redirect');
      }
      const text = await startOfBody(response);
      return { status, header: name => response.headers.get(name), body: text };
    } finally {
      // Comes after the body has been read, so the time-out covers slow bodies as well as slow
      // headers.
      clearTimeout(timer);
      signal?.removeEventListener('abort', cancel);
    }
  };
}

async function startOfBody({ body }: Response): Promise<string> {
  if (!body) return '';
  const chunks: Uint8Array[] = [];
  let size = 0;
  const reader = body.getReader();
  while (size < maxBody) {
    const { value, done } = await reader.read();
    if (done) break;
    chunks.push(value);
    size += value.length;
  }
  void reader.cancel().catch(() => {});
  // Joined before decoding, so a character split between two chunks stays whole. The last chunk
  // may run past the limit, and `maxBody` cuts that off.
  return Buffer.concat(chunks).toString('utf8', 0, maxBody);
}

/**
 * Names and values are both escaped, so `&` or `=` in a token cannot split a pair: `scope` with
 * `openid email` becomes `scope=openid%20email`.
 */
export function formPost(url: string, pairs: [name: string, value: string][]): HostHttpRequest {
  return {
    url,
    method: 'POST',
    headers: { 'Content-Type': 'application/x-www-form-urlencoded', Accept: 'application/json' },
    body: pairs.map(pair => pair.map(encodeURIComponent).join('=')).join('&'),
  };
}

export function jsonPost(url: string, record: PlainRecord, bearer?: string): HostHttpRequest {
  return {
    url,
    method: 'POST',
    headers: {
      'Content-Type': 'application/json',
      Accept: 'application/json',
      ...(bearer ? { Authorization: `Bearer ${bearer}` } : {}),
    },
    body: JSON.stringify(record),
  };
}

/** Null for everything that is not a JSON object. */
export function readJsonObject(text: string): PlainRecord | null {
  try {
    const value: unknown = JSON.parse(text);
    return isRecord(value) ? value : null;
  } catch {
    return null;
  }
}

/** An error code of a server, fit to be shown and logged; null for anything else. */
export function safeErrorCode(value: unknown): string | null {
  return typeof value === 'string' && /^[a-z][a-z0-9_.-]{0,63}$/.test(value) ? value : null;
}

export function joinUrl(base: string, path: string): string {
  // Leaves one slash at the seam: `base/a//` and `/b` give `base/a/b`.
  return `${base.replace(/\/+$/, '')}/${path.replace(/^\/+/, '')}`;
}

export const isSuccess = (status: number) => status >= 200 && status < 300;

const offlineCodes: unknown[] = ['ENOTFOUND', 'EAI_AGAIN', 'ENETUNREACH', 'ENETDOWN', 'EHOSTUNREACH'];
const offlineMessage = /ERR_INTERNET_DISCONNECTED|ERR_NETWORK_CHANGED|ERR_NAME_NOT_RESOLVED/;

/** The failure looks like no network at all. */
export function isOfflineError(error: unknown): boolean {
  if (!(error instanceof Error)) return false;
  // Node's `fetch` throws a general error and puts the one with the system code in its `cause`, so
  // both are looked at.
  const codes = [error, error.cause].map(one => (isRecord(one) ? one.code : undefined));
  return codes.some(code => offlineCodes.includes(code)) || offlineMessage.test(error.message);
}
