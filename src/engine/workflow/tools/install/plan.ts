/*
 * Works out what an installation would write into a project folder and gives back either a whole
 * plan or the findings that stand against it. The earlier project record is read first; the pack's
 * files, the project's own setup files and the new record follow, adding items or findings as they
 * go. Failures land in one shared list instead of ending the run, so several obstacles can be
 * shown together. The record is built last because its bytes depend on the entries gathered before
 * it.
 */
import { messageOf } from '../../../../shared/errors.ts';
import {
  agentRegistration,
  parseProjectRecord,
  recordFormat,
  recordPath,
  type WorkflowProjectRecord,
} from '../../checks/gate/record.ts';
import { isAgentId } from '../../gitlab/references.ts';
import { sha256Digest } from '../../pack/digest.ts';
import { sameButLineEnds } from './line-ends.ts';
import { checkRepoPath, RepoPathError, readRepoFile } from './paths.ts';
import { ignorePath, localConfigPath, planGitignore, planLocalConfig } from './plan-local-config.ts';
import { planPackFile } from './plan-pack-file.ts';
import { workflowRecordBytes } from './record-bytes.ts';
import { wrapManagedRegion } from './region.ts';
import type {
  InstallContext,
  InstallFinding,
  InstallPlan,
  InstallPlanItem,
  PackProjectFile,
} from './types.ts';
import { isWritingAction } from './write.ts';

/** What a file's plan failed with, as a finding about that file. */
export const planFinding = (path: string, error: unknown): InstallFinding => ({
  code: error instanceof RepoPathError ? error.code : 'unreadable',
  path,
  message: messageOf(error),
});

/** Times as the workflow stores them: ISO 8601 in UTC, without fractions of a second. */
export const recordTime = (time: Date): string => time.toISOString().replace(/\.\d+Z$/, 'Z');

/** What an installation would do to each file. It only reads, and finds all that stands against it at once. */
export const buildInstallPlan = async (
  context: InstallContext,
): Promise<{ plan: InstallPlan | null; findings: InstallFinding[] }> => {
  const { dir, files, pack, conn, agentId } = context;
  if (!isAgentId(agentId)) {
    const message = '에이전트 ID는 대문자·숫자 네 글자다(agent::XXXX의 XXXX)';
    return { plan: null, findings: [{ code: 'agent_id_invalid', path: '', message }] };
  }
  const findings: InstallFinding[] = [];
  const items: InstallPlanItem[] = [];
  // An unreadable record leaves `old` null, as a missing one does, but it also leaves a finding:
  // the steps below then only gather more findings, and no plan comes out.
  const { bytes: oldBytes, record: old } = readOldRecord(dir, findings);
  if (old) findings.push(...oldRecordFindings(old, context));

  // `files` starts empty and is filled from the current pack, so a path that the pack no longer
  // has drops out of the record. Agents and rebootstraps are carried over in new containers; an
  // initialization from the context wins over the recorded one.
  const record: WorkflowProjectRecord = {
    format: recordFormat,
    pack,
    gitlab: { project: conn.project },
    files: new Map(),
    agents: new Map(old?.agents),
    rebootstraps: [...(old?.rebootstraps ?? [])],
    initialization: context.initialization ?? old?.initialization ?? null,
  };
  for (const file of files) {
    try {
      const planned = planPackFile(pack.name, dir, file);
      const item = context.noCopy ? withoutCopy(planned, file, pack.name) : planned;
      items.push(item);
      const skipped = item.action === 'skip';
      // An upgrade replaces a file that is still as it was recorded.
      const before = skipped ? old?.files.get(file.path)?.digest : undefined;
      // With recorded digest A and pack content of digest B, a skipped file keeps A, while a
      // written or equal one gets B. A skipped file without an earlier entry gets B too, marked
      // `skipped`. For a region the digest covers the bare content, without the marks.
      record.files.set(file.path, {
        digest: before ?? sha256Digest(file.content),
        ...(file.region && { region: true }),
        ...(skipped && { skipped }),
      });
    } catch (error) {
      findings.push(planFinding(file.path, error));
    }
  }
  const ownFiles = [
    [localConfigPath, planLocalConfig],
    [ignorePath, planGitignore],
  ] as const;
  for (const [path, planFile] of ownFiles) {
    try {
      const item = await planFile(context);
      if (item) items.push(item);
    } catch (error) {
      findings.push(planFinding(path, error));
    }
  }
  // An agent that is already recorded keeps its first `added` time, so installing again leaves its
  // entry alone.
  const agentAdded = !record.agents.has(agentId);
  if (agentAdded) {
    record.agents.set(agentId, { gitlab_user: conn.user, added: recordTime(context.now) });
  }
  try {
    checkRepoPath(dir, recordPath);
    items.push(recordItem(oldBytes, workflowRecordBytes(record)));
  } catch (error) {
    findings.push(planFinding(recordPath, error));
  }
  if (findings.length > 0) return { plan: null, findings };
  return { plan: { dir, items, agentId, agentAdded, record }, findings };
};

