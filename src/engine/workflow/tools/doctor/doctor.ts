/*
 * Collects checks of a folder and its GitLab project into one report, which doctorText turns into
 * lines. The local checks come first, then the project's details, then the remaining reads from
 * GitLab. Those reads hand over their errors as values, so one failed read spoils only the checks
 * that use it. Projects below the folder or an unreadable taxonomy end the run at once; other
 * troubles become results and the run goes on.
 */
import { messageOf } from '../../../../shared/errors.ts';
import { bootstrapGate } from '../../checks/gate/gate.ts';
import { readProjectRecord, type WorkflowProjectRecord } from '../../checks/gate/record.ts';
import { bootstrapGateResult } from '../../checks/gate/texts.ts';
import type { JsonObject } from '../../checks/json/value.ts';
import {
  blockedResult,
  type CheckResult,
  type CheckStatus,
  failedResult,
  passedResult,
} from '../../checks/results.ts';
import { accessLevels } from '../../gitlab/projects.ts';
import type { GitLabLabel } from '../../gitlab/records.ts';
import { redact, redactUnlessPlainName } from '../../gitlab/redact.ts';
import { projectsBelow } from '../folder.ts';
import { desiredLabels, missingLabels } from '../labels/wanted.ts';
import { glabFailureResult } from '../results.ts';
import type { SetupEnv } from '../setup/env.ts';
import { endAction, runSteps, step } from '../steps.ts';
import { checkBranches } from './branches.ts';
import { type DoctorClient, type Read, readDetails, readProject } from './reads.ts';
import { type DoctorSuggestion, projectSuggestions } from './suggestions.ts';
import { templatesCheck } from './templates.ts';

export type DoctorReport = {
  /**
   * Starts as "not_run". The code here never sets it, but leaves that to the step helpers.
   */
  status: CheckStatus;
  /** Path of the GitLab project, once it is known. */
  project: string;
  /** IDs of the signed-in user's agents. */
  agents: string[];
  results: CheckResult[];
  /**
   * Shown under a heading of their own, which says that they do not affect the outcome.
   */
  suggestions: DoctorSuggestion[];
};

const openBelow = '그 폴더에서 세션을 열고 /workflow doctor를 입력한다(여기서 보려면 dir로 그 폴더를 준다)';
const initHint = '다음: /workflow init session_agent XXXX';

type DoctorEnv = Pick<SetupEnv, 'taxonomy' | 'inputs'> & {
  gl: DoctorClient;
  /** Where CI installs the application from; empty when nobody offers it. */
  installBase?: string;
};

/** Looks through a repository and its GitLab project for what the workflow needs. Changes nothing. */
export function runDoctor(
  { gl, taxonomy, inputs, installBase = '' }: DoctorEnv,
  dir: string,
): Promise<DoctorReport> {
  const started: DoctorReport = { status: 'not_run', project: '', agents: [], results: [], suggestions: [] };
  return runSteps(started, async report => {
    const { results } = report;
    const below = await projectsBelow(dir);
    // Comes before the other checks, which would otherwise report this outer folder as a project
    // without setup.
    if (below.length > 0) {
      const message = `이 폴더가 아니라 그 아래가 워크플로우 프로젝트다: ${below.join(', ')} — ${openBelow}`;
      endAction(failedResult('workflow-record', { code: 'project_below', message }));
    }
    const registry = await step(taxonomy, error =>
      blockedResult('pack', { code: 'taxonomy_unreadable', message: messageOf(error) }),
    );
    const gate = bootstrapGateResult(await bootstrapGate(dir, inputs));
    // Whatever keeps the gate from passing, also a blocked state, is a plain failure for the
    // doctor. The new status stands after the spread, so it wins.
    results.push(gate.status === 'passed' ? gate : { ...gate, status: 'failed' });
    // Adds its own result. A null record does not end the run, since GitLab can be asked without
    // it.
    const record = await checkRecord(dir, results);

    const details = await readDetails(gl).catch(error => {
      results.push(glabFailureResult('gitlab-project', error));
      return null;
    });
    // The other reads need these details. Only the templates can still be checked, as that takes
    // nothing but the folder.
    if (!details) {
      results.push(await templatesCheck(dir));
      return;
    }
    report.project = details.path;
    results.push(passedResult('gitlab-project'));

    // Without a record the number is 0, for which the first Issue counts as there and is not
    // looked up.
    const reads = await readProject(gl, details, record?.initialization?.issue ?? 0);
    // Without a record there is no result for agent-id; the missing or unreadable record has been
    // reported already.
    if (record) {
      report.agents = agentsOf(record, reads.user);
      results.push(checkAgents(report.agents, reads.user));
    }
    results.push(checkAccess(details.access));
    const branches = checkBranches(details.defaultBranch, reads);
    results.push(branches.result, checkLabels(registry, record, reads.labels), await templatesCheck(dir));
    report.suggestions = [...branches.suggestions, ...projectSuggestions(dir, details, reads, installBase)];
  });
}

