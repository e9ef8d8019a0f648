import { spawn } from 'node:child_process';
import { killProcessTree } from '../../node/programs/process-tree.ts';
import type { Pushed } from '../../shared/messages/desktop-api.ts';
import type { EngineToHost } from '../../shared/messages/engine-outputs.ts';
import type { EngineHost } from '../engine/engine-host.ts';
import type { Log } from '../log.ts';
import { containCommand } from '../windows/job-objects.ts';
import { PipeCommandRunner } from './pipe-runner.ts';
import { spawnTerminal } from './pseudo-terminal.ts';
import { PtyCommandRunner } from './pty-runner.ts';

export type HostCommandsDeps = {
  homedir: string;
  log: Log;
  show(...event: Pushed<'agent.onView'>): void;
  engine: () => Pick<EngineHost, 'commandOutput' | 'commandResult'>;
};

/** The two runners behind the engine's command orders. */
export class HostCommands {
  readonly agent: PtyCommandRunner;
  private readonly pipes: PipeCommandRunner;
  private readonly engine: HostCommandsDeps['engine'];

  constructor({ homedir, log, show, engine }: HostCommandsDeps) {
    this.engine = engine;
    const common = {
      env: process.env,
      homedir,
      log,
      killTree: killProcessTree,
      ...(process.platform === 'win32' ? { contain: containCommand } : {}),
    };
    const view: ConstructorParameters<typeof PtyCommandRunner>[0]['view'] = (sessionId, event) =>
      show({ ...event, sessionId });
    this.agent = new PtyCommandRunner({ ...common, spawn: spawnTerminal, view });
    this.pipes = new PipeCommandRunner({ ...common, spawn });
  }

  start(order: EngineToHost<'command.start'>): void {
    const engine = this.engine();
    const { id, pipe } = order;
    const done = (...[raw, outcome, warning]: Parameters<Parameters<PipeCommandRunner['run']>[1]>) =>
      engine.commandResult(id, raw, outcome, warning);
    if (pipe) this.pipes.run(order, done);
    else this.agent.run(order, done, tail => engine.commandOutput(id, tail));
  }

  stop(id: string): void {
    this.agent.stop(id);
    this.pipes.stop(id);
  }

  stopAll(): void {
    this.agent.stopAll();
    this.pipes.stopAll();
  }
}
