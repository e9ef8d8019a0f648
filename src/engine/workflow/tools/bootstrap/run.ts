/*
 * Creates or replaces the two seal files of a project and collects the outcome in one report. The
 * record, project id and inputs are settled first; the gate's view of the folder then decides
 * between writing, replacing, keeping and refusing. A result that did not pass throws `Stop` from
 * the reporter, which ends the run at any depth and leaves the report as it stood. After a write
 * or an unchanged seal the gate is asked again, and only then is the initialization record brought
 * up to date.
 */
import { messageOf } from '../../../../shared/errors.ts';
import { codePointLength } from '../../../../shared/text/code-points.ts';
import { type BootstrapGateReport, bootstrapGate } from '../../checks/gate/gate.ts';
import { recordPath, type WorkflowProjectRecord } from '../../checks/gate/record.ts';
import { type BootstrapInputs, bindingPath, lockPath } from '../../checks/gate/seals.ts';
import { bootstrapGateResult } from '../../checks/gate/texts.ts';
import { blockedResult, failedResult, passedResult } from '../../checks/results.ts';
import { redact } from '../../gitlab/redact.ts';
import { sameButLineEnds } from '../install/line-ends.ts';
import { recordTime } from '../install/plan.ts';
import { buildSeal, type SealTexts } from '../seals/build.ts';
import { previousLockDigest, sealChanges } from '../seals/changes.ts';
import { readSealFiles, writeSeal } from '../seals/write.ts';
import type { BootstrapEnv } from '../setup/env.ts';
import {
  readInitialization,
  rewriteRecord,
  sealedInitialization,
  unsealedOf,
} from '../setup/stored-record.ts';
import { type BootstrapReport, BootstrapReporter, Stop } from './report.ts';
import { recordOfPack, settleProjectId } from './settle.ts';

export type BootstrapRequest = {
  dir: string;
  /** Absent: by the project's path on GitLab. */
  projectId?: string;
  /** A human has decided to replace the seals, for this reason. */
  rebootstrap: boolean;
  reason?: string;
  /** Without it everything is read and shown, and nothing written. */
  apply: boolean;
};

/** Writes the two seals of an initialized project. Fails only when the reason and `rebootstrap` do not fit. */
export async function runBootstrap(env: BootstrapEnv, request: BootstrapRequest): Promise<BootstrapReport> {
  // The reason is checked outside the `try`, so a misuse is thrown to the caller and does not end
  // up in a report. Its length is measured before redaction; the report and the project record get
  // the redacted text.
  const reporter = new BootstrapReporter(request.rebootstrap, redact(checkedReason(request)));
  try {
    await bootstrap(env, request, reporter);
  } catch (error) {
    // `Stop` carries nothing, as the reporter has already stored the result and the overall
    // status. Other errors are unexpected and go on to the caller.
    if (!(error instanceof Stop)) throw error;
  }
  return reporter.report;
}

function checkedReason({ rebootstrap, reason = '' }: BootstrapRequest): string {
  // Trimming comes first, so a reason of blanks counts as none, and a line end behind the last
  // word does not break the rule of one line. A text of 500 code points passes, one of 501 does
  // not.
  const text = reason.trim();
  if (!rebootstrap && text !== '') throw new Error('reason은 rebootstrap과 함께만 쓴다');
  if (rebootstrap && text === '') {
    throw new Error('rebootstrap에는 사람이 다시 만들기로 정한 사유 reason이 필요하다');
  }
  if (codePointLength(text) > 500 || /[\r\n]/.test(text)) throw new Error('reason은 한 줄, 500자 이하다');
  return text;
}

async function bootstrap(env: BootstrapEnv, request: BootstrapRequest, reporter: BootstrapReporter) {
  const { dir, apply, rebootstrap } = request;
  const { report } = reporter;
  const record = await recordOfPack(env, dir, reporter);
  const projectId = settleProjectId(request, record, reporter);
  report.projectId = projectId;
  let inputs: BootstrapInputs;
  try {
    inputs = env.inputs();
  } catch (error) {
    const finding = { code: 'inputs_unavailable', message: messageOf(error) };
    return reporter.add(blockedResult('bootstrap-inputs', finding));
  }
  reporter.add(passedResult('bootstrap-inputs'));

  // Both gate checks and the new seal use this one `inputs` object, so they cannot disagree
  // because the inputs were read twice.
  const gate = await bootstrapGate(dir, () => inputs);
  report.stateBefore = gate.state;
  if (gate.state === 'uninitialized-target') {
    reporter.showGate(gate);
    return reporter.add(bootstrapGateResult(gate, 'bootstrap'));
  }
  const { seal, findings } = buildSeal(inputs, projectId);
  if (!seal) return reporter.add(failedResult('bootstrap', ...findings));
  const sealed = gate.project_id ? ` (봉인 project_id ${gate.project_id})` : '';
  const source = `${inputs.releaseVersion} ${inputs.distributionDigest}`;
  reporter.say(`봉인 전 상태: ${gate.state}${sealed} · 이번 project_id ${projectId} · 원본 ${source}`);

  // This branch comes before `rebootstrap`: with neither seal present there is nothing to replace,
  // so the seals are written as new ones and no entry is added to `rebootstraps`. A run without
  // `apply` returns here, with `report.state` still empty.
  if (!gate.binding && !gate.lock) {
    if (!apply) return reporter.say(`두 봉인 파일을 새로 쓴다: ${bindingPath}, ${lockPath}`);
    writeSeals(reporter, () => writeSeal(dir, seal, inputs));
    reporter.add(passedResult('write'));
  } else if (rebootstrap) {
    // False comes back only from a run without `apply` that found differences; the gate would then
    // merely show the old seals again.
    if (!replaceSeals({ env, dir, apply, reporter, inputs, seal })) return;
  } else if (gate.state === 'bootstrap-complete') {
    reporter.say('이미 bootstrap-complete — 두 파일을 그대로 둔다');
    // Another project id does not count as an error here: the sealed one stays in force and the
    // difference is only shown.
    if (gate.project_id !== projectId) {
      reporter.say(
        `  (봉인 project_id ${gate.project_id}, 이번에 정한 값 ${projectId} — 바꾸려면 사람 결정 뒤 rebootstrap)`,
      );
    }
  } else {
    return refuseSeals(reporter, gate);
  }
  // The gate reads the folder again, so the final state describes what is really there. If it does
  // not pass, `add` throws and the initialization record is not marked as sealed.
  const after = await bootstrapGate(dir, () => inputs);
  report.state = after.state;
  reporter.showGate(after);
  reporter.add(bootstrapGateResult(after, 'bootstrap'));
  await recordInitialization(dir, apply, reporter);
}

