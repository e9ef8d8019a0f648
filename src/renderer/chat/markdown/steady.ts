import { type MarkdownBlock, parseMarkdown } from './blocks.ts';

/** A line that holds nothing but what may become a marker. */
const markerOnly = /^[\s>]*(?:[-+*=#`~|_]+|\d{1,9}[.)]?|\d{4}\.\s+\d\d?)\s*$/;
const fenceOrRow = /^\s*(?:`{3}|~{3}|\|)/;
const row = /^\s*\|/;

/**
 * A text that still streams in, without what would jump: markers whose meaning is not settled wait for
 * the next piece, and emphasis, code and links that are still open read as if they were closed.
 */
export function steadyMarkdown(text: string): string {
  const settled = withoutUnsettledLines(text);
  if (settled.endsWith('\n') || endsInCode(parseMarkdown(settled))) return settled;
  const lineStart = settled.lastIndexOf('\n') + 1;
  return settled.slice(0, lineStart) + closeInline(settled.slice(lineStart));
}

function endsInCode(blocks: MarkdownBlock[]): boolean {
  const last = blocks.at(-1);
  return last?.kind === 'list' ? endsInCode(last.items.at(-1)!.rest ?? []) : last?.kind === 'code';
}

function withoutUnsettledLines(text: string): string {
  const lineStart = text.lastIndexOf('\n') + 1;
  const line = text.slice(lineStart);
  if (line.trim() && !markerOnly.test(line) && !fenceOrRow.test(line)) return text;
  // A table is one from its second line on: until that has come, its head waits.
  const above = text.slice(0, lineStart).split('\n').slice(-3, -1);
  const headOnly = above.length > 0 && row.test(above.at(-1)!) && !(above.length > 1 && row.test(above[0]!));
  return text.slice(0, headOnly ? lineStart - above.at(-1)!.length - 1 : lineStart);
}

function closeInline(line: string): string {
  const cut = withoutOpenAddress(line.replace(/(?<![*`])[*`]+$/, ''));
  let code = '';
  let bold = false;
  for (const [marker] of cut.matchAll(/`+|\*\*/g)) {
    if (code) code = marker === code ? '' : code;
    else if (marker === '**') bold = !bold;
    else code = marker;
  }
  return cut + code + (bold ? '**' : '');
}

/** A link whose address is still being written reads as its label. */
function withoutOpenAddress(line: string): string {
  const end = line.lastIndexOf('](');
  if (end < 0 || /[)\s]/.test(line.slice(end + 2))) return line;
  const start = line.indexOf('[', line.lastIndexOf(']', end - 1) + 1);
  return start < 0 || start > end ? line : line.slice(0, start) + line.slice(start + 1, end);
}
