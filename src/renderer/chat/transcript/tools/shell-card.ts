/*
 * Shows a command of the user as a PowerShell tool card: startShellCard opens it, and
 * finishShellCard fills in the result under the same id.
 */
import { lineCount, outputPreview, shellExitCode } from '../../../../shared/text/tool-output.ts';
import type { Transcript } from '../transcript.ts';

/** A command of the user, drawn like one of the agent. */
export function startShellCard(transcript: Transcript, id: string, command: string): void {
  transcript.user(`!${command}`);
  transcript.startTool({ id, name: 'PowerShell', summary: command }).dataset.user = '1';
}

export function finishShellCard(transcript: Transcript, id: string, output: string, failed = false): void {
  // A failed run is an error without an exit code; otherwise any code found marks the error.
  const exitCode = failed ? null : shellExitCode('PowerShell', output);
  transcript.finishTool(id, {
    isError: failed || exitCode !== null,
    preview: outputPreview(output),
    lines: lineCount(output),
    exitCode,
  });
}
