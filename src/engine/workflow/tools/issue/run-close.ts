/*
 * Plans the closing of an Issue, carries it out if asked, and turns the outcome into the text that
 * is returned. Both modes make the plan anew, so a close repeats the checks of the close_plan
 * before it. The previews store links the two calls: planning keeps the Issue as it was shown, and
 * closing looks that up by folder, number and kind. A missing agent, a refused plan or a failed
 * project check falls through to the report at the end.
 */
import type { WorkflowPack } from '../../pack/pack.ts';
import { workflowProjectCheck } from '../registry.ts';
import { headerLines, issueReportText, planOnlyResult, resultLines } from '../results.ts';
import { withoutAgent } from './checks.ts';
import type { IssueToolClient } from './client.ts';
import { closeIssue, closePreview, planIssueClose } from './close.ts';
import { agentOf } from './session-agent.ts';
import type { ShownPreviews } from './shown-previews.ts';

export type CloseCommand = {
  pack: WorkflowPack;
  client: IssueToolClient;
  folder: string;
  issue: number;
  message: string;
  /** False: the plan only. */
  close: boolean;
  /**
   * Has to be the same store for the plan and the close, or the close cannot find what was shown.
   */
  previews: ShownPreviews;
};

/** The modes "close_plan" and "close". */
export async function runIssueClose(command: CloseCommand): Promise<string> {
  const { pack, client, folder, issue, message, close, previews } = command;
  const agent = await agentOf(folder);
  let header = agent?.line ?? '';
  const { plan, report } = agent
    ? await planIssueClose(client, issue, agent.id, agent.actor, message)
    : { plan: null, report: withoutAgent('close', issue) };

  const title = `Issue 닫기: #${issue}`;
  if (agent && plan) {
    const project = await workflowProjectCheck(pack, client, folder, agent.id, report);
    header += project.text;
    if (project.ok) {
      header += closePreview(plan);
      if (close) {
        await closeIssue(client, plan, report, previews.of(folder, issue, 'close'));
        // After a write the kept preview is out of date. If nothing was written it stays, ready
        // for another attempt.
        if (report.wrote) previews.forget(folder, issue);
        const next = '결과를 사용자에게 알린다. GitLab에서 다시 읽어 닫힌 것을 확인했다.';
        return issueReportText(title, header, report, next);
      }
      previews.keep(folder, issue, 'close', plan.current);
      planOnlyResult(report);
    }
  }

  // An Issue that is already closed shows up as a finding code, so the results are searched for it
  // instead of relying on the status.
  const isClosed = report.results.some(({ findings }) =>
    findings.some(({ code }) => code === 'already_closed'),
  );
  const nothingToDo = '이미 닫혀 있다. 사용자에게 알린다(쓸 것 없음).';
  if (close) return issueReportText(title, header, report, isClosed ? nothingToDo : '');

  // An already closed Issue goes first, because neither of the two usual next steps would fit it.
  const next = isClosed ? nothingToDo : nextSteps[report.status === 'passed' ? 'ready' : 'refused'];
  return (
    `Issue #${issue} 닫기 계획\n${headerLines(header)}${resultLines(report.results)}` +
    `  검사: ${report.status}\n  다음: ${next}`
  );
}

const nextSteps = {
  ready: '미리보기를 사용자에게 보여 주고 분명한 확인을 받은 뒤 mode:close, confirm:true로 닫는다.',
  refused:
    '막힌 검사를 사용자에게 알린다. 계약 상태가 done·cancelled가 아니면 먼저 게시(mode:plan/publish)한다.',
};
