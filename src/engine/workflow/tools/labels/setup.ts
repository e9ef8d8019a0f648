/*
 * Sets up the workflow's labels in a GitLab project and collects the outcome of each step in one
 * report. Agent, taxonomy, seal and project record are checked first, then the existing labels are
 * compared with the wanted ones and the plan is worded. Only with `apply` are labels made, read
 * back and mentioned in a comment on the initialization Issue. The code after each `endAction`
 * relies on that call not returning.
 */
import { messageOf } from '../../../../shared/errors.ts';
import { glabFinding } from '../../checks/compose/notes.ts';
import { readProjectRecord, type WorkflowProjectRecord } from '../../checks/gate/record.ts';
import { blockedResult, type CheckResult, failedResult, passedResult } from '../../checks/results.ts';
import { redact } from '../../gitlab/redact.ts';
import { checkAgentRegistry } from '../registry.ts';
import { glabFailureResult } from '../results.ts';
import type { SetupEnv } from '../setup/env.ts';
import {
  endAction,
  newStepReport,
  requirePassed,
  requireSealedProject,
  runSteps,
  type StepReport,
  step,
} from '../steps.ts';
import { setupAgentId } from './agent-id.ts';
import { createLabelsParallel } from './create.ts';
import { labelsPlanText, labelsResultComment } from './texts.ts';
import { compareLabels, type DesiredLabel, desiredLabels, missingLabels } from './wanted.ts';

export type LabelsSetupReport = StepReport & {
  /** How many of the wanted labels are in each state. */
  create: number;
  exists: number;
  differs: number;
  /** Names of the labels that this run has made. */
  created: string[];
  /** "name (how it differs)" of labels that were left as they are. */
  differ: string[];
};

export type LabelsClient = Pick<SetupEnv['gl'], 'labels' | 'createLabel' | 'note' | 'currentUser'>;

/** Makes the labels that the workflow uses. Those that exist are never changed. */
export function runSetupLabels(
  { gl, taxonomy, inputs }: Pick<SetupEnv, 'taxonomy' | 'inputs'> & { gl: LabelsClient },
  { dir, session, apply }: { dir: string; session?: string | null; apply: boolean },
): Promise<LabelsSetupReport> {
  const counts = { create: 0, exists: 0, differs: 0 };
  const started: LabelsSetupReport = { ...newStepReport(), ...counts, created: [], differ: [] };
  return runSteps(started, async report => {
    const agent = await setupAgentId(dir, session);
    if ('blocked' in agent) return endAction(agent.blocked);
    report.preview += `에이전트 ID: ${agent.id} (${agent.source})\n`;
    const registry = await step(taxonomy, blockedTaxonomy('taxonomy_unreadable'));
    await requireSealedProject(report, dir, inputs);
    // The record has to come before the wanted labels, because each agent registered in it gets a
    // label.
    const record = await registeredRecord(report, gl, dir, agent.id);
    const wanted = await step(
      () => desiredLabels(registry, record.agents.keys()),
      blockedTaxonomy('taxonomy_incomplete'),
    );
    // Reported only now, since the taxonomy must be both readable and complete to pass; either
    // failure is a blocked result of the same name.
    report.results.push(passedResult('taxonomy'));
    const existing = await step(
      () => gl.labels(),
      error => glabFailureResult('labels-read', error),
    );
    report.results.push(passedResult('labels-read'));

    const rows = compareLabels(wanted, existing);
    // The names of the states are also the names of the report's counters, so the two must be
    // changed together.
    for (const { state } of rows) report[state] += 1;
    report.differ = rows
      .filter(({ state }) => state === 'differs')
      .map(({ label, detail }) => `${label.name} (${detail})`);
    report.preview += labelsPlanText(report, rows);
    // With nothing to make there is nothing to agree to, so confirmation passes even without
    // `apply`, and the run ends without reading back.
    if (report.create === 0) {
      report.preview += '만들 라벨이 없다 — 아무것도 쓰지 않는다\n';
      report.results.push(passedResult('confirmation'));
      return;
    }
    // A plan ends here without a confirmation result, as its labels are still to be agreed to.
    if (!apply) return;

    report.results.push(passedResult('confirmation'));
    const { created, failure } = await createLabelsParallel(gl, rows);
    // Set before the failure is dealt with, so that a run that stopped half-way still names what
    // it made.
    report.created = created;
    if (failure) {
      endAction(await creationFailure(gl, wanted, created.length, failure.name, failure.error));
    }
    report.results.push(passedResult('labels-create'));
    const after = await step(
      () => gl.labels(),
      error => glabFailureResult('labels-readback', error),
    );
    // Looks for names alone: a label with another colour or description is not missing.
    const missing = missingLabels(wanted, after);
    if (missing.length > 0) endAction(failedResult('labels-readback', missingFinding(missing)));
    report.results.push(passedResult('labels-readback'));

    // Without an initialization Issue in the record there is nowhere to comment, and the run ends
    // as it is.
    const issue = record.initialization?.issue ?? 0;
    if (issue <= 0) return;
    // The labels are made and confirmed by now, so a comment that fails leaves a warning in the
    // preview and does not fail the run.
    try {
      await gl.note(issue, labelsResultComment(agent.id, report));
      report.results.push(passedResult('result-comment'));
    } catch (error) {
      const why = redact(messageOf(error));
      report.preview += `경고: #${issue}에 결과 댓글을 남기지 못했다(${why}) — 사람이 남긴다\n`;
    }
  });
}

/**
 * Takes the code first and the error later, so that it can be handed to `step` as its error
 * handler.
 */
const blockedTaxonomy = (code: string) => (error: unknown) =>
  blockedResult('taxonomy', { code, message: messageOf(error) });

/** The project's record, once it is sure that the agent is one of the signed-in user's. */
async function registeredRecord(
  report: StepReport,
  gl: LabelsClient,
  dir: string,
  agentId: string,
): Promise<WorkflowProjectRecord> {
  // A failed read is kept as a value, so that the registry check can turn it into a result like
  // its other findings.
  const read = await readProjectRecord(dir).then(
    record => ({ record, error: null }),
    (error: unknown) => ({ record: null, error }),
  );
  const result = await checkAgentRegistry(gl, read.record, read.error, agentId);
  requirePassed(report, result);
  // Null if the read failed, so the `!` depends on `requirePassed` not letting such a result
  // through.
  return read.record!;
}

const missingFinding = (names: string[]) => ({
  code: 'readback_missing',
  message: `다시 읽었더니 ${names.length}개가 없다: ${names.join(', ')}`,
});

/** What was made stays, so the result says what a second run would find. */
async function creationFailure(
  gl: LabelsClient,
  wanted: DesiredLabel[],
  count: number,
  name: string,
  error: unknown,
): Promise<CheckResult> {
  const message = `${name}에서 멈췄다. ${count}개는 만들어졌다 — 다시 실행하면 나머지만 만든다`;
  const findings = [{ code: 'partial', message }, glabFinding(error)];
  // If this read fails too, it is left out of the findings, and the error that stopped the
  // creation remains the one reported.
  const after = await gl.labels().catch(() => null);
  if (after) {
    const missing = missingLabels(wanted, after);
    findings.push(
      missing.length > 0
        ? missingFinding(missing)
        : {
            code: 'readback_complete',
            message: '다시 읽었더니 라벨이 모두 있다(다른 실행이 만들었을 수 있다) — 다시 실행하면 확인된다',
          },
    );
  }
  return failedResult('labels-create', ...findings);
}
