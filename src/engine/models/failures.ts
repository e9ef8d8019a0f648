import { isRecord } from '../../shared/checks.ts';
import { messageOf } from '../../shared/errors.ts';
import { parseRecord } from '../../shared/loose-json.ts';
import { ProviderError } from './errors.ts';

export type FailureClass =
  | 'tools_not_supported'
  | 'rate_limited'
  | 'auth'
  | 'not_found'
  | 'server'
  | 'context_overflow'
  | `http_${number}`
  | 'timeout'
  | 'canceled'
  | 'connection'
  | 'certificate'
  | 'other'
  | '';

/** With these no connection was made, so the request cannot have reached anyone. */
const unsentErrorCodes: ReadonlySet<string> = new Set([
  'ECONNREFUSED',
  'ENOTFOUND',
  'EAI_AGAIN',
  'ENETUNREACH',
  'EHOSTUNREACH',
  'UND_ERR_CONNECT_TIMEOUT',
]);

const connectionErrorCodes: ReadonlySet<string> = new Set([
  ...unsentErrorCodes,
  'ECONNRESET',
  'ECONNABORTED',
  'EPIPE',
  'UND_ERR_SOCKET',
]);

const timeoutErrorCodes: ReadonlySet<string> = new Set([
  'ETIMEDOUT',
  'ESOCKETTIMEDOUT',
  'UND_ERR_HEADERS_TIMEOUT',
  'UND_ERR_BODY_TIMEOUT',
]);

/** How Node names what it has against the certificate of a server. */
const certificateErrorCode =
  /^(?:CERT_|ERR_TLS_CERT_|UNABLE_TO_|DEPTH_ZERO_|SELF_SIGNED_|INVALID_(?:CA|PURPOSE)$|PATH_LENGTH_|HOSTNAME_)/;

/** The first fragment found in a message decides. */
const errorMessageClasses: [fragment: string, is: FailureClass][] = [
  ['timeout', 'timeout'],
  ['timed out', 'timeout'],
  ['connection refused', 'connection'],
  ['connection reset', 'connection'],
  ['no such host', 'connection'],
  ['tls:', 'connection'],
  ['eof', 'connection'],
  ['rate limit', 'rate_limited'],
];

/** How servers word it when a conversation no longer fits the model. */
const contextOverflowFragments = [
  'http 413',
  'request_too_large',
  'context_length_exceeded',
  'context length',
  'maximum context',
  'context window',
  'prompt is too long',
  'too many tokens',
  'input is too long',
  'exceeds the context',
  'reduce the length',
  'cannot truncate prompt with n_keep',
  'contextwindowexceeded',
  'maximum model length',
  'max_model_len',
  '`inputs` tokens + `max_new_tokens`',
  'exceed_context_size',
  'available context size',
  'exceed context limit',
];

export function classifyModelError(error: unknown): FailureClass {
  if (error === null || error === undefined) return '';
  if (error instanceof ProviderError && error.status !== null) return classifyStatus(error, error.status);
  if (isContextOverflow(error)) return 'context_overflow';
  if (error instanceof ProviderError && error.unsent) return 'connection';
  const name = error instanceof Error ? error.name : '';
  if (name === 'TimeoutError') return 'timeout';
  if (name === 'AbortError' || (error instanceof ProviderError && error.aborted)) return 'canceled';

  const code = errorCode(error);
  if (timeoutErrorCodes.has(code)) return 'timeout';
  if (connectionErrorCodes.has(code)) return 'connection';
  if (certificateErrorCode.test(code)) return 'certificate';
  const message = messageOf(error).toLowerCase();
  return errorMessageClasses.find(([fragment]) => message.includes(fragment))?.[1] ?? 'other';
}

function classifyStatus(error: ProviderError, status: number): FailureClass {
  if (isToolsNotSupported(status, error.body)) return 'tools_not_supported';
  if (isRateLimited(error)) return 'rate_limited';
  if (status === 401 || status === 403) return 'auth';
  if (status === 404) return 'not_found';
  if (status >= 500) return 'server';
  return isContextOverflow(error) ? 'context_overflow' : `http_${status}`;
}

export function isRateLimited(error: unknown): boolean {
  if (!(error instanceof ProviderError) || error.status === null) return false;
  const { status } = error;
  if (status === 429) return !isSpent(error);
  if (status < 400 || status >= 500 || status === 401 || status === 403) return false;
  return errorBodyCodes(error.body).some(code => code === 'throttling_error' || code === 'rate_limit_error');
}

