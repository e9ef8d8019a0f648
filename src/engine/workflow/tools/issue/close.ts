/*
 * Closes an Issue in two stages: a plan that only reads, then a run that writes. Planning checks
 * the comment, the Issue's state, its contract, its owner and the lifecycle rules, and yields a
 * plan only if the report passes. The preview shows that plan to the user. The run compares the
 * Issue again, leaves the optional comment, closes, and reads back; a step that goes wrong throws,
 * so later steps do not happen.
 */
import { checkNoteText, type IssueCommandReport, writeCheckedNote } from '../../checks/compose/notes.ts';
import { ContractError, contractFromBody } from '../../checks/contract/extract.ts';
import { pyText } from '../../checks/json/python.ts';
import type { JsonObject } from '../../checks/json/value.ts';
import { evaluateIssueEvent } from '../../checks/lifecycle/events.ts';
import { violationMessage } from '../../checks/lifecycle/messages.ts';
import {
  blockedResult,
  type CheckResult,
  checkResult,
  failedResult,
  passedResult,
} from '../../checks/results.ts';
import type { IssueRecord } from '../../gitlab/records.ts';
import { issueBodyDigest } from '../body-digest.ts';
import { addResults, glabFailureResult } from '../results.ts';
import { checkIssueOwnership, lifecycleCheck, newReport, workflowText } from './checks.ts';
import type { IssueToolClient } from './client.ts';
import { type SeenIssue, seenIssue } from './shown-previews.ts';
import { carryOut, outcomeUnknown, requireUnchanged, Stopped, unread } from './writing.ts';

export type IssueClosePlan = {
  iid: number;
  /** The Issue as it stood when the plan was made. */
  current: IssueRecord;
  /** The contract's `workflow.state`; empty when it is no text. */
  state: string;
  /** A comment that is left before; may be empty. */
  note: string;
};

/** Whether the Issue may be closed; nothing is written. Without a plan the report says why. */
export async function planIssueClose(
  client: Pick<IssueToolClient, 'read'>,
  iid: number,
  agentId: string,
  actor: string,
  note: string,
): Promise<{ plan: IssueClosePlan | null; report: IssueCommandReport }> {
  const report = newReport('close', iid);
  const ended = (...results: CheckResult[]) => {
    addResults(report, ...results);
    return { plan: null, report };
  };
  // An empty note means closing without a comment. A note that fails its check is refused before
  // GitLab is asked.
  const refused = note === '' ? null : checkNoteText(note);
  if (refused) return ended(refused);

  let current: IssueRecord;
  try {
    current = await client.read(iid);
  } catch (error) {
    return ended(glabFailureResult('platform-read', error));
  }
  if (current.state === 'closed') {
    const message = `#${iid}는 이미 닫혀 있다. 아무것도 쓰지 않는다`;
    // The result is `passed` although there is no plan, so a caller must look at `plan`, not at
    // the status, to know whether there is something to close.
    return ended(checkResult('platform-read', 'passed', [{ code: 'already_closed', message }]));
  }
  addResults(report, passedResult('platform-read'));

  let contract: JsonObject;
  try {
    contract = contractFromBody(current.body);
  } catch (error) {
    // Only a contract that cannot be taken from the body becomes a blocked result; other errors go
    // on to the caller.
    if (!(error instanceof ContractError)) throw error;
    const { code } = error;
    return ended(blockedResult('issue-lifecycle', { code, message: violationMessage(code) }));
  }
  const { labels, updatedAt, body } = current;
  const state = workflowText(contract, 'state');
  const verdict = evaluateIssueEvent({ action: 'closed', iid, labels, updatedAt, body, actor });
  const lifecycle = lifecycleCheck('issue-lifecycle', verdict);
  // Adds the way forward to the refusal. It must happen before `lifecycle` enters the report
  // below; an empty state is shown as null.
  if (verdict.violations.includes('close_requires_terminal_canonical_state')) {
    const message =
      `계약 workflow.state가 ${pyText(state || null)}다. 일이 끝났으면 done까지 한 단계씩, 그만두면 cancelled를 먼저 ` +
      '게시한(mode:plan/publish) 뒤 닫는다';
    lifecycle.findings.push({ code: 'close_next', message });
  }
  addResults(report, checkIssueOwnership(labels, workflowText(contract, 'owner'), agentId), lifecycle);
  return { plan: report.status === 'passed' ? { iid, current, state, note } : null, report };
}

