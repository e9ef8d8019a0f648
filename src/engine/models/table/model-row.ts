/*
 * Turns items of the settings' model list into checked rows and back, and works out where a row's
 * model is served and how to talk to it. `parseModelRow` leaves out members without a value, and
 * `modelBaseUrl` and `modelProtocol` fill such gaps from `providers`. Other code should therefore
 * ask these two instead of reading `baseUrl` or `protocol` from the row, where absence means the
 * provider's default.
 */
import {
  anthropicOrigin,
  normalizeBaseUrl,
  ollamaOrigin,
  openAiOrigin,
  withoutEndSlash,
} from '../../../shared/addresses.ts';
import { isRecord, oneOf, type PlainRecord } from '../../../shared/checks.ts';
import { type ModelProtocol, modelProtocols } from '../../../shared/messages/fields.ts';

export { normalizeBaseUrl, withoutEndSlash };

/**
 * Both the type and the check at run time come from this list. A name added here also needs its
 * entry in `providers`, or the types no longer fit.
 */
const modelProviderNames = ['harlune', 'openai', 'anthropic', 'ollama', 'litellm'] as const;
export type ModelProvider = (typeof modelProviderNames)[number];

type ProviderFacts = {
  protocol: ModelProtocol;
  /** Null when each row has to name its own. */
  address: string | null;
  /** The environment variable with its key; null when it asks for none. */
  keyVariable: string | null;
};

/** What holds for a row that says nothing else. */
export const providers: { readonly [name in ModelProvider]: ProviderFacts } = {
  harlune: { protocol: 'openai', address: null, keyVariable: 'ORU_API_KEY' },
  openai: { protocol: 'openai', address: `${openAiOrigin}/v1`, keyVariable: 'OPENAI_API_KEY' },
  anthropic: { protocol: 'anthropic', address: anthropicOrigin, keyVariable: 'ANTHROPIC_API_KEY' },
  ollama: { protocol: 'ollama', address: ollamaOrigin, keyVariable: null },
  litellm: { protocol: 'openai', address: null, keyVariable: 'LITELLM_API_KEY' },
};

/** USD per million tokens. */
export type Pricing = { in: number; out: number };

/** One row of the user's own model table. */
export type ModelRow = {
  id: string;
  provider: ModelProvider;
  protocol?: ModelProtocol;
  baseUrl?: string;
  /**
   * Goes before the provider's usual variable.
   */
  envKey?: string;
  key?: string;
  /**
   * In tokens. A parsed row has no 0 here: that counts as not given.
   */
  contextWindow?: number;
  autoCompactTokens?: number;
  /**
   * Absent means that the user has not said, which is not the same as false.
   */
  vision?: boolean;
  pricing?: Pricing;
};

const isProvider = oneOf(...modelProviderNames);
const isProtocol = oneOf(...modelProtocols);

/** One item of the settings' `models` list; fails with a text that names what is wrong. */
export function parseModelRow(item: unknown): ModelRow {
  if (!isRecord(item)) throw new Error('models: each item must be an object');
  // Read first, so that `fail` can name the model in its messages.
  const id = textOf(item, 'id');
  if (id === undefined) throw new Error('models: "id" is required');
  const fail = (problem: string): never => {
    throw new Error(`model ${id}: ${problem}`);
  };

  const provider = textOf(item, 'provider') ?? 'harlune';
  // The `return` matters to the types: without it TypeScript would not see that the path ends
  // here, and `provider` would stay a plain string below.
  if (!isProvider(provider)) return fail(`unknown provider ${provider} (${modelProviderNames.join(', ')})`);
  const protocol = textOf(item, 'protocol');
  if (protocol !== undefined && !isProtocol(protocol)) {
    return fail(`unknown protocol ${protocol} (${modelProtocols.join('|')})`);
  }
  const baseUrl = textOf(item, 'base_url');
  const envKey = textOf(item, 'env_key');
  const key = textOf(item, 'key');
  // The default provider has no address of its own, so a row with nothing but an id fails here.
  if (!baseUrl && providers[provider].address === null) fail(`"base_url" is required for ${provider}`);

  const tokens = (name: 'context_window' | 'auto_compact_tokens') => {
    const value = item[name] ?? 0;
    if (typeof value !== 'number' || !Number.isFinite(value)) throw new Error(`"${name}" must be a number`);
    // Fractions are cut off: 1000.9 becomes 1000, and 0.5 becomes 0 and is then left out of the
    // row.
    return value < 0 ? fail(`"${name}" must not be negative`) : Math.trunc(value);
  };
  const contextWindow = tokens('context_window');
  const autoCompactTokens = tokens('auto_compact_tokens');
  const vision = item.vision ?? undefined;
  if (vision !== undefined && typeof vision !== 'boolean') return fail('"vision" must be true or false');
  // Missing pricing is read as two zeros and left out below, while one price is enough to keep
  // both: `{"in": 3}` gives 3 and 0. Null from `parsePricing` means a wrong value, not a missing
  // one.
  const pricing =
    parsePricing(item.pricing ?? {}) ?? fail('"pricing" must be {"in": n, "out": n} (USD per 1M tokens)');

  return {
    id,
    provider,
    ...(protocol ? { protocol } : {}),
    ...(baseUrl ? { baseUrl } : {}),
    ...(envKey ? { envKey } : {}),
    ...(key ? { key } : {}),
    ...(contextWindow ? { contextWindow } : {}),
    ...(autoCompactTokens ? { autoCompactTokens } : {}),
    ...(vision === undefined ? {} : { vision }),
    ...(pricing.in || pricing.out ? { pricing } : {}),
  };
}