/** The balance is empty, so waiting does not help. Words do not tell: some speak of billing when a minute is full. */
const isSpent = ({ body }: ProviderError) => errorBodyCodes(body).includes('insufficient_quota');

/** In a stream a service can only say so in words. */
const busyCodes = new Set(['overloaded_error', 'rate_limit_error', 'throttling_error', '429', '503', '529']);

/** The service has too much to do just now, and may answer the same request a little later. */
export function isBusy(error: unknown): error is ProviderError {
  if (!(error instanceof ProviderError)) return false;
  const { status, body } = error;
  if (status === 503 || status === 529 || isRateLimited(error)) return true;
  return status === null && !isSpent(error) && errorBodyCodes(body).some(code => busyCodes.has(code));
}

/** Coding programs, and whoever has the keys of the account's models, only have words for it. */
const passingWords = /overloaded|cannot reach oru-api|oru-api is unavailable|oru-api: too many requests/i;

/** A key could not be had, since the account's server is out of reach. */
export const lacksConnection = (error: unknown): boolean => /^cannot reach oru-api/.test(messageOf(error));

/** The same request may well be answered later: the service is busy or out of reach, or its answer broke off. */
export function isPassing(error: unknown): boolean {
  if (isBusy(error)) return true;
  if (error instanceof ProviderError) {
    const { status, streamed, final, aborted } = error;
    if (final || aborted || isContextOverflow(error)) return false;
    // A gateway that reaches nobody says so with a status of its own.
    if (streamed || status === 200 || status === 502 || status === 504) return true;
  }
  const isOutOfReach = ['connection', 'timeout', 'rate_limited'].includes(classifyModelError(error));
  return isOutOfReach || passingWords.test(messageOf(error));
}

export function isToolsNotSupported(status: number | null, body: string): boolean {
  return status === 400 && errorBodyCodes(body).includes('tools_not_supported');
}

/** A model that was trained without tools; a gateway names the services behind it that have none. */
export function takesNoTools(error: unknown): boolean {
  return (
    error instanceof ProviderError &&
    /does not support tools|support tool use|'tools' is not supported/i.test(error.message)
  );
}

export function isContextOverflow(error: unknown): boolean {
  if (!(error instanceof ProviderError)) return false;
  const message = `${error.message}\n${error.body}`.toLowerCase();
  return contextOverflowFragments.some(fragment => message.includes(fragment));
}

/** The codes and types a server's error body names, in small letters. */
function errorBodyCodes(body: string): string[] {
  // Some send a list of one error.
  const answer = parseRecord(body.trim().replace(/^\[(.*)\]$/s, '$1'));
  if (!answer) return [];
  const { error } = answer;
  const named = isRecord(error) ? [error.code, error.type] : [error];
  return [answer.code, answer.type, ...named]
    .filter(value => typeof value === 'string' || typeof value === 'number')
    .map(value => String(value).trim().toLowerCase());
}

/** Whether a failed request certainly never reached a server. */
export function neverSent(error: unknown): boolean {
  // A connection that stood can be lost with the codes of one that was never made.
  if (error instanceof Error && 'written' in error && error.written === true) return false;
  return unsentErrorCodes.has(errorCode(error, 5));
}

/** The first text code along the chain of causes, or the empty text. */
function errorCode(error: unknown, depth = 100): string {
  let link: unknown = error;
  for (let followed = 0; followed < depth && link instanceof Error; followed += 1) {
    if ('code' in link && typeof link.code === 'string') return link.code;
    link = link.cause;
  }
  return '';
}

/** Milliseconds to wait before the next try: what the server asked for, else longer with each attempt. */
export function retryDelay(retryAfter: string, attempt: number, now = Date.now()): number {
  const wait = askedDelay(retryAfter, now) ?? 2_000 * 2 ** attempt;
  return Math.min(Math.max(wait, 0), 30_000);
}

/** What the server asked for alone, however long. */
export function askedDelay(retryAfter: string, now = Date.now()): number | null {
  const text = retryAfter.trim();
  if (/^\d+(\.\d+)?$/.test(text)) return Number(text) * 1_000;
  // Without a letter it is no HTTP date, though the date reader would make one of it.
  const date = /[a-z]/i.test(text) ? Date.parse(text) : Number.NaN;
  return Number.isNaN(date) ? null : date - now;
}
