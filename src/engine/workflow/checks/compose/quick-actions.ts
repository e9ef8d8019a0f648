import { goJsonQuote } from '../json/index.ts';

/**
 * GitLab carries out lines such as "/close" or "/assign @kim" in whatever text it stores, with the rights of the
 * user. Only inside code does it leave them alone.
 */
const command = /^ {0,3}\/[a-z_]+(?:\s|$)/i;

const plainFence = /^(?:(`{3,})[^`]*|(~{3,}).*)$/;
/** A fence that is indented or stands in a list or quote: where it ends depends on more than these rules know. */
const otherFence = /^[\s>*+\-\d.)]+(?:`{3}|~{3})/;
const comment = /^ {0,3}<!--/;
/** HTML that goes on up to a blank line, and HTML that goes on past it: a fence inside is none. */
const html = /^ {0,3}<(?!!--)/;
const longHtml = /^ {0,3}<(?:!(?!--)|\?|(?:pre|script|style|textarea)\b)/i;

/**
 * The first line that GitLab would carry out instead of showing it, or null. What is not surely code counts as
 * text: a line refused for nothing is easily rewritten, a closed Issue is noticed late.
 */
export const quickActionLine = (text: string): string | null => {
  let fence: string | null = null;
  /** A command inside the open fence; it counts when the fence is never closed. */
  let held: string | null = null;
  let inComment = false;
  let inHtml = false;
  /** False from the first fence that may be none, or may end elsewhere. */
  let sure = true;
  for (const line of text.split(/\r\n?|\n/)) {
    if (fence !== null) {
      if (closes(line, fence)) fence = held = null;
      else if (command.test(line)) held ??= line;
      continue;
    }
    if (command.test(line)) return line.trim();
    if (inComment || comment.test(line)) {
      inComment = !line.includes('-->');
      continue;
    }
    inHtml = line.trim() !== '' && (inHtml || html.test(line));
    const opened = plainFence.exec(line);
    if (longHtml.test(line) || otherFence.test(line) || (opened && inHtml)) sure = false;
    if (opened && sure) fence = (opened[1] ?? opened[2])!;
  }
  return held?.trim() ?? null;
};

const closes = (line: string, fence: string) => {
  const marks = line.replace(/^ {0,3}/, '').trimEnd();
  return marks.length >= fence.length && marks === fence[0]!.repeat(marks.length);
};

/** Why a text with that line is not written, and what to do; for Issue bodies, notes and merge requests alike. */
export const quickActionMessage = (line: string): string =>
  `GitLab이 글로 남기지 않고 명령으로 실행할 줄이 있다: ${goJsonQuote(line)} — 줄 첫머리의 "/"를 없애거나 ` +
  '줄 맨 앞에서 시작하는 코드 블록(```) 안에 쓴다';
