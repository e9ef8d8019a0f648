/*
 * Posts one model request and hands the streamed answer, line by line, to the reader that the
 * request makes. `postModelStream` takes out a call limit and shares it with sending, refusal and
 * reading, so one abort ends whichever step is waiting. A status that is not ok becomes an error
 * with the start of its body. A stream that breaks becomes an error carrying what the reader had
 * by then. The limit is released on every way out.
 */
import { breather } from '../../../node/breather.ts';
import { faultBehind } from '../../link/faults.ts';
import { type CallLimit, callLimit, endless } from '../call-limit.ts';
import { barringStatuses, isWebPage, ProviderError, webPageText } from '../errors.ts';
import { neverSent } from '../failures.ts';
import { errorText } from '../refusals/error-text.ts';
import type { ModelCallOptions, ModelCallResult, ProviderRequest, StreamReader } from '../types.ts';
import { patientFetch } from './patient-fetch.ts';
import { fetchFollowingRedirects } from './redirects.ts';
import { requestBytes } from './request-body.ts';

/**
 * Counted in characters, and only for the unfinished end of a line that waits for its next chunk.
 */
const maxLineLength = 1_048_576;
const keptErrorBody = 4_096;
/** The status alone says enough to end the call. */
const refusalMs = 3_000;
export const modelFetch = patientFetch({ idleMs: 60_000, connectMs: 10_000 });

type Body = ReadableStreamDefaultReader<Uint8Array>;

/** Sends one request and reads its streamed answer to the end. Every failure is a `ProviderError`. */
export async function postModelStream(
  request: ProviderRequest,
  options: ModelCallOptions = {},
): Promise<ModelCallResult> {
  const limit = callLimit(options);
  try {
    const response = await post(request, options, limit);
    const { status } = response;
    const body = response.body?.getReader();
    // Reads wait on the body alone, so an abort has to cancel it to wake them.
    limit.signal.addEventListener('abort', () => close(body));
    if (!response.ok) throw await refusal(response, body, limit);
    if (!body) throw new ProviderError('empty response body', { status });

    const reader = request.makeReader(options);
    // The callback gets a copy and cannot replace the counts that the reader goes on with.
    const tellUsage = () => options.onUsage?.({ ...reader.usage });
    try {
      await readLines(body, reader, limit, status);
    } catch (error) {
      close(body);
      // A service that only says that it is busy may do so a hundred times, and has answered nothing.
      if (reader.streamedAny || limit.signal.aborted) tellUsage();
      const failure = brokenStream(error, reader, limit, status);
      const isPage = failure.message.startsWith('unreadable') && isOnlyPage(response, reader);
      throw isPage ? new ProviderError(webPageText, { status }) : failure;
    }
    tellUsage();
    const result = reader.result();
    // A web page may also end without any error from the reader, merely leaving the result
    // incomplete.
    if (!result.complete && isOnlyPage(response, reader)) throw new ProviderError(webPageText, { status });
    return result;
  } finally {
    limit.release();
  }
}

async function post(
  { url, headers, body }: ProviderRequest,
  { userAgent, fetchImpl = modelFetch }: ModelCallOptions,
  limit: CallLimit,
): Promise<Response> {
  // Set by the first response. A failure after it no longer counts as unsent, whatever `neverSent`
  // makes of the error.
  let answered = false;
  const send = fetchFollowingRedirects(async (input, init) => {
    const response = await fetchImpl(input, init);
    answered = true;
    return response;
  });
  try {
    const bytes = await requestBytes(body);
    // Making the bytes is asynchronous; an abort in the meantime must stop the call before
    // anything is sent.
    limit.signal.throwIfAborted();
    return await send(url, {
      method: 'POST',
      headers: {
        'Content-Type': 'application/json',
        ...headers,
        ...(userAgent ? { 'User-Agent': userAgent } : {}),
      },
      body: bytes,
      signal: limit.signal,
    });
  } catch (error) {
    // When the limit ended the call, its own word becomes the message and the error that followed
    // is left out as a cause.
    const stopped = limit.stopped();
    throw new ProviderError(stopped ?? `model call failed: ${failureText(error)}`, {
      status: null,
      aborted: stopped === 'interrupted',
      unsent: !stopped && !answered && neverSent(error),
      ...(stopped ? {} : { cause: error }),
    });
  }
}

