/*
 * Checks whether a project may be upgraded and gathers what the later steps need. `openProject`
 * goes from the folder to the pack, the record, the bootstrap gate and the agent, and stops at the
 * first thing that stands against it. Each check leaves a result in the report, so the last result
 * tells where it stopped. The steps build on each other: the agent is looked up in the record, and
 * the project ID comes from the gate. Nothing is written to the project here.
 */
import { realpath } from 'node:fs/promises';
import { messageOf } from '../../../../shared/errors.ts';
import { bootstrapGate } from '../../checks/gate/gate.ts';
import { readProjectRecord, type WorkflowProjectRecord } from '../../checks/gate/record.ts';
import { bootstrapGateResult } from '../../checks/gate/texts.ts';
import { blockedResult, passedResult } from '../../checks/results.ts';
import { fillLabelPolicy, labelPolicyPath } from '../install/pack-files.ts';
import { samePackSource } from '../install/record-bytes.ts';
import type { PackProjectFile } from '../install/types.ts';
import { setupAgentId } from '../labels/agent-id.ts';
import type { PackView, UpgradeEnv } from '../setup/env.ts';
import { showGate, type UpgradeReport, type UpgradeRequest } from './report.ts';

export type UpgradedProject = {
  dir: string;
  view: PackView;
  /** As this project gets them. */
  files: PackProjectFile[];
  /**
   * As it was before the upgrade; `showPlan` compares its digests with the new ones.
   */
  record: WorkflowProjectRecord;
  /** Of the seal; empty when it names none. */
  projectId: string;
  /** The GitLab user whose agent asks. */
  user: string;
};

/** Only a sealed project is moved, for an agent that it knows; null when something stands against it. */
export const openProject = async (
  env: UpgradeEnv,
  { dir, session }: UpgradeRequest,
  report: UpgradeReport,
): Promise<UpgradedProject | null> => {
  // Pushes the blocked result and returns null, so that a caller can report and leave in one
  // statement.
  const refuse = (validator: string, code: string, message: string) => {
    report.results.push(blockedResult(validator, { code, message }));
    return null;
  };
  if (!(await isTopLevel(env, dir))) {
    return refuse('git-repository', 'not_top_level', 'git 저장소의 최상위 폴더에서 실행한다');
  }
  report.results.push(passedResult('git-repository'));

  let view: PackView;
  let packFiles: PackProjectFile[];
  try {
    // Opening the pack and listing its files can both throw; either one ends as
    // `pack_unavailable`.
    view = env.pack();
    packFiles = view.files();
  } catch (error) {
    return refuse('pack', 'pack_unavailable', messageOf(error));
  }
  let record: WorkflowProjectRecord | null;
  try {
    record = await readProjectRecord(dir);
  } catch (error) {
    return refuse('pack', 'workflow_record_unreadable', messageOf(error));
  }
  if (!record) {
    const message = 'init한 저장소가 아니다(설치 기록이 없다) — /workflow init';
    return refuse('pack', 'workflow_not_initialized', message);
  }
  // Set before the gate is asked, so that a refusal further on still names both versions.
  report.from = record.pack.version;
  report.to = view.source.version;
  report.results.push(passedResult('pack'));

  const gate = await bootstrapGate(dir, () => view.inputs);
  report.bootstrap = gate.state;
  // Pushed whether the gate is complete or not; its text goes into the preview only when it is
  // not.
  report.results.push(bootstrapGateResult(gate));
  if (gate.state !== 'bootstrap-complete') {
    showGate(gate, report);
    return null;
  }

  const agent = await setupAgentId(dir, session);
  if ('blocked' in agent) {
    report.results.push(agent.blocked);
    return null;
  }
  // Having an agent ID is not enough: the record must list it, because the GitLab user for the
  // approval is taken from that entry.
  const registered = record.agents.get(agent.id);
  if (!registered) {
    // An initialization, too, refuses a project of another build.
    const first = samePackSource(record.pack, view.source) ? '' : '이미 등록된 사람이 upgrade한 뒤 ';
    const message = `에이전트 ID ${agent.id}가 .oru/workflow.json의 목록에 없다 — ${first}/workflow init으로 등록한다`;
    return refuse('agent-id', 'agent_id_not_registered', message);
  }
  report.results.push(passedResult('agent-id'));

  const projectId = gate.project_id ?? '';
  // The project ID has to be in the label policy before planning, since digests and comparisons
  // work on the content. With the raw template an untouched policy would differ from the one on
  // disk. The spread makes a new object and leaves the pack's own file as it was.
  const files = packFiles.map(file =>
    file.path === labelPolicyPath ? { ...file, content: fillLabelPolicy(file.content, projectId) } : file,
  );
  return { dir, view, files, record, projectId, user: registered.gitlab_user };
};

const isTopLevel = async ({ git }: UpgradeEnv, dir: string): Promise<boolean> => {
  try {
    const top = await git.topLevel(dir);
    // Both paths are resolved, so a folder reached through a symbolic link still counts as the top
    // level.
    return top !== '' && (await realpath(top)) === (await realpath(dir));
  } catch {
    // A failing git call or an unreadable path counts as not being the top level, so `openProject`
    // refuses instead of throwing.
    return false;
  }
};
