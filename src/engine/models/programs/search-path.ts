import { accessSync, constants } from 'node:fs';
import { posix, win32 } from 'node:path';
import { envValueAnyCase } from '../../../node/programs/environment.ts';
import { isExistingFile } from '../../../node/programs/find-command.ts';

/** The files on the PATH that a program's name may mean, the first one first. */
export function* searchPath(
  name: string,
  env: NodeJS.ProcessEnv,
  platform: NodeJS.Platform,
  exists = isExistingFile,
): Generator<string> {
  const windows = platform === 'win32';
  const { isAbsolute, join } = windows ? win32 : posix;
  for (const entry of (envValueAnyCase(env, 'PATH') ?? '').split(windows ? ';' : ':')) {
    const folder = entry.trim().replace(/^"(.*)"$/, '$1');
    // A relative entry would lead into the working folder, where any repository could have put a program.
    if (!isAbsolute(folder)) continue;
    for (const extension of windows ? extensions(env) : ['']) {
      const file = join(folder, name + extension);
      if (exists(file) && (windows || isExecutable(file))) yield file;
    }
  }
}

const extensions = (env: NodeJS.ProcessEnv): string[] =>
  (envValueAnyCase(env, 'PATHEXT') || '.COM;.EXE;.BAT;.CMD')
    .split(';')
    .map(extension => extension.trim().toLowerCase())
    .filter(extension => extension.startsWith('.'));

function isExecutable(file: string): boolean {
  try {
    accessSync(file, constants.X_OK);
    return true;
  } catch {
    return false;
  }
}
