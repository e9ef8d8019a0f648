/*
 * Picks the search service that the config asks for and gives all services one form: a query and a
 * count go in, a list of title, URL and snippet comes out. `webSearchProvider` checks the config,
 * looks up the key and builds the provider, or throws a config error that tells the user what to
 * set. A provider then sends its request through `searchRequest`, and `resultsOf` cuts the answer
 * to size. The relay differs from the others: it may try several tools in turn within one shared
 * time limit, and it rewrites the gateway's errors before its loop judges them.
 */
import {
  braveSearchOrigin,
  braveSignUpPage,
  tavilyOrigin,
  tavilySignUpPage,
} from '../../../shared/addresses.ts';
import { isRecord } from '../../../shared/checks.ts';
import { firstCodePoints } from '../../../shared/text/code-points.ts';
import { inUse } from '../../models/keys-in-use.ts';
import { decodeEntities } from '../web/entities.ts';
import {
  defaultRelayTools,
  findWebSearchKey,
  isSearchProvider,
  type SearchKeySources,
  type WebSearchConfig,
  WebSearchConfigError,
} from './search-config.ts';
import {
  parseSearchJson,
  type SearchRequest,
  type SearchTransport,
  searchRequest,
  WebSearchError,
} from './search-request.ts';

const mostResults = 20;
const usualResults = 5;
/** For one request, and for all tools of a chain together. */
const requestLimitMs = 30_000;
/** Far more than an honest result has. All of them go into the model's context. */
const fieldLimit = 4_000;

export type SearchResult = { title: string; url: string; snippet: string; source?: string };

export type SearchProvider = {
  readonly name: string;
  search(query: string, count: number, signal: AbortSignal): Promise<SearchResult[]>;
};

/** The search relay of the account that is signed in. */
export type SignInRelay = { baseUrl: string; key: () => Promise<string> };

/**
 * Deliberately no `WebSearchError`: the relay's loop passes it straight on instead of noting it
 * and trying the next tool.
 */
export class SearchKeyRejected extends Error {
  override readonly name = 'SearchKeyRejected';

  constructor() {
    super('websearch: the search key was rejected — sign in again');
  }
}

/**
 * 0 or less asks for 5, and 25 is cut to 20.
 */
const providerCount = (count: number) => (count <= 0 ? usualResults : Math.min(count, mostResults));

/**
 * A list that is missing or of another type counts as no results. Entries that are no records go
 * before the cut, so they take no place from good ones. The cut is made here too, because a
 * service may send more than it was asked for.
 */
function resultsOf(list: unknown, snippetField: string, count: number): SearchResult[] {
  if (!Array.isArray(list)) return [];
  const results = list.filter(isRecord).slice(0, providerCount(count));
  return results.map(item => ({
    title: fieldText(item.title),
    url: fieldText(item.url),
    snippet: fieldText(item[snippetField]).trim(),
  }));
}

/** Without half characters, which JSON can spell but no model service takes. */
function fieldText(value: unknown): string {
  // The cut counts code points, so it splits no surrogate pair. With the `u` flag `\p{Cs}` matches
  // only lone halves, so whole emoji stay as they are.
  return typeof value === 'string' ? firstCodePoints(value, fieldLimit).replace(/\p{Cs}/gu, '\ufffd') : '';
}

export class BraveSearchProvider implements SearchProvider {
  readonly name = 'brave';
  private readonly key: string;
  private readonly transport: SearchTransport;
  private readonly base: string;

  constructor(key: string, transport: SearchTransport, base = braveSearchOrigin) {
    this.key = key;
    this.transport = transport;
    this.base = base;
  }

  async search(query: string, count: number, signal: AbortSignal): Promise<SearchResult[]> {
    const parameters = new URLSearchParams({ q: query, count: String(providerCount(count)) });
    const text = await searchRequest(this.transport, {
      provider: this.name,
      address: `${this.base}/res/v1/web/search?${parameters}`,
      init: { headers: { Accept: 'application/json', 'X-Subscription-Token': inUse(this.key) } },
      attempts: 2,
      limitMs: requestLimitMs,
      signal,
    });
    // An answer without a `web` part is an empty result, not an error.
    const { web } = parseSearchJson(this.name, text);
    const results = resultsOf(isRecord(web) ? web.results : null, 'description', count);
    // Tags go before the entities are decoded, so an escaped `&lt;b&gt;` in the page's own text
    // stays readable as <b>.
    return results.map(result => ({
      ...result,
      title: plainText(result.title),
      snippet: plainText(result.snippet),
    }));
  }
}

/** This service marks what was found, and writes all else as a web page would. */
const plainText = (html: string) => decodeEntities(html.replace(/<\/?(?:strong|b|em|i)>/gi, ''));