function writeSeals(reporter: BootstrapReporter, write: () => void): void {
  try {
    write();
  } catch (error) {
    // `add` throws here, so `written` and `wrote` are set only after a write that succeeded.
    reporter.add(failedResult('write', { code: 'write_failed', message: messageOf(error) }));
  }
  reporter.report.written.push(bindingPath, lockPath);
  reporter.report.wrote = true;
}

function refuseSeals(reporter: BootstrapReporter, gate: BootstrapGateReport): void {
  reporter.showGate(gate);
  const message =
    '봉인 파일이 이미 있어 멈춘다(덮어쓰지 않는다). 사람이 다시 만들기로 정하면 rebootstrap과 reason';
  reporter.add(blockedResult('bootstrap', { code: 'seal_exists', message }, ...gate.findings));
}

/**
 * A missing file never matches. Line ends are ignored, so a checkout with CRLF does not count as a
 * change.
 */
const holds = (file: Uint8Array | null, text: string) =>
  file !== null && sameButLineEnds(file, Buffer.from(text));

/** False when the plan ends here. */
function replaceSeals(all: {
  env: BootstrapEnv;
  dir: string;
  apply: boolean;
  reporter: BootstrapReporter;
  inputs: BootstrapInputs;
  seal: SealTexts;
}): boolean {
  const { env, dir, apply, reporter, inputs, seal } = all;
  const { report } = reporter;
  const { binding, lock } = readSealFiles(dir);
  // The changes are stored before the comparison of contents, so the report has them even when
  // nothing is written.
  report.changes = sealChanges(binding, lock, seal);
  if (holds(binding, seal.binding) && holds(lock, seal.lock)) {
    reporter.say('rebootstrap: 지금 파일과 같은 내용이다 — 쓰지 않는다');
    return true;
  }
  reporter.say(`rebootstrap — 사유: ${report.reason}`, `  바뀌는 값 (${report.changes.length}):`);
  for (const { field, before, after } of report.changes) reporter.say(`    ${field}: ${before} → ${after}`);
  // The files differ as texts although no value does, for example in their spacing; with `apply`
  // they are still rewritten.
  if (report.changes.length === 0) reporter.say('    (값은 같고 서식만 다르다)');
  if (!apply) return false;

  reporter.add(passedResult('confirmation'));
  writeSeals(reporter, () => writeSeal(dir, seal, inputs, binding, lock, true));
  // `lock` holds the bytes read before the write, so this is the digest of the replaced seal. When
  // it is empty, the entry leaves `lock_digest_before` out.
  const before = previousLockDigest(lock);
  const entry = {
    at: recordTime(env.now?.() ?? new Date()),
    reason: report.reason,
    project_id: seal.projectId,
    ...(before !== '' && { lock_digest_before: before }),
    lock_digest: seal.lockDigest,
  };
  // The seals are already replaced at this point. If the record cannot be written, the report ends
  // as failed but still lists both seal files as written, and `problem` says which half is done.
  changeRecord(dir, reporter, '봉인은 다시 만들었지만 사유를 기록하지 못했다', record => {
    record.rebootstraps.push(entry);
  });
  reporter.add(passedResult('write'));
  return true;
}

function changeRecord(
  dir: string,
  reporter: BootstrapReporter,
  problem: string,
  change: (record: WorkflowProjectRecord) => void,
): void {
  try {
    rewriteRecord(dir, change);
  } catch (error) {
    const message = `${problem}: ${messageOf(error)}`;
    reporter.add(failedResult('write', { code: 'record_write_failed', path: recordPath, message }));
  }
  const { written } = reporter.report;
  // One run can change the record twice, for the reason and for the initialization; its path is
  // listed once.
  if (!written.includes(recordPath)) written.push(recordPath);
}

/** The run that initialized the project may have been ended before it could write down that it is sealed. */
async function recordInitialization(dir: string, apply: boolean, reporter: BootstrapReporter): Promise<void> {
  const unsealed = unsealedOf(await readInitialization(dir));
  if (!unsealed) return;
  reporter.say('초기화 기록의 상태를 bootstrap-complete로 고친다');
  // The preview line above appears in a trial run too; only the change itself depends on `apply`.
  if (!apply) return;
  changeRecord(dir, reporter, '봉인은 있지만 초기화 기록을 고치지 못했다', record => {
    record.initialization = sealedInitialization(unsealed);
  });
}
