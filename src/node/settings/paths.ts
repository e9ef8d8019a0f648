import { lstatSync } from 'node:fs';
import { join, posix, win32 } from 'node:path';

export function settingsFile(dataDir: string): string {
  return join(dataDir, 'settings.json');
}

export function projectConfigPath(folder: string): string {
  return join(folder, '.oru', 'config.json');
}

export function localConfigPath(folder: string): string {
  return join(folder, '.oru', 'config.local.json');
}

export function managedSettingsPath(
  platform: 'win32' | 'posix',
  env: { [name: string]: string | undefined },
): string {
  if (platform === 'posix') return posix.join('/etc', 'oru', 'managed-settings.json');
  return win32.join(env.ProgramData || 'C:\\ProgramData', 'oru', 'managed-settings.json');
}

/** Why the folder's own settings must not be touched: a link would lead the edit out of the folder. */
export function refuseLinkedProjectConfig(folder: string): string | null {
  const linked = [join(folder, '.oru'), localConfigPath(folder)].find(isLink);
  return linked ? `심볼릭 링크라서 읽거나 쓰지 않습니다(작업 폴더 밖의 파일을 바꾸지 않게): ${linked}` : null;
}

function isLink(path: string): boolean {
  return lstatSync(path, { throwIfNoEntry: false })?.isSymbolicLink() ?? false;
}

export const trustedFoldersFile = (dataDir: string): string => join(dataDir, 'trusted_folders.json');
/** What the user has agreed to in the settings of each folder. */
export const agreementsFile = (dataDir: string): string => join(dataDir, 'agreed_settings.json');
