import { join } from 'node:path';
import { readSettingsFile } from '../node/settings/files.ts';
import type { HostDeps } from './deps.ts';

/** Whoever needs these goes on without one that cannot be read. The engine tells of the settings itself. */
const files = {
  'settings.json': false,
  'org-models.json': false,
  'trusted_folders.json': true,
  'agreed_settings.json': true,
  'preferences.json': true,
};

/** Writes down which files cannot be read, and gives those that the user has to hear of. */
export function unreadFiles({ dataDir, log }: Pick<HostDeps, 'dataDir' | 'log'>): string[] {
  return Object.entries(files).flatMap(([name, isTold]) => {
    const file = join(dataDir, name);
    try {
      readSettingsFile(file);
      return [];
    } catch (error) {
      log('file unread', name, error);
      return isTold ? [file] : [];
    }
  });
}
