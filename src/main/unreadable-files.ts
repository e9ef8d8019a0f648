import { join } from 'node:path';
import { readSettingsFile } from '../node/settings/files.ts';
import type { HostDeps } from './deps.ts';

/** Whoever needs these goes on without one that cannot be read. Here it is written down. */
const files = ['settings.json', 'trusted_folders.json', 'agreed_settings.json', 'org-models.json'];

export function logUnreadableFiles({ dataDir, log }: Pick<HostDeps, 'dataDir' | 'log'>): void {
  for (const name of files) {
    try {
      readSettingsFile(join(dataDir, name));
    } catch (error) {
      log('file unread', name, error);
    }
  }
}
