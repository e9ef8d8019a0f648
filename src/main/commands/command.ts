import type { TreeHelp } from '../../node/programs/process-tree.ts';
import { messageOf } from '../../shared/errors.ts';
import { type CommandOutcome, maxCommandRaw } from '../../shared/messages/fields.ts';
import { OutputEnds } from '../../shared/text/output-ends.ts';
import type { Log } from '../log.ts';
import type { CommandJob } from '../windows/job-objects.ts';

export type CommandOrder = {
  id: string;
  sessionId: string;
  command: string;
  cwd: string;
  timeoutMs: number;
  sandbox: boolean;
  /** The user's own "!" line. */
  userShell?: boolean;
};

/** Called once for every command. */
export type CommandDone = (raw: string, outcome: CommandOutcome, sandboxWarning: string | null) => void;

export type RunnerDeps = {
  env: NodeJS.ProcessEnv;
  homedir: string;
  /** Puts a process into a job of its own, with limits or without; only where the system has such a thing. */
  contain?: (pid: number, limited: boolean) => CommandJob;
  /** Ends a process and all that it has started. Settles once it is to end without delay. */
  killTree(pid: number, help: TreeHelp): Promise<void>;
  log: Log;
  /** How long a stopped command may take to end by itself. */
  stopGraceMs?: number;
};

export const defaultStopGrace = 2_000;
const maxWarning = 1_023;
const maxFailure = 4_000;

export function failedToStart(what: string, error: unknown): CommandOutcome {
  return { kind: 'failedToStart', message: `${what}: ${messageOf(error)}`.slice(0, maxFailure) };
}

/** The job of a running command, or why it has no limits. */
export class Containment {
  readonly warning: string | null = null;
  private readonly job: CommandJob | null = null;
  private readonly log: Log;
  private readonly name: string;

  constructor(name: string, pid: number | undefined, limited: boolean, { contain, log }: RunnerDeps) {
    this.name = name;
    this.log = log;
    if (!contain || pid === undefined) return;
    try {
      this.job = contain(pid, limited);
    } catch (error) {
      if (limited) this.warning = messageOf(error).slice(0, maxWarning);
    }
  }

  get held(): boolean {
    return this.job !== null;
  }

  /** The numbers of its programs; none where there is no job. */
  get members(): number[] {
    return this.job?.members() ?? [];
  }

  memoryNote(): string | null {
    try {
      return this.job?.memoryNote() ?? null;
    } catch (error) {
      this.log('job memory query failed', error);
      return null;
    }
  }

  release(): void {
    try {
      this.job?.release();
    } catch (error) {
      this.log(`${this.name} job close failed`, error);
    }
  }
}

/** Gathers what a command writes, with room below it for a note. */
export const commandOutput = () => new OutputEnds(maxCommandRaw - 4_096);

export function withMemoryNote(raw: string, note: string | null): string {
  if (note === null) return raw;
  const output = raw.replace(/(?<![\r\n])[\r\n]+$/, '');
  return output === '' ? note : `${output}\n${note}`;
}