const readOldRecord = (dir: string, findings: InstallFinding[]) => {
  let bytes: Uint8Array | null = null;
  try {
    ({ bytes } = readRepoFile(dir, recordPath));
    return { bytes, record: bytes && parseProjectRecord(Buffer.from(bytes).toString('utf8')) };
  } catch (error) {
    findings.push({ code: 'workflow_record_unreadable', path: recordPath, message: messageOf(error) });
    return { bytes, record: null };
  }
};

/** An installation adds to a project; it never moves one to another pack, GitLab project or user. */
const oldRecordFindings = (
  old: WorkflowProjectRecord,
  { pack, conn, agentId, unsealed }: InstallContext,
): InstallFinding[] => {
  // The rows are judged independently, so several can hold at once. `unsealed` excuses another
  // version only; another pack name is refused either way.
  const found: [boolean, string, string][] = [
    [
      old.pack.name !== pack.name || (old.pack.version !== pack.version && !unsealed),
      'pack_differs',
      `이 저장소는 ${old.pack.name} ${old.pack.version}로 init됐다(지금 oru는 ${pack.name} ${pack.version}). 판을 올리려면 /workflow upgrade`,
    ],
    [
      old.gitlab.project !== conn.project,
      'gitlab_project_differs',
      '기록된 GitLab 프로젝트가 지금 원격의 프로젝트와 다르다',
    ],
    [
      agentRegistration(old, agentId, conn.user) === 'other_user',
      'agent_id_taken',
      `에이전트 ID ${agentId}는 다른 GitLab 사용자가 이미 등록했다. 다른 ID를 고른다`,
    ],
  ];
  return found.flatMap(([holds, code, message]) => (holds ? [{ code, path: recordPath, message }] : []));
};

/** The template brought the files: what somebody has removed since does not come back. */
const withoutCopy = (item: InstallPlanItem, file: PackProjectFile, packName: string): InstallPlanItem => {
  // `create`, `append` and `update` all turn into a skip without `after`. `before` becomes the
  // whole file, even for a region, and is null where the file is missing.
  if (!isWritingAction(item.action)) return item;
  const { after: _, ...rest } = item;
  return {
    ...rest,
    action: 'skip',
    before: item.whole,
    want: file.region ? wrapManagedRegion(packName, file.content) : file.content,
    note: 'template-derived-project — 템플릿 내용을 다시 쓰지 않는다',
  };
};

/**
 * A `same` item carries no `after`, since the writer passes over it; the other two carry the
 * complete new record.
 */
const recordItem = (old: Uint8Array | null, after: Uint8Array): InstallPlanItem => {
  const item = { path: recordPath, before: old, whole: old, mode: 0o644 };
  if (old === null) return { ...item, action: 'create', after, note: '설치 기록(커밋 대상)' };
  if (sameButLineEnds(old, after)) return { ...item, action: 'same', note: '설치 기록이 같다' };
  const note = '설치 기록을 고친다(에이전트 ID 목록·파일 기준 digest)';
  return { ...item, action: 'update', after, note };
};
