import { ToolError } from '../../../shared/errors.ts';
import { bothEnds } from '../../../shared/text/output-ends.ts';
import type { TerminalCommandResult } from '../types.ts';

/** In code points. */
const maxShellOutput = 30_000;

const policyWords =
  /operation not permitted|read-only file system|read only file system|seccomp|landlock|sandbox-exec|bubblewrap/i;

/** What the model reads of a command; a command that did not end by itself is a failure. */
export function shapeShellOutput(
  result: TerminalCommandResult,
  timeoutMs: number,
  most = maxShellOutput,
): string {
  const { outcome, sandboxWarning, sandboxed } = result;
  let text = bothEnds(result.output, most);
  if (sandboxWarning) {
    const note = `(sandbox unavailable: ${sandboxWarning} — ran without OS isolation)`;
    text = joined(withoutEndLines(text), note);
  } else if (sandboxed && policyWords.test(text)) {
    text += '\n[sandbox: possible policy violation in output]';
  }
  switch (outcome.kind) {
    case 'exited':
      return outcome.code === 0 ? text || '(no output)' : joined(text, `(exit code ${outcome.code})`);
    case 'timedOut':
      throw new ToolError(joined(`timed out after ${Math.round(timeoutMs / 1_000)}s`, text));
    case 'cancelled':
      throw new ToolError(joined('cancelled', text));
    case 'failedToStart':
      throw new ToolError(joined(outcome.message, text));
  }
}

/** Not by an expression: those take long over many line feeds in the middle. */
export function withoutEndLines(text: string): string {
  let end = text.length;
  while (text[end - 1] === '\n') end -= 1;
  return text.slice(0, end);
}

const joined = (...lines: string[]) => lines.filter(line => line !== '').join('\n');
