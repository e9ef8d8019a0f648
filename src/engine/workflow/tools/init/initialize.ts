/*
 * Carries out an approved initialization: it fills and posts the Issue, writes the files,
 * validates, seals, and comments the result. A single record object is changed along the way, and
 * its state tells the final comment how far the run came. An Issue that cannot be created or read
 * back ends the run before a file is written. Failures after that are put in the report and the
 * comment is still attempted.
 */
import { messageOf } from '../../../../shared/errors.ts';
import { bootstrapGate } from '../../checks/gate/gate.ts';
import { type RecordedInitialization, recordPath } from '../../checks/gate/record.ts';
import { bindingPath, lockPath } from '../../checks/gate/seals.ts';
import { blockedResult, failedResult } from '../../checks/results.ts';
import { recordTime } from '../install/plan.ts';
import { writeSeal } from '../seals/write.ts';
import { initDocuments } from '../setup/env.ts';
import { rewriteRecord } from '../setup/stored-record.ts';
import type { InitContext } from './context.ts';
import { planFiles, writeFiles } from './files.ts';
import { createInitIssue, fillInitIssueTemplate, postInitComment } from './issue.ts';
import { authorizationText, type InitializationRecord, initIssueTitle, sealedState } from './record.ts';
import { preBootstrapValidation } from './validate-record.ts';

/** After the user's yes: the Issue first, then the files, the seal, and the result as a comment on the Issue. */
export async function initialize(context: InitContext, record: InitializationRecord): Promise<void> {
  const { env, reporter, connection, view } = context;
  // Taken once, so that the authorization text and approved_at below name the same moment.
  const confirmed = env.now();
  record.authorization = authorizationText('--yes', connection.user, confirmed);
  let body: string;
  try {
    // Filled before the Issue is touched: a template with a place that nothing fills ends the run
    // with nothing posted.
    const template = Buffer.from(view.docs.get(initDocuments.issueTemplate)!).toString('utf8');
    body = fillInitIssueTemplate(template, record);
  } catch (error) {
    const finding = { code: 'template_unfilled', message: messageOf(error) };
    reporter.add(blockedResult('initialization-issue', finding));
    return;
  }
  const { number, reused, result } = await createInitIssue(
    env.issues,
    initIssueTitle(connection.project),
    body,
  );
  // Noted before the result is judged, because an Issue can exist although its update or the
  // reading back failed. The number is 0 when there is none.
  if (number > 0) reporter.report.issue = number;
  if (!reporter.add(result)) return;
  reporter.say(
    reused
      ? `앞서 만들어 열려 있는 초기화 Issue를 이어서 쓴다: #${number}`
      : `초기화 Issue를 만들었다: #${number}`,
  );
  await writeProject(context, record, number, confirmed);
  await commentResult(context, number, record);
}

/** Files, checks and seal; ends at the first step that fails, with the record's state saying which. */
async function writeProject(
  context: InitContext,
  record: InitializationRecord,
  issue: number,
  confirmed: Date,
): Promise<void> {
  const { request, reporter, connection, view, projectId, seal } = context;
  const { dir } = request;
  // Changes the record in memory first and the stored copy second. If the rewrite fails, the
  // comment on the Issue still gets the right state, and the failure becomes a result instead of
  // an exception. Storing a clone keeps later changes of the record out of the stored one.
  const keep = (changes: Partial<InitializationRecord>) => {
    Object.assign(record, changes);
    try {
      rewriteRecord(dir, ({ initialization }) => {
        if (initialization) initialization.record = structuredClone(record);
      });
    } catch (error) {
      const finding = { code: 'write_failed', path: recordPath, message: messageOf(error) };
      reporter.add(failedResult('write', finding));
    }
  };

  // Set before the snapshot below, which goes into the plan; taken earlier, it would still say
  // planned.
  record.state = 'materialized';
  const initialization: RecordedInitialization = {
    record: structuredClone(record),
    issue,
    approved_by: connection.user,
    approved_at: recordTime(confirmed),
    approval: '--yes',
    project_id: projectId,
    project_id_from: request.projectId === undefined ? 'gitlab-project-path' : '--project-id',
    from: 'init',
  };
  // Planned anew instead of reusing the plan that was shown, because that one was built without
  // the initialization.
  const plan = await planFiles(context, record.mode === 'template-derived-project', initialization);
  if (!plan || !writeFiles(context, plan)) return;

  // Has to run before the seal, while the record still has bootstrap as not-run. On failure the
  // files stay, but the project remains unsealed.
  if (!reporter.add(await preBootstrapValidation('pre-bootstrap', view.schema, record, dir))) {
    keep({ state: 'validation_failed' });
    reporter.say('사전 검증이 passed가 아니어서 봉인하지 않았다');
    return;
  }
  try {
    writeSeal(dir, seal, view.inputs);
  } catch (error) {
    const finding = { code: 'write_failed', path: bindingPath, message: messageOf(error) };
    reporter.add(failedResult('write', finding));
    keep({ state: 'failed' });
    return;
  }
  // Reached only when writeSeal did not throw, so the report does not claim seals after a failed
  // write.
  reporter.report.written.push(bindingPath, lockPath);
  if (!reporter.addGate(await bootstrapGate(dir, () => view.inputs))) {
    keep({ state: 'failed' });
    return;
  }
  // Bootstrap and state change in one step, because the validation refuses a record that has one
  // without the other. The clone keeps the shared sealedState constant from becoming part of the
  // record.
  keep(structuredClone(sealedState));
  reporter.add(await preBootstrapValidation('read-back', view.schema, record, dir));
  reporter.say(
    '초기화 끝(bootstrap-complete) — STOP: 운영 자격(Operational Qualification)·릴리스·배포는 별도 작업이다. 초기화 Issue는 사람이 닫는다',
  );
}

/** Whoever closes the Issue reads there how it went. */
export async function commentResult(
  { env, request, reporter, view }: InitContext,
  issue: number,
  record: InitializationRecord,
): Promise<void> {
  // Read afresh, since this also runs for a project that was sealed earlier. The table holds the
  // results so far; a failure to post the comment can appear only in the report.
  const gate = await bootstrapGate(request.dir, () => view.inputs);
  try {
    await env.issues.note(issue, postInitComment(record, gate, reporter.report.results));
  } catch (error) {
    const message = `#${issue}에 결과 댓글을 남기지 못했다(${messageOf(error)}) — 사람이 결과를 직접 남긴다`;
    reporter.add(failedResult('initialization-issue', { code: 'issue_comment_failed', message }));
  }
}
