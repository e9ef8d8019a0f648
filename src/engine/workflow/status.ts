/*
 * Turns the state of the workflow pack into a text for the user and a short summary for a report.
 * Both paths load the pack themselves and turn a failure to load it into words, so a damaged pack
 * is described and not thrown at the caller.
 */
import { messageOf } from '../../shared/errors.ts';
import type { EngineOutput } from '../../shared/messages/engine-outputs.ts';
import { workflowPanelTexts } from '../../shared/workflow/texts.ts';
import type { Answers } from '../answers.ts';
import { getWorkflowPack } from './pack/load.ts';
import { renderWorkflowStatus } from './tools/doctor/status.ts';

/** How the workflow of a folder stands. */
export const workflowStatusAnswers = (emit: (output: EngineOutput) => void): Answers<'workflow.status'> => ({
  'workflow.status': async ({ requestId, cwd, verbose }) =>
    emit({ type: 'workflow.statusText', requestId, text: await statusText(cwd, verbose) }),
});

/** For the report on everything that sessions need; absent in a build without a pack. */
export function packState(): { version: string; files: number } | { problem: string } | undefined {
  try {
    const pack = getWorkflowPack();
    return pack ? { version: pack.version, files: pack.list().length } : undefined;
  } catch (error) {
    return { problem: messageOf(error) };
  }
}

async function statusText(folder: string | null, verbose: boolean): Promise<string> {
  try {
    const pack = getWorkflowPack();
    // This has to come before the check of the folder, whose text needs the version of a pack.
    if (!pack) return workflowPanelTexts.noPack;
    if (folder === null) return workflowPanelTexts.noSession(pack.version);
    // The `await` keeps a rejected rendering inside this `try`; a bare `return` of the promise
    // would pass the `catch` by.
    return await renderWorkflowStatus(pack, folder, verbose);
  } catch (error) {
    return `${workflowPanelTexts.failed}: ${messageOf(error)}`;
  }
}
