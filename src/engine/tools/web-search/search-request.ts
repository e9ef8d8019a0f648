/*
 * Sends one search request and gives back the text of the answer, or an error whose kind tells the
 * caller what to do next. `searchRequest` runs the attempts, each with its own time limit that
 * also covers reading the body. A refusal goes through `refusalOf`, which finds the service's own
 * words, and a rate limit through `retryWait`, which sets the pause before the next attempt.
 * `parseSearchJson` is a separate step for the caller, after the request has worked.
 */
import { isRecord, type PlainRecord } from '../../../shared/checks.ts';
import { firstCodePoints } from '../../../shared/text/code-points.ts';
import { withoutKeys } from '../../models/keys-in-use.ts';
import { withinTime } from '../web/time-limit.ts';

const bodyLimit = 4_194_304;
/**
 * Counted in code points.
 */
const reasonLimit = 500;
/**
 * In milliseconds, for a rate limit without a header that can be read.
 */
const defaultWait = 5_000;
const longestWait = 30_000;

/** `query`: the service does not take this one, but may well take another. */
export type SearchFailureKind = 'network' | 'quota' | 'key' | 'query';

/**
 * Message, detail and reason each pass through `withoutKeys`, because a service may repeat the key
 * in its refusal and these texts are shown to the model.
 */
export class WebSearchError extends Error {
  override readonly name = 'WebSearchError';
  readonly kind: SearchFailureKind;
  readonly detail: string;
  /** HTTP status, or 0 when there was none. */
  readonly status: number;
  /** What the service itself says of it; empty when it says nothing. */
  readonly reason: string;

  constructor(provider: string, kind: SearchFailureKind, detail: string, status = 0, reason = '') {
    super(withoutKeys(`websearch: ${provider}: ${detail}`));
    this.kind = kind;
    this.detail = withoutKeys(detail);
    this.status = status;
    this.reason = withoutKeys(reason);
  }
}

/**
 * Network, clock and pause come from outside, so tests can replace them. `now` must give
 * milliseconds since 1970, as a reset header is compared with it.
 */
export type SearchTransport = {
  fetch: typeof fetch;
  sleep: (ms: number, signal: AbortSignal) => Promise<void>;
  now: () => number;
  userAgent: string;
};

export type SearchRequest = {
  provider: string;
  address: string;
  init: { method?: string; headers: { [name: string]: string }; body?: string };
  attempts: number;
  /** For each attempt, up to the last byte of its answer. */
  limitMs: number;
  signal: AbortSignal;
};

/** The text of a service's answer; every failure is a `WebSearchError`, a stop the plain error "cancelled". */
export async function searchRequest(transport: SearchTransport, request: SearchRequest): Promise<string> {
  const { provider, address, init, attempts, limitMs, signal } = request;
  const fail = (kind: SearchFailureKind, detail: string, status = 0, reason = '') =>
    new WebSearchError(provider, kind, detail, status, reason);
  // Set last, so a request cannot replace the user agent under this same name.
  const headers = { ...init.headers, 'User-Agent': transport.userAgent };
  // The body is read in here so that a slow answer falls under the time limit too, not just the
  // wait for its headers.
  const send = async (stop: AbortSignal) => {
    const response = await transport.fetch(address, { ...init, headers, signal: stop });
    return { response, text: await readSearchBody(response, fail) };
  };
  for (let attempt = 1; attempt <= attempts; attempt += 1) {
    const last = attempt === attempts;
    let answer: Awaited<ReturnType<typeof send>>;
    try {
      answer = await withinTime(limitMs, signal, send);
    } catch (error) {
      // Checked first: once the caller has stopped, whatever was thrown counts as the stop and is
      // not tried again.
      if (signal.aborted) throw new Error('cancelled');
      // An error from reading the body is final; only a failed connection or a time that ran out
      // goes on to the next attempt.
      if (error instanceof WebSearchError) throw error;
      if (!last) continue;
      throw fail('network', `backend unreachable: ${(error as Error).message}`);
    }
    const { ok, status, headers: answered } = answer.response;
    if (ok) return answer.text;
    const { code, reason } = refusalOf(answer.text);
    // Has to come before the check for 422, because an invalid key may be reported with that
    // status and would then look like a bad query.
    if (status === 401 || status === 403 || code === 'SUBSCRIPTION_TOKEN_INVALID') {
      throw fail('key', `invalid API key (HTTP ${status})`, status, reason);
    }
    // Without a reason there is nothing to tell about the query, so such an answer falls through
    // to the plain status.
    if (reason && (status === 400 || status === 422)) throw fail('query', reason, status, reason);
    // Among refusals only 429 is tried again.
    if (status !== 429) throw fail('network', `HTTP ${status}`, status, reason);
    if (last) throw fail('quota', 'rate limited or quota exhausted (HTTP 429)', status);
    await transport.sleep(retryWait(answered, transport.now()), signal).catch(() => {
      throw fail('network', 'canceled while waiting for rate-limit backoff');
    });
  }
  // The last attempt returns or throws on each path, so this is reached only when `attempts` is
  // below 1.
  throw fail('network', 'backend unreachable after retry');
}

