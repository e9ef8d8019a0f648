import { spawn } from 'node:child_process';
import { win32 } from 'node:path';
import { envValueAnyCase } from './environment.ts';
import { endHooks, gitMoment, hasHooks, isGit } from './git-hooks.ts';
import { ProgramTree } from './program-tree.ts';
import { kill, type Running } from './running.ts';
import { hasOwnWindow } from './windows-programs.ts';

export type TreeHelp = {
  /** Reaches a git that is left alone in its console. */
  interrupt?: () => void;
  /** The numbers of all programs of the tree: on Windows they alone lead to one whose parent has ended. */
  members?: () => number[];
};

/**
 * Ends a program that still runs, and everything it has started. git goes last: without its hooks it ends by itself, and
 * takes the lock along that would keep the user's own git out. Settles once nothing has to be waited for.
 */
export async function killProcessTree(pid: number, { interrupt, members }: TreeHelp = {}): Promise<void> {
  const tree = new ProgramTree(pid, members);
  const all = tree.look();
  if (!all.some(isGit)) killAtOnce(pid, all);
  else if (hasHooks(tree, all)) await endHooks(tree);
  else endGit(tree, all, interrupt);
}

/** On Windows a git that works alone needs an interrupt, and ends at once where none can be had. */
function endGit(tree: ProgramTree, all: Running[], interrupt?: () => void) {
  const git = all.filter(isGit);
  const others = all.filter(each => !isGit(each));
  // Not every program that a hook has started is known here: one that hears an interrupt may begin to undo its work.
  const alone = !others.some(({ parent }) => git.some(each => each.pid === parent));
  for (const each of others) kill(each.pid);
  if (process.platform !== 'win32') for (const each of git) kill(each.pid, 'SIGTERM');
  else if (alone && interrupt) interrupt();
  else if (alone) for (const each of git) kill(each.pid);
  setTimeout(() => {
    for (const each of tree.look()) kill(each.pid);
  }, gitMoment).unref();
}

function killAtOnce(pid: number, tree: Running[]) {
  if (process.platform !== 'win32') {
    kill(-pid);
    kill(pid);
    for (const each of tree) kill(each.pid);
    return;
  }
  const taskkill = win32.join(windowsFolder(process.env), 'System32', 'taskkill.exe');
  const killer = spawn(taskkill, ['/pid', String(pid), '/T', '/F'], { windowsHide: true, stdio: 'ignore' });
  killer.on('error', () => kill(pid));
}

/**
 * Ends a shell of Windows with what runs in its console, which is about to close and takes git along. A program with a
 * window of its own stays, with all that it has started.
 */
export function killInConsole(pid: number): void {
  const tree = new ProgramTree(pid);
  const all = tree.look();
  const stays = (each: Running) => [each, ...tree.above(each)].some(({ pid }) => hasOwnWindow(pid));
  for (const each of all) if (!isGit(each) && !stays(each)) kill(each.pid);
}

export function windowsFolder(env: NodeJS.ProcessEnv): string {
  return envValueAnyCase(env, 'SystemRoot') || 'C:\\Windows';
}
