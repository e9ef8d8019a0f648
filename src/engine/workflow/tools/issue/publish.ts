/*
 * Writes a finished plan to GitLab and marks the Issue as validated only after reading it back.
 * The content goes first, without the validation label; a matching readback allows the label, and
 * a second readback confirms it. The report is shared by all steps and collects a result after
 * each one, while a mismatch throws Stopped and so skips the steps that follow. The report's wrote
 * flag is raised before each request, since a request that fails may still have taken effect.
 */
import type { IssueCommandReport } from '../../checks/compose/notes.ts';
import { checkResult, failedResult, passedResult } from '../../checks/results.ts';
import type { IssueRecord } from '../../gitlab/records.ts';
import { addResults } from '../results.ts';
import { validationLabel } from './checks.ts';
import type { IssueToolClient } from './client.ts';
import type { IssuePublishPlan } from './publish-plan.ts';
import { issueReadbackChecks } from './readback.ts';
import { type SeenIssue, seenIssue } from './shown-previews.ts';
import { carryOut, outcomeUnknown, requireUnchanged, Stopped, unread } from './writing.ts';

type Client = Pick<IssueToolClient, 'read' | 'create' | 'update'>;

const platformWrite = 'platform-write';

/**
 * Carries out a plan: writes, reads back, and only then calls the Issue validated. `shown` is the Issue as the user
 * saw it, where that is known.
 */
export async function publishIssue(
  client: Client,
  plan: IssuePublishPlan,
  report: IssueCommandReport,
  shown: SeenIssue | null = null,
): Promise<IssueCommandReport> {
  return carryOut(report, () => write(client, plan, report, shown));
}

async function write(
  client: Client,
  plan: IssuePublishPlan,
  report: IssueCommandReport,
  shown: SeenIssue | null,
): Promise<void> {
  const { current, titleChanged, bodyChanged, labelsBefore } = plan;
  // All of this has to hold before the write is skipped. Unchanged content without the label goes
  // on, so that it can be read back and labelled.
  if (current && !titleChanged && !bodyChanged && labelsBefore.includes(validationLabel)) {
    const message = '제목·본문이 같고 validation:passed가 이미 있어 쓰지 않았다';
    addResults(report, checkResult(platformWrite, 'passed', [{ code: 'no_change', message }]));
    return;
  }
  // The edit is tested against two states: the Issue as the user saw it, if known, and as this
  // plan read it.
  if (current) await edit(client, plan, report, [shown, seenIssue(current)]);
  else await create(client, plan, report);
  addResults(report, passedResult(platformWrite));
  await readBack(client, plan, report, 'readback');

  // Needed here as well, because edit can return without having written anything.
  report.wrote = true;
  await client
    .update(plan.iid, { addLabels: [validationLabel] })
    .catch(outcomeUnknown('validation-label', 'validation:passed를 붙이지 못했다: '));
  addResults(report, passedResult('validation-label'));
  await readBack(client, plan, report, 'readback-label');
}

async function create(client: Client, plan: IssuePublishPlan, report: IssueCommandReport): Promise<void> {
  report.wrote = true;
  // Only the owner label is sent, as nothing has been read back yet that could justify the
  // validation label.
  const { iid } = await client
    .create(plan.title, plan.body, [plan.owner])
    .catch(outcomeUnknown(platformWrite, '만들기가 실패했다. 만들어졌는지 GitLab에서 확인한다: '));
  // Another Issue may have been made since the plan. If the plan says 42 and GitLab answers 43,
  // the contract in the body names the wrong Issue, so the report takes the real number and the
  // run stops before labelling.
  if (iid === plan.iid) return;
  report.issue = iid;
  const message =
    `#${iid}가 만들어졌는데 계약은 #${plan.iid}다 — 새로 만들지 말고 issue_id가 "#${iid}"인 다음 revision의 ` +
    `계약으로 issue: ${iid}를 고친다`;
  throw new Stopped(failedResult(platformWrite, { code: 'created_issue_number_mismatch', message }));
}

async function edit(
  client: Client,
  { iid, title, body, titleChanged, bodyChanged, labelsBefore }: IssuePublishPlan,
  report: IssueCommandReport,
  seen: (SeenIssue | null)[],
): Promise<void> {
  // Has to come before the update, so that a refusal leaves the Issue as it was.
  await requireUnchanged(client, iid, seen, report, '쓰지 않았다');
  const wasValidated = labelsBefore.includes(validationLabel);
  // With only the label missing there is nothing to change here; the caller still reads back and
  // adds it.
  if (!titleChanged && !bodyChanged && !wasValidated) return;
  report.wrote = true;
  // The old label is removed in the same update that changes the content, so new text does not
  // stand under an earlier validation. A false flag spreads to nothing, which keeps unchanged
  // fields out of the request.
  await client
    .update(iid, {
      ...(titleChanged && { title }),
      ...(bodyChanged && { body }),
      ...(wasValidated && { removeLabels: [validationLabel] }),
    })
    .catch(outcomeUnknown(platformWrite, '고치기가 실패했다. 바뀌었는지 GitLab에서 확인한다: '));
}

async function readBack(
  client: Client,
  plan: IssuePublishPlan,
  report: IssueCommandReport,
  validator: 'readback' | 'readback-label',
): Promise<void> {
  const issue: IssueRecord = await client.read(plan.iid).catch(unread(validator));
  const findings = issueReadbackChecks(plan, issue, validator === 'readback-label');
  // After a failed first readback the Issue is left without the validation label.
  if (findings.length > 0) throw new Stopped(failedResult(validator, ...findings));
  addResults(report, passedResult(validator));
}
