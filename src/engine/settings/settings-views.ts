/*
 * Builds the answers for the settings page and the hooks page. settingsView loads the layers on
 * each call, narrows the merge with settingsThatHold and looks up a value and a deciding layer for
 * each row. hooksView loads nothing and only arranges the parsed settings it is handed.
 */
import { isExistingFile } from '../../node/programs/find-command.ts';
import { layerOf, loadLayeredConfig } from '../../node/settings/layers.ts';
import { localConfigPath, projectConfigPath, settingsFile } from '../../node/settings/paths.ts';
import { getKeyPath } from '../../node/settings/records.ts';
import type { PageOutput } from '../../shared/messages/engine-outputs.ts';
import type { SettingsLayer } from '../../shared/settings/layers.ts';
import { settingsRows } from '../../shared/settings/rows.ts';
import { type EngineSettings, hookEvents } from './engine-settings.ts';
import { settingsThatHold } from './parse-settings.ts';

/** Only the user can have said this for themselves. */
const userOnly = 'bypassPermissionsAccepted';

/** The general settings as they hold for a folder, and the layer each comes from. */
export function settingsView(
  dataDir: string,
  folder: string | null,
  managedFile: string | null,
  error: string | null,
): PageOutput<'settings.view'> {
  const config = loadLayeredConfig(settingsFile(dataDir), folder, managedFile);
  const merged = settingsThatHold(config);
  const rows = settingsRows.map(({ key }) => {
    // The user-only key is looked up in the user layer instead of the merge. When another file
    // sets it, the row has no value and its layer is null.
    const own = key[0] === userOnly;
    const value = getKeyPath(key, own ? config.layers.user : merged);
    const layer = own ? (value === undefined ? null : 'user') : layerOf(config, key);
    return { key: [...key], ...(value === undefined ? {} : { value }), layer };
  });
  // Files are listed whether or not they exist, which the exists flag tells. Without a folder the
  // project and local entries are left out, and without a managed file that one is too.
  const files: [SettingsLayer, string][] = [['user', settingsFile(dataDir)]];
  if (folder !== null) {
    files.push(['project', projectConfigPath(folder)], ['local', localConfigPath(folder)]);
  }
  if (managedFile !== null) files.push(['managed', managedFile]);
  const view = {
    cwd: folder,
    rows,
    problems: config.problems,
    files: files.map(([layer, path]) => ({ layer, path, exists: isExistingFile(path) })),
  };
  return { type: 'settings.view', view, error };
}

export function hooksView(
  folder: string | null,
  { settings, problems }: { settings: EngineSettings; problems: string[] },
  shell: string | null,
): PageOutput<'hooks.view'> {
  // An event with no entry in the settings is dropped, and the others follow the order of
  // hookEvents.
  const events = hookEvents.flatMap(event => {
    const hooks = settings.hooks[event];
    return hooks ? [{ event, hooks }] : [];
  });
  const { hooksError: error, managedHooksOnly: managedOnly } = settings;
  return { type: 'hooks.view', view: { folder, events, error, problems, managedOnly, shell } };
}
