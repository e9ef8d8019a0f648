/*
 * Hands each command order of the engine to one of two runners, chosen by its `pipe` flag, and
 * reports the result under the order's id. Without the flag the command gets a pseudo-terminal:
 * its events go to the window, and what the page types or resizes comes back through `answers`.
 * Only these commands also send `commandOutput`; a piped one tells the engine just its result.
 */
import { spawn } from 'node:child_process';
import { hooksEnded } from '../../node/programs/git-hooks.ts';
import { killProcessTree } from '../../node/programs/process-tree.ts';
import type { EngineToHost } from '../../shared/messages/engine-outputs.ts';
import type { PageAnswers } from '../bridge/page-answers.ts';
import type { HostDeps } from '../deps.ts';
import type { EngineHost } from '../engine/engine-host.ts';
import { commandEnvironment } from '../windows/command-environment.ts';
import { containCommand } from '../windows/job-objects.ts';
import { PipeCommandRunner } from './pipe-runner.ts';
import { spawnTerminal, terminalSize } from './pseudo-terminal.ts';
import { PtyCommandRunner } from './pty-runner.ts';

export type HostCommandsDeps = Pick<HostDeps, 'log' | 'sendToWindow'> & {
  shell: Pick<HostDeps['shell'], 'home'>;
  /** A command waits for the user. */
  callForUser(): void;
};

/** The two runners behind the engine's command orders, and the page's hold on the one that it shows. */
export class HostCommands {
  /**
   * The arrows look up `agent` when they are called, as the constructor sets it only after this
   * field. Sizes are rounded down and capped: 1200.7 by 40.9 becomes 1000 by 40.
   */
  readonly answers: PageAnswers<`agent.${string}`> = {
    'agent.input': (sessionId, text) => this.agent.write(sessionId, text),
    'agent.resize': (_sessionId, columns, rows) => this.agent.resize(terminalSize(columns, rows)),
  };
  private readonly agent: PtyCommandRunner;
  private readonly pipes: PipeCommandRunner;

  constructor({ shell, log, sendToWindow, callForUser }: HostCommandsDeps) {
    const common = {
      homedir: shell.home,
      log,
      killTree: killProcessTree,
      ...(process.platform === 'win32'
        ? { env: commandEnvironment(process.env), contain: containCommand }
        : { env: process.env }),
    };
    // `sessionId` comes after the spread, so that no field of the event can replace it.
    const view: ConstructorParameters<typeof PtyCommandRunner>[0]['view'] = (sessionId, event) => {
      sendToWindow('agent.onView', { ...event, sessionId });
      if (event.kind === 'waiting' && event.waiting) callForUser();
    };
    this.agent = new PtyCommandRunner({ ...common, spawn: spawnTerminal, view });
    this.pipes = new PipeCommandRunner({ ...common, spawn });
  }

  /** What becomes of the command is told to `engine`. */
  start(
    order: EngineToHost<'command.start'>,
    engine: Pick<EngineHost, 'commandOutput' | 'commandResult'>,
  ): void {
    const { id, pipe } = order;
    const done = (...[raw, outcome, warning]: Parameters<Parameters<PipeCommandRunner['run']>[1]>) =>
      engine.commandResult(id, raw, outcome, warning);
    if (pipe) this.pipes.run(order, done);
    else this.agent.run(order, done, tail => engine.commandOutput(id, tail));
  }

  /**
   * The id alone does not tell which runner has the command, so both are asked; the pipe runner
   * ignores an id that it does not hold.
   */
  stop(id: string): void {
    this.agent.stop(id);
    this.pipes.stop(id);
  }

  /** Before the application ends: the hooks of a stopped git may still put the user's files in order. */
  settled(): Promise<void> {
    return hooksEnded();
  }

  stopAll(): void {
    this.agent.stopAll();
    this.pipes.stopAll();
  }
}
