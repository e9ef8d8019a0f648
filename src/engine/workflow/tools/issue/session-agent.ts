import { messageOf, ToolError } from '../../../../shared/errors.ts';
import { agentLabel } from '../../gitlab/references.ts';
import { sessionAgentId } from '../folder.ts';

/** The agent that this folder's Issues are worked on by, as the Issue commands name it; null when there is none. */
export async function agentOf(folder: string) {
  try {
    const agent = await sessionAgentId(folder);
    if (!agent) return null;
    const { id, src } = agent;
    return { id, line: `에이전트 ID: ${id} (${src})\n`, actor: `oru:${agentLabel(id)}` };
  } catch (cause) {
    throw new ToolError(`workflowissue: ${messageOf(cause)}`, { cause });
  }
}
