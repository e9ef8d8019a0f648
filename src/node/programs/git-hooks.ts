import { awakeNow } from '../awake.ts';
import type { ProgramTree } from './program-tree.ts';
import { commandLine, endAsFailed, kill, type Running, resume, suspend } from './running.ts';

/*
 * Hooks may have set aside what the user has not staged, and put it back when a check fails. So what they wait for ends
 * first. Git stands still meanwhile, and what is beside it stands still while git ends: nothing goes any further.
 */

const lookMs = 100;
/** So many looks in a row, half a second, show that a program waits for no other one. */
const looksAlone = 6;
/** For one that may be putting files back. */
const looksAtWork = 20;
const hooksMs = 10_000;
/** More than git needs to end once its hooks have. */
export const gitMoment = 2_000;

export const isGit = ({ name }: Running) => /^git(?:\.exe)?$/i.test(name);
/** A hook has a name of its own. What stands behind `sh -c` is an alias, or something else that git was told to run. */
const hookName =
  /^(?!.* -c ).*(?:[\\/]|hook-type=)(?:(?:pre|post|prepare)-[a-z-]+|(?:commit|applypatch)-msg)(?:["\s]|$)/is;

/** As it was started: a script may make way for another program. */
const commands = new WeakMap<Running, string>();
function isHook(program: Running): boolean {
  // Between its start and that of the hook it still is git.
  if (isGit(program)) return false;
  const command = commands.get(program) ?? commandLine(program.pid);
  commands.set(program, command);
  return hookName.test(command);
}

/** A program that runs for a hook, and all that is between: the hook comes last. Null for any other program. */
function wayToHook(tree: ProgramTree, program: Running): Running[] | null {
  const way = [program, ...tree.above(program)];
  const hook = way.findIndex((each, at) => way[at + 1] && isGit(way[at + 1]!) && isHook(each));
  return hook < 0 ? null : way.slice(0, hook + 1);
}

export const hasHooks = (tree: ProgramTree, all: Running[]) => all.some(each => wayToHook(tree, each));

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

/** Ends a tree in which git has hooks. */
export async function endHooks(tree: ProgramTree, interrupt?: () => void): Promise<void> {
  const ended = endInTurn(tree, interrupt);
  ending.set(tree, ended);
  await ended;
  ending.delete(tree);
}

async function endInTurn(tree: ProgramTree, interrupt?: () => void): Promise<void> {
  const pushes = await endChecks(tree);
  const gits: Running[] = [];
  for (const each of tree.look()) {
    if (wayToHook(tree, each)) kill(each.pid);
    else if (isGit(each)) gits.push(each);
    else suspend(each.pid);
  }
  // Windows can only ask git to end, which may come late: a push must not go on by then, and has no lock to take along.
  const asks = process.platform === 'win32' && !pushes;
  if (asks) interrupt?.();
  for (const { pid } of gits) {
    if (!asks) kill(pid, 'SIGTERM');
    resume(pid);
  }
  for (
    let waited = 0;
    waited < gitMoment && tree.look().some(each => gits.includes(each));
    waited += lookMs
  ) {
    await pause(lookMs);
  }
  for (const each of tree.look()) kill(each.pid);
}

/** Until no hook runs any more, or for ten seconds. Tells whether git was about to push. */
async function endChecks(tree: ProgramTree): Promise<boolean> {
  const suspended = new Set<Running>();
  const hasWaited = new Set<Running>();
  const alone = new Map<Running, number>();
  let pushes = false;
  for (const end = awakeNow() + hooksMs; awakeNow() < end; await pause(lookMs)) {
    const all = tree.look();
    if (!hasHooks(tree, all)) break;
    const waiting = new Set(all.flatMap(each => tree.above(each)));
    for (const each of all) {
      const way = wayToHook(tree, each);
      if (!way && isGit(each) && !suspended.has(each)) {
        suspended.add(each);
        suspend(each.pid);
      }
      if (!way || isGit(each)) continue;
      pushes ||= commands.get(way.at(-1)!)!.includes('pre-push');
      if (waiting.has(each)) hasWaited.add(each);
      alone.set(each, waiting.has(each) ? 0 : (alone.get(each) ?? 0) + 1);
      const isAtWork = hasWaited.has(each) || way.some(isGit);
      if (alone.get(each) === (isAtWork ? looksAtWork : looksAlone)) endAsFailed(each.pid);
    }
  }
  return pushes;
}

const pause = (ms: number) => new Promise(resolve => setTimeout(resolve, ms).unref());
