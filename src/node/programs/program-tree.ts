import { type Running, runningPrograms } from './running.ts';

/** A program and everything it has started, as it is and as it was. */
export class ProgramTree {
  /** Also what has ended meanwhile: it leads to what it has started. */
  private known: Running[] = [];
  /** From the oldest to the youngest. */
  private running: Running[] = [];
  private readonly pid: number;
  private readonly members: () => number[];

  /** `members` are the numbers of programs that belong to it for another reason. */
  constructor(pid: number, members: () => number[] = () => []) {
    this.pid = pid;
    this.members = members;
  }

  /** All of it that runs now, also in process groups of its own (as `timeout` makes one). */
  look(): Running[] {
    const all = runningPrograms()
      // A console of Windows takes all that runs in it along, and ends with the last of it.
      .filter(({ name }) => name.toLowerCase() !== 'conhost.exe')
      .map(each => {
        const old = this.known.find(({ pid, started }) => pid === each.pid && started === each.started);
        // It keeps its first parent, but goes by another name once it runs another program.
        return old ? Object.assign(old, { name: each.name }) : each;
      });
    const members = this.members();
    const found = new Set([...this.known, ...all.filter(({ pid }) => members.includes(pid))]);
    if (this.known.length === 0) found.add(all.find(({ pid }) => pid === this.pid) ?? ended(this.pid));
    // A set is walked to its end, including what is added on the way.
    for (const { pid, started } of found) {
      // Its number is that of a later program by now.
      if (all.some(each => each.pid === pid && each.started !== started)) continue;
      for (const each of all) {
        // What is older has its number from a program before this one.
        if (each.started >= started && [each.parent, each.session].includes(pid)) found.add(each);
      }
    }
    this.known = [...found];
    this.running = this.known.filter(each => all.includes(each)).sort((a, b) => a.started - b.started);
    return this.running;
  }

  /** Who has started a program, who has started that one, and so on. */
  above(program: Running): Running[] {
    const parent = this.parentOf(program);
    return parent ? [parent, ...this.above(parent)] : [];
  }

  private parentOf({ pid, parent, started }: Running): Running | undefined {
    if (pid === this.pid) return undefined;
    const known = this.known.find(each => each.pid === parent && each.started <= started);
    // Who has lost its parent counts to the last one that began before it.
    return known ?? this.running.findLast(each => each.started < started);
  }
}

const ended = (pid: number): Running => ({ pid, started: 0, name: '', parent: 0 });
