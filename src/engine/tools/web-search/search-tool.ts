/*
 * Defines the WebSearch tool that the model calls: it checks the query and the budget, runs the
 * search and writes results or failures as text. `webSearchToolFromConfig` reads the settings,
 * sets the limit on the shared budget and hands over a function that makes the provider. That
 * function runs at the first search that needs it, so a missing key or an unknown provider shows
 * up there and not when the tool is built. Settings that cannot be parsed still give a tool, one
 * whose searches all fail with the reason.
 */
import { ToolError } from '../../../shared/errors.ts';
import { searchLimit } from '../../../shared/settings/limits.ts';
import type { EngineSettings } from '../../settings/engine-settings.ts';
import { summaryOf } from '../summaries.ts';
import type { ToolDefinition } from '../types.ts';
import {
  parsePositiveCount,
  parseWebSearchConfig,
  type SearchBudget,
  type SearchKeySources,
  type WebSearchConfig,
  WebSearchConfigError,
} from './search-config.ts';
import {
  SearchKeyRejected,
  type SearchProvider,
  type SearchResult,
  type SignInRelay,
  webSearchProvider,
} from './search-providers.ts';
import { type SearchTransport, WebSearchError } from './search-request.ts';

const usualResults = 5;
/**
 * Lower than the limit the providers set themselves, so for this tool 10 is the one that counts.
 */
const mostResults = 10;

/** Makes the provider when the first search comes, or says why there is none. */
export type SearchSource = (() => Promise<SearchProvider>) | string;

/**
 * A text as `source` is the reason why there can be no search. The budget is the caller's object
 * and is changed in place, so tools that are given the same one share its count.
 */
export function webSearchTool(source: SearchSource, budget: SearchBudget): ToolDefinition {
  // Holds the promise rather than the finished provider, so searches that overlap still make only
  // one.
  let provider: Promise<SearchProvider> | null = null;
  const takeProvider = () => {
    if (typeof source === 'string') throw new ToolError(source);
    provider ??= source();
    return provider.catch(error => {
      // A failure is not kept: the next search tries again, for instance after a key has been
      // added.
      provider = null;
      throw new ToolError((error as Error).message);
    });
  };
  return {
    name: 'WebSearch',
    description:
      'Search the web and return up to 10 results (title, URL, snippet). Use to find documentation, current information and pages worth reading, before you fetch them with WebFetch.',
    parameters: {
      type: 'object',
      properties: {
        query: { type: 'string', description: 'the search query' },
        num_results: {
          type: 'integer',
          minimum: 1,
          maximum: mostResults,
          description: 'number of results to return (default 5)',
        },
      },
      required: ['query'],
    },
    parallelSafe: false,
    summary: summaryOf('query'),
    async run(input, { signal }) {
      if (typeof source === 'string') throw new ToolError(source);
      const query = typeof input.query === 'string' ? input.query.trim() : '';
      if (query === '') throw new ToolError('websearch: query must not be empty');
      const { used, max } = budget;
      // Returned as a result, not thrown, so the model reads it as advice on how to go on. This
      // comes before the provider is made, so no key is looked up for a search that may not run.
      if (used >= max) {
        return `Web search budget for this session is exhausted (${used}/${max}). Continue with the information already gathered; if more searches are truly needed, ask the user to raise web_search.max_per_session.`;
      }
      const found = await takeProvider();
      const results = await found.search(query, wantedCount(input.num_results), signal).catch(cause => {
        // After a stop the cause no longer matters, so whatever was thrown is told as 'cancelled'.
        throw new ToolError(signal.aborted ? 'cancelled' : failureText(found.name, cause as Error), {
          cause,
        });
      });
      // Counted only once the search has worked; one that found nothing counts too.
      budget.used += 1;
      return resultsText(query, results);
    },
  };
}

/**
 * 2.9 gives 2, '3' gives 3 and 50 gives 10. Zero, negative numbers and anything that is no number,
 * a missing value among them, give the usual 5.
 */
function wantedCount(value: unknown): number {
  const count = typeof value === 'number' ? Math.trunc(value) : Number.parseInt(String(value), 10);
  return count > 0 ? Math.min(count, mostResults) : usualResults;
}

/**
 * Tells the model whether to go on without searching. Refused keys and queries keep their own
 * message, since the user can mend the one and the model can reword the other.
 */
function failureText(provider: string, error: Error): string {
  if (error instanceof SearchKeyRejected) return error.message;
  // For errors from outside the search request, such as a failure to get the account's key.
  if (!(error instanceof WebSearchError)) return `websearch: ${error.message} — continue without web search`;
  if (error.kind === 'key' || error.kind === 'query') return error.message;
  return error.kind === 'quota'
    ? `websearch: ${provider}: quota or rate limit — do not retry now; continue with the information already gathered`
    : `websearch: ${provider}: ${error.detail} — continue without web search`;
}

function resultsText(query: string, results: SearchResult[]): string {
  if (results.length === 0) return `No results for "${query}".`;
  // The results of one search come from one tool, so the first speaks for all. Only the relay sets
  // `source`.
  const via = results[0]!.source ? `(via ${results[0]!.source})\n` : '';
  const rows = results.map(({ title, url, snippet }, index) => {
    // An empty snippet leaves out its line instead of printing a blank one.
    const more = snippet === '' ? '' : `   ${snippet}\n`;
    return `${index + 1}. ${title}\n   ${url}\n${more}`;
  });
  return via + rows.join('');
}

export type SearchSetup = {
  settings: EngineSettings['webSearch'];
  keys: SearchKeySources;
  relay: SignInRelay | null;
  budget: SearchBudget;
  transport: SearchTransport;
};

/** A setting that makes no sense leaves a tool that says so. */
export function webSearchToolFromConfig({ settings, keys, relay, budget, transport }: SearchSetup) {
  let config: WebSearchConfig;
  try {
    config = parseWebSearchConfig(settings);
  } catch (error) {
    // Only a fault in the settings becomes a tool that explains itself; any other error is passed
    // on.
    if (error instanceof WebSearchConfigError) return webSearchTool(error.message, budget);
    throw error;
  }
  const fromEnvironment = parsePositiveCount(keys.env.ORU_WEB_SEARCH_MAX_PER_SESSION);
  // The environment goes before the setting. Only `max` is replaced, so searches already counted
  // in `used` stay counted.
  budget.max = fromEnvironment ?? searchLimit(config.maxPerSession);
  return webSearchTool(() => webSearchProvider(config, keys, relay, transport), budget);
}
