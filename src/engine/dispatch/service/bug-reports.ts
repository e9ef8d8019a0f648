/*
 * Sends bug reports to a service through the tools of an MCP connection and reads back the
 * records. Both mine and report go through call, which sets the time limit and turns failures into
 * errors that can be shown. What comes back passes through normalizeBug before a caller sees it.
 */
import {
  type BugImage,
  type BugKind,
  type BugRecord,
  bugListLimit,
  bugReportArgs,
  bugUnreachableText,
  checkBugForm,
  normalizeBug,
} from '../../../shared/bug-report.ts';
import type { PlainRecord } from '../../../shared/checks.ts';
import { recordsIn } from '../../../shared/loose-json.ts';
import type { McpConnection } from '../../mcp/connection.ts';
import { mcpErrorText } from '../../mcp/errors.ts';
import { within } from '../../mcp/transport/time-limits.ts';
import { answerOf, isUnreached } from './tools.ts';

export type BugReport = { product: string; kind?: BugKind; title: string; body: string; images: BugImage[] };

/** Enough for three pictures on a slow line. Until then nothing leads out of the dialog that sends them. */
const answerLimit = { ms: 120_000, late: bugUnreachableText };

/** In words that tell what to do, when only waiting helps. */
function failCall(error: unknown): never {
  const text = mcpErrorText(error);
  // "HTTP 503" gets the text about an unreachable service, with the cause in brackets; "HTTP 413"
  // is thrown on as it came, since waiting would not help.
  const isAway = isUnreached(error) || /^(?:HTTP 5|no answer)/.test(text);
  throw isAway ? new Error(`${bugUnreachableText} (${text})`) : error;
}

/** The service that takes bug reports. */
export class BugReportClient {
  private readonly connection: Pick<McpConnection, 'callTool'>;

  constructor(connection: Pick<McpConnection, 'callTool'>) {
    this.connection = connection;
  }

  async call(tool: string, input: PlainRecord): Promise<PlainRecord> {
    const answer = within(answerLimit, signal => this.connection.callTool(tool, input, signal));
    // Only a failed call goes through failCall. What answerOf throws about an answer that did come
    // keeps its own words.
    return answerOf(tool, await answer.catch(failCall));
  }

  async mine(): Promise<BugRecord[]> {
    return recordsIn(await this.call('bug_mine', { limit: bugListLimit }), 'bugs').map(normalizeBug);
  }

  async report(report: BugReport, appVersion: string, system: string): Promise<BugRecord> {
    const { product, kind, title, body, images } = report;
    const form = checkBugForm(product, title, body, images, kind);
    // A string from checkBugForm is the reason for a refusal, and it is thrown before anything is
    // sent.
    if (typeof form === 'string') throw new Error(form);
    const bug = normalizeBug(await this.call('bug_report', bugReportArgs(form, appVersion, system)));
    // Without an id the answer does not count as a record of the report.
    if (bug.id === '') throw new Error('bug_report의 답을 읽지 못했습니다');
    return bug;
  }
}