/** Each service tells in another place why it refuses. */
function refusalOf(text: string): { code: string; reason: string } {
  let answer: unknown = null;
  // A refusal that is no JSON, such as an HTML page, gives an empty reason.
  try {
    answer = JSON.parse(text);
  } catch {}
  const { error, detail } = isRecord(answer) ? answer : {};
  const { code, meta, ...more } = isRecord(error) ? error : {};
  // A list of faults may stand in `error.meta.errors` or directly in `detail`; the first that is
  // an array is used.
  const faults = [isRecord(meta) ? meta.errors : null, detail].find(Array.isArray) ?? [];
  const reasons = [
    faults.flatMap(fault => (isRecord(fault) ? [fault.msg] : [])).join('; '),
    isRecord(detail) ? detail.error : detail,
    more.message,
    more.detail,
    error,
  ];
  // The first non-empty text wins, from the most exact place to the most general.
  const reason = reasons.find(said => typeof said === 'string' && said !== '') as string | undefined;
  return { code: String(code), reason: firstCodePoints(reason ?? '', reasonLimit) };
}

/**
 * `retry-after` counts seconds from now and goes before the reset header, which is read as a point
 * in time in seconds. A `retry-after` in date form does not match and is passed over. A value of
 * 120 would be 120,000 ms and is cut to 30,000.
 */
export function retryWait(headers: Headers, now: number): number {
  const whole = (name: string) => /^\s*(-?\d+)\s*$/.exec(headers.get(name) ?? '')?.[1];
  const after = whole('retry-after');
  const reset = whole('x-ratelimit-reset');
  const wait =
    after !== undefined
      ? Number(after) * 1_000
      : reset !== undefined
        ? Number(reset) * 1_000 - now
        : defaultWait;
  return Math.min(longestWait, Math.max(0, wait));
}

async function readSearchBody(
  response: Response,
  fail: (kind: SearchFailureKind, detail: string) => WebSearchError,
): Promise<string> {
  const chunks: Uint8Array[] = [];
  let size = 0;
  try {
    for await (const chunk of response.body ?? []) {
      size += chunk.length;
      // Stops before the chunk is kept, so memory stays bounded, and leaving the loop cancels the
      // rest of the body.
      if (size > bodyLimit) break;
      chunks.push(chunk);
    }
  } catch (error) {
    throw fail('network', `read response: ${(error as Error).message}`);
  }
  if (size > bodyLimit) throw fail('network', `read response: response body exceeds ${bodyLimit} bytes`);
  // Decoded in one piece, since a character may be split between two chunks.
  return new TextDecoder().decode(Buffer.concat(chunks));
}

/**
 * JSON that is no record fails just like text that is no JSON, so callers can read fields straight
 * away.
 */
export function parseSearchJson(provider: string, text: string, problem = 'bad response'): PlainRecord {
  try {
    const answer: unknown = JSON.parse(text);
    if (isRecord(answer)) return answer;
  } catch {}
  throw new WebSearchError(provider, 'network', problem);
}
