import { spawn } from 'node:child_process';
import { win32 } from 'node:path';
import { envValueAnyCase } from './environment.ts';
import { type Running, runningPrograms } from './running.ts';

/** More than git needs to end once its hooks have. Nobody waits for it. */
const gitMoment = 2_000;

/**
 * Ends a program that still runs, and everything it has started. git goes last: without its hooks it ends by itself, and
 * takes the lock along that would keep the user's own git out. On Windows one that works alone needs an interrupt, and
 * ends at once where none can be had.
 */
export function killProcessTree(pid: number, interrupt?: () => void): void {
  const onWindows = process.platform === 'win32';
  const all = runningPrograms();
  const tree = treeOf([all.find(each => each.pid === pid) ?? { pid, started: 0 }], all);
  const git = tree.filter(({ name }) => /^git(?:\.exe)?$/i.test(name));
  // A console of Windows takes all that runs in it along.
  const others = tree.filter(each => !git.includes(each) && each.name.toLowerCase() !== 'conhost.exe');
  // Not every program that a hook has started is known here: one that hears an interrupt may begin to undo its work.
  const alone = !others.some(({ parent }) => git.some(each => each.pid === parent));
  if (git.length === 0 || (onWindows && alone && !interrupt)) {
    killAtOnce(pid, tree);
    return;
  }
  for (const each of others) kill(each.pid);
  if (!onWindows) for (const each of git) kill(each.pid, 'SIGTERM');
  else if (alone) interrupt?.();
  setTimeout(() => {
    for (const each of treeOf(tree, runningPrograms())) kill(each.pid);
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

export function windowsFolder(env: NodeJS.ProcessEnv): string {
  return envValueAnyCase(env, 'SystemRoot') || 'C:\\Windows';
}

/** A negative id names a process group. */
function kill(id: number, signal: NodeJS.Signals = 'SIGKILL') {
  try {
    process.kill(id, signal);
  } catch {
    // It has ended by itself, or leads no group.
  }
}

/** What runs of some programs and their descendants, also those in process groups of their own (as `timeout` makes one). */
function treeOf(known: Pick<Running, 'pid' | 'started'>[], all: Running[]): Running[] {
  const found = new Set(known);
  // A set is walked to its end, including what is added on the way.
  for (const { pid, started } of found) {
    // Its number is that of a later program by now.
    if (all.some(each => each.pid === pid && each.started !== started)) continue;
    for (const each of all) {
      // What is older has its number from a program before this one.
      if (each.started >= started && [each.pid, each.parent, each.session].includes(pid)) found.add(each);
    }
  }
  return [...found].filter((each): each is Running => all.includes(each as Running));
}
