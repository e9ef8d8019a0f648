import { messageOf } from '../../../../shared/errors.ts';
import { type BootstrapGateReport, bootstrapGate } from '../../checks/gate/gate.ts';
import { blockedResult, failedResult, passedResult } from '../../checks/results.ts';
import { fillLabelPolicy, labelPolicyPath } from '../install/pack-files.ts';
import type { PackProjectFile } from '../install/types.ts';
import { buildSeal, type SealTexts } from '../seals/build.ts';
import type { InitEnv, PackView } from '../setup/env.ts';
import { initAgentId, type SettledAgent } from './agent.ts';
import { type Connection, connectionChecks } from './connection.ts';
import { initProjectId } from './mode.ts';
import type { InitReporter } from './report.ts';

export type InitRequest = {
  dir: string;
  /** Absent: the one that the folder, or the project, has for the user. */
  agentId?: string;
  /** Absent: by the project's path. */
  projectId?: string;
  /** Without it everything is read and shown, and nothing written. */
  apply: boolean;
  /** The user has said yes. */
  confirm: boolean;
};

/** What a run has found out before it plans anything. */
export type InitContext = {
  env: InitEnv;
  request: InitRequest;
  reporter: InitReporter;
  connection: Connection;
  agent: SettledAgent;
  view: PackView;
  files: PackProjectFile[];
  projectId: string;
  seal: SealTexts;
  gate: BootstrapGateReport;
};

export const nothingWritten = '아무것도 쓰지 않았다';

/** Null when something stands against any installation; the report says what. */
export async function settle(
  env: InitEnv,
  request: InitRequest,
  reporter: InitReporter,
): Promise<InitContext | null> {
  const { dir } = request;
  const { report } = reporter;
  const { steps, connection } = await connectionChecks(dir, env);
  for (const step of steps) {
    const { check } = step;
    reporter.add(
      step.ok ? passedResult(check) : blockedResult(check, { code: step.code, message: step.message }),
    );
  }
  if (!connection) return null;
  report.project = connection.project;
  reporter.say(`GitLab 프로젝트: ${connection.project} (사용자 ${connection.user})`);

  const agent = await initAgentId(request.agentId, dir, connection.user);
  if (!reporter.add(agent.result)) return null;
  report.agentId = agent.id;

  let view: PackView;
  let files: PackProjectFile[];
  try {
    view = env.pack();
    files = view.files();
  } catch (error) {
    reporter.add(blockedResult('pack', { code: 'pack_unavailable', message: messageOf(error) }));
    return null;
  }
  report.pack = `${view.name} ${view.version}`;

  const gate = await bootstrapGate(dir, () => view.inputs);
  // The name that a project is sealed with stays, whatever its path on GitLab has become.
  const sealedId = gate.state === 'bootstrap-complete' ? gate.project_id : undefined;
  const { projectId, result } = initProjectId(request.projectId ?? sealedId, connection.project);
  if (!reporter.add(result)) return null;
  report.projectId = projectId;

  const { seal, findings } = buildSeal(view.inputs, projectId);
  if (!seal) {
    reporter.add(failedResult('seal', ...findings));
    return null;
  }
  if (gate.state === 'partial' || gate.state === 'invalid') {
    reporter.addGate(gate);
    reporter.say(nothingWritten);
    return null;
  }
  files = files.map(file =>
    file.path === labelPolicyPath
      ? { ...file, content: fillLabelPolicy(file.content, sealedId ?? projectId) }
      : file,
  );
  return { env, request, reporter, connection, agent, view, files, projectId, seal, gate };
}