async function checkRecord(dir: string, results: CheckResult[]): Promise<WorkflowProjectRecord | null> {
  const fail = (code: string, message: string) =>
    void results.push(failedResult('workflow-record', { code, message }));
  try {
    const record = await readProjectRecord(dir);
    if (record) results.push(passedResult('workflow-record'));
    else fail('workflow_not_initialized', `.oru/workflow.json이 없다 — ${initHint}`);
    return record;
  } catch (error) {
    fail('workflow_record_unreadable', redact(messageOf(error)));
    return null;
  }
}

/**
 * Gives an empty list also when the user could not be read. checkAgents looks at that error first,
 * so it is not mistaken for a user without agents.
 */
const agentsOf = ({ agents }: WorkflowProjectRecord, user: Read<string>): string[] =>
  'error' in user
    ? []
    : [...agents]
        .filter(([, agent]) => agent.gitlab_user === user.value)
        .map(([id]) => id)
        .sort();

function checkAgents(agents: string[], user: Read<string>): CheckResult {
  if ('error' in user) return glabFailureResult('agent-id', user.error);
  if (agents.length > 0) return passedResult('agent-id');
  const message = `지금 glab 사용자가 등록한 에이전트 ID가 없다 — ${initHint}`;
  return failedResult('agent-id', { code: 'agent_none_for_user', message });
}

/**
 * A level of null passes: only a number below Developer is a failure.
 */
function checkAccess(level: number | null): CheckResult {
  if (level === null || level >= accessLevels.developer) return passedResult('gitlab-access');
  const message =
    `이 프로젝트에서 glab 사용자의 권한이 Developer 미만이다(수준 ${level}) — ` +
    '워크플로우의 쓰기 명령은 Developer 이상이어야 한다';
  return failedResult('gitlab-access', { code: 'access_too_low', message });
}

const mostNames = 5;

function checkLabels(
  taxonomy: JsonObject,
  record: WorkflowProjectRecord | null,
  labels: Read<GitLabLabel[]>,
): CheckResult {
  if ('error' in labels) return glabFailureResult('labels', labels.error);
  let missing: string[];
  try {
    // Without a record no agents are passed on, so no label is wanted on account of one. An error
    // here means the wanted labels cannot be worked out, which blocks the check instead of failing
    // it.
    missing = missingLabels(desiredLabels(taxonomy, record?.agents.keys() ?? []), labels.value);
  } catch (error) {
    return blockedResult('labels', { code: 'taxonomy_incomplete', message: messageOf(error) });
  }
  if (missing.length === 0) return passedResult('labels');
  // With 7 missing labels the first 5 are named, followed by ", …", while the message still says
  // 7. With exactly 5 there is no ellipsis.
  const names = missing.slice(0, mostNames).join(', ') + (missing.length > mostNames ? ', …' : '');
  const message = `라벨 ${missing.length}개가 없다(${names}) — 다음: /workflow setup labels`;
  return failedResult('labels', { code: 'labels_missing', message });
}

const tags = { ok: 'ok', suggest: '제안', unknown: '알 수 없음' };

/**
 * A result without findings takes one line. Project and agents are left out while they are empty,
 * and the hint about the next step stands only under a passed status.
 */
export function doctorText({ status, project, agents, results, suggestions }: DoctorReport): string {
  return [
    'workflow doctor:',
    ...(project ? [`  GitLab 프로젝트: ${redactUnlessPlainName(project)}`] : []),
    ...(agents.length > 0 ? [`  내 에이전트 ID: ${agents.join(', ')}`] : []),
    ...results.flatMap(result => [
      `  ${result.validator.padEnd(20)} ${result.status}`,
      ...result.findings.map(
        ({ code, path, message }) => `    - ${code}${path ? ` (${path})` : ''}: ${message}`,
      ),
    ]),
    ...(suggestions.length > 0 ? ['제안(결과에 영향 없음):'] : []),
    ...suggestions.map(({ name, state, message }) => `  [${tags[state]}] ${name} — ${message}`),
    `결과: ${status}`,
    ...(status === 'passed'
      ? [
          '  다음: /workflow issue draft 뒤에 할 일을 적는다. 내 라벨이 붙은 Issue가 있으면 그 번호를 말하고 맡긴다.',
        ]
      : []),
  ].join('\n');
}
