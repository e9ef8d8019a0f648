import { codePointLength, firstCodePoints } from '../../../shared/code-points.ts';
import { ToolError } from '../../../shared/tools/errors.ts';
import { hostClass } from '../permissions/private-addresses.ts';
import { summaryOf } from '../summaries.ts';
import type { ToolContext, ToolDefinition } from '../types.ts';
import {
  guardedHttpGet,
  type PageRequest,
  PrivateAddressError,
  privateFetchAllowed,
  privateNameRefusal,
  type Resolver,
  resolvesToPrivateAddress,
  systemResolver,
} from './guarded-get.ts';
import { htmlToMarkdown } from './html-to-markdown.ts';

const bodyLimit = 1_048_576;
const resultLimit = 50_000;
const callLimitMs = 45_000;
const redirectLimit = 5;
const accept = 'text/markdown, text/html;q=0.9, text/plain;q=0.8, */*;q=0.5';

const privateTargetRefusal =
  'refused: the address is a private, loopback or link-local address (사설 주소); ask the user to approve it';
const privateRedirectRefusal =
  'refused: the redirect leads to a private address (사설 주소) and was not followed';

const htmlTypes = new Set(['text/html', 'application/xhtml+xml']);
const textTypes = new Set([
  '',
  'text/plain',
  'text/markdown',
  'text/x-markdown',
  'text/csv',
  'application/json',
  'application/xml',
  'text/xml',
  'application/x-yaml',
  'application/yaml',
  'text/yaml',
]);

const description =
  'Fetch a public http(s) URL and return its content as text. HTML pages are converted to markdown; plain text, markdown, JSON and XML pass through; binary content (PDF, images) is refused. At most 1 MiB is downloaded and 50 000 characters returned. Use WebSearch to find pages first. Not for private or signed-in pages.';

export type WebFetchOptions = { fetchImpl?: PageRequest; resolver?: Resolver };

export function webFetchTool({ fetchImpl, resolver = systemResolver }: WebFetchOptions = {}): ToolDefinition {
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
    run: async ({ url }, context) => {
      const text = typeof url === 'string' ? url.trim() : '';
      const first = webAddress(text);
      if (!first) throw new ToolError(`unsupported URL "${text}" (http and https only)`);
      return new PageFetch(context, resolver, fetchImpl ?? null).read(first);
    },
  };
}

function webAddress(text: string, base?: URL): URL | null {
  if (!URL.canParse(text, base?.href)) return null;
  const url = new URL(text, base);
  return (url.protocol === 'http:' || url.protocol === 'https:') && url.hostname !== '' ? url : null;
}

/** One call: redirects are followed by hand, and only within the same site. */
class PageFetch {
  private readonly context: ToolContext;
  private readonly resolver: Resolver;
  private readonly injected: PageRequest | null;
  private readonly request: PageRequest;
  private readonly signal: AbortSignal;

  constructor(context: ToolContext, resolver: Resolver, injected: PageRequest | null) {
    this.context = context;
    this.resolver = resolver;
    this.injected = injected;
    this.request = injected ?? guardedHttpGet(context.webfetchPrivate, resolver);
    this.signal = AbortSignal.any([context.signal, AbortSignal.timeout(callLimitMs)]);
  }

  async read(first: URL): Promise<string> {
    await this.checkTarget(first);
    let url = first;
    for (let redirects = 0; ; redirects += 1) {
      const response = await this.get(url);
      if (response.status < 300 || response.status > 399) return this.content(url, response);
      await response.body?.cancel().catch(() => {});
      if (redirects >= redirectLimit) throw new ToolError(`too many redirects (more than ${redirectLimit})`);
      const location = response.headers.get('location');
      if (location === null) throw new ToolError(`${url.href}: HTTP ${response.status} with no Location`);
      const target = webAddress(location, url);
      if (!target) throw new ToolError(`redirect to an unsupported URL "${location}"`);
      if (!sameSiteRedirect(url, target)) return this.otherSite(url, target);
      await this.checkTarget(target);
      url = target;
    }
  }

