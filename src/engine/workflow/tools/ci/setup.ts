/*
 * Plans the CI job file and its include entry in .gitlab-ci.yml, and writes both when asked to
 * apply. One report passes through a fixed order: sealed project, symbolic links, reading, plan
 * with preview, undo record, writes, reading back. What was read at the start feeds the plan, the
 * undo record and the replacement, so the later steps speak of the same state. A plan that cannot
 * be carried out ends the run before anything is written, and without apply the run stops after
 * the preview.
 */
import { lstatSync, readFileSync, statSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { messageOf } from '../../../../shared/errors.ts';
import { blockedResult, failedResult, passedResult } from '../../checks/results.ts';
import { exclusiveCreate, removeLeftTemporaries, replaceIfUnchanged } from '../install/write.ts';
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
import { undoFolder, writeUndoRecord } from '../undo-record.ts';
import { type CiIncludePlan, includePlanText, planCiInclude } from './include.ts';
import {
  type CiJobState,
  ciJobState,
  ciJobStateTexts,
  ciJobTemplate,
  jobPath,
  jobStage,
  tokenAdvice,
} from './job.ts';
import { lacksRulesText, lacksWorkflowRules, workflowRules } from './rules.ts';
import { lacksJobStage } from './stages.ts';

const ciPath = '.gitlab-ci.yml';

export type CiSetupReport = StepReport & {
  /** Both are empty until they are planned. */
  job: CiJobState | '';
  include: CiIncludePlan['action'] | '';
  /** Paths in the repository. */
  written: string[];
  /** Where it stands how things were; empty when nothing changed. */
  undo: string;
};

/** Puts the job that validates Issues into the project's pipelines. Files only: nothing is committed. */
export function runSetupCi(
  { inputs }: Pick<SetupEnv, 'inputs'>,
  { dir, apply }: { dir: string; apply: boolean },
): Promise<CiSetupReport> {
  const started: CiSetupReport = { ...newStepReport(), job: '', include: '', written: [], undo: '' };
  return runSteps(started, async report => {
    await requireSealedProject(report, dir, inputs);
    // The undo folder is checked as well, because the undo record is written there before the two
    // files.
    for (const path of [jobPath, ciPath, undoFolder]) {
      const link = symlinkInPath(dir, path);
      if (link) blockPlan('symlink_in_path', `${link}가 심볼릭 링크라 쓰지 않는다`);
    }
    // Gives each file its own code, so that the report tells which of the two could not be read.
    const unreadable = (code: string) => (error: unknown) =>
      blockedResult('ci-plan', { code, message: messageOf(error) });
    const jobFile = await step(() => readTextFile(join(dir, jobPath)), unreadable('job_unreadable'));
    const ciFile = await step(() => readTextFile(join(dir, ciPath)), unreadable('ci_unreadable'));
    const job = ciJobState(jobFile.text);
    const include = planCiInclude(ciFile.text);
    report.job = job;
    report.include = include.action;
    report.preview +=
      `CI 계획:\n  ${jobPath.padEnd(22)} ${ciJobStateTexts[job]}\n` +
      `  ${ciPath.padEnd(22)} ${includePlanText(include)}\n`;
    // A null text means there is no file yet, so the notice is only for one that exists. It does
    // not end the run.
    if (ciFile.text !== null && lacksWorkflowRules(ciFile.text)) {
      // The pattern also matches the empty place after the last line break, and trimEnd takes that
      // indent off again.
      report.preview += `  주의: ${lacksRulesText}. 사람이 더한다:\n${workflowRules.replace(/^/gm, '    ').trimEnd()}\n`;
    }
    report.preview += `  사람이 할 일: ${tokenAdvice}\n`;
    // The preview is filled by now, so a run that ends here still shows the plan.
    if (include.action === 'manual') {
      endAction(failedResult('ci-plan', { code: 'include_manual', message: include.detail }));
    }
    // A job that somebody has changed may stand in another stage.
    if (job !== 'differs' && lacksJobStage(ciFile.text ?? '')) {
      const message =
        `${ciPath}의 stages에 ${jobStage}가 없어, 이 job이 있으면 GitLab이 pipeline을 만들지 않는다 — ` +
        `사람이 stages에 \`${jobStage}\`를 더한 뒤 다시 실행한다`;
      endAction(failedResult('ci-plan', { code: 'stage_missing', message }));
    }
    report.results.push(passedResult('ci-plan'));
    // Reached with a job that exists or differs: an edited job file is left alone. Nothing is left
    // to confirm, so the confirmation passes even without apply.
    if (job !== 'create' && include.action === 'present') {
      report.preview += '쓸 것이 없다 — 아무것도 쓰지 않는다\n';
      report.results.push(passedResult('confirmation'));
      return;
    }
    if (!apply) return;

    report.results.push(passedResult('confirmation'));
    const changesCiFile = ciFile.text !== null && include.content !== null;
    if (job === 'create' || changesCiFile) {
      // A bare path says that there is nothing to restore for that file. "created" marks a job
      // file that was not there, "previous" holds the old text of a CI file about to change.
      const before = {
        job_file: { path: jobPath, ...(job === 'create' && { created: true }) },
        ci_file: { path: ciPath, ...(changesCiFile && { previous: ciFile.text }) },
      };
      // Comes before the first write: when the record fails, both files are still untouched.
      report.undo = await step(
        () => writeUndoRecord(dir, 'setup-ci-undo', before),
        error =>
          failedResult('files-write', {
            code: 'undo_not_recorded',
            message: `되돌리기 기록을 남기지 못해 쓰지 않았다: ${messageOf(error)}`,
          }),
      );
    }
    // Each path is added right after its write, so when the second write fails the report still
    // names the first.
    await step(
      () => {
        for (const path of [jobPath, ciPath]) removeLeftTemporaries(dirname(join(dir, path)));
        if (job === 'create') {
          exclusiveCreate(join(dir, jobPath), Buffer.from(ciJobTemplate), 0o644);
          report.written.push(jobPath);
        }
        if (include.content !== null) {
          // Mode 0 comes from a missing file and becomes 0o644; an existing file keeps its own
          // permissions.
          const mode = ciFile.mode || 0o644;
          replaceIfUnchanged(join(dir, ciPath), ciFile.bytes, Buffer.from(include.content), mode);
          report.written.push(ciPath);
        }
      },
      error => failedResult('files-write', { code: 'write_failed', message: messageOf(error) }),
    );
    report.results.push(passedResult('files-write'));
    // A job file that was not created is compared with the text read at the start, so an edited
    // one passes too.
    requirePassed(report, readBack(dir, job === 'create' ? ciJobTemplate : jobFile.text));
  });
}

const blockPlan = (code: string, message: string) => endAction(blockedResult('ci-plan', { code, message }));

/** The first part of the path that is a link: what is written through it lands elsewhere. */
function symlinkInPath(dir: string, path: string): string | null {
  // Goes from the outside in: for .gitlab/ci/workflow.yml it looks at .gitlab, then .gitlab/ci,
  // then the file. lstat does not follow a link in the last part, but would follow one further up,
  // so the parents come first.
  const parts = path.split('/');
  for (const at of parts.keys()) {
    const prefix = parts.slice(0, at + 1).join('/');
    const entry = lstatSync(join(dir, prefix), { throwIfNoEntry: false });
    // Below a folder that does not exist there can be no link either.
    if (!entry) return null;
    if (entry.isSymbolicLink()) return prefix;
    // In a linked work tree .git is a file.
    if (!entry.isDirectory()) return null;
  }
  return null;
}

/**
 * A missing file is null, null and 0, which differs from an empty file with its text of ''.
 */
type TextFile = { text: string | null; bytes: Uint8Array | null; mode: number };

/** Fails for a file that is no UTF-8: writing it back would change what was not to be touched. */
function readTextFile(file: string): TextFile {
  const entry = statSync(file, { throwIfNoEntry: false });
  if (!entry) return { text: null, bytes: null, mode: 0 };
  // A pipe or a device may never end.
  if (!entry.isFile()) throw new Error('파일이 아니다');
  const bytes = readFileSync(file);
  // "fatal" makes wrong bytes throw instead of turning into replacement characters. "ignoreBOM"
  // keeps a byte order mark in the text, so it is not lost when the text is written back.
  const text = new TextDecoder('utf-8', { fatal: true, ignoreBOM: true }).decode(bytes);
  return { text, bytes, mode: entry.mode & 0o777 };
}

/**
 * Reads both files from disk again. One that cannot be read counts as missing here, because the
 * catch gives null as well.
 */
function readBack(dir: string, wantedJob: string | null) {
  const failed = (code: string, message: string) =>
    failedResult('files-readback', { code, message: `다시 읽었더니 ${message}` });
  const [job, ci] = [jobPath, ciPath].map(path => {
    try {
      return readTextFile(join(dir, path)).text;
    } catch {
      return null;
    }
  }) as [string | null, string | null];
  if (job === null) return failed('job_readback_missing', '잡 파일이 없다');
  // Line ends are evened out on both sides, so a file with CRLF equals the template with LF.
  if (job.replaceAll('\r\n', '\n') !== wantedJob?.replaceAll('\r\n', '\n')) {
    return failed('job_readback_mismatch', '잡 파일이 계획한 내용과 다르다');
  }
  // Planning again on the written file must find the entry present.
  if (planCiInclude(ci).action !== 'present') {
    return failed('include_readback_missing', `${ciPath}에 ${jobPath} 항목이 없다`);
  }
  return passedResult('files-readback');
}