/**
 * Tavily and the relay take the same body and the same bearer header, so both use this.
 */
const posted = (key: string, query: string, count: number) => ({
  method: 'POST',
  headers: { 'Content-Type': 'application/json', Authorization: `Bearer ${inUse(key)}` },
  body: JSON.stringify({ query, max_results: providerCount(count) }),
});

export class TavilySearchProvider implements SearchProvider {
  readonly name = 'tavily';
  private readonly key: string;
  private readonly transport: SearchTransport;
  private readonly base: string;

  constructor(key: string, transport: SearchTransport, base = tavilyOrigin) {
    this.key = key;
    this.transport = transport;
    this.base = base;
  }

  async search(query: string, count: number, signal: AbortSignal): Promise<SearchResult[]> {
    const text = await searchRequest(this.transport, {
      provider: this.name,
      address: `${this.base}/search`,
      init: posted(this.key, query, count),
      attempts: 2,
      limitMs: requestLimitMs,
      signal,
    });
    return resultsOf(parseSearchJson(this.name, text).results, 'content', count);
  }
}

type RelayQuestion = { query: string; count: number } & Pick<
  SearchRequest,
  'attempts' | 'limitMs' | 'signal'
>;

/** A gateway with search tools of its own, tried one after the other. */
class RelaySearchProvider implements SearchProvider {
  readonly name = 'relay';
  private readonly base: string;
  /** A text is a key of its own; an operation asks for the account's. */
  private readonly key: string | (() => Promise<string>);
  private readonly tools: string[];
  private readonly transport: SearchTransport;

  constructor(
    base: string,
    key: string | (() => Promise<string>),
    tools: string[],
    transport: SearchTransport,
  ) {
    // The address may come with or without the version part: 'host/' and 'host/v1' both end as
    // 'host/v1'.
    this.base = relayApiBase(base);
    this.key = key;
    // An empty list means the default chain, so from here on there is at least one tool.
    this.tools = tools.length > 0 ? tools : defaultRelayTools;
    this.transport = transport;
  }

  async search(query: string, count: number, signal: AbortSignal): Promise<SearchResult[]> {
    // The account's key is asked for anew at each search and then kept for the whole chain. When
    // that fails, the error leaves before any request is sent.
    const key = typeof this.key === 'string' ? this.key : await this.key();
    const { tools } = this;
    const ask = (tool: string, attempts: number, limitMs: number) =>
      this.ask(tool, key, { query, count, attempts, limitMs, signal });
    // A single tool has nobody to share the time with, so it gets a second attempt and the full
    // limit for each. Its error goes out as it is, not folded into the chain's message.
    if (tools.length === 1) return ask(tools[0]!, 2, requestLimitMs);

    // One deadline for the whole chain. The share of a tool is the time left divided by the tools
    // left: the first of three gets 30 / 3 = 10 seconds, and if it fails at once the second gets
    // nearly 30 / 2 = 15.
    const deadline = this.transport.now() + requestLimitMs;
    const notes: string[] = [];
    let missing = 0;
    // Gives the final error its kind and status, which decide what the model is told.
    let last: WebSearchError | null = null;
    for (const [index, tool] of tools.entries()) {
      // A stop between two tools must not start another request.
      if (signal.aborted) throw new Error('cancelled');
      const left = deadline - this.transport.now();
      if (left <= 0) break;
      try {
        // One that says nothing leaves the others their time.
        const results = await ask(tool, 1, left / (tools.length - index));
        // The name of the tool goes with each result, so that the model can be told who answered.
        return results.map(result => ({ ...result, source: tool }));
      } catch (error) {
        // A rejected account key and a cancelled search end the chain here; only failures of the
        // service move on to the next tool.
        if (!(error instanceof WebSearchError)) throw error;
        last = error;
        // A status says enough for the list of notes. The detail is used where there was no
        // status, or where the query itself was refused.
        const told = error.status === 0 || error.kind === 'query';
        notes.push(`${tool}: ${told ? error.detail : `HTTP ${error.status}`}`);
        if (isMissingTool(error)) missing += 1;
        // The other tools would be asked with the same key. A 401 that the gateway got from a
        // service behind it has lost its status in `explain` by now and does not stop the chain.
        if (error.status === 401) break;
      }
    }
    // The advice on setting up tools is given only when each tool of the chain was missing; if one
    // failed in another way, the notes are shown instead.
    const detail =
      missing === tools.length
        ? `the gateway has none of the search tools ${tools.join(', ')} (${toolAdvice})`
        : `no search tool answered (${notes.join('; ')})`;
    throw new WebSearchError(this.name, last?.kind ?? 'network', detail, last?.status);
  }

