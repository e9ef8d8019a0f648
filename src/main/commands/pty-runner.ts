/*
 * Runs one shell command per session in a pseudo-terminal and reports it twice: live to a view as
 * events, and once at its end as text through the `done` callback. Each chunk of output goes to
 * the view, to the kept output and to a short tail, and restarts a quiet timer that decides
 * whether the command waits for input. An exit, a completed stop and a failed start all lead to
 * `finish`, which takes effect once per run. The map of runs is the shared state: a run that is no
 * longer its session's entry still ends and reports its result, but is not shown.
 */
import { afterAwake } from '../../node/awake.ts';
import { messageOf } from '../../shared/errors.ts';
import type { AgentViewEvent } from '../../shared/messages/desktop-api.ts';
import { type CommandOutcome, outputTailLimit } from '../../shared/messages/fields.ts';
import type { OutputEnds } from '../../shared/text/output-ends.ts';
import { OutputFeed } from '../../shared/text/output-feed.ts';
import { plainTerminalText } from '../../shared/text/terminal-text.ts';
import {
  type CommandDone,
  type CommandOrder,
  Containment,
  commandOutput,
  defaultStopGrace,
  failedToStart,
  type RunnerDeps,
  withMemoryNote,
} from './command.ts';
import { endsInPager, fillsScreen, looksLikeInputPrompt } from './input-prompt.ts';
import { commandLaunch } from './launch.ts';
import { exitCodeOf, type PseudoTerminal, type SpawnTerminal, type TerminalSize } from './pseudo-terminal.ts';
import { screenText, shortScreenText } from './screen-text.ts';

/**
 * Milliseconds of silence after the last chunk before the tail is examined; `idleMs` overrides it.
 */
const quietMs = 600;
/** A menu with its colours. */
const promptTail = 4_096;
/** PowerShell cuts its tables at the edge. */
const leastColumns = 100;

/** Wine tells every program where its settings lie. */
const windowsConsole = process.env.WINECONFIGDIR === undefined ? 'windows' : 'wine';
/**
 * Undefined off Windows, and then `withLineEnds` passes raw output on as it came.
 */
const consoleKind = process.platform === 'win32' ? windowsConsole : undefined;

/**
 * Ends in CR LF because a bare line feed need not return a terminal to its first column.
 */
const dim = (text: string) => `\x1b[2m${text}\x1b[0m\r\n`;

export type PtyRunnerDeps = RunnerDeps & {
  spawn: SpawnTerminal;
  /** Shows what happens in the agent's terminal of a session. */
  view(sessionId: string, event: AgentViewEvent): void;
  /** How long a command must be quiet to be looked at for a question. */
  idleMs?: number;
};

type Run = {
  readonly order: CommandOrder;
  /** For good: given another one, the console of Windows writes its whole screen again. */
  readonly size: TerminalSize;
  readonly done: CommandDone;
  readonly feed: OutputFeed | null;
  /**
   * Null until the spawn has succeeded, and for good when it fails.
   */
  pty: PseudoTerminal | null;
  job: Containment | null;
  readonly output: OutputEnds;
  tail: string;
  /** Until it ends, such a program waits for keys, whatever it writes. */
  fullScreen: boolean;
  waiting: boolean;
  /**
   * Set by the first stop, and then preferred to the exit code when the terminal reports its exit.
   */
  stopReason: CommandOutcome | null;
  finished: boolean;
  /** Nothing ends it for want of time any more. */
  clearLimit?: () => void;
  idle?: NodeJS.Timeout;
};

/** Runs the main agent's commands where the user can watch them, type into them and stop them. */
export class PtyCommandRunner {
  private readonly deps: PtyRunnerDeps;
  /** The running command of each session. */
  private readonly runs = new Map<string, Run>();
  /** Of the next command's terminal. */
  private size: TerminalSize = { columns: leastColumns, rows: 30 };

  constructor(deps: PtyRunnerDeps) {
    this.deps = deps;
  }

  get waiting(): boolean {
    return [...this.runs.values()].some(run => run.waiting);
  }

