/*
 * Runs the claude program once for one request and turns its JSON output into text and usage. The
 * system text goes in through a file in a temporary folder, the prompt through the input.
 */
import { join } from 'node:path';
import { parseRecord, textOf } from '../../../../shared/loose-json.ts';
import { CliInterrupted, WrapperError } from '../../errors.ts';
import type { ClaudeLaunch, ModelRequest, ModelUsage } from '../../types.ts';
import { firstPrompt } from '../conversation-text.ts';
import { cliEnvironment } from '../process/cli-environment.ts';
import { inCliTempDir, writePrivateFile } from '../process/cli-files.ts';
import { runCliOnce } from '../process/cli-process.ts';
import { numberOf, usageOf } from '../record-values.ts';
import { claudeEnvironments, claudeOnceArgs } from './launch.ts';
import { claudeError } from './texts.ts';

const timeoutMs = 600_000;

/** Has the program answer one question, without tools and without a conversation. */
export function runClaudeOnce(
  launch: ClaudeLaunch,
  request: ModelRequest,
  signal: AbortSignal,
  effort: string | null,
): Promise<{ text: string; usage: ModelUsage }> {
  return inCliTempDir(async folder => {
    const systemFile = join(folder, 'system.md');
    await writePrivateFile(systemFile, request.system);
    const env = await cliEnvironment('claude', folder, launch.env, claudeEnvironments.once);
    const args = claudeOnceArgs(systemFile, launch.alias, effort);
    // The run works in the launch's directory, or else in that of this process; the temporary
    // folder only holds its files. It may take 600,000 ms, ten minutes.
    const { code, output, timedOut } = await runCliOnce(
      { path: launch.path, args, env, folder: launch.directory ?? process.cwd() },
      { input: firstPrompt(request.messages), timeoutMs, signal },
    );
    // Comes before parsing, because an interrupted run may leave no readable output and would be
    // told as "no answer".
    if (signal.aborted) throw new CliInterrupted([]);
    const answer = parseRecord(output);
    if (!answer) {
      throw new WrapperError(`claude wrapper: no answer (exit ${timedOut ? 'timed out' : (code ?? '?')})`);
    }
    if (answer.is_error === true) throw claudeError(textOf(answer.result) || 'error');
    // A cost that is zero is left out of the usage.
    const cost = numberOf(answer.total_cost_usd);
    const usage = { ...usageOf(answer.usage), ...(cost > 0 ? { cost } : {}) };
    return { text: textOf(answer.result), usage };
  });
}
