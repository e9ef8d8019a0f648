import { isRecord } from '../../../../shared/checks.ts';
import { type DiffPreview, type DiffRow, diffPreview } from '../../../../shared/diff-preview.ts';
import { escapeUnsafe } from '../../../../shared/text/safe-text.ts';

/**
 * What a call was given, for the question whether it may run. A command is shown as it will run, line by line, with
 * its other inputs below, and so are texts for GitLab, for subagents and for other services; in JSON nobody would check
 * a long one.
 */
export function approvalDetailText(tool: string, detail: string): string {
  const input = parse(detail);
  if (!isRecord(input)) return detail;
  if (tool !== 'PowerShell') {
    const hasLongText = Object.values(input).some(value => typeof value === 'string' && value.includes('\n'));
    return hasLongText || tool.startsWith('Workflow') ? inputLines(input) : detail;
  }
  if (typeof input.command !== 'string') return detail;
  const { command, ...others } = input;
  const lines = (command as string).split(/\r?\n/).map(shownLine);
  const rest = Object.entries(others).map(
    ([name, value]) => `${name}: ${escapeUnsafe(JSON.stringify(value))}`,
  );
  return [...lines, ...(rest.length > 0 ? ['', ...rest] : [])].join('\n');
}

function inputLines(input: { [name: string]: unknown }): string {
  const shown = Object.entries(input).map(([name, value]) => {
    const label = escapeUnsafe(name);
    if (typeof value !== 'string') return `${label}: ${escapeUnsafe(JSON.stringify(value))}`;
    const lines = value.trimEnd().split(/\r?\n/).map(shownLine);
    // Further in than the names: no line of a text can pass for another input.
    return lines.length === 1
      ? `${label}: ${lines[0]}`
      : [`${label}:`, ...lines.map(line => `    ${line}`)].join('\n');
  });
  return shown.join('\n');
}

/** What shows nothing, whatever it is called; within a line, and as whole lines. */
const blank = '(?:[^\\S\\n]|[\\p{Default_Ignorable_Code_Point}\\u2800])';
const blankRun = new RegExp(`(?<=^|\\n)(?:${blank}*\\n){3,}|${blank}{100,}`, 'gu');

/** The pieces of a text, and in place of each long blank between them how long it is: it could hide what follows. */
export function foldBlanks(text: string): { text: string; folded: boolean }[] {
  const pieces: { text: string; folded: boolean }[] = [];
  let end = 0;
  for (const { 0: run, index } of text.matchAll(blankRun)) {
    const lines = run.split('\n').length - 1;
    pieces.push(
      { text: text.slice(end, index), folded: false },
      { text: lines > 0 ? `⋯ 빈 줄 ${lines}개\n` : ` ⋯ 빈칸 ${run.length}개 ⋯ `, folded: true },
    );
    end = index + run.length;
  }
  return [...pieces, { text: text.slice(end), folded: false }].filter(piece => piece.text !== '');
}

/** The changed lines that the preview of a Write or an Edit leaves out. */
export function rowsBeyond({ rows }: DiffPreview, tool: string, detail: string): DiffRow[] {
  const input = parse(detail);
  const whole = isRecord(input) ? diffPreview(tool, input, '', Number.POSITIVE_INFINITY) : null;
  // What is marked as changed counts characters, and an escaped one is longer.
  return (whole?.rows.slice(rows.length) ?? []).map(({ mark, ...row }) => ({
    ...row,
    text: shownLine(row.text),
  }));
}

const shownLine = (line: string): string => escapeUnsafe(line.replaceAll('\t', '    '));

function parse(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    return null;
  }
}
