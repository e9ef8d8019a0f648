import type { ModelProtocol } from '../../../shared/messages/fields.ts';
import type { ProbedModel } from '../../../shared/messages/views.ts';
import { keyEnvVar } from './api-keys.ts';
import { isAtAddress, type ModelProvider, type ModelRow, providers, withoutEndSlash } from './model-row.ts';

/** A kind of provider that the models tab offers to add. */
export type ProviderPreset = {
  name: string;
  provider: ModelProvider;
  protocol: ModelProtocol;
  defaultUrl: string | null;
  envKey: string | null;
  needsKey: boolean;
};

function presetOf(provider: ModelProvider): ProviderPreset {
  const { protocol, address, keyVariable } = providers[provider];
  const needsKey = keyVariable !== null;
  return { name: provider, provider, protocol, defaultUrl: address, envKey: keyVariable, needsKey };
}

/** What can be added of each provider, in this order. */
const offered: { readonly [provider in ModelProvider]: ProviderPreset[] } = {
  anthropic: [presetOf('anthropic')],
  openai: [
    presetOf('openai'),
    { ...presetOf('openai'), name: 'openai-compatible', defaultUrl: null, envKey: null },
  ],
  ollama: [presetOf('ollama')],
  litellm: [presetOf('litellm')],
  harlune: [],
};

export const providerPresets: readonly ProviderPreset[] = Object.values(offered).flat();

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
  const sameAddress = rows.find(row => isAtAddress(row, address));
  const before = rows.find(row => row.id === id);
  // The models of an address share its key, whichever kind they were added as.
  const envKey = (sameAddress && keyEnvVar(sameAddress)) ?? preset.envKey;
  const contextWindow = before?.contextWindow ?? probed?.contextWindow;
  const vision = before?.vision ?? probed?.vision;
  return {
    id,
    provider: preset.provider,
    protocol: preset.protocol,
    baseUrl: withoutEndSlash(address),
    ...(envKey ? { envKey } : {}),
    ...(sameAddress?.key ? { key: sameAddress.key } : {}),
    ...(contextWindow ? { contextWindow } : {}),
    ...(before?.autoCompactTokens ? { autoCompactTokens: before.autoCompactTokens } : {}),
    ...(typeof vision === 'boolean' ? { vision } : {}),
    ...(before?.pricing ? { pricing: before.pricing } : {}),
  };
}