  private async ask(
    tool: string,
    key: string,
    { query, count, ...limits }: RelayQuestion,
  ): Promise<SearchResult[]> {
    const text = await searchRequest(this.transport, {
      provider: this.name,
      address: `${this.base}/search/${encodeURIComponent(tool)}`,
      init: posted(key, query, count),
      ...limits,
    }).catch(error => {
      // Translated before the loop sees it, since the loop decides by the error's class, status
      // and reason.
      throw this.explain(tool, error);
    });
    const { results } = parseSearchJson(this.name, text, `search tool "${tool}": bad response`);
    return resultsOf(results, 'snippet', count);
  }

  /**
   * The order of the checks matters: a 401 from behind the gateway has to be told apart before a
   * 401 is taken as a refusal of the account's key.
   */
  private explain(tool: string, error: unknown): unknown {
    if (!(error instanceof WebSearchError)) return error;
    const { kind, status, reason } = error;
    // The gateway is reached and takes our key, but its own key for the service has failed.
    // Without a status and with kind 'network', the error lets the next tool try.
    if (status === 401 && reason.startsWith('litellm.')) {
      const detail = `the service behind search tool "${tool}" refuses the gateway's own key`;
      return new WebSearchError(this.name, 'network', detail);
    }
    // Only for the account's key, where signing in again helps. A fixed key keeps the plain 401
    // error.
    if (status === 401 && typeof this.key !== 'string') return new SearchKeyRejected();
    if (isMissingTool(error)) {
      const detail = `the gateway has no search tool "${tool}" (${toolAdvice})`;
      // Status and reason are passed on because `isMissingTool` looks at this new error once more
      // in the loop.
      return new WebSearchError(this.name, kind, detail, status, reason);
    }
    if (status !== 403) return error;
    const detail = `this key is not allowed to use search tool "${tool}" — ask the gateway administrator to allow it; do not retry`;
    return new WebSearchError(this.name, kind, detail, status);
  }
}

const toolAdvice = 'needs LiteLLM 1.78.7+ with search_tools; or set web_search.provider to brave or tavily';

/**
 * The gateway may report an unknown tool with a status other than 404, such as 500, so its wording
 * counts as well.
 */
const isMissingTool = ({ status, reason }: WebSearchError) =>
  status === 404 || reason.includes('not found in router.search_tools');

function relayApiBase(address: string): string {
  const base = address.replace(/\/+$/, '');
  return base.endsWith('/v1') ? base : `${base}/v1`;
}

const sameRelayBase = (a: string, b: string) =>
  relayApiBase(a).toLowerCase() === relayApiBase(b).toLowerCase();

/**
 * The checks run from the choice of provider to its address and its key, so the user is told of
 * the first thing to set. Nothing is sent to a search service here.
 */
export async function webSearchProvider(
  config: WebSearchConfig,
  keys: SearchKeySources,
  relay: SignInRelay | null,
  transport: SearchTransport,
): Promise<SearchProvider> {
  const { provider, baseUrl, tools } = config;
  const fail = (problem: string) => new WebSearchConfigError(`websearch: ${problem}`);
  if (provider === '') {
    // Without a chosen provider only the tool names of the config count; address and key are those
    // of the signed-in account.
    if (relay) return new RelaySearchProvider(relay.baseUrl, relay.key, tools, transport);
    throw fail(
      "no provider configured — set web_search.provider in the app's settings (brave, tavily or relay)",
    );
  }
  if (!isSearchProvider(provider)) {
    throw fail(`unknown provider "${provider}" (supports: brave, tavily, relay)`);
  }
  const found = await findWebSearchKey(provider, config, keys);
  if (provider === 'relay') {
    // An address in the settings goes before that of the sign-in server.
    const base = baseUrl || relay?.baseUrl;
    if (!base)
      throw fail("relay provider requires an address — set web_search.base_url in the app's settings");
    // A key of the user's own is preferred, even when the address is that of the sign-in server.
    if (found) return new RelaySearchProvider(base, found.key, tools, transport);
    // The account's key goes only to the server it belongs to. The comparison ignores case,
    // closing slashes and a missing '/v1'.
    if (relay && sameRelayBase(base, relay.baseUrl)) {
      return new RelaySearchProvider(base, relay.key, tools, transport);
    }
    throw fail(
      "relay provider requires a key — put one in Settings > 웹 검색, or set web_search.api_key in the app's settings",
    );
  }
  const missing = (variable: string, page: string) =>
    fail(
      `${provider} provider requires an API key — set the ${variable} environment variable or put one in Settings > 웹 검색 (free tier at ${page})`,
    );
  if (provider === 'brave') {
    if (!found) throw missing('BRAVE_API_KEY', braveSignUpPage);
    return new BraveSearchProvider(found.key, transport);
  }
  if (!found) throw missing('TAVILY_API_KEY', tavilySignUpPage);
  return new TavilySearchProvider(found.key, transport);
}