  /** A session has one command at a time: a new one stops the old one. */
  run(order: CommandOrder, done: CommandDone, onTail?: (tail: string) => void): void {
    const { sessionId, command, cwd, sandbox, timeoutMs, id } = order;
    const old = this.runs.get(sessionId);
    if (old) this.stopRunning(old, { kind: 'cancelled' });
    const { size } = this;
    const feed = onTail
      ? new OutputFeed(tail => onTail(withLineEnds(tail, size).slice(-outputTailLimit)))
      : null;
    const state = {
      pty: null,
      job: null,
      output: commandOutput(),
      tail: '',
      fullScreen: false,
      waiting: false,
      stopReason: null,
    };
    const run: Run = { order, size, done, feed, ...state, finished: false };
    // Must come before the first `show`, which drops events of a run that is not its session's
    // entry.
    this.runs.set(sessionId, run);

    const label = sandbox ? 'process-only (no fs isolation)' : 'off';
    this.show(run, { kind: 'start', command, cwd, sandbox: label, ...size });
    // Further lines of a command are indented: `a` and `b` on two lines show as `a\r\n  b`.
    this.showText(run, dim(`PS ${cwd}> ${command.replace(/\r?\n/g, '\r\n  ')}`));
    const { spawn, env, homedir, contain, log } = this.deps;
    let pty: PseudoTerminal;
    try {
      const launch = commandLaunch(order, env, homedir);
      pty = spawn(launch.file, launch.args, { ...size, cwd, env: launch.env });
    } catch (error) {
      this.showText(run, `\r\n[명령을 시작하지 못했습니다: ${messageOf(error)}]\r\n`);
      this.finish(run, failedToStart('cannot start the command in the terminal', error));
      return;
    }
    run.pty = pty;
    // Made after the spawn because it needs the process id. A failure here ends up in `warning`,
    // and the command runs on.
    run.job = new Containment('agent', pty.pid, sandbox, this.deps);
    const { warning, held } = run.job;
    if (warning !== null) {
      const text = `[샌드박스를 만들지 못해 격리 없이 실행합니다: ${warning}]`;
      this.showText(run, `\x1b[33m${text}\x1b[0m\r\n`);
    }
    if (sandbox && contain) this.show(run, { kind: 'sandbox', problem: warning });
    log('agent command start', { id, pid: pty.pid, job: held, sandboxError: warning });
    run.clearLimit = afterAwake(timeoutMs, () => this.stopRunning(run, { kind: 'timedOut' }));
    pty.onData(chunk => this.received(run, chunk));
    pty.onExit(exit => {
      const code = exitCodeOf(exit);
      log('agent command exit', { id, code });
      this.finish(run, run.stopReason ?? { kind: 'exited', code });
    });
  }

  stop(id: string, outcome: CommandOutcome = { kind: 'cancelled' }): void {
    for (const run of this.runs.values()) if (run.order.id === id) this.stopRunning(run, outcome);
  }

  stopAll(): void {
    for (const run of this.runs.values()) this.stopRunning(run, { kind: 'cancelled' });
  }

  /** What the user types goes to the command that runs. */
  write(sessionId: string, text: string): void {
    this.runs.get(sessionId)?.pty?.write(text);
  }

  /** A command that runs keeps its size. */
  resize({ columns, rows }: TerminalSize): void {
    // Takes effect with the next `run`: 55 by 20 becomes 100 by 20, while 160 by 50 stays as it
    // is.
    this.size = { columns: Math.max(columns, leastColumns), rows };
  }

  /** A command that a newer one has replaced ends unseen. */
  private show(run: Run, event: AgentViewEvent) {
    const { sessionId } = run.order;
    if (this.runs.get(sessionId) === run) this.deps.view(sessionId, event);
  }

  private showText(run: Run, data: string) {
    this.show(run, { kind: 'data', data });
  }

  private received(run: Run, chunk: string) {
    if (run.finished || chunk === '') return;
    this.showText(run, chunk);
    run.output.add(chunk);
    // The screen check gets the old tail and the whole chunk, before the cut to 4,096 characters.
    // Otherwise a long chunk would push out the sequence at its own front that opened the full
    // screen.
    const recent = run.tail + chunk;
    run.tail = recent.slice(-promptTail);
    run.feed?.add(chunk);
    run.fullScreen = fillsScreen(recent, run.fullScreen);
    // New output means the command is busy, except in a full-screen program, which stays waiting
    // while it draws.
    if (!run.fullScreen) this.setWaiting(run, false);
    clearTimeout(run.idle);
    run.idle = setTimeout(() => this.setWaiting(run, waitsForKeys(run)), this.deps.idleMs ?? quietMs);
  }