/** What a close would do, for the user; every line has its end. */
export function closePreview({ iid, current, state, note }: IssueClosePlan): string {
  // Line ends at the end are cut before splitting, so "a\nb\n" gives two indented lines and no
  // blank third one.
  const noteLines = note
    .replace(/(?<![\r\n])[\r\n]+$/, '')
    .split('\n')
    .map(line => `    ${line}`);
  const lines = [
    `미리보기 — #${iid} 닫기`,
    `  제목: ${current.title}`,
    `  계약 workflow.state: ${state} · GitLab: opened → closed`,
    ...(note === '' ? [] : ['  닫기 전 댓글:', ...noteLines]),
  ];
  return lines.map(line => `${line}\n`).join('');
}

/** Carries out a plan. `shown` is the Issue as the user saw it, where that is known. */
export const closeIssue = (
  client: Pick<IssueToolClient, 'read' | 'notes' | 'note' | 'update'>,
  plan: IssueClosePlan,
  report: IssueCommandReport,
  shown: SeenIssue | null = null,
): Promise<IssueCommandReport> =>
  carryOut(report, async () => {
    const { iid, current, note } = plan;
    // Comes before any write, with both versions handed over: the Issue as the user saw it, or
    // null where that is unknown, and the Issue as the plan read it.
    await requireUnchanged(client, iid, [shown, seenIssue(current)], report, '닫지 않았다');
    if (note !== '' && (await isLastComment(client, iid, note))) {
      const message = '같은 글이 이미 마지막 댓글이라 다시 남기지 않았다';
      addResults(report, checkResult('platform-note', 'passed', [{ code: 'note_exists', message }]));
    } else if (note !== '') {
      const { result, tried } = await writeCheckedNote(client, iid, note);
      // Set before the status is looked at, so a comment that was tried and failed still counts as
      // a possible write in the report.
      report.wrote = tried;
      if (result.status !== 'passed') throw new Stopped(result);
      addResults(report, result);
    }
    // Set before the request, because a close that ends in an error may have taken effect all the
    // same.
    report.wrote = true;
    await client
      .update(iid, { stateEvent: 'close' })
      .catch(outcomeUnknown('platform-write', '닫기가 실패했다. 닫혔는지 GitLab에서 확인한다: '));
    addResults(report, passedResult('platform-write'));

    // The answer to the update is not enough: the Issue is read again, and only the state `closed`
    // counts as success.
    const closed = await client.read(iid).catch(unread('readback'));
    if (closed.state !== 'closed') {
      const message = `다시 읽으니 #${iid}가 ${closed.state}다`;
      throw new Stopped(failedResult('readback', { code: 'readback_not_closed', message }));
    }
    // The Issue is closed by now, but a body that differs from the planned one still fails the
    // readback, as the checks were made on the earlier text.
    if (issueBodyDigest(closed.body) !== issueBodyDigest(current.body)) {
      const finding = { code: 'readback_body_digest_mismatch', message: '닫는 사이 본문이 바뀌었다' };
      throw new Stopped(failedResult('readback', finding));
    }
    addResults(report, passedResult('readback'));
  });

/** A close that was cut off or refused behind its comment has left it there; it is not to be said twice. */
async function isLastComment(
  client: Pick<IssueToolClient, 'notes'>,
  iid: number,
  note: string,
): Promise<boolean> {
  // When the comments cannot be read, the list counts as empty, so the comment is written even if
  // it may be there already.
  const notes = await client.notes(iid).catch(() => []);
  // System notes are passed over: with the user's comment followed by a system note, the comment
  // still counts as the last.
  const last = notes.findLast(({ system }) => !system)?.body ?? '';
  return issueBodyDigest(last.trim()) === issueBodyDigest(note.trim());
}
