import { runInNewContext } from 'node:vm';
import { environmentWithout } from '../../node/programs/environment.ts';
import { runPiped } from '../../node/programs/piped-program.ts';
import { OutputEnds } from '../../shared/text/output-ends.ts';
import type { HookEntry, HookEvent, HooksConfig } from '../settings/engine-settings.ts';
import { toolEvents } from './config.ts';
import { missedFile } from './folder-guards.ts';
import { foldHookResults, type HookOutcome, type HookResult, noHookResult } from './result.ts';

const defaultTimeoutMs = 30_000;
/** A hook that writes without end must not fill the engine's memory. */
const outputLimit = 8_388_608;
const matcherLimitMs = 50;
const commandVariable = 'ORU_HOOK_COMMAND';

export type HookRunnerOptions = {
  config: HooksConfig;
  /** The one that the page knows. Its subagents have the same hooks. */
  sessionId: string;
  cwd: string;
  /** The bash that runs the hooks. */
  shell: string | null;
  timeoutMs?: number;
  /** Another hook of the event is to take the place of one that runs, once the user has agreed to it. */
  newHookWaits?: (event: HookEvent) => boolean;
};

/** Runs the user's hooks of one session. */
export class HookRunner {
  /** The causes of failures that the user has read of. */
  readonly told = new Set<string>();
  private readonly options: HookRunnerOptions;

  constructor(options: HookRunnerOptions) {
    this.options = options;
  }

  get sessionId(): string {
    return this.options.sessionId;
  }

  get hasShell(): boolean {
    return this.options.shell !== null;
  }

  has(event: HookEvent): boolean {
    return (this.options.config[event]?.length ?? 0) > 0;
  }

  /** One hook after the other. `target` is the tool's name, which only the tool events look at. */
  async fire(event: HookEvent, input: object, target: string, signal: AbortSignal): Promise<HookResult> {
    const result = noHookResult();
    const { config, sessionId, cwd } = this.options;
    const hooks = (config[event] ?? []).filter(
      ({ matcher }) => !toolEvents.has(event) || matcher === '' || covers(matcher, target),
    );
    if (hooks.length === 0) return result;
    const text = JSON.stringify({ ...input, session_id: sessionId, hook_event_name: event, cwd });
    for (const hook of hooks) {
      if (signal.aborted) break;
      const outcome = await this.runOne(hook.command, text, signal);
      const end = this.unableToGuard(event, hook, outcome) ?? outcome;
      foldHookResults(result, end, `${event} ${hook.command}`);
    }
    return result;
  }

  /** What a hook says whose script has moved together with its settings: no to a tool, but never to a whole run. */
  private unableToGuard(event: HookEvent, hook: HookEntry, outcome: HookOutcome): HookOutcome | null {
    const { shell, cwd, newHookWaits } = this.options;
    const missed = shell === null ? undefined : missedFile(hook, cwd, outcome);
    if (missed === undefined || !newHookWaits?.(event)) return null;
    const stderr = `its script is gone (${missed}), and the user has yet to agree to the folder's new hooks`;
    return { code: event === 'PreToolUse' ? 2 : 1, stdout: '', stderr };
  }

  private async runOne(command: string, input: string, signal: AbortSignal): Promise<HookOutcome> {
    const { shell, cwd, timeoutMs = defaultTimeoutMs } = this.options;
    if (shell === null) {
      const stderr = 'no bash found for hooks (install Git for Windows or put bash.exe on PATH)';
      return { code: 1, stdout: '', stderr };
    }
    const stdout = new OutputEnds(outputLimit);
    const stderr = new OutputEnds(outputLimit);
    try {
      const end = await runPiped({
        file: shell,
        // The user's start files are for people. Bash reads them here too: it takes a socket for a remote login.
        // Git's bash reads the command line of Windows in its own way, in which half of all back slashes are lost.
        args: ['--norc', '-c', `eval "$${commandVariable}"`],
        cwd,
        env: {
          ...environmentWithout(process.env, /^BASH_ENV$/i),
          // On a Korean Windows, Python would take what it is told here for the old code page, and fail.
          PYTHONIOENCODING: process.env.PYTHONIOENCODING ?? 'utf-8',
          [commandVariable]: command,
        },
        input,
        timeoutMs,
        signal,
        onOutput: text => stdout.add(text),
        onErrorOutput: text => stderr.add(text),
      });
      if (end.stopped === 'timedOut') return stopped(`hook timed out after ${timeoutMs / 1_000}s`);
      if (end.stopped === 'cancelled') return stopped('hook stopped: the run was stopped');
      return { code: end.code ?? -1, stdout: stdout.text, stderr: stderr.text };
    } catch (error) {
      const { message } = error as Error;
      return { code: 1, stdout: '', stderr: `cannot start ${shell}: ${message}` };
    }
  }
}

/** An expression made to be slow must not hold up the engine. Its hook then runs: it may be a guard. */
function covers(matcher: string, tool: string): boolean {
  try {
    return runInNewContext('new RegExp(matcher).test(tool)', { matcher, tool }, { timeout: matcherLimitMs });
  } catch {
    return true;
  }
}

const stopped = (stderr: string): HookOutcome => ({ code: -1, stdout: '', stderr });
