/*
 * Sends finished spans to a collector over HTTP and reports whether all of them arrived.
 * Credentials are fetched once, then the batches go out one after another, and each attempt ends
 * as sent, retry or dropped. Failures become outcomes instead of exceptions, and a lost batch does
 * not keep the later ones from being sent.
 */
import { setTimeout as sleep } from 'node:timers/promises';
import { isRecord } from '../../shared/checks.ts';
import { otlpBatches, type TraceSpan } from './otlp.ts';

const requestTimeoutMs = 5_000;
const retryWaitMs = 500;
const answerBytes = 65_536;

export type TelemetryExporter = {
  url: string;
  /** Null when no credential can be had. */
  authorization: () => Promise<string | null>;
};

export type ExportOptions = { version: string; fetch?: typeof fetch; retryMs?: number; service?: string };

/** True when the collector took every span. It never fails, and each body is tried twice at most. */
export async function exportSpans(
  exporter: TelemetryExporter,
  spans: TraceSpan[],
  { version, fetch: send = fetch, retryMs = retryWaitMs, service = 'oru-windows' }: ExportOptions,
): Promise<boolean> {
  if (spans.length === 0) return true;
  // A failing lookup counts as no credential, and then nothing is sent.
  const authorization = await exporter.authorization().catch(() => null);
  if (authorization === null) return false;
  let all = true;
  for (const body of otlpBatches(spans, service, version)) {
    let outcome = await postSpans(exporter.url, authorization, body, send);
    if (outcome === 'retry') {
      // The timer does not keep the process alive, so a program that is done can exit during the
      // wait.
      await sleep(retryMs, undefined, { ref: false });
      outcome = await postSpans(exporter.url, authorization, body, send);
    }
    // Once false it stays false, but the loop goes on, as the request was made before this line.
    all &&= outcome === 'sent';
  }
  return all;
}

async function postSpans(
  url: string,
  authorization: string,
  body: string,
  send: typeof fetch,
): Promise<'sent' | 'retry' | 'dropped'> {
  try {
    // Redirects are not followed, so the credential and the spans go to no other address; such an
    // answer counts as dropped.
    const response = await send(url, {
      method: 'POST',
      headers: { 'Content-Type': 'application/json', Authorization: authorization },
      body,
      redirect: 'manual',
      signal: AbortSignal.timeout(requestTimeoutMs),
    });
    const { status } = response;
    // Only 429 and server errors are worth a second try. A 401 would come back the same, so it is
    // dropped. Status 0 is how fetch may show a redirect that it did not follow.
    if (status === 429 || status >= 500 || status === 0 || status >= 300) {
      // The answer is not read, so its body is cancelled to release the connection.
      void response.body?.cancel().catch(() => {});
      return status === 429 || status >= 500 ? 'retry' : 'dropped';
    }
    return spansAccepted(await beginningOf(response)) ? 'sent' : 'dropped';
  } catch {
    // Network errors and the timeout end here, also while the answer is being read, so a collector
    // may get the same body twice.
    return 'retry';
  }
}

async function beginningOf({ body }: Response): Promise<string> {
  if (!body) return '';
  const pieces: Uint8Array[] = [];
  let size = 0;
  for await (const piece of body as unknown as AsyncIterable<Uint8Array>) {
    pieces.push(piece);
    size += piece.length;
    // Leaving the loop cancels the rest of the stream. The last piece may overshoot, hence the cut
    // below.
    if (size >= answerBytes) break;
  }
  return Buffer.concat(pieces).subarray(0, answerBytes).toString('utf8');
}

/** Collectors answer 200 also for what they have thrown away, and say so in the body. */
function spansAccepted(answer: string): boolean {
  let value: unknown;
  try {
    value = JSON.parse(answer);
  } catch {
    // An answer that is empty or not JSON reports no rejection, so the status decides.
    return true;
  }
  if (!isRecord(value)) return true;
  if (Array.isArray(value.errors) && value.errors.length > 0) return false;
  if (!isRecord(value.partialSuccess)) return true;
  const { rejectedSpans: rejected } = value.partialSuccess;
  if (typeof rejected === 'number') return rejected <= 0;
  // The count may also come as a string, as JSON carries 64-bit integers that way. "3" means a
  // loss; "0" and text that is no number do not.
  return typeof rejected !== 'string' || !(Number.parseInt(rejected, 10) > 0);
}

/** The address below a base, whatever slashes, query or fragment that has. */
export function appendUrlPath(base: string, path: string): string {
  const url = new URL(base);
  url.pathname = `${url.pathname.replace(/\/+$/, '')}/${path}`;
  url.search = '';
  url.hash = '';
  return url.href;
}
