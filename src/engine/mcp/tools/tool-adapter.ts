/*
 * Wraps a tool of an MCP server so that the agent can call it like its own. The description and
 * parameters are settled once, when the tool is adapted; a call then fills in bug report fields
 * where they apply, goes through the connection and has its answer capped. Errors take a longer
 * way: they are capped, stripped of secrets, given a hint where one fits, and thrown as ToolError.
 */
import { isRecord, type PlainRecord } from '../../../shared/checks.ts';
import { ToolError } from '../../../shared/errors.ts';
import { firstCodePoints } from '../../../shared/text/code-points.ts';
import type { ToolDefinition } from '../../tools/types.ts';
import type { McpConnection } from '../connection.ts';
import { mcpErrorText, withoutServerSecrets } from '../errors.ts';
import {
  type BugReportDefaults,
  bugReportSchema,
  fillBugDefaults,
  withBugReportImages,
} from './bug-images.ts';
import type { McpToolInfo } from './tool-list.ts';
import { mcpToolName } from './tool-name.ts';

/**
 * Counted in code points, so a kept text may be up to 100,000 UTF-16 units long.
 */
const resultLimit = 50_000;
const bugReportTool = 'bug_report';

/**
 * Keyed by the server's own tool name, not the prefixed one. Each text begins with a space because
 * it is joined directly to a trimmed description.
 */
const devSpaceAdditions: { [tool: string]: string } = {
  dev_take: ' limit is 1 to 5: to take more, call again with limit 5 until fewer than 5 come back.',
  dev_post:
    ' kind is one of bug, feature, question, docs, other (there is no reply kind: an answer to a request names its id in the body). project is the receiving project, never this one (unknown: general; everyone: all).',
};
const onlyForBugs =
  ' Use this tool, and only this one, for every bug, error or quality report. Never send a bug report with dispatch_send.';
const neverForBugs =
  " Only for handing work to another session. Never use it for a bug, error or quality report: use bug_report for that. If bug_report is not available, do not send the report any other way: tell the user to use the app's bug report window.";

/**
 * The flags decide what is added to descriptions and errors; `bugDefaults` also changes the
 * parameters and the input of the bug report tool.
 */
export type AdaptedServer = {
  name: string;
  connection: McpConnection;
  /** Only for a server that takes bug reports. */
  bugDefaults: BugReportDefaults | null;
  devSpace: boolean;
  dispatchLike: boolean;
};

/** A server's tool as one of the agent's own. */
export function adaptMcpTool(server: AdaptedServer, info: McpToolInfo): ToolDefinition {
  const { connection, devSpace } = server;
  // Null for every tool but the bug report one, even on a server that has defaults. The
  // description, the schema and the call all depend on this one value, so they cannot disagree.
  const bugDefaults = info.name === bugReportTool ? server.bugDefaults : null;
  const withHint = (text: string) => {
    const hint = devSpace ? devSpaceHint(info.name, info.inputSchema, text) : '';
    return hint === '' ? text : `${text} — ${hint}`;
  };
  return {
    name: mcpToolName(server.name, info.name),
    description: descriptionOf(server, info, bugDefaults !== null),
    parameters: bugDefaults ? bugReportSchema(info.inputSchema) : info.inputSchema,
    parallelSafe: false,
    summary: input => JSON.stringify(input),
    // Images and defaults are settled before the server is called, so a report that fails there is
    // never sent.
    async run(given, context) {
      let input = given;
      if (bugDefaults) {
        input = await withBugReportImages(fillBugDefaults(given, bugDefaults), context).catch(error => {
          throw new ToolError((error as Error).message);
        });
      }
      const { signal } = context;
      // An aborted signal wins over whatever error came with it: the agent reads "cancelled", and
      // the real error stays in `cause`.
      const { text, isError, more } = await connection.callTool(info.name, input, signal).catch(cause => {
        const problem = capMcpResult(mcpErrorText(cause), withoutServerSecrets);
        throw new ToolError(signal.aborted ? 'cancelled' : `mcp: ${withHint(problem)}`, { cause });
      });
      const said = [text, more].filter(Boolean).join('\n\n');
      if (!isError) return capMcpResult(said);
      // The fallback covers an error without any text. Hints are looked for in the capped text, so
      // words behind the cut bring none.
      const problem = capMcpResult(said, withoutServerSecrets) || 'unknown error';
      throw new ToolError(`MCP tool ${info.name} error: ${withHint(problem)}`);
    },
  };
}

