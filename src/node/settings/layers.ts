import { dirname } from 'node:path';
import { isRecord, listOf, type PlainRecord, text } from '../../shared/checks.ts';
import { layerLabels, type SettingsLayer, settingsLayers } from '../../shared/settings/layers.ts';
import { agreedIn } from './agreements.ts';
import { notJson, notOneObject, settingsInForce } from './files.ts';
import {
  type GuardedEntry,
  guardedEntries,
  type PlacedEntry,
  type Settings,
  siftSettings,
  unagreedText,
} from './guarded-settings.ts';
import { mergeHookLayers } from './hook-layers.ts';
import { localConfigPath, projectConfigPath, settingsFile } from './paths.ts';
import { listOfRules, type PermissionListName } from './permission-lists.ts';
import { getKeyPath } from './records.ts';
import { refuseFolderLayer } from './refusals.ts';

export type LayeredConfig = {
  merged: Settings;
  /** Only the layers that were used. */
  layers: { [layer in SettingsLayer]?: PlainRecord };
  /** What was wrong with the others, for the user to read. */
  problems: string[];
  /** A file with settings of the user's own that cannot be read, and never could: what they forbid is not known. */
  unread: string | null;
  /** What the folder's files would start, reach or allow, had the user agreed to it. */
  unagreed: PlacedEntry[];
  /** The folder's local file as it stands. */
  wholeLocal: PlainRecord | null;
};

/** Reads and merges the settings that hold for a folder, anew from their files on every call. */
export function loadLayeredConfig(
  userFile: string,
  folder: string | null,
  managedFile: string | null,
): LayeredConfig {
  const config: LayeredConfig = {
    merged: {},
    layers: {},
    problems: [],
    unread: null,
    unagreed: [],
    wholeLocal: null,
  };
  use(config, 'user', readConfigLayer(config, 'user', userFile));
  if (folder !== null) useFolder(config, folder, dirname(userFile));
  unitePermissionLists(config, ['allow']);
  if (managedFile !== null) use(config, 'managed', readConfigLayer(config, 'managed', managedFile));
  // What the administrator allows replaces all that. What he forbids takes back nothing that the user forbids.
  unitePermissionLists(config, ['ask', 'deny']);
  resolveMergedHooks(config);
  return config;
}

/** What the user has yet to agree to in a folder's own settings. */
export const unagreedSettings = (dataDir: string, folder: string): GuardedEntry[] =>
  loadLayeredConfig(settingsFile(dataDir), folder, null).unagreed;

function use(config: LayeredConfig, layer: SettingsLayer, settings: PlainRecord | null): void {
  if (!settings) return;
  config.layers[layer] = settings;
  config.merged = deepMerge(config.merged, settings);
}

/** Of a folder's own settings only that counts which the user has agreed to, or which needs no yes. */
function useFolder(config: LayeredConfig, folder: string, dataDir: string): void {
  const project = readFolderLayer(config, 'project', projectConfigPath(folder));
  const local = readFolderLayer(config, 'local', localConfigPath(folder));
  const own = config.merged;
  const entries = [project, local].flatMap(settings => guardedEntries(settings ?? {}, own));
  const agreed = agreedIn(dataDir, folder, entries);
  const counts = ({ id }: PlacedEntry) => agreed.has(id);
  const agreedOf = (settings: PlainRecord | null) => settings && siftSettings(settings, counts, own);
  use(config, 'project', agreedOf(project));
  use(config, 'local', agreedOf(local));
  config.wholeLocal = local;
  const left = entries.filter(entry => !counts(entry));
  config.unagreed = [...new Map(left.map(entry => [entry.id, entry])).values()];
  if (config.unagreed.length > 0) config.problems.push(unagreedText(folder, config.unagreed));
}

