/*
 * Moves `defaultMode` out of the preferences file into `permissionMode` of the settings, and logs
 * how that went. The settings are edited first and the preferences rewritten after, so a failure
 * in between does not lose the mode.
 */
import { editSettingsFile } from '../../node/settings/files.ts';
import { settingsFile } from '../../node/settings/paths.ts';
import { oneOf, type PlainRecord } from '../../shared/checks.ts';
import { uiPrefsDefaults } from '../../shared/settings/preferences.ts';
import type { HostDeps } from '../deps.ts';
import { preferencesFile, readPreferencesFile, writePreferencesFile } from './file.ts';
import { normalizePreferences } from './normalize.ts';

const isMovable = oneOf('default', 'acceptEdits', 'plan');

/**
 * Older versions kept the mode of new sessions among the window's preferences. It moves into the user's settings,
 * which hold what they say already.
 */
export function moveStartMode({ dataDir, log }: Pick<HostDeps, 'dataDir' | 'log'>): void {
  try {
    log('start mode', move(dataDir));
  } catch (error) {
    log('start mode move failed', error);
  }
}

function move(dataDir: string): 'none' | 'kept' | 'moved' {
  const file = preferencesFile(dataDir);
  const preferences = readOrNull(file);
  if (!preferences || !Object.hasOwn(preferences, 'defaultMode')) return 'none';
  let moved = false;
  const mode = preferences.defaultMode;
  if (isMovable(mode)) {
    try {
      moved = editSettingsFile(settingsFile(dataDir), settings => {
        // A mode that the settings name already wins; the old one is then dropped and the result
        // is 'kept'.
        if (Object.hasOwn(settings, 'permissionMode')) return false;
        settings.permissionMode = mode;
        return true;
      });
    } catch {
      // Tried again at the next start.
      return 'none';
    }
  }
  // Normalizing leaves `defaultMode` out, which is what makes the next run answer 'none'.
  writePreferencesFile(file, normalizePreferences(uiPrefsDefaults, preferences));
  return moved ? 'moved' : 'kept';
}

function readOrNull(file: string): PlainRecord | null {
  try {
    return readPreferencesFile(file);
  } catch {
    // Null ends the move before any write, so an unreadable file is not replaced by defaults.
    return null;
  }
}
