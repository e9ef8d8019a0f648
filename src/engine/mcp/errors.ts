import { withoutSecrets } from '../../shared/text/secret-hints.ts';
import { isInUse, withoutKeys } from '../models/keys-in-use.ts';
import { durationText } from '../tools/shell/durations.ts';

export type McpErrorKind =
  | 'notSignedIn'
  | 'rateLimited'
  | 'protocol'
  | 'http'
  /** Refused before anything was done, since the server has forgotten the connection. */
  | 'unknownSession'
  | 'rpc'
  | 'closed'
  | 'timedOut';

export class McpError extends Error {
  override readonly name = 'McpError';
  readonly kind: McpErrorKind;

  constructor(kind: McpErrorKind, message: string) {
    super(withoutKeys(message));
    this.kind = kind;
  }

  static notSignedIn(): McpError {
    return new McpError('notSignedIn', 'not signed in');
  }
}

export function rateLimitedError(waitMs: number): McpError {
  const seconds = Math.round(waitMs / 1_000) * 1_000;
  const when = waitMs > 0 ? `retry after ${durationText(seconds)}` : 'try again later';
  return new McpError('rateLimited', `server rate limited the request (HTTP 429): ${when}`);
}

/** For what a server says of an error: many repeat how they were started. */
export const withoutServerSecrets = (text: string): string => withoutSecrets(withoutKeys(text), isInUse);

/** What the layers below say of a connection that ended before the answer was whole. */
const brokenOff =
  /^(?:other side closed|socket hang up|connection lost|(?:read|write) (?:ECONNRESET|EPIPE))$/;

/** What went wrong, in the words of whoever knows best. */
export function mcpErrorText(error: unknown): string {
  if (!(error instanceof Error)) return String(error);
  const cause = /^(?:fetch failed|terminated)$/.test(error.message) ? error.cause : null;
  const { message, code, name } = (cause instanceof Error ? cause : error) as NodeJS.ErrnoException;
  if (brokenOff.test(message)) return 'the server closed the connection';
  if (name === 'TimeoutError') return 'no answer in time';
  // Several addresses that all failed have a code, but no words.
  return message || code || error.message;
}

/** A getter of the account's token whose "not signed in" is told apart from every other failure. */
export function withSignInError<A extends unknown[]>(
  get: (...args: A) => Promise<string>,
  ...args: A
): () => Promise<string> {
  return async () => {
    try {
      return await get(...args);
    } catch (error) {
      const signedOut = error instanceof Error && error.message.startsWith('not signed in');
      throw signedOut ? McpError.notSignedIn() : error;
    }
  };
}
