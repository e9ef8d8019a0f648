/*
 * Turns the raw `web_search` setting into a full config, with empty values where nothing is set,
 * and finds the key for a provider. Parsing comes first, since the summary line and the key search
 * both take the parsed config. The budget of a session starts here as a plain mutable object; the
 * code that runs the searches counts on it and sets its limit.
 */
import type { Settings } from '../../../node/settings/guarded-settings.ts';
import { isRecord, listOf, text } from '../../../shared/checks.ts';
import { type WebSearchProvider, webSearchProviders } from '../../../shared/messages/fields.ts';
import { defaultSearches } from '../../../shared/settings/limits.ts';

export const defaultRelayTools = ['tavily', 'searxng', 'duckduckgo'];

export type WebSearchConfig = {
  /** Empty for the relay of the sign-in server; any other word may stand there too. */
  provider: string;
  apiKey: string;
  baseUrl: string;
  /** Relay tools in the order they are tried. */
  tools: string[];
  /**
   * A whole number, 0 when the setting gives none.
   */
  maxPerSession: number;
};

/** Its message is shown in the settings, and to the model when it searches. */
export class WebSearchConfigError extends Error {
  override readonly name = 'WebSearchConfigError';
}

const isNames = listOf(text(1));

/**
 * A missing setting gives the empty config. A value that is no object, or a `tool` of the wrong
 * form, throws; a wrong type in another field leaves that field empty.
 */
export function parseWebSearchConfig(value: Settings['web_search']): WebSearchConfig {
  const config = { provider: '', apiKey: '', baseUrl: '', tools: [] as string[], maxPerSession: 0 };
  if (value === undefined || value === null) return config;
  if (!isRecord(value)) throw new WebSearchConfigError('websearch: web_search must be an object');
  const { provider, api_key: apiKey, base_url: baseUrl, tool, max_per_session: max } = value;
  if (typeof provider === 'string') config.provider = provider;
  if (typeof apiKey === 'string') config.apiKey = apiKey;
  if (typeof baseUrl === 'string') config.baseUrl = baseUrl;
  // An empty name is no choice, so the default chain applies later; 'searxng' becomes a list of
  // one.
  if (typeof tool === 'string') config.tools = tool === '' ? [] : [tool];
  else if (isNames(tool)) config.tools = tool;
  else if (tool !== undefined && tool !== null) {
    throw new WebSearchConfigError('websearch: web_search.tool must be a name or a list of names');
  }
  // 2.9 becomes 2, while NaN and infinity leave the 0.
  if (typeof max === 'number' && Number.isFinite(max)) config.maxPerSession = Math.trunc(max);
  return config;
}

/** One line for the settings. */
export function webSearchSummary({ provider, baseUrl, tools }: WebSearchConfig): string {
  const chain = (tools.length > 0 ? tools : defaultRelayTools).join(' → ');
  if (provider === '') return `로그인 서버의 검색 중계 (${chain})`;
  if (provider === 'relay') return `검색 중계 ${baseUrl || '로그인 서버'} (${chain})`;
  if (provider === 'brave') return 'Brave Search';
  return provider === 'tavily' ? 'Tavily' : `알 수 없는 제공자 ${provider}`;
}

export type SearchKeySources = {
  env: NodeJS.ProcessEnv;
  /** Null when nothing is stored. */
  stored: (name: string) => Promise<string | null>;
};

export type FoundSearchKey = { key: string; source: 'store' | 'file' | { variable: string } };

/**
 * Null means that no environment variable is read for this provider.
 */
const variables: { [provider in WebSearchProvider]: string | null } = {
  brave: 'BRAVE_API_KEY',
  tavily: 'TAVILY_API_KEY',
  relay: null,
};

export const webSearchSecretName = (provider: string): string => `websearch-${provider}`;

/**
 * The environment wins over the stored key, and the stored key over the one in the settings;
 * `source` tells which it was.
 */
export async function findWebSearchKey(
  provider: WebSearchProvider,
  { apiKey }: WebSearchConfig,
  { env, stored }: SearchKeySources,
): Promise<FoundSearchKey | null> {
  const variable = variables[provider];
  const fromEnvironment = variable === null ? undefined : env[variable];
  // A variable that is set but empty counts as not set.
  if (variable !== null && fromEnvironment) return { key: fromEnvironment, source: { variable } };
  // A store that fails counts as empty, so the key from the settings still gets its turn.
  const kept = await stored(webSearchSecretName(provider)).catch(() => null);
  if (kept) return { key: kept, source: 'store' };
  return apiKey === '' ? null : { key: apiKey, source: 'file' };
}

export const isSearchProvider = (name: string): name is WebSearchProvider =>
  webSearchProviders.some(provider => provider === name);

/** Searches that a session may make. Only those that worked count. */
export type SearchBudget = { used: number; max: number };

export const newSearchBudget = (): SearchBudget => ({ used: 0, max: defaultSearches });

/**
 * ' +2 ' gives 2; '0', '-1', '2.5' and a missing value give null.
 */
export function parsePositiveCount(value: string | undefined): number | null {
  const count = /^\s*\+?(\d+)\s*$/.exec(value ?? '')?.[1];
  return count !== undefined && Number(count) > 0 ? Number(count) : null;
}
