import type { EngineOutput } from '../../shared/messages/engine-outputs.ts';
import { type CommandOutcome, maxShellCommandChars } from '../../shared/messages/fields.ts';
import { plainTerminalText } from '../../shared/text/terminal-text.ts';
import type { ShellRunner, ShellRunRequest, TerminalCommandResult } from '../tools/types.ts';

const tooLongMessage =
  'the command is too long for the terminal (more than 30000 characters); write a script file first';

type HostResult = { raw: string; outcome: CommandOutcome; sandboxWarning: string | null };

/** Runs the agent's shell commands in the host: in a terminal the user sees, or in pipes for subagents. */
export class TerminalCommandProxy implements ShellRunner {
  readonly interactive: boolean;
  private readonly pipe: boolean;
  private readonly send: (output: EngineOutput) => void;
  private readonly pending = new Map<string, (result: HostResult) => void>();
  private readonly outputs = new Map<string, (tail: string) => void>();
  private next = 0;

  constructor(send: (output: EngineOutput) => void, pipe = false) {
    this.send = send;
    this.pipe = pipe;
    this.interactive = !pipe;
  }

  async run(request: ShellRunRequest): Promise<TerminalCommandResult> {
    const { command, cwd, signal, sessionId, sandbox, userShell, onOutput } = request;
    // The host drops an order without any time, and its result would never come.
    const timeoutMs = Math.max(1, request.timeoutMs);
    if (command.length > maxShellCommandChars) {
      return { output: '', outcome: { kind: 'failedToStart', message: tooLongMessage } };
    }
    if (signal.aborted) return { output: '', outcome: { kind: 'cancelled' } };

    this.next += 1;
    const id = `${this.pipe ? 'pipe' : 'cmd'}${this.next}`;
    // The host answers a stopped command too, so the run still waits for its result.
    const stop = () => this.send({ type: 'command.stop', id });
    signal.addEventListener('abort', stop, { once: true });
    if (onOutput) this.outputs.set(id, onOutput);
    const { raw, outcome, sandboxWarning } = await new Promise<HostResult>(resolve => {
      this.pending.set(id, resolve);
      const what = { sessionId, command, cwd, timeoutMs, sandbox, userShell };
      this.send({ type: 'command.start', id, ...what, ...(this.pipe && { pipe: true }) });
    });
    signal.removeEventListener('abort', stop);
    return {
      output: plainTerminalText(raw),
      outcome,
      sandboxWarning,
      sandboxed: sandbox && sandboxWarning === null,
    };
  }

  output(id: string, tail: string) {
    this.outputs.get(id)?.(tail);
  }

  /** Ignored unless this proxy still waits for the command. */
  result(id: string, raw: string, outcome: CommandOutcome, sandboxWarning: string | null = null) {
    const resolve = this.pending.get(id);
    this.pending.delete(id);
    this.outputs.delete(id);
    resolve?.({ raw, outcome, sandboxWarning });
  }

  /** Sends no stop orders: at quit the host stops its own runners. */
  cancelAll() {
    for (const id of [...this.pending.keys()]) this.result(id, '', { kind: 'cancelled' });
  }
}
