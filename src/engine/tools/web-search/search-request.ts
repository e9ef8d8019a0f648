import { isRecord, type PlainRecord } from '../../../shared/checks.ts';
import { withinTime } from '../web/time-limit.ts';

const bodyLimit = 4_194_304;
const defaultWait = 5_000;
const longestWait = 30_000;

export type SearchFailureKind = 'network' | 'quota' | 'key';

export class WebSearchError extends Error {
  override readonly name = 'WebSearchError';
  readonly kind: SearchFailureKind;
  readonly detail: string;
  /** HTTP status, or 0 when there was none. */
  readonly status: number;

  constructor(provider: string, kind: SearchFailureKind, detail: string, status = 0) {
    super(`websearch: ${provider}: ${detail}`);
    this.kind = kind;
    this.detail = detail;
    this.status = status;
  }
}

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
  const fail = (kind: SearchFailureKind, detail: string, status = 0) =>
    new WebSearchError(provider, kind, detail, status);
  const headers = { ...init.headers, 'User-Agent': transport.userAgent };
  const send = async (stop: AbortSignal) => {
    const response = await transport.fetch(address, { ...init, headers, signal: stop });
    return { response, text: response.ok ? await readSearchBody(response, fail) : null };
  };
  for (let attempt = 1; attempt <= attempts; attempt += 1) {
    const last = attempt === attempts;
    let answer: Awaited<ReturnType<typeof send>>;
    try {
      answer = await withinTime(limitMs, signal, send);
    } catch (error) {
      if (signal.aborted) throw new Error('cancelled');
      if (error instanceof WebSearchError) throw error;
      if (!last) continue;
      throw fail('network', `backend unreachable: ${(error as Error).message}`);
    }
    if (answer.text !== null) return answer.text;
    const { status, headers: answered } = answer.response;
    if (status === 401 || status === 403 || status === 422) {
      throw fail('key', `invalid API key (HTTP ${status})`, status);
    }
    if (status !== 429) throw fail('network', `HTTP ${status}`, status);
    if (last) throw fail('quota', 'rate limited or quota exhausted (HTTP 429)', status);
    await transport.sleep(retryWait(answered, transport.now()), signal).catch(() => {
      throw fail('network', 'canceled while waiting for rate-limit backoff');
    });
  }
  throw fail('network', 'backend unreachable after retry');
}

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
      if (size > bodyLimit) break;
      chunks.push(chunk);
    }
  } catch (error) {
    throw fail('network', `read response: ${(error as Error).message}`);
  }
  if (size > bodyLimit) throw fail('network', `read response: response body exceeds ${bodyLimit} bytes`);
  return new TextDecoder().decode(Buffer.concat(chunks));
}

export function parseSearchJson(provider: string, text: string, problem = 'bad response'): PlainRecord {
  try {
    const answer: unknown = JSON.parse(text);
    if (isRecord(answer)) return answer;
  } catch {}
  throw new WebSearchError(provider, 'network', problem);
}
