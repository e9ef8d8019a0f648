/*
 * Composes an Issue from a contract file and a fields file, plans it and, if asked, publishes it,
 * returning a text for the model. Both modes compose and plan from the files as they are now, so a
 * publish does not reuse an earlier plan; only the Issue as it was shown is carried over, through
 * the previews store. Unreadable files and a draft that fails its checks throw a ToolError, while
 * refusals from planning go into the report and come back as text.
 */
import { readFile, stat } from 'node:fs/promises';
import { messageOf, ToolError } from '../../../../shared/errors.ts';
import { resolvePath } from '../../../../shared/paths.ts';
import { type ComposedIssue, ComposeError, composeIssue } from '../../checks/compose/compose.ts';
import { type ContractSources, contractPackPaths } from '../../checks/contract/sources.ts';
import { overallStatus } from '../../checks/results.ts';
import type { WorkflowPack } from '../../pack/pack.ts';
import { workflowProjectCheck } from '../registry.ts';
import {
  headerLines,
  type IssueCommandReport,
  issueReportText,
  planOnlyResult,
  resultLines,
} from '../results.ts';
import { withoutAgent } from './checks.ts';
import type { IssueToolClient } from './client.ts';
import { publishIssue } from './publish.ts';
import { planIssuePublish } from './publish-plan.ts';
import { countLines, planTarget, publishPreview } from './publish-preview.ts';
import { agentOf } from './session-agent.ts';
import type { ShownPreviews } from './shown-previews.ts';

export type PublishCommand = {
  pack: WorkflowPack;
  client: IssueToolClient;
  /** The session's folder, from which the two paths are seen. */
  cwd: string;
  /** The workflow folder. */
  folder: string;
  contract: string;
  fields: string;
  /** 0 for a new Issue. */
  issue: number;
  /** False: the plan only. */
  publish: boolean;
  previews: ShownPreviews;
};

/** The modes "plan" and "publish". */
export async function runIssuePublish(command: PublishCommand): Promise<string> {
  const { pack, client, cwd, folder, issue, publish, previews } = command;
  const contract = await readInput(cwd, command.contract, '계약 파일');
  const fields = await readInput(cwd, command.fields, '작성 필드 파일');
  const agent = await agentOf(folder);
  const sources = contractSourcesOf(pack);
  // Runs without an agent too, so errors in the two files come out first and the plan text has a
  // draft to show.
  const draft = compose(sources, contract, fields, agent?.id);

  let header = agent?.line ?? '';
  const { plan, report } = agent
    ? await planIssuePublish(client, {
        body: draft.body,
        fields,
        iid: issue,
        agentId: agent.id,
        sources,
        actor: agent.actor,
      })
    : { plan: null, report: withoutAgent(issue > 0 ? 'edit' : 'create', issue) };

  if (agent && plan) {
    const project = await workflowProjectCheck(pack, client, folder, agent.id, report);
    header += project.text;
    if (project.ok) {
      header += publishPreview(plan);
      if (publish) {
        await publishIssue(client, plan, report, previews.of(folder, issue, 'edit'));
        // Once something was written the kept Issue no longer matches GitLab, so it must not serve
        // a later publish.
        if (report.wrote) previews.forget(folder, issue);
        const next = '결과를 사용자에게 알린다. GitLab에서 다시 읽어 확인했다.';
        return issueReportText(`Issue 게시: ${planTarget(plan)}`, header, report, next);
      }
      // A new Issue has no earlier state that could change in the meantime, so nothing is kept for
      // it.
      if (plan.current) previews.keep(folder, issue, 'edit', plan.current);
      planOnlyResult(report);
    }
  }
  // Reached by every plan and by a publish that was refused; a publish that was carried out has
  // returned above.
  const target = reportTarget(report, issue);
  return publish
    ? issueReportText(`Issue 게시: ${target}`, header, report, '')
    : planText(target, header, report, draft);
}

/** The pack as the contract checks read it. */
export const contractSourcesOf = (pack: Pick<WorkflowPack, 'content'>): ContractSources => ({
  ...contractPackPaths,
  read: path => {
    // Turns an exception from the pack into null, so that a file which cannot be read is a value
    // for the checks to handle and does not end the run.
    try {
      return pack.content(path);
    } catch {
      return null;
    }
  },
});

/**
 * Gives input and compose errors one form: a fixed first line, then the cause on the next.
 */
const noDraft = (why: string) => new ToolError(`workflowissue: issue draft printed no JSON\n${why}`);

/**
 * In bytes: 8 × 1,048,576 = 8,388,608. A file of exactly this size is still read, as the test is
 * for greater.
 */
const largestInput = 8 * 1_048_576;

async function readInput(cwd: string, path: string, name: string): Promise<Uint8Array> {
  try {
    const file = resolvePath(cwd, path);
    // The type and size are tested before the read, so an oversized file is not loaded into
    // memory. Links are followed, so a link to a regular file is accepted.
    const status = await stat(file);
    // A pipe or a device may never end.
    if (!status.isFile()) throw new Error(`${file} is not a file`);
    if (status.size > largestInput) throw new Error(`${file} is too large`);
    return await readFile(file);
  } catch (error) {
    // The two errors thrown inside the try land here as well and get the same form as a failed
    // read.
    throw noDraft(`${name}를 읽지 못했다: ${messageOf(error)}`);
  }
}

function compose(
  sources: ContractSources,
  contract: Uint8Array,
  fields: Uint8Array,
  agentId: string | undefined,
): ComposedIssue {
  let draft: ComposedIssue;
  try {
    draft = composeIssue(sources, contract, fields, agentId);
  } catch (error) {
    // A ComposeError concerns the author's input and is reworded for the model; other errors go on
    // unchanged.
    throw error instanceof ComposeError ? noDraft(error.message) : error;
  }
  const status = overallStatus(draft.results);
  // Anything but passed throws with the result lines, so planning gets only drafts that passed
  // their checks.
  if (status === 'passed') return draft;
  throw new ToolError(`workflow issue draft: ${status}\n${resultLines(draft.results).trimEnd()}`);
}

function reportTarget(report: IssueCommandReport, issue: number): string {
  // A report number of 0 falls back to the number that was asked for.
  if (report.mode === 'edit' || issue > 0) return `Issue #${report.issue || issue} 고치기`;
  return report.issue > 0 ? `새 Issue #${report.issue}` : '새 Issue';
}

function planText(target: string, header: string, report: IssueCommandReport, draft: ComposedIssue): string {
  const { status, results } = report;
  const next =
    status === 'passed'
      ? '미리보기와 본문을 사용자에게 보여 주고 분명한 확인을 받은 뒤 mode:publish, confirm:true로 게시한다.'
      : '막힌 검사를 사용자에게 알리고, 계약·필드를 고친 뒤 다시 mode:plan으로 계획한다.';
  const text =
    `Issue 계획: ${target}\n${headerLines(header)}${resultLines(results)}  제목: ${draft.title}\n` +
    `  검사: ${status}\n  다음: ${next}\n본문(${countLines(draft.body)}줄):\n${draft.body}`;
  // Removes all line ends at the end of the text, so "a\r\n\n" becomes "a". The lookbehind lets a
  // match begin only at the first line end of a run, which spares the search a new attempt from
  // each later one.
  return text.replace(/(?<![\r\n])[\r\n]+$/, '');
}
