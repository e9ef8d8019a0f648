/*
 * Carries out an upgrade whose plan has already been shown, then checks what is on disk.
 * `writeUpgrade` settles the initialization entry first, plans again with it so that the record's
 * new bytes contain it, and hands that plan to the file writer. `readBack` then opens the project
 * afresh and trusts nothing from the planning step except the folder and the pack view.
 * `runUpgrade` calls it only after `writeUpgrade` has returned true. Both fill the same report,
 * but `readBack` leaves pushing its result to the caller.
 */
import { messageOf } from '../../../../shared/errors.ts';
import { bootstrapGate } from '../../checks/gate/gate.ts';
import { readProjectRecord, type WorkflowProjectRecord } from '../../checks/gate/record.ts';
import { bootstrapGateResult } from '../../checks/gate/texts.ts';
import { type CheckResult, failedResult, passedResult } from '../../checks/results.ts';
import { redact } from '../../gitlab/redact.ts';
import { preBootstrapValidation } from '../init/validate-record.ts';
import { samePackSource } from '../install/record-bytes.ts';
import { writePlanFiles } from '../install/write.ts';
import type { UpgradeEnv } from '../setup/env.ts';
import { sealedInitialization } from '../setup/stored-record.ts';
import { upgradeInitialization } from './initialization.ts';
import { planPackUpgrade } from './plan.ts';
import type { UpgradedProject } from './project.ts';
import { showGate, type UpgradeReport } from './report.ts';

/** Plans once more, now with what the record will say, and writes. */
export const writeUpgrade = (env: UpgradeEnv, project: UpgradedProject, report: UpgradeReport): boolean => {
  const { dir, view, files, record, projectId, user } = project;
  // `showPlan` must have put HEAD into the report by now; a new report holds an empty revision,
  // which would end up in the entry as the initial revision.
  const { rollbackRevision } = report;
  // An entry that the record already has is carried on; a new one is built only where there is
  // none.
  const entry = record.initialization
    ? sealedInitialization(record.initialization)
    : upgradeInitialization(record, {
        inputs: view.inputs,
        projectId,
        rollbackRevision,
        user,
        now: env.now(),
      });
  const { upgrade, result } = planPackUpgrade(dir, files, view.source, entry);
  // The files may have changed since the preview, so this second plan can be refused although the
  // first was not. Nothing has been written at this point.
  if (!upgrade) {
    report.results.push(result);
    return false;
  }
  const { written, error } = writePlanFiles(upgrade.plan);
  // Filled in before the error is looked at: if `written` holds two paths when the error comes,
  // the report names both and `wrote` is true.
  report.written = written;
  report.wrote = written.length > 0;
  const failed = error !== null;
  report.results.push(
    failed ? failedResult('write', { code: 'write_failed', message: redact(error) }) : passedResult('write'),
  );
  return !failed;
};

export const readBack = async (
  { dir, view }: UpgradedProject,
  report: UpgradeReport,
): Promise<CheckResult> => {
  const validator = 'read-back';
  const gate = await bootstrapGate(dir, () => view.inputs);
  report.bootstrap = gate.state;
  showGate(gate, report);
  if (gate.state !== 'bootstrap-complete') {
    return failedResult(validator, ...bootstrapGateResult(gate).findings);
  }
  let record: WorkflowProjectRecord | null;
  try {
    record = await readProjectRecord(dir);
    // Thrown inside the try so that a missing record ends in the same finding as an unreadable
    // one.
    if (!record) throw new Error('설치 기록이 없다');
  } catch (error) {
    return failedResult(validator, { code: 'workflow_record_unreadable', message: messageOf(error) });
  }
  // Fails if the record on disk still names another pack than the one just installed.
  if (!samePackSource(record.pack, view.source)) {
    const message = '기록의 팩이 지금 oru의 팩과 다르다';
    return failedResult(validator, { code: 'record_pack_mismatch', message });
  }
  if (!record.initialization) return passedResult(validator);
  return preBootstrapValidation(validator, view.schema, record.initialization.record, dir, { atWork: true });
};
