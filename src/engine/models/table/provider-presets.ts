import { anthropicOrigin, ollamaOrigin, openAiOrigin } from '../../../shared/addresses.ts';
import type { ModelProtocol } from '../../../shared/messages/fields.ts';
import type { ProbedModel } from '../../../shared/messages/views.ts';
import {
  type ModelProvider,
  type ModelRow,
  modelBaseUrl,
  normalizeBaseUrl,
  withoutEndSlash,
} from './model-row.ts';

/** A kind of provider that the models tab offers to add. */
export type ProviderPreset = {
  name: string;
  provider: ModelProvider;
  protocol: ModelProtocol;
  defaultUrl: string | null;
  envKey: string | null;
  needsKey: boolean;
};

export const providerPresets: readonly ProviderPreset[] = [
  {
    name: 'anthropic',
    provider: 'anthropic',
    protocol: 'anthropic',
    defaultUrl: anthropicOrigin,
    envKey: 'ANTHROPIC_API_KEY',
    needsKey: true,
  },
  {
    name: 'openai',
    provider: 'openai',
    protocol: 'openai',
    defaultUrl: `${openAiOrigin}/v1`,
    envKey: 'OPENAI_API_KEY',
    needsKey: true,
  },
  {
    name: 'openai-compatible',
    provider: 'openai',
    protocol: 'openai',
    defaultUrl: null,
    envKey: null,
    needsKey: true,
  },
  {
    name: 'ollama',
    provider: 'ollama',
    protocol: 'ollama',
    defaultUrl: ollamaOrigin,
    envKey: null,
    needsKey: false,
  },
  {
    name: 'litellm',
    provider: 'litellm',
    protocol: 'openai',
    defaultUrl: null,
    envKey: 'LITELLM_API_KEY',
    needsKey: true,
  },
];

export function presetLabel({ name, defaultUrl, needsKey }: ProviderPreset): string {
  if (defaultUrl === null) return `${name} (custom base_url)`;
  return `${name} — ${defaultUrl}${needsKey ? '' : ' (no key)'}`;
}

/** The table row for a model found at an address. What the user has already set for it stays. */
export function rowFromProbe(
  id: string,
  preset: ProviderPreset,
  address: string,
  probed: ProbedModel | null,
  rows: ModelRow[],
): ModelRow {
  const sameAddress = rows.find(row => normalizeBaseUrl(modelBaseUrl(row)) === normalizeBaseUrl(address));
  const before = rows.find(row => row.id === id);
  const envKey = sameAddress?.envKey ?? preset.envKey;
  const contextWindow = before?.contextWindow ?? probed?.contextWindow;
  const vision = before?.vision ?? probed?.vision;
  return {
    id,
    provider: preset.provider,
    protocol: preset.protocol,
    baseUrl: withoutEndSlash(address),
    ...(envKey ? { envKey } : {}),
    ...(contextWindow ? { contextWindow } : {}),
    ...(before?.autoCompactTokens ? { autoCompactTokens: before.autoCompactTokens } : {}),
    ...(typeof vision === 'boolean' ? { vision } : {}),
    ...(before?.pricing ? { pricing: before.pricing } : {}),
  };
}
