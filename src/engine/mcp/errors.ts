import { durationText } from '../tools/shell/durations.ts';

export type McpErrorKind =
  'notSignedIn' | 'rateLimited' | 'protocol' | 'http' | 'rpc' | 'closed' | 'timedOut';

export class McpError extends Error {
  override readonly name = 'McpError';
  readonly kind: McpErrorKind;

  constructor(kind: McpErrorKind, message: string) {
    super(message);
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

/** What went wrong, in the words of whoever knows best. */
export function mcpErrorText(error: unknown): string {
  if (!(error instanceof Error)) return String(error);
  if (error.message === 'fetch failed' && error.cause instanceof Error) {
    const { message, code } = error.cause as NodeJS.ErrnoException;
    // Several addresses that all failed have a code, but no words.
    return message || code || error.message;
  }
  return error.name === 'TimeoutError' ? 'no answer in time' : error.message;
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
