/*
 * Decides whether work on Issues may begin in a folder. workflowProjectCheck first runs the
 * bootstrap gate and, only if that passes, reads the project record and has checkAgentRegistry
 * compare it with the agent ID and the signed-in GitLab user. Both outcomes are added to the
 * caller's report, and refusals come back as results with their own codes instead of being thrown.
 */
import { messageOf } from '../../../shared/errors.ts';
import type { IssueCommandReport } from '../checks/compose/notes.ts';
import { bootstrapGate } from '../checks/gate/gate.ts';
import { bootstrapInputs } from '../checks/gate/inputs.ts';
import { agentRegistration, readProjectRecord, type WorkflowProjectRecord } from '../checks/gate/record.ts';
import { bootstrapGateResult, bootstrapGateText } from '../checks/gate/texts.ts';
import { blockedResult, type CheckResult, passedResult } from '../checks/results.ts';
import type { GitLabClient } from '../gitlab/client.ts';
import { redact } from '../gitlab/redact.ts';
import type { WorkflowPack } from '../pack/pack.ts';
import { addResults, glabFailureResult } from './results.ts';

const validator = 'agent-registry';

/** Whether this project knows the agent, and as one of the GitLab user who is signed in. */
export async function checkAgentRegistry(
  client: Pick<GitLabClient, 'currentUser'>,
  record: WorkflowProjectRecord | null,
  readError: unknown,
  agentId: string,
): Promise<CheckResult> {
  const refuse = (code: string, message: string) => blockedResult(validator, { code, message });
  // Looked at before the record, which is null after a failed read as well; the other way round an
  // unreadable file would be reported as a project that was not initialized. The error text goes
  // through redact before it is shown.
  if (readError) return refuse('workflow_record_unreadable', redact(messageOf(readError)));
  if (!record) {
    return refuse(
      'workflow_not_initialized',
      '이 저장소에 .oru/workflow.json이 없다(init 전). /workflow init으로 에이전트 ID를 등록한 뒤 쓴다',
    );
  }
  // Settled from the local record alone, so an unknown ID is refused without a request to GitLab.
  if (!record.agents.has(agentId)) {
    return refuse(
      'agent_id_not_registered',
      `에이전트 ID ${agentId}가 .oru/workflow.json의 agents에 없다. 다음: 다른 가지에서 등록했으면 그 커밋을 git cherry-pick으로 가져온다. 아니면 /workflow init session_agent ${agentId}, 그 뒤 .oru/workflow.json을 커밋한다`,
    );
  }
  let user: string;
  try {
    user = await client.currentUser();
  } catch (error) {
    // Not knowing the user is reported as a GitLab failure and not as a mismatch of owners.
    return glabFailureResult(validator, error);
  }
  // Null stands for no objection; any other answer is treated as an ID that belongs to someone
  // else.
  if (agentRegistration(record, agentId, user) === null) return passedResult(validator);
  return refuse(
    'agent_id_owner_mismatch',
    `에이전트 ID ${agentId}는 지금 glab 사용자가 아닌 다른 GitLab 사용자가 등록한 ID다. 자기 ID로 다시 실행한다`,
  );
}

/** Whether work on Issues may begin here: the project is sealed and knows the agent. The text is for the report. */
export async function workflowProjectCheck(
  pack: Pick<WorkflowPack, 'manifest' | 'distributionDigest' | 'original'>,
  client: Pick<GitLabClient, 'currentUser'>,
  folder: string,
  agentId: string,
  report: IssueCommandReport,
): Promise<{ ok: boolean; text: string }> {
  const gate = await bootstrapGate(folder, () => bootstrapInputs(pack));
  const gateResult = bootstrapGateResult(gate);
  addResults(report, gateResult);
  // Only this refusal carries a text. The registry check below leaves it empty, since its message
  // is already in the result that was added to the report.
  if (gateResult.status !== 'passed') return { ok: false, text: bootstrapGateText(gate) };

  let record: WorkflowProjectRecord | null = null;
  let readError: unknown = null;
  try {
    record = await readProjectRecord(folder);
  } catch (error) {
    // Kept rather than thrown, so that checkAgentRegistry can turn it into a result like the other
    // refusals.
    readError = error;
  }
  const registry = await checkAgentRegistry(client, record, readError, agentId);
  addResults(report, registry);
  return { ok: registry.status === 'passed', text: '' };
}