  private setWaiting(run: Run, waiting: boolean) {
    if (run.waiting === waiting) return;
    run.waiting = waiting;
    this.show(run, { kind: 'waiting', waiting });
  }

  private stopRunning(run: Run, outcome: CommandOutcome) {
    // The first reason stands, so a time limit that runs out during a cancellation changes
    // nothing.
    if (run.finished || run.stopReason) return;
    run.stopReason = outcome;
    const { pty } = run;
    if (!pty) {
      this.finish(run, outcome);
      return;
    }
    const { killTree, log, stopGraceMs = defaultStopGrace } = this.deps;
    run.clearLimit?.();
    // `\x03` is Ctrl+C, as if typed into the terminal.
    const help = { interrupt: () => pty.write('\x03'), members: () => run.job?.members ?? [] };
    const stopped = pty.pid === undefined ? Promise.resolve() : killTree(pty.pid, help);
    void stopped.then(() => {
      if (run.finished) return;
      // Two grace periods follow the end of `killTree`: after the first the terminal itself is
      // killed, after the second the run is finished even if no exit was reported. Both timers use
      // the `clearLimit` slot, so an exit in between cancels them through `finish`.
      run.clearLimit = afterAwake(stopGraceMs, () => {
        // A throw here must not keep the second timer from being set, or `done` might never be
        // called.
        try {
          pty.kill();
        } catch (error) {
          log('agent kill failed', error);
        }
        run.clearLimit = afterAwake(stopGraceMs, () => this.finish(run, outcome));
      });
    });
  }

  private finish(run: Run, outcome: CommandOutcome) {
    if (run.finished) return;
    run.finished = true;
    run.feed?.stop();
    run.clearLimit?.();
    clearTimeout(run.idle);
    // Has to happen while the run is still in the map, or the view would not learn that the
    // waiting is over.
    this.setWaiting(run, false);
    // Read before the job is released further down.
    const note = run.job?.memoryNote() ?? null;
    if (note !== null) this.showText(run, dim(note));
    const line = commandEndLabel(outcome);
    this.showText(run, dim(`[${line}]`));
    this.show(run, { kind: 'end', line });
    run.job?.release();
    const { sessionId } = run.order;
    // A replaced run must not remove the entry of the newer one.
    if (this.runs.get(sessionId) === run) this.runs.delete(sessionId);
    // The session is free before `done` is called, since reading the output is asynchronous.
    void readOutput(run).then(text => {
      run.done(withMemoryNote(text, note), outcome, run.job?.warning ?? null);
    });
  }
}

/**
 * Draws the kept parts one after another, each on a screen of its own, and collects them in a
 * second `commandOutput`, so its limit applies to the drawn text too.
 */
async function readOutput({ output, size }: Run): Promise<string> {
  // It may be longer than what was written.
  const text = commandOutput();
  for (const part of output.parts) text.add(await screenText(part, size, consoleKind));
  return text.text;
}

const withLineEnds = (raw: string, size: TerminalSize): string =>
  consoleKind ? shortScreenText(raw, size, consoleKind) : raw;

function commandEndLabel(outcome: CommandOutcome): string {
  switch (outcome.kind) {
    case 'exited':
      return outcome.code === 0 ? '끝남' : `끝남 (종료 코드 ${outcome.code})`;
    case 'timedOut':
      return '시간 한도로 멈춤';
    case 'cancelled':
      return '중지됨';
    case 'failedToStart':
      return '시작하지 못함';
  }
}

/**
 * Expects to be called after a quiet spell. The prompt check comes last, as it alone needs the
 * tail turned into plain text.
 */
function waitsForKeys({ fullScreen, tail, size }: Run): boolean {
  if (fullScreen || endsInPager(tail)) return true;
  return looksLikeInputPrompt(plainTerminalText(withLineEnds(tail, size)));
}
