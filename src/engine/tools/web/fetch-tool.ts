/*
 * Fetches one web page for the model and returns it as text, or explains why it could not. A call
 * first parses the URL, then downloads it under a time limit while following redirects by hand,
 * and finally gives the bytes to a worker that makes the text. Target addresses are checked before
 * the first request and again after each redirect that is followed. The object that does the
 * download keeps the current URL, which moves along with the redirects and is named in error
 * messages.
 */
import { ToolError } from '../../../shared/errors.ts';
import { hostClass } from '../../places/private-addresses.ts';
import { WorkerPool } from '../../worker-pool.ts';
import { summaryOf } from '../summaries.ts';
import type { BuiltInTool, ToolContext, ToolInput } from '../types.ts';
import {
  guardedHttpGet,
  type PageAnswer,
  type PageRequest,
  PrivateAddressError,
  privateFetchAllowed,
  privateNameRefusal,
  type Resolver,
  resolvesToPrivateAddress,
  systemResolver,
} from './guarded-get.ts';
import { BodyTooLarge, readBodyCapped } from './page-body.ts';
import type { PageTask } from './page-text.ts';
import { withinTime } from './time-limit.ts';

/**
 * Covers the whole download, with its redirects and body, rather than each request.
 */
const callLimitMs = 45_000;
const redirectLimit = 5;
const accept = 'text/markdown, text/html;q=0.9, text/plain;q=0.8, */*;q=0.5';

const privateTargetRefusal =
  'refused: the address is a private, loopback or link-local address (사설 주소); ask the user to approve it';
const privateRedirectRefusal =
  'refused: the redirect leads to a private address (사설 주소) and was not followed';

const htmlTypes = new Set(['text/html', 'application/xhtml+xml']);
/** Also those that are made of one of these, as feeds are: "application/rss+xml". */
const textType = /^$|^text\/|^application\/(?:.+[+-])?(?:json|xml|yaml|javascript)$/;

const description =
  'Fetch a public http(s) URL and return its content as text. HTML pages are converted to markdown; plain text, markdown, JSON and XML pass through; binary content (PDF, images) is refused. At most 1 MiB is downloaded and 50 000 characters returned. Not for private or signed-in pages.';

export type WebFetchOptions = { fetchImpl?: PageRequest; resolver?: Resolver };

/** A page of a megabyte takes a while to read, and some are made to take long. */
const readers = new WorkerPool<PageTask>('page-text.worker');
/**
 * Counted apart from the download's limit, so a slow page can make a call last longer than 45
 * seconds.
 */
const readingLimits = {
  limitMs: 10_000,
  tooSlow: 'the page took too long to convert to text — try a more specific page',
};

export function webFetchTool({ fetchImpl, resolver = systemResolver }: WebFetchOptions = {}): BuiltInTool {
  return {
    name: 'WebFetch',
    description,
    parameters: {
      type: 'object',
      properties: { url: { type: 'string', description: 'The http or https URL to fetch' } },
      required: ['url'],
    },
    parallelSafe: true,
    summary: summaryOf('url'),
    // Parses the URL just as run does, so an unsupported one is refused by both with the same
    // words.
    precheck: async input => calledAddress(input),
    run: async (input, context) => {
      // A new object for each call, since it changes its URL on the way; calls running in parallel
      // must not share one.
      const page = new PageFetch(calledAddress(input), context.webfetchPrivate, resolver, fetchImpl ?? null, {
        Accept: accept,
        'User-Agent': context.userAgent,
      });
      try {
        const found = await withinTime(callLimitMs, context.signal, signal => page.read(signal));
        // A string is already the answer: the notice that the page lives on another host. There is
        // nothing for the worker to convert.
        if (typeof found === 'string') return found;
        const { signal, sessionId: session } = context;
        return await readers.run(found, { session, signal, ...readingLimits });
      } catch (error) {
        // Stopping the call can surface as many different errors, so the caller's signal is looked
        // at first. The time limit does not abort that signal, and its error goes through
        // explain().
        throw context.signal.aborted ? new ToolError('cancelled') : page.explain(error);
      }
    },
  };
}

/**
 * Anything but a string is treated as empty text and ends in the same refusal as a malformed URL.
 */
function calledAddress({ url }: ToolInput): URL {
  const text = typeof url === 'string' ? url.trim() : '';
  const address = webAddress(text);
  if (!address) throw new ToolError(`unsupported URL "${text}" (http and https only)`);
  return address;
}

function webAddress(text: string, base?: URL): URL | null {
  if (!URL.canParse(text, base?.href)) return null;
  const url = new URL(text, base);
  return (url.protocol === 'http:' || url.protocol === 'https:') && url.hostname !== '' ? url : null;
}

/** One call: redirects are followed by hand, and only within the same site. */
class PageFetch {
  /** Moves on with every redirect that is followed. */
  private url: URL;
  private readonly access: ToolContext['webfetchPrivate'];
  private readonly resolver: Resolver;
  /**
   * Null means that guardedHttpGet makes the requests.
   */
  private readonly injected: PageRequest | null;
  private readonly headers: { [name: string]: string };

