/*
 * Settles the two facts a seal rests on before anything is written: that the project was
 * initialized with the current pack, and which project id it gets. Both functions report through
 * the reporter, where a refusal throws `Stop`, so a returned value has passed its check.
 */
import { messageOf } from '../../../../shared/errors.ts';
import { readProjectRecord, recordPath, type WorkflowProjectRecord } from '../../checks/gate/record.ts';
import { goJsonQuote } from '../../checks/json/quote.ts';
import { blockedResult, passedResult } from '../../checks/results.ts';
import { isProjectId, projectIdFromPath } from '../seals/build.ts';
import type { BootstrapEnv } from '../setup/env.ts';
import { type BootstrapReporter, Stop } from './report.ts';
import type { BootstrapRequest } from './run.ts';

/** The project record; it must be of the pack that the seals will name. */
export async function recordOfPack({ pack }: BootstrapEnv, dir: string, reporter: BootstrapReporter) {
  const refuse = (code: string, message: string) =>
    reporter.add(blockedResult('workflow-record', { code, path: recordPath, message }));
  let record: WorkflowProjectRecord | null = null;
  try {
    record = await readProjectRecord(dir);
  } catch (error) {
    refuse('workflow_record_unreadable', messageOf(error));
  }
  if (!record) {
    refuse(
      'not_initialized',
      '이 폴더는 init한 워크플로우 프로젝트가 아니다(설치 기록이 없다) — 저장소 최상위에서 /workflow init',
    );
    // `refuse` has already thrown; this line tells the type checker that `record` is not null
    // below.
    throw new Stop();
  }
  const { name, version, distribution_digest: digest } = record.pack;
  // Name and digest decide. The version appears only in the message, so a different version text
  // with an equal digest is accepted.
  if (name !== pack.name || digest !== pack.distributionDigest) {
    refuse(
      'pack_differs',
      `이 저장소는 ${name} ${version}로 init됐다(원본 ${digest}). 지금 oru의 팩은 ${pack.name} ${pack.version}다. 다른 원본 릴리스로 옮기는 upgrade는 아직 없다`,
    );
  }
  reporter.add(passedResult('workflow-record'));
  return record;
}

export function settleProjectId(
  { projectId: given }: BootstrapRequest,
  { gitlab }: WorkflowProjectRecord,
  reporter: BootstrapReporter,
): string {
  // A given id is taken as it stands and not lowercased. An empty one counts as absent, so the id
  // then comes from the GitLab path.
  const { id, valid } = given ? { id: given, valid: isProjectId(given) } : projectIdFromPath(gitlab.project);
  if (!valid) {
    const form = '^[a-z0-9][a-z0-9._-]*$에 맞지 않는다';
    const message = given
      ? `project_id ${goJsonQuote(id)}가 ${form}`
      : `GitLab 프로젝트 경로의 마지막 조각을 소문자로 바꾼 ${goJsonQuote(id)}가 ${form}. project_id로 준다`;
    reporter.add(blockedResult('project-id', { code: 'project_id_invalid', message }));
  }
  reporter.add(passedResult('project-id'));
  return id;
}
