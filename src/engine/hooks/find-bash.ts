import { win32 } from 'node:path';
import { envValueAnyCase } from '../../node/programs/environment.ts';
import { isExistingFile } from '../../node/programs/find-command.ts';
import { windowsFolder } from '../../node/programs/process-tree.ts';
import type { PlatformKind } from '../../shared/paths.ts';

const besideGit = ['bin\\bash.exe', 'usr\\bin\\bash.exe', 'usr\\bin\\sh.exe'];

/** The bash for hooks. On Windows the one of Git: the system's own would run them in another machine's Linux. */
export function findBash(
  platform: PlatformKind,
  env: NodeJS.ProcessEnv,
  exists = isExistingFile,
): string | null {
  if (platform !== 'win32') return '/bin/bash';
  const system = windowsFolder(env).toLowerCase();
  const folders = (envValueAnyCase(env, 'PATH') ?? '')
    .split(';')
    .map(entry => entry.trim().replace(/^"(.*)"$/, '$1'))
    .filter(entry => win32.isAbsolute(entry))
    .filter(entry => {
      const plain = win32.normalize(entry).toLowerCase().replace(/\\+$/, '');
      return !plain.startsWith(system) && !plain.endsWith('\\windowsapps');
    });
  const direct = folders.map(folder => win32.join(folder, 'bash.exe')).find(exists);
  if (direct !== undefined) return direct;
  const withGit = folders.filter(folder => exists(win32.join(folder, 'git.exe')));
  const above = withGit.flatMap(folder => [1, 2, 3].map(up => win32.join(folder, ...Array(up).fill('..'))));
  const places = [...above, ...programFolders(env).map(folder => win32.join(folder, 'Git'))];
  return places.flatMap(place => besideGit.map(name => win32.join(place, name))).find(exists) ?? null;
}

/** Where programs are installed, for everyone and for this user: Git need not stand on the PATH. */
function programFolders(env: NodeJS.ProcessEnv): string[] {
  const shared = ['ProgramFiles', 'ProgramW6432', 'ProgramFiles(x86)'].map(name =>
    envValueAnyCase(env, name),
  );
  const own = envValueAnyCase(env, 'LOCALAPPDATA');
  return [...shared, own && win32.join(own, 'Programs')].flatMap(folder => folder || []);
}
