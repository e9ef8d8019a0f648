import { spawn } from 'node:child_process';
import { win32 } from 'node:path';
import { envValueAnyCase } from './environment.ts';
import { ProgramTree } from './program-tree.ts';
import { endAsFailed, hasOwnWindow, kill, type Running, suspend } from './running.ts';

/** More than git needs to end once its hooks have. Nobody waits for it. */
const gitMoment = 2_000;
const lookMs = 100;
/** So many looks in a row, half a second, show that a program waits for no other one. */
const looksAlone = 6;
const mostLooks = 100;

export type TreeHelp = {
  /** Reaches a git that is left alone in its console. */
  interrupt?: () => void;
  /** The numbers of all programs of the tree: on Windows they alone lead to one whose parent has ended. */
  members?: () => number[];
};

const isGit = ({ name }: Running) => /^git(?:\.exe)?$/i.test(name);
/** What git starts for itself, to reach a server or to read a file. */
const isHelper = ({ name }: Running) => /^(?:git-.*|ssh)(?:\.exe)?$/i.test(name);

/** Trees in which a git still has hooks. */
const ending = new Map<ProgramTree, Promise<void>>();

function endNow() {
  for (const tree of ending.keys()) for (const each of tree.look()) kill(each.pid);
}
// What stands still would do so for ever.
process.on('exit', endNow);

/** Whoever is about to end this program gives the hooks that were stopped so long to put the user's files in order. */
export async function hooksEnded(waitMs: number): Promise<void> {
  await Promise.race([Promise.all(ending.values()), pause(waitMs)]);
  endNow();
}

/**
 * Ends a program that still runs, and everything it has started. git goes last: without its hooks it ends by itself, and
 * takes the lock along that would keep the user's own git out. Settles once nothing else is left.
 */
export async function killProcessTree(pid: number, { interrupt, members }: TreeHelp = {}): Promise<void> {
  const tree = new ProgramTree(pid, members);
  const all = tree.look();
  if (!all.some(isGit)) {
    killAtOnce(pid, all);
    return;
  }
  if (hooksOf(tree, all).length > 0) {
    const ended = endHooks(tree);
    ending.set(tree, ended);
    await ended;
    ending.delete(tree);
  }
  endGit(tree, interrupt);
}

const hooksOf = (tree: ProgramTree, all: Running[]) =>
  all.filter(each => !isGit(each) && !isHelper(each) && tree.above(each).some(isGit));

/**
 * Hooks may have set aside what the user has not staged, and put it back when a check fails. So what they wait for ends
 * first, and what would go on after git stands still.
 */
async function endHooks(tree: ProgramTree): Promise<void> {
  const suspended = new Set<Running>();
  const alone = new Map<Running, number>();
  let without = 0;
  for (let looks = 0; looks < mostLooks; looks += 1) {
    const all = tree.look();
    const hooks = hooksOf(tree, all);
    // Git may have more of them to come.
    without = hooks.length === 0 ? without + 1 : 0;
    if (without === looksAlone || !all.some(each => isGit(each) && !tree.above(each).some(isGit))) return;
    const waits = new Set(all.flatMap(each => tree.above(each)));
    for (const each of all.filter(each => !isGit(each) && !isHelper(each))) {
      if (hooks.includes(each)) {
        alone.set(each, waits.has(each) ? 0 : (alone.get(each) ?? 0) + 1);
        if (alone.get(each) === looksAlone) endAsFailed(each.pid);
      } else if (!suspended.has(each)) {
        suspended.add(each);
        suspend(each.pid);
      }
    }
    await pause(lookMs);
  }
}

/** On Windows a git that works alone needs an interrupt, and ends at once where none can be had. */
function endGit(tree: ProgramTree, interrupt?: () => void) {
  const all = tree.look();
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

const pause = (ms: number) => new Promise(resolve => setTimeout(resolve, ms).unref());