function readFolderLayer(
  config: LayeredConfig,
  layer: 'project' | 'local',
  file: string,
): PlainRecord | null {
  const settings = readConfigLayer(config, layer, file);
  const refusal = settings && refuseFolderLayer(layer, file, settings);
  if (refusal !== null) config.problems.push(refusal);
  return refusal === null ? settings : null;
}

/**
 * Null for a missing file, and for one that cannot be used and never could. Of a file that no longer can be read
 * the last settings hold. `problems` tells of both.
 */
function readConfigLayer(config: LayeredConfig, layer: SettingsLayer, file: string): PlainRecord | null {
  const { problems } = config;
  try {
    return settingsInForce(file, () =>
      problems.push(`설정 파일을 읽을 수 없어 마지막으로 읽은 설정을 계속 씁니다. 파일 위치: ${file}`),
    );
  } catch (error) {
    const { message } = error as Error;
    const malformed = message === notJson || message === notOneObject;
    problems.push(
      malformed
        ? `${layerLabels[layer]} 설정이 JSON 객체가 아니라 쓰지 않았습니다: ${file}`
        : `${layerLabels[layer]} 설정을 읽지 못했습니다: ${file}`,
    );
    if (layer === 'user' || layer === 'local') config.unread ??= file;
    return null;
  }
}

/** Lists are replaced, not joined. */
function deepMerge(earlier: PlainRecord, later: PlainRecord): PlainRecord {
  const merged = { ...earlier };
  for (const [name, value] of Object.entries(later)) {
    const before = getKeyPath([name], earlier);
    merged[name] = isRecord(before) && isRecord(value) ? deepMerge(before, value) : value;
  }
  return merged;
}

const isText = text();
const isTexts = listOf(isText);

/**
 * Permission lists of several layers add up, where merging alone would keep only the last. A broken list is left
 * as merging made it, unless that took back what another layer forbids or wants to be asked about.
 */
function unitePermissionLists({ merged, layers }: LayeredConfig, names: PermissionListName[]): void {
  const united = isRecord(merged.permissions) ? { ...merged.permissions } : {};
  for (const name of names) {
    const lists = settingsLayers
      .map(layer => listOfRules(name, getKeyPath(['permissions', name], layers[layer])))
      .filter(list => list !== undefined);
    const addsUp = name === 'allow' ? lists.length > 1 && lists.every(isTexts) : lists.length > 0;
    if (addsUp) united[name] = [...new Set(lists.filter(Array.isArray).flat().filter(isText))];
  }
  if (isRecord(merged.permissions) || Object.keys(united).length > 0) merged.permissions = united;
}

function resolveMergedHooks({ merged, layers }: LayeredConfig): void {
  delete merged.allowManagedHooksOnly;
  const managedOnly = layers.managed?.allowManagedHooksOnly === true;
  if (managedOnly) merged.allowManagedHooksOnly = true;
  const hooks = managedOnly
    ? layers.managed?.hooks
    : mergeHookLayers([layers.managed, layers.user, layers.project, layers.local].map(layer => layer?.hooks));
  if (hooks === undefined || hooks === null) delete merged.hooks;
  else merged.hooks = hooks;
}

/** The layer that decides a key. */
export function layerOf({ layers }: LayeredConfig, path: string[]): SettingsLayer | null {
  return settingsLayers.findLast(layer => getKeyPath(path, layers[layer]) !== undefined) ?? null;
}

/** Whether paired phones may see the open sessions: never a folder's decision. */
export function remoteEnabledSetting({ managed, user }: LayeredConfig['layers']): boolean {
  const said = [managed, user].map(layer => getKeyPath(['remote', 'enabled'], layer));
  return said.find(value => typeof value === 'boolean') === true;
}

/** Whether sessions may reach other computers: never a folder's decision. */
export function sessionRemoteSetting({ managed, user }: LayeredConfig['layers']): boolean {
  const said = [managed?.session_remote, user?.session_remote].find(value => typeof value === 'boolean');
  return said === true;
}
