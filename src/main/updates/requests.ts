import { messageOf } from '../../shared/errors.ts';
import { catalogText } from '../../shared/texts/catalogue.ts';

/** Its message is a text for the user. */
export class UpdateError extends Error {
  override readonly name = 'UpdateError';
  /** What the server has answered. */
  readonly status: number | undefined;

  constructor(message: string, status?: number) {
    super(message);
    this.status = status;
  }
}

const maxRedirects = 10;
/** Neither a proxy nor the server's own front may answer with what was new yesterday. */
const headers = { 'cache-control': 'no-cache' };

/**
 * Asks the update server. Redirects are followed one by one: of a way that leads from https over http and back, the end
 * alone would tell nothing.
 */
export async function askServer(send: typeof fetch, address: string, signal: AbortSignal): Promise<Response> {
  let at = new URL(address);
  for (let redirects = 0; redirects <= maxRedirects; redirects += 1) {
    const response = await send(at.href, { headers, redirect: 'manual', signal }).catch(lost);
    const location = response.headers.get('location');
    if (![301, 302, 303, 307, 308].includes(response.status) || location === null) return response;
    void response.body?.cancel().catch(() => {});
    const next = URL.canParse(location, at.href) ? new URL(location, at) : null;
    if (!next || !redirectAllowed(at, next)) {
      throw new UpdateError(catalogText('desktop.update.err.insecureRedirect'));
    }
    at = next;
  }
  return lost(new Error('too many redirects'));
}

/** Fails for a connection that could not be made or has broken. */
export function lost(error: unknown): never {
  throw new UpdateError(catalogText('desktop.update.err.connect', { cause: causeOf(error) }));
}

const redirectAllowed = (from: URL, to: URL) =>
  to.hostname !== '' && (to.protocol === 'https:' || (to.protocol === 'http:' && from.protocol === 'http:'));

const isTimeOut = (error: unknown) => error instanceof Error && /^(?:Timeout|Abort)Error$/.test(error.name);

function causeOf(error: unknown): string {
  if (isTimeOut(error)) return catalogText('desktop.win.update.err.timeout');
  const { cause, message, name } = error as Error;
  return (cause instanceof Error && cause.message) || message || name;
}

/** Why an update failed, fit to be shown and logged. */
export function reasonOf(error: unknown): string {
  return isTimeOut(error)
    ? catalogText('desktop.win.update.err.noAnswer')
    : redactUpdateText(messageOf(error));
}

/** Without addresses, and short: it may hold what a server has said. */
export function redactUpdateText(text: string): string {
  return text.replace(/https?:\/\/[^\s"'<>)]+/gi, '<url>').slice(0, 300);
}
