import { accessSync, constants, statSync } from 'node:fs';
import { delimiter, isAbsolute, join, resolve, win32 } from 'node:path';
import { envValueAnyCase, withEnvironment } from './environment.ts';
import { findWindowsCommand, isExistingFile } from './find-command.ts';
import { windowsFolder } from './process-tree.ts';

/** How a server program is started that somebody configured. */
export type LaunchSpec = {
  file: string;
  args: string[];
  env: NodeJS.ProcessEnv;
  cwd: string;
  /** The arguments stand on the Windows command line as they are. */
  verbatim: boolean;
};

export type ConfiguredCommand = { command: string; args: string[]; env: { [name: string]: string } };

export function plainLaunchSpec({ command, args, env }: ConfiguredCommand, folder: string): LaunchSpec {
  return { file: command, args, env: { ...process.env, ...env }, cwd: folder, verbatim: false };
}

/** Null when the program is nowhere on the PATH. A batch file runs through the command interpreter. */
export function windowsLaunchSpec(
  { command, args, env }: ConfiguredCommand,
  baseEnv: NodeJS.ProcessEnv,
  folder: string,
  exists = isExistingFile,
): LaunchSpec | null {
  // A batch file would look for its programs in the folder first, where any repository could have put one.
  const merged = withEnvironment(withEnvironment(baseEnv, env), { NoDefaultCurrentDirectoryInExePath: '1' });
  const file = findWindowsCommand(command, merged, folder, exists);
  if (file === null) return null;
  if (!/\.(?:cmd|bat)$/i.test(file)) return { file, args, env: merged, cwd: folder, verbatim: false };
  const line = [file, ...args].map(quoteForCmd).join(' ');
  return {
    file: envValueAnyCase(merged, 'ComSpec') || win32.join(windowsFolder(merged), 'System32', 'cmd.exe'),
    args: ['/d', '/s', '/c', `"${line}"`],
    env: merged,
    cwd: folder,
    verbatim: true,
  };
}

export function quoteForCmd(argument: string): string {
  if (argument === '') return '""';
  if (!/[\s"&|<>^()%!,;=]/.test(argument)) return argument;
  // A program reads a single back slash before a quote as "not the end of the argument".
  return `"${argument.replace(/\\+(?="|$)/g, '$&$&').replaceAll('"', '""')}"`;
}

/** Elsewhere than on Windows: whether a command names a program that can be started. */
export function locateOnPath(command: string, env: NodeJS.ProcessEnv, folder: string): boolean {
  if (command.includes('/')) return isProgram(resolve(folder, command));
  const places = (env.PATH ?? '').split(delimiter).filter(isAbsolute);
  return places.some(place => isProgram(join(place, command)));
}

function isProgram(path: string): boolean {
  try {
    accessSync(path, constants.X_OK);
    return statSync(path).isFile();
  } catch {
    return false;
  }
}