/** The row as it is written, members without a value left out. */
export function serializeModelRow(row: ModelRow): PlainRecord {
  // The counterpart of `parseModelRow`: a member added there has to be added here too, or it is
  // lost when the row is written.
  const members: [string, unknown][] = [
    ['id', row.id],
    ['provider', row.provider],
    ['protocol', row.protocol],
    ['base_url', row.baseUrl],
    ['env_key', row.envKey],
    ['key', row.key],
    ['context_window', row.contextWindow],
    ['auto_compact_tokens', row.autoCompactTokens],
    ['vision', row.vision],
    ['pricing', row.pricing],
  ];
  // Tests for undefined and not for falsy values, since `vision: false` has to be kept.
  return Object.fromEntries(members.filter(([, value]) => value !== undefined));
}

/** A blank text and a null are as good as nothing. */
function textOf(item: PlainRecord, name: string): string | undefined {
  const value = item[name] ?? '';
  if (typeof value !== 'string') throw new Error(`"${name}" must be a string`);
  // Trimmed for the test alone: a text that is not blank is returned with its outer spaces.
  return value.trim() === '' ? undefined : value;
}

function parsePricing(value: unknown): Pricing | null {
  if (!isRecord(value)) return null;
  const input = value.in ?? 0;
  const output = value.out ?? 0;
  return isPrice(input) && isPrice(output) ? { in: input, out: output } : null;
}

/**
 * NaN is refused as well, since it compares as false.
 */
const isPrice = (value: unknown): value is number => typeof value === 'number' && value >= 0;

type Address = Pick<ModelRow, 'provider' | 'protocol' | 'baseUrl'>;

/** The row's own address, else its provider's. */
export function modelBaseUrl({ baseUrl, provider, protocol }: Address): string {
  if (baseUrl) return baseUrl;
  // Empty when neither row nor provider has an address; `parseModelRow` lets no such row through.
  const address = providers[provider].address ?? '';
  // Ollama serves the OpenAI protocol below `/v1`, its own protocol at the root.
  return provider === 'ollama' && protocol === 'openai' ? `${address}/v1` : address;
}

/**
 * Both sides are normalized, so two spellings that normalize alike count as one address.
 */
export const isAtAddress = (row: Address, address: string): boolean =>
  normalizeBaseUrl(modelBaseUrl(row)) === normalizeBaseUrl(address);

export function modelProtocol(row: Address): ModelProtocol {
  if (row.protocol) return row.protocol;
  // An Ollama row whose address ends in `/v1` means the OpenAI protocol even if it does not say
  // so. A protocol named in the row has already won above.
  if (row.provider === 'ollama' && normalizeBaseUrl(modelBaseUrl(row)).endsWith('/v1')) return 'openai';
  return providers[row.provider].protocol;
}

export function isHttpAddress(address: string): boolean {
  return /^https?:\/\/[^/]/i.test(address);
}
