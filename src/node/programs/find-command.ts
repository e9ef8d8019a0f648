import { lstatSync, statSync } from 'node:fs';
import { win32 } from 'node:path';
import { envValueAnyCase } from './environment.ts';

export function isExistingFile(path: string): boolean {
  try {
    return statSync(path).isFile();
  } catch (error) {
    return (
      process.platform === 'win32' && (error as NodeJS.ErrnoException).code !== 'ENOENT' && isAlias(path)
    );
  }
}

/** Programs from the Store, Python for one, lie on the PATH as links that Windows starts but lets nobody open. */
function isAlias(path: string): boolean {
  try {
    return lstatSync(path).isSymbolicLink();
  } catch {
    return false;
  }
}

/**
 * The full path of a program on Windows. Started by its bare name, a program would first be looked for in the
 * working folder, where any repository could have put one.
 */
export function findWindowsCommand(
  command: string,
  env: NodeJS.ProcessEnv,
  folder: string,
  exists = isExistingFile,
): string | null {
  const extensions = (envValueAnyCase(env, 'PATHEXT') || '.COM;.EXE;.BAT;.CMD').split(';').filter(Boolean);
  const own = win32.extname(command).toLowerCase();
  const complete = own !== '' && extensions.some(extension => extension.toLowerCase() === own);
  const names = complete ? [command] : extensions.map(extension => command + extension);
  const folders = /[\\/:]/.test(command) ? [folder] : pathFolders(env);
  for (const place of folders) {
    const found = names.map(name => win32.resolve(place, name)).find(exists);
    if (found !== undefined) return found;
  }
  return null;
}

/** A relative entry would lead back into the working folder. */
function pathFolders(env: NodeJS.ProcessEnv): string[] {
  return (envValueAnyCase(env, 'PATH') ?? '')
    .split(';')
    .map(entry => entry.trim().replace(/^"(.*)"$/, '$1'))
    .filter(entry => win32.isAbsolute(entry));
}
