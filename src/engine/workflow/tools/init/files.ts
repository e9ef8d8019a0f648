/*
 * Takes an initialization from plan to disk: the plan is built, shown, put to the user's decision
 * and written. Results go into the reporter of the context, and a null or false return tells the
 * caller to stop. The functions keep no state of their own, so the caller has to run them in that
 * order and hand the plan on itself.
 */
import type { RecordedInitialization } from '../../checks/gate/record.ts';
import { bindingPath, lockPath } from '../../checks/gate/seals.ts';
import { blockedResult, failedResult, passedResult } from '../../checks/results.ts';
import { buildInstallPlan } from '../install/plan.ts';
import type { InstallPlan } from '../install/types.ts';
import { writePlanFiles } from '../install/write.ts';
import type { InitContext } from './context.ts';
import { type InitializationRecord, initIssueTitle } from './record.ts';

/** Null, and the reasons in the report, when something stands against it. */
export async function planFiles(
  { env, request, reporter, connection, agent, view, files, gate }: InitContext,
  noCopy: boolean,
  initialization?: RecordedInitialization,
): Promise<InstallPlan | null> {
  // A single seal, binding or lock, already makes the project count as sealed here. When there is
  // no initialization its key is left out altogether, not passed as undefined.
  const { plan, findings } = await buildInstallPlan({
    dir: request.dir,
    files,
    pack: view.source,
    conn: connection,
    agentId: agent.id,
    now: env.now(),
    git: env.git,
    noCopy,
    unsealed: !gate.binding && !gate.lock,
    ...(initialization && { initialization }),
  });
  if (plan) return plan;
  // An empty path means that the finding concerns no single file, so the key is dropped: { code:
  // 'x', path: '', message: 'm' } becomes { code: 'x', message: 'm' }.
  const reasons = findings.map(({ code, path, message }) => ({
    code,
    message,
    ...(path !== '' && { path }),
  }));
  reporter.add(failedResult('plan', ...reasons));
  return null;
}

/** What the user is asked about; the record only for a project that is not sealed yet. */
export function showPlan(context: InitContext, plan: InstallPlan, record: InitializationRecord | null): void {
  const { reporter, agent, projectId, request, gate } = context;
  const { files } = reporter.report;
  // The pass is recorded here and not in planFiles, because initialize plans a second time and
  // would otherwise put a second passed entry in the report.
  reporter.add(passedResult('plan'));
  files.push(...plan.items.map(({ path, action, note }) => ({ path, action, note })));
  // The seals are appended by hand after the plan's items. With a record they are announced as
  // new, under the project_id of this run; without one they stay, under the id that the gate read.
  for (const path of [bindingPath, lockPath]) {
    files.push(
      record
        ? { path, action: 'create', note: `봉인(BOOTSTRAP.md) — project_id ${projectId}` }
        : {
            path,
            action: 'same',
            note: `이미 bootstrap-complete — 그대로 둔다(project_id ${gate.project_id})`,
          },
    );
  }
  const registered = plan.agentAdded ? '목록에 새로 등록' : '이미 이 사용자로 등록됨';
  reporter.say(`에이전트 ID: ${agent.id} (${agent.source}) — ${registered}`);
  if (record) {
    const { target, template } = record;
    // Only undefined means that the id came from the GitLab path. initialize applies the same test
    // for project_id_from, so the two have to agree.
    const source = request.projectId === undefined ? 'gitlab-project-path' : '--project-id';
    reporter.say(
      '초기화(PROJECT-INITIALIZATION.md):',
      `  모드: ${record.mode}`,
      `  대상: ${target.repository_identity} · 되돌릴 리비전 ${target.initial_revision}`,
      `  템플릿: ${template.template_id} @ ${template.revision}`,
      `  project_id: ${projectId} (${source})`,
      `  초기화 Issue: 파일보다 먼저 만든다 — ${initIssueTitle(target.repository_identity)}`,
    );
  }
  // Reads the report's list, not the plan's, so the two seals pushed above are printed too. Six
  // columns fit 'create' exactly, and 'same' gets two blanks.
  for (const { path, action, note } of files) {
    reporter.say(`  ${action.padEnd(6)} ${path}${note === '' ? '' : ` — ${note}`}`);
  }
}

/** The last steps before anything is written; false when the run ends here. */
export function mayWrite({ request, reporter }: InitContext): boolean {
  // A preview adds no result, so it leaves the report's status as the earlier steps made it.
  if (!request.apply) {
    reporter.say('미리보기만 했다: 아무것도 쓰지 않았다');
    return false;
  }
  // add returns whether the result passed, so the same call records the answer and gives it: true
  // here, false for the blocked result below.
  if (request.confirm) return reporter.add(passedResult('confirm'));
  const message = '사람이 미리보기를 확인하지 않았다. 확인한 뒤 confirm:true로 다시 실행한다';
  return reporter.add(blockedResult('confirm', { code: 'not_confirmed', message }));
}

/** False when a file refused; what was written stays. */
export function writeFiles({ reporter }: InitContext, plan: InstallPlan): boolean {
  const { written, error } = writePlanFiles(plan);
  // Listed before the error is looked at, so that a write that broke off halfway still shows which
  // files it left behind.
  reporter.report.written.push(...written);
  return reporter.add(
    error === null ? passedResult('write') : failedResult('write', { code: 'write_failed', message: error }),
  );
}
