/*
 * Builds the models tab as one snapshot: who the account is, which models come with the sign-in,
 * the user's table grouped by address, and the presets for adding more. The table is grouped
 * first, then the place of the key is looked up per address and each row is laid out with what the
 * catalog has detected for it. Nothing is kept between calls, so a view is as current as the
 * settings file was when it was read.
 */
import type { ModelAddressGroup, ModelsTabView, ModelTableRow } from '../../../shared/messages/views.ts';
import { leastTokens } from '../../../shared/settings/schema.ts';
import type { EngineDeps } from '../../deps.ts';
import { credentialName, keyEnvVar, keySourceLabel } from '../table/api-keys.ts';
import { type ModelRow, modelBaseUrl, modelProtocol } from '../table/model-row.ts';
import { groupRowsByAddress, listModelRows, type RowGroup } from '../table/model-table.ts';
import { presetLabel, providerPresets } from '../table/provider-presets.ts';
import type { ModelCatalog } from './model-catalog.ts';

export type KeySources = Pick<EngineDeps, 'env' | 'secrets'>;

/** The models that can be chosen and where they come from. Of a key it tells the place, never the key. */
export async function modelsTabView(
  models: ModelCatalog,
  selected: string | null,
  keys: KeySources,
  programs: Pick<ModelsTabView, 'claude' | 'wrappers'>,
): Promise<ModelsTabView> {
  const file = models.folders.userFile;
  // Without a personal account the table is not even read, so the groups stay empty whatever the
  // file holds.
  const rows = models.personal ? listModelRows(file).rows : [];
  const groups = await Promise.all(groupRowsByAddress(rows).map(group => groupView(models, group, keys)));
  const { models: listed, problems } = models.listed();
  return {
    account: models.personal ? 'personal' : models.signedIn ? 'organization' : 'signedOut',
    accountName: models.accountName,
    signIn: listed
      .filter(({ endpoint }) => endpoint !== undefined)
      .map(({ id, remote = null, contextWindow = null, vision = null }) => ({
        id,
        remote,
        contextWindow,
        vision,
      })),
    groups,
    problems,
    presets: providerPresets.map(preset => {
      const { name, defaultUrl, needsKey } = preset;
      return { name, label: presetLabel(preset), defaultUrl, needsKey };
    }),
    file,
    selected,
    ...programs,
  };
}

async function groupView(
  models: ModelCatalog,
  { baseUrl, protocol, rows }: RowGroup,
  { env = process.env, secrets }: KeySources,
): Promise<ModelAddressGroup> {
  // keyVariable speaks for the group through this row alone, while keyLabel gathers the labels of
  // all rows and drops repeats.
  const first = rows[0]!;
  // Reduced to a boolean at once, so that the key itself cannot get into the view. A store that is
  // absent or fails counts as no stored key.
  const storedKey = Boolean(await secrets?.get(credentialName(baseUrl)).catch(() => null));
  return {
    baseUrl,
    protocol,
    keyLabel: [...new Set(rows.map(row => keySourceLabel(row, env, storedKey)))].join(', '),
    keyVariable: keyEnvVar(first),
    storedKey,
    rows: rows.map(row => rowView(models, row)),
  };
}

function rowView({ ollama }: ModelCatalog, row: ModelRow): ModelTableRow {
  // What the table says goes before what was detected. A vision of false is also an answer and
  // keeps foundVision null; only undefined leaves room for it.
  const { id, provider, contextWindow, autoCompactTokens, vision, pricing } = row;
  return {
    id,
    provider,
    protocol: modelProtocol(row),
    baseUrl: modelBaseUrl(row),
    contextWindow: contextWindow ?? null,
    detected: contextWindow ? null : (ollama.window(id) ?? null),
    // A slip that was stored earlier does not count.
    autoCompactTokens: autoCompactTokens && autoCompactTokens >= leastTokens ? autoCompactTokens : null,
    vision: vision ?? null,
    foundVision: vision === undefined ? (ollama.vision(id) ?? null) : null,
    pricing: pricing ?? null,
  };
}
