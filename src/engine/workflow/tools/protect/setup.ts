/*
 * Protects branches and switches on the two merge checks, in the order read, plan, record, change,
 * read back. A single report runs through all steps and gathers preview, results and applied
 * changes, so a stop halfway still shows how far it came. Without apply it ends after the preview,
 * and the state read at the start serves both the plan and the undo record.
 */
import { messageOf } from '../../../../shared/errors.ts';
import { glabFinding } from '../../checks/compose/notes.ts';
import { failedResult, passedResult } from '../../checks/results.ts';
import { glabFailureResult } from '../results.ts';
import type { ProtectEnv } from '../setup/env.ts';
import { endAction, newStepReport, requireSealedProject, runSteps, type StepReport, step } from '../steps.ts';
import { writeUndoRecord } from '../undo-record.ts';
import { planBranches, protectPlanText, undoRecord } from './branches.ts';

export type ProtectReport = StepReport & {
  /** The branches that get the protection, sorted. */
  protect: string[];
  /** The merge checks to switch on, as the user reads them. */
  settings: string[];
  /** What has been changed, in order. */
  applied: string[];
  /** Where it stands how things were; empty when nothing changed. */
  undo: string;
};

type ProtectArguments = { dir: string; branches?: readonly string[]; apply: boolean };

/** Lets only maintainers push and merge, nobody by force, and merges wait for pipeline and discussions. */
export function runSetupProtect(
  { gl, inputs }: ProtectEnv,
  { dir, branches = [], apply }: ProtectArguments,
): Promise<ProtectReport> {
  const started: ProtectReport = { ...newStepReport(), protect: [], settings: [], applied: [], undo: '' };
  return runSteps(started, async report => {
    const read = (validator: string) =>
      step(
        async () => ({ settings: await gl.projectSettings(), protectedOnes: await gl.protectedBranches() }),
        error => glabFailureResult(validator, error),
      );
    // Comes first, so no GitLab settings are read for a project that does not pass this
    // requirement.
    await requireSealedProject(report, dir, inputs);
    const before = await read('settings-read');
    report.results.push(passedResult('settings-read'));

    const plan = await planBranches(gl, before, branches);
    report.protect = plan.protect;
    // Only checks that are off are listed, so an empty list means that the project settings need
    // no update.
    if (!before.settings.pipelineMustSucceed) report.settings.push('pipeline 성공 필수');
    if (!before.settings.discussionsMustResolve) report.settings.push('토론 해결 필수');
    report.preview += protectPlanText(report);
    report.results.push(passedResult('protect-plan'));
    // With nothing to do the confirmation counts as passed, even without apply, and no undo record
    // is written.
    if (report.protect.length + report.settings.length === 0) {
      report.preview += '바꿀 것이 없다 — 아무것도 쓰지 않는다\n';
      report.results.push(passedResult('confirmation'));
      return;
    }
    // A preview ends here without a confirmation result, which tells it apart from the case above.
    if (!apply) return;

    report.results.push(passedResult('confirmation'));
    // Has to precede the first change: if the old state cannot be written down, the action stops
    // while GitLab is still untouched.
    report.undo = await step(
      () => writeUndoRecord(dir, 'setup-protect-undo', undoRecord(before)),
      error =>
        failedResult('apply', {
          code: 'undo_not_recorded',
          message: `되돌리기 기록을 남기지 못해 바꾸지 않았다: ${messageOf(error)}`,
        }),
    );
    // The message is put together before its request is sent, so it counts only what was done
    // earlier. With develop and main planned and main failing, it names main and says that 1 was
    // changed.
    const partial = (message: string) => (error: unknown) =>
      failedResult('apply', { code: 'partial', message }, glabFinding(error));
    // One after the other, so that applied lists exactly the branches done before a failure.
    for (const branch of report.protect) {
      await step(
        () => gl.protect(before.settings.id, branch),
        partial(`${branch}에서 멈췄다. 앞의 ${report.applied.length}개는 바뀌었다`),
      );
      report.applied.push(`${branch} 보호`);
    }
    if (report.settings.length > 0) {
      // Sends both as true even when only one was off; the other is on already and keeps its
      // value.
      await step(
        () => gl.updateMergeChecks(true, true),
        partial(`브랜치 ${report.protect.length}개는 보호했다. 프로젝트 설정은 바꾸지 못했다`),
      );
      report.applied.push(...report.settings);
    }
    report.results.push(passedResult('apply'));

    // Reads everything afresh, because a request that did not fail is no proof that the setting
    // took hold.
    const after = await read('readback');
    // Checks kept rather than protect, so branches that were already in order are verified as
    // well.
    const open = plan.kept.filter(
      name => !after.protectedOnes.some(branch => branch.name === name && !branch.forcePush),
    );
    const mismatch = (code: string, message: string) =>
      endAction(failedResult('readback', { code, message: `다시 읽었더니 ${message}` }));
    if (open.length > 0) mismatch('branch_readback_missing', `보호되지 않았다: ${open.join(', ')}`);
    if (!after.settings.pipelineMustSucceed || !after.settings.discussionsMustResolve) {
      mismatch('settings_readback_mismatch', '합치기 조건이 꺼져 있다');
    }
    report.results.push(passedResult('readback'));
  });
}
