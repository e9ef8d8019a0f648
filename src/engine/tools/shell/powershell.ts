/*
 * Offers a tool that runs a PowerShell command and returns its output as text for a model. A call
 * is first checked and turned into a plan: limited time, compiled expression, existing folder. The
 * plan is then run once, or repeatedly until the expression matches. The same planning serves as
 * the precheck and is done again at the start of the run, so it must not change anything.
 */
import { stat } from 'node:fs/promises';
import { ToolError } from '../../../shared/errors.ts';
import { resolveInCwd } from '../../../shared/paths.ts';
import { numberArg, requiredStringArg, stringArg } from '../arguments.ts';
import { summaryOf } from '../summaries.ts';
import type { BuiltInTool, CallPlace, ShellRunner, ToolContext, ToolInput } from '../types.ts';
import { findFixedWait, fixedWaitAdvice, fixedWaitRefusal } from './fixed-wait.ts';
import { type LocalShellOptions, powerShellRunner } from './local-shell.ts';
import { shapeShellOutput } from './shell-output.ts';
import { untilInterval, untilLoop } from './until.ts';

/**
 * In milliseconds. A time outside the shortest and longest limits is moved to the nearer one, not
 * refused.
 */
const defaultTimeout = 120_000;
const shortestTimeout = 1_000;
const longestTimeout = 600_000;

const visibleTerminal =
  'It runs in a terminal the user can see: when it asks for input (a password, a y/n question), the user types the answer there and the command goes on. Never put passwords in the command.';
const noTerminal = 'There is no interactive input; programs that wait for input run until the timeout.';
const handledErrors =
  'An error that the command handles itself (try/catch, -ErrorAction SilentlyContinue) still gives exit code 1, with -ErrorAction Ignore it does not.';
const quietTests =
  'Vitest and Jest hide what passing tests print; --reporter=default (Jest: --reporters=default) shows it.';

/**
 * The text depends on the runner: only one whose terminal the user sees may promise that questions
 * can be answered.
 */
const description = (interactive: boolean) =>
  'Run a command in Windows PowerShell 5.1 (not bash) in the working folder and return its output (stdout and stderr together). Use PowerShell syntax (Get-ChildItem, Select-String, $env:VAR, `;` between commands). Non-zero exit codes are reported in the output. ' +
  `${interactive ? visibleTerminal : noTerminal} ${fixedWaitAdvice} ${handledErrors} ${quietTests}`;

const parameters = {
  type: 'object',
  properties: {
    command: { type: 'string', description: 'PowerShell command to run' },
    timeout_ms: { type: 'integer', description: 'Timeout in milliseconds (default 120000, max 600000)' },
    directory: { type: 'string', description: 'Folder to run in (default: working folder)' },
    description: { type: 'string', description: 'Short description of what the command does' },
    until: {
      type: 'string',
      description:
        'Regular expression (JavaScript): re-run the command until its output matches, then return that output',
    },
    interval_s: { type: 'integer', description: 'Seconds between runs with until (default 10, 1-300)' },
  },
  required: ['command'],
};

/**
 * A given runner replaces the local one, and the local shell options then have no effect.
 */
export type ShellOptions = LocalShellOptions & { runner?: ShellRunner };

export function powerShellTool(options: ShellOptions = {}): BuiltInTool {
  const runner = options.runner ?? powerShellRunner(options);
  return {
    name: 'PowerShell',
    description: description(runner.interactive),
    parameters,
    parallelSafe: false,
    summary: summaryOf('command'),
    precheck: plan,
    run: (input, context) => runCommand(runner, input, context),
  };
}

/** All that can be wrong with a call before its command runs. */
async function plan(input: ToolInput, context: CallPlace) {
  const command = requiredStringArg(input, 'command');
  // The fraction is cut before the limits apply, so 2500.9 becomes 2500.
  const given = Math.trunc(numberArg(input, 'timeout_ms') ?? defaultTimeout);
  const timeoutMs = Math.min(longestTimeout, Math.max(shortestTimeout, given));
  // The user's own command may wait as long as it likes; only calls by the model are held to the
  // rule.
  const wait = context.userShell ? null : findFixedWait(command);
  if (wait !== null) throw new ToolError(fixedWaitRefusal(wait));
  const until = untilExpression(input);
  const interval = untilInterval(numberArg(input, 'interval_s'));
  return { command, timeoutMs, until, interval, cwd: await folderOf(input, context) };
}

async function runCommand(runner: ShellRunner, input: ToolInput, context: ToolContext): Promise<string> {
  const { command, timeoutMs, until, interval, cwd } = await plan(input, context);
  const { signal, sessionId, userShell } = context;
  // Output of the user's own command is not passed on while it runs.
  const onOutput = userShell ? undefined : context.output;

  // The parameter hides the planned time on purpose of until: each repeat gets only what is left.
  // The sandbox is asked for again before every run, since the mode may change between two of
  // them.
  const runOnce = (timeoutMs: number) => {
    const sandbox = context.sandbox();
    const request = { command, cwd, timeoutMs, signal, sessionId, sandbox, userShell };
    // Without a receiver the key is left out altogether.
    return runner.run({ ...request, ...(onOutput && { onOutput }) });
  };
  if (!until) return shapeShellOutput(await runOnce(timeoutMs), timeoutMs);
  // Shaping throws when a run timed out, was cancelled or did not start, and the loop handles that
  // error. Each result is shaped twice: cut to the usual length for the answer, and uncut for the
  // match, which may lie in the part that was cut.
  return untilLoop(until, interval * 1_000, timeoutMs, context, async left => {
    const result = await runOnce(left);
    return { shown: shapeShellOutput(result, left), whole: shapeShellOutput(result, left, Infinity) };
  });
}

/**
 * Gives null when there is nothing to wait for, which means a single run.
 */
function untilExpression(input: ToolInput): RegExp | null {
  const source = stringArg(input, 'until');
  try {
    // The text is compiled as given first, so that an error message quotes what the caller wrote
    // and not the rewritten form. Then ready$ becomes ready(?=[\r\n]*$), which matches in an
    // output ending with ready and a line break. Escapes and bracket groups are matched whole and
    // put back unchanged, so a dollar sign in them is left alone.
    return source === null ? null : new RegExp(beforeLastBreaks(new RegExp(source).source));
  } catch (error) {
    throw new ToolError(`invalid until: ${(error as Error).message}`);
  }
}

/** Output ends in a line break: "$" stands before it, too. */
const beforeLastBreaks = (source: string) =>
  source.replace(/\\.|\[(?:\\.|[^\]])*\]|\$/gs, part => (part === '$' ? '(?=[\\r\\n]*$)' : part));

async function folderOf(input: ToolInput, context: CallPlace): Promise<string> {
  const directory = stringArg(input, 'directory');
  const folder = resolveInCwd(context, directory ?? '.');
  // A path that cannot be read is treated like one that is no folder: both give the same message,
  // with the path as the caller wrote it.
  const status = await stat(folder).catch(() => null);
  if (!status?.isDirectory()) throw new ToolError(`directory not found: ${directory ?? folder}`);
  return folder;
}