function descriptionOf(
  { name, devSpace, dispatchLike }: AdaptedServer,
  info: McpToolInfo,
  forBugs: boolean,
): string {
  const additions = [
    devSpace ? devSpaceAdditions[info.name] : undefined,
    forBugs ? onlyForBugs : undefined,
    dispatchLike && info.name === 'dispatch_send' ? neverForBugs : undefined,
  ];
  const own = info.description || `MCP tool ${info.name} on server ${name}`;
  // Trimming first keeps the spacing even: "Reports. " plus " Use this tool" gives "Reports. Use
  // this tool".
  return additions.reduce<string>((text, more) => (more ? text.trimEnd() + more : text), own);
}

/**
 * `shown` runs on the kept part after the cut, so a secret cut in two is judged as it will be
 * read. The count in the note refers to the text before `shown` changed its length.
 */
function capMcpResult(text: string, shown = (kept: string) => kept): string {
  const kept = firstCodePoints(text, resultLimit);
  if (kept.length === text.length) return shown(text);
  const more = countCodePoints(text, kept.length);
  const note = `[truncated: ${more} more characters — the MCP tool result exceeded the ${resultLimit}-character output cap]`;
  return `${shown(kept)}\n\n${note}`;
}

/** Without a list of them: there may be 32 million. */
function countCodePoints(text: string, from: number): number {
  let count = 0;
  for (let at = from; at < text.length; at += 1) {
    // The second half of a surrogate pair is skipped, so a pair counts once: two emojis are four
    // units and give 2. `from` must not lie inside a pair.
    const unit = text.charCodeAt(at);
    if (unit < 0xdc00 || unit > 0xdfff) count += 1;
  }
  return count;
}

/** What the shared request space means by its refusals, in words that lead to a call it takes. */
function devSpaceHint(tool: string, schema: PlainRecord, text: string): string {
  const says = (...words: string[]) => words.every(word => text.includes(word));
  if (tool === 'dev_take' && says('/limit', 'maximum')) {
    return 'limit은 1~5다: limit 5로 다시 부르고, 5건보다 적게 올 때까지 이어서 부른다';
  }
  if (tool === 'dev_post' && says('/kind', 'enumeration')) {
    return 'kind는 "bug"·"feature"·"question"·"docs"·"other" 중 하나다. reply는 없다: 받은 요청에 답하는 글이면 본문에 그 요청 id를 적고 "question"이나 "other"로 올린다';
  }
  if (tool === 'dev_post' && says('다른 프로젝트에만')) {
    return 'project에는 이 프로젝트가 아닌 받는 프로젝트를 넣는다(모르면 "general", 모두에게 "all"). 이 프로젝트의 일이면 올리지 않고 직접 처리한다';
  }
  if (says('"rate_limited"')) {
    return '한도에 걸렸다: 곧바로 다시 올리지 않는다. 남은 내용은 한 요청으로 모아 나중에 올리거나 사용자에게 알린다';
  }
  if (!says('정의되지 않은 필드')) return '';
  // Sorted, so the same schema gives the same hint whatever the order of its properties: title,
  // body and kind are listed as "body, kind, title".
  const fields = isRecord(schema.properties) ? Object.keys(schema.properties).sort() : [];
  return `쓸 수 있는 필드: ${fields.join(', ')}`;
}