  constructor(
    url: URL,
    access: ToolContext['webfetchPrivate'],
    resolver: Resolver,
    injected: PageRequest | null,
    headers: { [name: string]: string },
  ) {
    this.url = url;
    this.access = access;
    this.resolver = resolver;
    this.injected = injected;
    this.headers = headers;
  }

  /** What is yet to be made a text, or a text that tells where else the page is. */
  async read(signal: AbortSignal): Promise<PageTask | string> {
    const request = this.injected ?? guardedHttpGet(this.access, this.resolver);
    await this.checkTarget();
    for (let redirects = 0; ; redirects += 1) {
      const answer = await request(this.url, { headers: this.headers, signal });
      if (answer.status < 300 || answer.status > 399) return this.content(answer);
      // `redirects` counts those already followed. With a limit of 5, up to six requests go out,
      // and a redirect in the sixth answer ends the call.
      if (redirects >= redirectLimit) throw new ToolError(`too many redirects (more than ${redirectLimit})`);
      const target = this.redirectTarget(answer);
      if (!sameSiteRedirect(this.url, target)) return this.otherSite(target);
      // Moves only after the same-site test, which needs the old URL. The check that follows must
      // see the new one before the loop requests it.
      this.url = target;
      await this.checkTarget();
    }
  }

  /**
   * The private address error may arrive itself or as the cause of another error, depending on how
   * the request function wraps it. Both get the same refusal; other failures are prefixed with the
   * URL reached so far.
   */
  explain(error: unknown): ToolError {
    if (error instanceof ToolError) return error;
    if (error instanceof BodyTooLarge) return new ToolError(error.message);
    const { message, cause } = error as Error;
    const isPrivate = error instanceof PrivateAddressError || cause instanceof PrivateAddressError;
    return new ToolError(isPrivate ? privateNameRefusal : `${this.url.href}: ${message}`, { cause: error });
  }

  private redirectTarget({ status, headers }: PageAnswer): URL {
    const header = headers.get('location');
    if (header === null) throw new ToolError(`${this.url.href}: HTTP ${status} with no Location`);
    // Headers arrive byte by byte, and many sites put plain UTF-8 there.
    const location = Buffer.from(header, 'latin1').toString();
    const target = webAddress(location, this.url);
    if (!target) throw new ToolError(`redirect to an unsupported URL "${location}"`);
    return target;
  }

  /**
   * The other host is not contacted. Its address goes back to the model, which has to make a new
   * call that passes the checks from the start. A private target is not even named unless the
   * access given covers it.
   */
  private otherSite(to: URL): string {
    const allowed = hostClass(to.hostname) === 'public' || privateFetchAllowed(this.access, to.hostname);
    if (!allowed) throw new ToolError(privateRedirectRefusal);
    return `${this.url.href} redirected to a different host: ${to.href}\nFetch that URL with WebFetch if it is the page you want.`;
  }

  /**
   * A host that is private by its own name is decided by the access alone. A public name can still
   * resolve to an inner address, which the injected request needs checked here beforehand.
   */
  private async checkTarget(): Promise<void> {
    const { hostname } = this.url;
    if (hostClass(hostname) !== 'public') {
      if (!privateFetchAllowed(this.access, hostname)) throw new ToolError(privateTargetRefusal);
    } else if (this.injected && this.access !== 'approved') {
      // Our own request looks at the address it connects to; a foreign one cannot be trusted to.
      if (await resolvesToPrivateAddress(hostname, this.resolver)) throw new ToolError(privateNameRefusal);
    }
  }

  /** The body first: a failed page can be as large as any other. */
  private async content({ status, headers, body: chunks }: PageAnswer): Promise<PageTask> {
    const body = await readBodyCapped(chunks);
    if (status < 200 || status > 299) throw new ToolError(`${this.url.href}: HTTP ${status}`);
    const contentType = headers.get('content-type') ?? 'text/plain';
    // "Text/HTML; charset=euc-kr" becomes "text/html" for the comparison, while the full header
    // travels on with the charset. A missing header counts as text/plain.
    const name = contentType.split(';', 1)[0]!.trim().toLowerCase();
    const isHtml = htmlTypes.has(name);
    if (!isHtml && !textType.test(name)) {
      throw new ToolError(`unsupported content type "${name}" (binary or not text)`);
    }
    return { body, isHtml, contentType, address: this.url.href };
  }
}

export function sameSiteRedirect(from: URL, to: URL): boolean {
  if (from.hostname.toLowerCase() !== to.hostname.toLowerCase()) return false;
  // URL leaves `port` empty when it is the protocol's default, so the number is filled in before
  // comparing.
  const port = (url: URL) => url.port || (url.protocol === 'https:' ? '443' : '80');
  if (from.protocol === to.protocol) return port(from) === port(to);
  return from.protocol === 'http:' && port(from) === '80' && port(to) === '443';
}
