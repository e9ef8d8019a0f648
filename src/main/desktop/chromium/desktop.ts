import { spawn } from 'node:child_process';
import { existsSync } from 'node:fs';
import { delimiter, isAbsolute, join, win32 } from 'node:path';
import { windowsFolder } from '../../../node/programs/process-tree.ts';

/** False where the application runs without a screen, as on a server or in CI. */
export function hasDisplay(): boolean {
  return process.platform !== 'linux' || Boolean(process.env.DISPLAY || process.env.WAYLAND_DISPLAY);
}

/** The first of the programs that is installed, with its folder. */
export function findProgram(names: string[]): string | undefined {
  const folders = (process.env.PATH ?? '').split(delimiter).filter(isAbsolute);
  return names.flatMap(name => folders.map(folder => join(folder, name))).find(path => existsSync(path));
}

/** The user's languages as the environment names them, the preferred one first. */
export function systemLanguages(env: NodeJS.ProcessEnv): string[] {
  const locale = env.LC_ALL || env.LC_MESSAGES || env.LANG || '';
  const names = [...(env.LANGUAGE ?? '').split(':'), locale].map(name =>
    name.replace(/[.@].*$/, '').replace('_', '-'),
  );
  return [...new Set(names)].filter(name => name && name !== 'C' && name !== 'POSIX');
}

/** By their full paths: a bare name is first looked for in the current folder on Windows. */
function opener(): [program: string, ...args: string[]] {
  if (process.platform === 'darwin') return ['/usr/bin/open'];
  if (process.platform !== 'win32') return [findProgram(['xdg-open']) ?? 'xdg-open'];
  // What url.dll has for this loses Korean names.
  const starter = win32.join(windowsFolder(process.env), 'System32', 'rundll32.exe');
  return [starter, 'shell32.dll,ShellExec_RunDLL'];
}

/** Opens a path or an address with the program the user has chosen for it. Gives the error text, or none. */
export function openWithSystem(target: string): Promise<string> {
  const [program, ...args] = opener();
  return new Promise(done => {
    const child = spawn(program, [...args, target], { stdio: 'ignore', detached: true });
    // Some openers stay until the opened program ends: what has not failed by then has worked.
    const working = setTimeout(done, 2000, '');
    const finish = (error: string) => {
      clearTimeout(working);
      done(error);
    };
    child.on('error', error => finish(error.message));
    child.on('exit', code => finish(code ? `${program} ended with code ${code}.` : ''));
    child.unref();
  });
}

/** False when the desktop has no program to show notifications with. */
export function showNotification(title: string, body: string, onClick: () => void): boolean {
  const program = hasDisplay() ? findProgram(['notify-send']) : undefined;
  if (!program) return false;
  // It waits for the click, or until the notification is gone.
  const child = spawn(program, ['--app-name=oru', '--action=default=열기', title, body], {
    stdio: ['ignore', 'pipe', 'ignore'],
  });
  const stop = () => void child.kill();
  process.on('exit', stop);
  child.on('exit', () => process.off('exit', stop));
  child.on('error', () => process.off('exit', stop));
  child.stdout.on('data', (chosen: Buffer) => {
    if (chosen.toString().trim() === 'default') onClick();
  });
  return true;
}
