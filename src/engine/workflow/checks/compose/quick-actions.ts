import { goJsonQuote } from '../json/quote.ts';

/**
 * GitLab carries out lines such as "/close" or "/assign @kim" in whatever text it stores, with the rights of the
 * user. Only inside code does it leave them alone.
 */
const command = /^ {0,3}\/[a-z_]+(?:\s|$)/i;

/** The plainest fence. Versions of GitLab may differ on all others, so those hide nothing. */
const codeFence = /^```[^`]*$/;
const codeEnd = /^``` *$/;
/** What ends such code for Markdown, but perhaps not for every version. */
const looseEnd = /^ {0,3}`{3,}\s*$/;
/** Any fence: also of tildes, longer, indented, in a list or quote. */
const anyFence = /^[\s>*+\-\d.)]*(?:`{3}|~{3})/;
const quoteBlock = /^ {0,3}>>>/;
const comment = /^ {0,3}<!--/;
/** HTML that goes on up to a blank line, and HTML that goes on past it: a fence inside is none. */
const html = /^ {0,3}<(?!!--)/;
const longHtml = /^ {0,3}<(?:!(?!--)|\?|(?:pre|script|style|textarea)\b)/i;

/**
 * The first line that GitLab would carry out instead of showing it, or null. What is not surely code counts as
 * text: a line refused for nothing is easily rewritten, a closed Issue is noticed late.
 */
export const quickActionLine = (text: string): string | null => {
  let inCode = false;
  /** A command inside the open code; it counts when that does not surely end. */
  let held: string | null = null;
  let inComment = false;
  let inHtml = false;
  /** False from the first line after which a fence may be none, or may end elsewhere. */
  let sure = true;
  for (const line of text.split(/\r\n?|\n/)) {
    if (inCode) {
      if (command.test(line)) held ??= line;
      if (!looseEnd.test(line)) continue;
      inCode = false;
      sure = codeEnd.test(line);
      if (sure) held = null;
      else if (held !== null) break;
      continue;
    }
    if (command.test(line)) return line.trim();
    const isComment = inComment || comment.test(line);
    if (isComment) inComment = !line.includes('-->');
    else inHtml = line.trim() !== '' && (inHtml || html.test(line));
    const opens = codeFence.test(line) && !isComment && !inHtml;
    if (longHtml.test(line) || quoteBlock.test(line) || (anyFence.test(line) && !opens)) sure = false;
    inCode = opens && sure;
  }
  return held?.trim() ?? null;
};

/** Why a text with that line is not written, and what to do; for Issue bodies, notes and merge requests alike. */
export const quickActionMessage = (line: string): string =>
  `GitLab이 글로 남기지 않고 명령으로 실행할 줄이 있다: ${goJsonQuote(line)} — 줄 첫머리의 "/"를 없애거나 ` +
  '줄 맨 앞에서 시작하는 코드 블록(```) 안에 쓴다';
