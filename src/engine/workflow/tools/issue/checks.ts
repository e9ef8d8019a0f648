/*
 * Builds the reports and check results that the Issue commands share. A report starts as not run
 * and is filled in place through `addResults`. The checks judge only the values they are given and
 * return a result, so the caller decides when it enters a report. Ownership compares labels,
 * contract and session, while the lifecycle and revision checks turn violation codes into findings
 * with messages.
 */
import type { IssueCommandReport } from '../../checks/compose/notes.ts';
import { pyText } from '../../checks/json/python.ts';
import { JsonObject } from '../../checks/json/value.ts';
import { violationMessage } from '../../checks/lifecycle/messages.ts';
import type { LifecycleVerdict } from '../../checks/lifecycle/records.ts';
import {
  blockedResult,
  type CheckFinding,
  type CheckResult,
  checkResult,
  failedResult,
  passedResult,
} from '../../checks/results.ts';
import { agentLabel } from '../../gitlab/references.ts';
import { addResults } from '../results.ts';

export const validationLabel = 'validation:passed';
export const isOwnerLabel = (label: string): boolean => label.startsWith('agent::');

export const newReport = (mode: IssueCommandReport['mode'], issue: number): IssueCommandReport => ({
  mode,
  issue,
  status: 'not_run',
  wrote: false,
  results: [],
});

/** The report of a command in a folder whose settings name no agent. */
export const withoutAgent = (mode: 'create' | 'edit' | 'close', issue: number): IssueCommandReport => {
  const report = newReport(mode, issue);
  const message =
    '에이전트 ID가 없다 — /workflow init을 실행한다. 이미 등록한 ID가 있으면 그것을 쓰고, 없으면 새 ID를 제안한다';
  addResults(
    report,
    blockedResult(mode === 'close' ? 'close' : 'publish', { code: 'session_agent_missing', message }),
  );
  return report;
};

/** A text of the contract's `workflow`; empty when it is none. */
export const workflowText = (contract: JsonObject, key: 'state' | 'owner'): string => {
  // A missing `workflow`, or a value that is no text, gives an empty string. As an owner that
  // equals no `agent::` label, so the ownership check refuses it.
  const workflow = contract.value('workflow');
  const value = workflow instanceof JsonObject ? workflow.value(key) : null;
  return typeof value === 'string' ? value : '';
};

/** The Issue, its contract and this session must all name the same agent. */
export const checkIssueOwnership = (
  labels: readonly string[],
  owner: string,
  agentId: string,
): CheckResult => {
  const refuse = (code: string, message: string) => blockedResult('ownership', { code, message });
  const owners = labels.filter(isOwnerLabel);
  const [label] = owners;
  // Two owner labels are refused even when one of them is this session's; with no such label the
  // message counts 0.
  if (label === undefined || owners.length > 1) {
    const message = `Issue의 agent:: 라벨이 ${owners.length}개다(정확히 하나여야 한다)`;
    return refuse('exactly_one_agent_owner_required', message);
  }
  if (label !== owner) {
    const message = `Issue의 owner 라벨 ${label}가 계약 owner ${owner}와 다르다`;
    return refuse('candidate_owner_label_mismatch', message);
  }
  // Label and contract owner are known to agree by now, so comparing the label alone covers both.
  const session = agentLabel(agentId);
  if (label === session) return passedResult('ownership');
  return refuse('issue_owner_session_mismatch', `Issue의 owner ${label}가 이 세션 ${session}가 아니다`);
};

const violationFinding = (code: string): CheckFinding => ({ code, message: violationMessage(code) });

export const lifecycleCheck = (
  validator: string,
  { status, violations, record }: LifecycleVerdict,
): CheckResult => {
  // A verdict that did not pass keeps its own status, with one finding for each violation code.
  if (status !== 'passed') return checkResult(validator, status, violations.map(violationFinding));
  // A passed verdict can still end as blocked: one that carries a record calls for an audit
  // comment, which the message below says this app does not write. Only a pass without a record
  // goes through.
  if (!record) return passedResult(validator);
  const change = `${pyText(record.priorState)} → ${pyText(record.newState)}`;
  const message =
    `이 변경(${change})은 감사 기록 댓글과 함께 게시해야 하는데 이 앱은 그 기록을 쓰지 않는다 — workflow.state는 ` +
    '그대로 두고, 무엇을 기다리는지 댓글(mode:note)로 남긴다';
  return blockedResult(validator, { code: 'audit_record_not_in_build', message });
};

export const revisionCheck = (codes: readonly string[]): CheckResult =>
  codes.length === 0
    ? passedResult('issue-revision')
    : failedResult('issue-revision', ...codes.map(violationFinding));
