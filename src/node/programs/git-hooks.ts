import { awakeNow } from '../awake.ts';
import type { ProgramTree } from './program-tree.ts';
import { commandLine, endAsFailed, kill, type Running, resume, suspend } from './running.ts';

/*
 * Hooks may have set aside what the user has not staged, and put it back when a check fails. So what they wait for ends
 * first. Git stands still meanwhile, and what is beside it while git ends: nothing goes any further.
 */

const onWindows = process.platform === 'win32';
const lookMs = 100;
/** So many looks in a row, half a second, show that a program waits for no other one. */
const looksAlone = 6;
/** For one that may have set files aside, or be putting them back. */
const looksAtWork = 20;
/** Whoever manages the checks has waited for one, or is the hook itself. On Windows a shell stands between. */
const managerDepth = onWindows ? 2 : 1;
/** Some start again what was ended. After so long they go, too, from below, each as long after the one before it. */
const patienceMs = 10_000;
const turnMs = 2_000;
const mostTurns = 3;
/** A commit has hooks before it, for its message, and behind it. */
const mostRounds = 4;
/** When the application ends, hooks have so long, and git then so long to remove its lock. */
const farewellMs = 3_500;
const lockMs = 500;
/** More than git needs to end once its hooks have. */
export const gitMoment = 2_000;

export const isGit = ({ name }: Running) => /^git(?:\.exe)?$/i.test(name);
/** A hook has a name of its own. What stands behind `sh -c` is an alias, or something else that git was told to run. */
const hookName =
  /^(?!.* -c ).*(?:[\\/]|hook-type=)(?:(?:pre|post|prepare)-[a-z-]+|(?:commit|applypatch)-msg)(?:\.exe)?(?:["\s]|$)/is;

/** As it was started: a script may make way for another program. */
const commands = new WeakMap<Running, string>();
function isHook(program: Running): boolean {
  // Between its start and that of the hook it still is git, which also has programs of its own to reach a server.
  if (/^(?:git|ssh)\b/i.test(program.name)) return false;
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

/** For each program that runs for a hook, the way there. */
function waysToHooks(tree: ProgramTree, all: Running[]): Map<Running, Running[]> {
  return new Map(
    all.flatMap(each => {
      const way = wayToHook(tree, each);
      return way ? [[each, way]] : [];
    }),
  );
}

export const hasHooks = (tree: ProgramTree, all: Running[]) => waysToHooks(tree, all).size > 0;

const ending = new Map<ProgramTree, Promise<void>>();

function endNow() {
  for (const tree of ending.keys()) for (const each of tree.look()) kill(each.pid);
}
// What stands still would do so for ever.
process.on('exit', endNow);

/** Whoever is about to end this program gives the hooks that were stopped four seconds to put the user's files in order. */
export async function hooksEnded(): Promise<void> {
  await Promise.race([Promise.all(ending.values()), pause(farewellMs)]);
  if (ending.size === 0) return;
  for (const tree of ending.keys()) letGitEnd(tree);
  await pause(lockMs);
  endNow();
}

/** Ends a tree in which git has hooks. */
export async function endHooks(tree: ProgramTree): Promise<void> {
  const ended = endInTurn(tree);
  ending.set(tree, ended);
  await ended;
  ending.delete(tree);
}

async function endInTurn(tree: ProgramTree): Promise<void> {
  // Nothing but git itself takes its lock along. On Windows it cannot be asked to: it goes on, and may have more hooks.
  for (let rounds = 0, goesOn = true; goesOn && rounds < mostRounds; rounds += 1) {
    const pushes = await endChecks(tree);
    const { gits, others } = letGitEnd(tree, pushes);
    goesOn = await hasMoreHooks(tree, gits);
    if (goesOn) for (const { pid } of others) resume(pid);
  }
  for (const each of tree.look()) kill(each.pid);
}

/** What is left of its hooks ends, and what is beside it stands still. */
function letGitEnd(tree: ProgramTree, pushes = false): { gits: Running[]; others: Running[] } {
  const all = tree.look();
  const ways = waysToHooks(tree, all);
  const beside = all.filter(each => !ways.has(each));
  const gits = beside.filter(isGit);
  const others = beside.filter(each => !isGit(each));
  for (const { pid } of ways.keys()) kill(pid);
  for (const { pid } of others) suspend(pid);
  for (const { pid } of gits) {
    if (!onWindows || pushes) kill(pid, 'SIGTERM');
    resume(pid);
  }
  return { gits, others };
}

async function hasMoreHooks(tree: ProgramTree, gits: Running[]): Promise<boolean> {
  for (let waited = 0; waited < gitMoment; waited += lookMs) {
    await pause(lookMs);
    const all = tree.look();
    if (hasHooks(tree, all)) return true;
    if (!all.some(each => gits.includes(each))) return false;
  }
  return false;
}

/** Until no hook runs any more, or for want of patience. Tells whether git was about to push. */
async function endChecks(tree: ProgramTree): Promise<boolean> {
  const suspended = new Set<Running>();
  const hasWaited = new Set<Running>();
  const alone = new Map<Running, number>();
  let pushes = false;
  const begun = tree.look();
  let nextTurn = awakeNow() + patienceMs;
  for (let turns = 0; turns <= mostTurns; await pause(lookMs)) {
    const all = tree.look();
    const ways = waysToHooks(tree, all);
    if (ways.size === 0) break;
    if (awakeNow() > nextTurn) {
      turns += 1;
      nextTurn += turnMs;
      endLowest(
        tree,
        begun.filter(each => !isGit(each) && (ways.get(each)?.length ?? 0) > 1),
      );
    }
    const waiting = new Set(all.flatMap(each => tree.above(each)));
    for (const each of all) {
      const way = ways.get(each);
      if (!way && isGit(each) && !suspended.has(each)) {
        suspended.add(each);
        suspend(each.pid);
      }
      if (!way || isGit(each)) continue;
      pushes ||= commands.get(way.at(-1)!)!.includes('pre-push');
      if (all.some(({ parent }) => parent === each.pid)) hasWaited.add(each);
      alone.set(each, waiting.has(each) ? 0 : (alone.get(each) ?? 0) + 1);
      const isManager = hasWaited.has(each) || (way.length <= managerDepth && begun.includes(each));
      const isAtWork = isManager || way.some(isGit);
      if (alone.get(each) === (isAtWork ? looksAtWork : looksAlone)) endAsFailed(each.pid);
    }
  }
  return pushes;
}

function endLowest(tree: ProgramTree, programs: Running[]) {
  const higher = new Set(programs.flatMap(each => tree.above(each)));
  for (const each of programs) if (!higher.has(each)) endAsFailed(each.pid);
}

const pause = (ms: number) => new Promise(resolve => setTimeout(resolve, ms).unref());