async function refusal(
  { status, headers }: Response,
  body: Body | undefined,
  limit: CallLimit,
): Promise<ProviderError> {
  const text = body ? await startOfText(body, keptErrorBody) : '';
  // Asked after reading, because an abort cuts the body short and would pass for a brief refusal.
  if (limit.stopped() === 'interrupted') return new ProviderError('interrupted', { status, aborted: true });
  const isPage = /^\s*<(?:!doctype html|html)/i.test(text);
  // A page titled "Forbidden" with status 403 is told as "HTTP 403: Forbidden". A page with no
  // title, or an empty one, goes through `errorText` like other bodies.
  const reason = (isPage && titleOf(text)) || errorText(text);
  const said = reason ? `HTTP ${status}: ${reason}` : `HTTP ${status}`;
  return new ProviderError(isPage && barringStatuses.includes(status) ? `${webPageText} (${said})` : said, {
    status,
    body: text,
    retryAfter: headers.get('retry-after') ?? '',
  });
}

const titleOf = (page: string) => /<title[^>]*>([^<]*)/i.exec(page)?.[1]?.trim();

/** The empty text when the body cannot be read, and what has come of one that does not end. */
async function startOfText(body: Body, length: number): Promise<string> {
  const decoder = new TextDecoder();
  let text = '';
  // Cancelling makes the waiting read come back as done, so the loop ends with the text so far.
  const timer = setTimeout(() => close(body), refusalMs);
  try {
    for (let ended = false; !ended && text.length < length; ) {
      const { value, done } = await body.read();
      text += decoder.decode(value, { stream: !done });
      ended = done;
    }
  } catch {
    return '';
  } finally {
    clearTimeout(timer);
  }
  // Not awaited: the caller gets its text while the connection drains.
  void discardRest(body);
  return text.slice(0, length);
}

async function readLines(body: Body, reader: StreamReader, limit: CallLimit, status: number): Promise<void> {
  const decoder = new TextDecoder();
  const breathe = breather();
  let pending = '';
  for (;;) {
    // A server on this machine can send faster than anyone reads, and leave no turn to the others.
    await breathe();
    const { value, done } = await body.read();
    // A closed body ends like a finished one.
    limit.signal.throwIfAborted();
    const before = reader.size.total;
    // With "da" pending, the chunk "ta: 1\nda" yields the line "data: 1" and leaves "da" pending
    // again. The decoder likewise holds back a character whose bytes are split between chunks.
    const lines = decoder.decode(value, { stream: !done }).split('\n');
    lines[0] = pending + lines[0];
    pending = lines.pop() ?? '';
    // The last line may come without a line break.
    if (done && pending) lines.push(pending);
    for (const line of lines) {
      reader.line(line);
      // Lines after the one that completes the answer are dropped.
      if (reader.done) return void discardRest(body);
    }
    if (done) return;
    // Only a chunk that makes the reader's size grow counts as heard.
    if (reader.size.total > before) limit.heard();
    if (pending.length > maxLineLength) throw new ProviderError('stream line too long', { status });
  }
}

/** Only a connection whose answer was read to its end can serve the next call. */
async function discardRest(body: Body): Promise<void> {
  const timer = setTimeout(() => close(body), 1_000);
  try {
    while (!(await body.read()).done);
  } catch {
    // The answer is already complete.
  } finally {
    clearTimeout(timer);
  }
}

/** Some models name their answers so, too. */
const isOnlyPage = (response: Response, { streamedAny }: StreamReader) => !streamedAny && isWebPage(response);

function close(body: Body | undefined): void {
  // Cancelling a stream that has already failed rejects, which must not surface as an unhandled
  // rejection.
  body?.cancel().catch(() => {});
}

/**
 * Keeps a `ProviderError` thrown while reading and wraps anything else, then marks either with how
 * far the answer came. `aborted` is overwritten, while `final` can only be raised.
 */
function brokenStream(error: unknown, reader: StreamReader, limit: CallLimit, status: number): ProviderError {
  const stopped = limit.stopped();
  const failure =
    error instanceof ProviderError
      ? error
      : new ProviderError(stopped ?? `stream failed: ${failureText(error)}`, {
          status,
          cause: faultBehind(error),
        });
  failure.aborted = stopped === 'interrupted';
  // Asked again it would take as long.
  failure.final ||= limit.signal.reason === endless;
  failure.streamed = reader.streamedAny;
  failure.partial = reader.partial();
  return failure;
}

function failureText(error: unknown): string {
  if (!(error instanceof Error)) return String(error);
  return error.cause instanceof Error ? `${error.message} (${error.cause.message})` : error.message;
}
