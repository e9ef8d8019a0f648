/*
 * Runs the whole command: it settles the context, then either completes a sealed project or
 * initializes an unsealed one. Both branches plan, show the plan and pass mayWrite before writing,
 * and both leave their outcome in one reporter whose report is returned. An early return inside a
 * branch therefore loses nothing that was reported. Without a context the report goes back as
 * settle left it.
 */
import { bootstrapGate } from '../../checks/gate/gate.ts';
import { blockedResult, passedResult } from '../../checks/results.ts';
import { planHasWrites } from '../install/write.ts';
import type { InitEnv } from '../setup/env.ts';
import {
  initializationMode,
  readInitialization,
  sealedInitialization,
  unsealedOf,
} from '../setup/stored-record.ts';
import { type InitContext, type InitRequest, nothingWritten, settle } from './context.ts';
import { addedBefore } from './earlier-run.ts';
import { mayWrite, planFiles, showPlan, writeFiles } from './files.ts';
import { commentResult, initialize } from './initialize.ts';
import { lacksResult } from './issue.ts';
import { initIdentity, initMode } from './mode.ts';
import {
  buildInitializationRecord,
  type InitializationRecord,
  initSelection,
  templateBinding,
} from './record.ts';
import { type InitReport, InitReporter } from './report.ts';
import { forbiddenInTree } from './target-tree.ts';

/**
 * Makes the top folder of a clone a workflow project, as the pack's PROJECT-INITIALIZATION.md says, or brings the
 * pack's files and the agent to one that is sealed already. Every failure that can be expected is in the report.
 */
export async function runInit(env: InitEnv, request: InitRequest): Promise<InitReport> {
  const reporter = new InitReporter();
  const context = await settle(env, request, reporter);
  if (!context) return reporter.report;
  const { gate } = context;
  // One seal is enough to take this branch, so a project with half a seal is not initialized
  // again.
  if (gate.binding || gate.lock) await completeProject(context);
  else await initializeProject(context);
  return reporter.report;
}

/** The project is sealed: it gets what it lacks of the pack's files, and the agent. */
async function completeProject(context: InitContext): Promise<void> {
  const { env, request, reporter, view } = context;
  const stored = await readInitialization(request.dir);
  // The run that sealed it was ended before it could say so.
  const unsealed = unsealedOf(stored);
  // Keeps to the mode of the first initialization, so a project made from the template is planned
  // without copying here too.
  const noCopy = initializationMode(stored) === 'template-derived-project';
  // Where the stored record never learned of the seal, the plan carries a sealed version of it;
  // otherwise no initialization is passed on.
  const plan = await planFiles(context, noCopy, unsealed ? sealedInitialization(unsealed) : undefined);
  if (!plan) return;
  showPlan(context, plan, null);
  const issue = stored?.issue ?? 0;
  // GitLab is asked only if the stored record does not already show that the earlier run broke
  // off. Issue 0 means that none is known, and then there is nothing to tell.
  const isUntold = issue > 0 && (unsealed !== null || (await lacksResult(env.issues, issue)));
  if (isUntold) reporter.say(`  초기화 Issue #${issue}에 결과 댓글이 없다 — 남긴다`);
  // A missing comment counts as a change: with no file to write but an untold Issue, the run still
  // needs apply and confirm before it goes on.
  if (!planHasWrites(plan) && !isUntold) {
    reporter.add(passedResult('write'));
    reporter.say('바꿀 것이 없다: 아무것도 쓰지 않았다');
  } else if (!mayWrite(context) || !writeFiles(context, plan)) return;
  // Also reached when nothing had to be written, so the report shows the gate then as well; a
  // preview with pending changes ends before it.
  reporter.addGate(await bootstrapGate(request.dir, () => view.inputs));
  // Taken from the plan and not from the stored record, which may still lack the sealed state that
  // the comment has to name.
  const { initialization } = plan.record;
  if (isUntold && initialization) {
    await commentResult(context, issue, initialization.record as InitializationRecord);
  }
}

async function initializeProject(context: InitContext): Promise<void> {
  const { env, request, reporter, connection, view, gate } = context;
  const { dir } = request;
  // Comes first because the record names this commit as the way back. Files that addedBefore
  // recognises as an earlier run's do not count as changes.
  const { head, result: identity } = await initIdentity(env.git, dir, addedBefore(dir, env, view));
  if (!reporter.add(identity)) return;
  const { mode, result: modeResult } = await initMode(dir, gate.state, view, env.git);
  // The null test also narrows the type, which the blocked result alone does not do for the
  // compiler.
  if (!reporter.add(modeResult) || mode === null) {
    reporter.showGate(gate);
    reporter.say(nothingWritten);
    return;
  }
  // The authorization stays empty because nobody has agreed yet; initialize fills it in after
  // confirmation.
  const record = buildInitializationRecord({
    mode,
    target: { repository_identity: connection.project, initial_revision: head },
    template: templateBinding(view.inputs),
    selection: initSelection(view.inputs),
    authorization: '',
  });
  Object.assign(reporter.report, { mode, rollbackRevision: head });

  const noCopy = mode === 'template-derived-project';
  const plan = await planFiles(context, noCopy);
  if (!plan) return;
  // Shown before conflicts are judged, so that a blocked run still lets the user see the plan.
  showPlan(context, plan, record);
  // When copying, a skipped item is a file of the project that stands in the pack's way. In a
  // project made from the template skipped items are not held against it.
  const conflicts = noCopy ? [] : plan.items.filter(({ action }) => action === 'skip');
  const findings = conflicts.map(({ path }) => ({
    code: 'target_conflict',
    path,
    message:
      '이 저장소의 파일이 팩과 달라 copy-into-existing-target을 진행할 수 없다 — 사람이 정리한 뒤 다시 실행한다(덮어쓰지 않는다)',
  }));
  // Added to the conflicts instead of ending the run by itself, so one blocked result names
  // everything to clear up: two conflicts and a forbidden name make three findings.
  const forbidden = await forbiddenInTree(dir);
  if (forbidden !== null) {
    const message = '템플릿 저장소에만 있는 이름이다 — 사람이 옮기거나 git에서 뺀 뒤 다시 실행한다';
    findings.push({ code: forbidden, path: '', message });
  }
  if (findings.length > 0) {
    reporter.add(blockedResult('mode', ...findings));
    reporter.say(nothingWritten);
    return;
  }
  // Reached with no findings left; a preview or a missing confirmation ends here, before the Issue
  // is created.
  if (mayWrite(context)) await initialize(context, record);
}