  private otherSite(from: URL, to: URL): string {
    const allowed = privateFetchAllowed(this.context.webfetchPrivate, to.hostname);
    if (hostClass(to.hostname) !== 'public' && !allowed) throw new ToolError(privateRedirectRefusal);
    return `${from.href} redirected to a different host: ${to.href}\nFetch that URL with WebFetch if it is the page you want.`;
  }

  private async checkTarget({ hostname }: URL): Promise<void> {
    const { webfetchPrivate } = this.context;
    if (hostClass(hostname) !== 'public') {
      if (!privateFetchAllowed(webfetchPrivate, hostname)) throw new ToolError(privateTargetRefusal);
    } else if (this.injected && webfetchPrivate !== 'approved') {
      // Our own request looks at the address it connects to; a foreign one cannot be trusted to.
      if (await resolvesToPrivateAddress(hostname, this.resolver)) throw new ToolError(privateNameRefusal);
    }
  }

  private async get(url: URL): Promise<Response> {
    const headers = { Accept: accept, 'User-Agent': this.context.userAgent };
    try {
      return await this.request(url, { headers, signal: this.signal });
    } catch (error) {
      throw this.explain(url, error);
    }
  }

  private explain(url: URL, error: unknown): ToolError {
    if (this.context.signal.aborted) return new ToolError('cancelled');
    const { message, cause } = error as Error;
    const isPrivate = error instanceof PrivateAddressError || cause instanceof PrivateAddressError;
    const timedOut = this.signal.aborted ? `no answer within ${callLimitMs / 1_000} s` : message;
    return new ToolError(isPrivate ? privateNameRefusal : `${url.href}: ${timedOut}`);
  }

  /** The body first: a failed page can be as large as any other. */
  private async content(url: URL, response: Response): Promise<string> {
    const body = await this.body(url, response);
    if (!response.ok) throw new ToolError(`${url.href}: HTTP ${response.status}`);
    const [type = '', ...parameters] = (response.headers.get('content-type') ?? 'text/plain').split(';');
    const name = type.trim().toLowerCase();
    if (htmlTypes.has(name)) {
      return capPageText(htmlToMarkdown(decodeText(body, parameters.join(';'), true), url.href));
    }
    if (textTypes.has(name)) return capPageText(decodeText(body, parameters.join(';'), false));
    throw new ToolError(`unsupported content type "${name}" (binary or not text)`);
  }

  private async body(url: URL, response: Response): Promise<Buffer> {
    const chunks: Uint8Array[] = [];
    let size = 0;
    try {
      for await (const chunk of response.body ?? []) {
        if (this.context.signal.aborted) break;
        size += chunk.length;
        if (size > bodyLimit) break;
        chunks.push(chunk);
      }
    } catch (error) {
      throw this.explain(url, error);
    }
    if (this.context.signal.aborted) throw new ToolError('cancelled');
    if (size > bodyLimit) {
      throw new ToolError(`content too large (more than ${bodyLimit} bytes) — try a more specific page`);
    }
    return Buffer.concat(chunks);
  }
}

/** Pages say in their header, or near their top, when they are not UTF-8. */
function decodeText(body: Buffer, parameters: string, isHtml: boolean): string {
  const named = /charset\s*=\s*"?([\w-]+)/i;
  const top = isHtml ? body.toString('latin1', 0, 2_048) : '';
  const label = (named.exec(parameters) ?? /<meta[^>]{0,200}charset\s*=\s*["']?([\w-]+)/i.exec(top))?.[1];
  try {
    return new TextDecoder(label ?? 'utf-8').decode(body);
  } catch {
    return new TextDecoder().decode(body);
  }
}

export function capPageText(text: string): string {
  const more = codePointLength(text) - resultLimit;
  if (more <= 0) return text;
  const note = `[truncated: ${more} more characters — the page is over the ${resultLimit}-character limit]`;
  return `${firstCodePoints(text, resultLimit)}\n\n${note}`;
}

export function sameSiteRedirect(from: URL, to: URL): boolean {
  if (from.hostname.toLowerCase() !== to.hostname.toLowerCase()) return false;
  const port = (url: URL) => url.port || (url.protocol === 'https:' ? '443' : '80');
  if (from.protocol === to.protocol) return port(from) === port(to);
  return from.protocol === 'http:' && port(from) === '80' && port(to) === '443';
}
