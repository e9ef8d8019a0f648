export type Alignment = 'left' | 'center' | 'right' | null;
/** `rest` holds what follows the first code block inside the item, that block first. */
export type ListItem = { depth: number; marker: string; text: string; rest?: MarkdownBlock[] };

export type MarkdownBlock =
  | { kind: 'para'; text: string }
  | { kind: 'heading'; level: number; text: string }
  | { kind: 'code'; lang: string; text: string; open: boolean }
  | { kind: 'table'; head: string[]; align: Alignment[]; rows: string[][] }
  | { kind: 'rule' }
  | { kind: 'quote'; blocks: MarkdownBlock[] }
  | { kind: 'list'; items: ListItem[] };

/** Quotes inside quotes beyond this are shown as text: a line of ">" must not exhaust the stack. */
const maxQuoteDepth = 12;

/** Short rows of a table are filled up with so many empty cells in all: a few characters must not become a million. */
const mostFilledCells = 10_000;

const fenceStart = /^([ \t]*)(`{3,}|~{3,})\s*([^\s`]*)/;
const blankLine = /^\s*$/;
const setextLine = /^ {0,3}(=+|-+)[ \t]*$/;
const headingLine = /^ {0,3}(#{1,6})(?:[ \t]+(.*))?$/s;
const ruleLine = /^ {0,3}([-*_])(?:[ \t]*\1){2,}[ \t]*$/;
const quoteLine = /^ {0,3}> ?(.*)$/s;
const itemLine = /^([ \t]*)([-*+]|\d{1,9}[.)])[ \t]+(.*)$/s;
const indentedText = /^[ \t]+\S/;

/** Where reading goes on after a block, and the block itself. */
type Read = { block: MarkdownBlock; next: number };

export function parseMarkdown(text: string, depth = 0): MarkdownBlock[] {
  return readBlocks(text, depth).blocks;
}

/** The blocks of a text, and the line on which each begins. */
export function readBlocks(text: string, depth = 0): { blocks: MarkdownBlock[]; starts: number[] } {
  const lines = text.replace(/\r\n?/g, '\n').split('\n');
  const blocks: MarkdownBlock[] = [];
  const starts: number[] = [];
  let pending: string[] = [];
  let at = 0;

  const take = (block: MarkdownBlock) => {
    starts.push(at - pending.length);
    blocks.push(block);
    pending = [];
  };
  const closeParagraph = () => {
    if (pending.length > 0) take({ kind: 'para', text: pending.join('\n') });
  };

  while (at < lines.length) {
    const line = lines[at]!;
    const underline = pending.length > 0 ? setextLine.exec(line) : null;
    if (underline) {
      take({ kind: 'heading', level: underline[1]!.startsWith('=') ? 1 : 2, text: pending.join(' ') });
      at += 1;
      continue;
    }
    const read = readBlock(lines, at, depth);
    if (read) {
      closeParagraph();
      take(read.block);
      at = read.next;
      continue;
    }
    if (blankLine.test(line)) closeParagraph();
    else pending.push(line);
    at += 1;
  }
  closeParagraph();
  return { blocks, starts };
}

/** The block other than a paragraph that begins at this line. */
function readBlock(lines: string[], at: number, depth: number): Read | null {
  const line = lines[at]!;
  const fence = fenceOf(line);
  if (fence && /^ {0,3}$/.test(fence.indent)) return readFence(lines, at, fence);

  const heading = headingLine.exec(line);
  if (heading) {
    const text = (heading[2] ?? '')
      .trimEnd()
      .replace(/(^|[ \t])#+$/, '')
      .trim();
    return { block: { kind: 'heading', level: heading[1]!.length, text }, next: at + 1 };
  }
  const table = line.includes('|') ? readTable(lines, at) : null;
  if (table) return table;
  if (ruleLine.test(line)) return { block: { kind: 'rule' }, next: at + 1 };
  if (depth < maxQuoteDepth && quoteLine.test(line)) return readQuote(lines, at, depth);
  if (!itemLine.test(line)) return null;
  const { items, next } = parseMarkdownList(lines, at);
  return { block: { kind: 'list', items }, next };
}

type Fence = { indent: string; run: string; lang: string };

function fenceOf(line: string): Fence | null {
  const found = fenceStart.exec(line);
  // Behind the run a backtick would make it code within a line.
  if (!found || line.includes('`', found[1]!.length + found[2]!.length)) return null;
  return { indent: found[1]!, run: found[2]!, lang: found[3]! };
}

/** Inside a list item code may stand as deep as the item does. */
function itemFenceOf(line: string): Fence | null {
  const fence = fenceOf(line);
  return fence && fence.indent !== '' ? fence : null;
}

function readFence(lines: string[], at: number, { indent, run, lang }: Fence): Read {
  const closing = new RegExp(`^${run[0]}{${run.length},}$`);
  const stripped = new RegExp(`^[ \\t]{0,${indent.length}}`);
  const deepest = Math.max(3, indentWidth(indent));
  const body: string[] = [];
  for (let next = at + 1; next < lines.length; next += 1) {
    const line = lines[next]!;
    if (closing.test(line.trim()) && indentWidth(line) <= deepest) {
      return { block: { kind: 'code', lang, text: body.join('\n'), open: false }, next: next + 1 };
    }
    body.push(line.replace(stripped, ''));
  }
  return { block: { kind: 'code', lang, text: body.join('\n'), open: true }, next: lines.length };
}

function readTable(lines: string[], at: number): Read | null {
  const head = splitTableRow(lines[at]!);
  const align = parseAlignmentRow(lines[at + 1] ?? '');
  if (!head || !align || align.length !== head.length) return null;
  const rows: string[][] = [];
  let filled = 0;
  let next = at + 2;
  for (; next < lines.length; next += 1) {
    const cells = splitTableRow(lines[next]!);
    if (!cells) break;
    const row = cells.slice(0, head.length);
    for (; row.length < head.length && filled < mostFilledCells; filled += 1) row.push('');
    rows.push(row);
  }
  return { block: { kind: 'table', head, align, rows }, next };
}

function readQuote(lines: string[], at: number, depth: number): Read {
  const inner: string[] = [];
  let next = at;
  for (; next < lines.length; next += 1) {
    const quoted = quoteLine.exec(lines[next]!);
    if (!quoted) break;
    inner.push(quoted[1]!);
  }
  return { block: { kind: 'quote', blocks: parseMarkdown(inner.join('\n'), depth + 1) }, next };
}

/** The cells of a table row, or null for a line without "|". */
export function splitTableRow(line: string): string[] | null {
  if (!line.includes('|')) return null;
  let row = line.trim();
  if (row.startsWith('|')) row = row.slice(1);
  if (row.endsWith('|') && !row.endsWith('\\|')) row = row.slice(0, -1);
  return row.split(/(?<!\\)\|/).map(cell => cell.replaceAll('\\|', '|').trim());
}

/** The column alignments of a delimiter row, or null when the line is none. */
export function parseAlignmentRow(line: string): Alignment[] | null {
  const cells = splitTableRow(line);
  if (!cells?.every(cell => /^:?-+:?$/.test(cell))) return null;
  return cells.map(cell => {
    if (cell.endsWith(':')) return cell.startsWith(':') ? 'center' : 'right';
    return cell.startsWith(':') ? 'left' : null;
  });
}

/** A level of a list: how far its items are indented, and the last number it showed. */
type Level = { indent: number; number: number | null };

/** Reads the list that begins at `start`. Numbers count on from the first one written. */
export function parseMarkdownList(lines: string[], start: number): { items: ListItem[]; next: number } {
  const items: ListItem[] = [];
  const levels: Level[] = [];
  let next = start;
  while (next < lines.length) {
    const line = lines[next]!;
    const item = itemLine.exec(line);
    const last = items.at(-1);
    const fence = last && itemFenceOf(line);
    if (fence) {
      const read = readFence(lines, next, fence);
      last.rest ??= [];
      last.rest.push(read.block);
      next = read.next;
      continue;
    }
    if (item) {
      const level = enterLevel(levels, indentWidth(item[1]!));
      items.push({ depth: levels.length - 1, marker: showMarker(level, item[2]!), text: item[3]! });
    } else if (blankLine.test(line)) {
      const following = lines[next + 1] ?? '';
      if (!itemLine.test(following) && !itemFenceOf(following)) break;
    } else if (last && indentedText.test(line)) {
      continueItem(last, line.trim());
    } else break;
    next += 1;
  }
  return { items, next };
}

function continueItem(item: ListItem, line: string): void {
  const block = item.rest?.at(-1);
  if (!item.rest) item.text += `\n${line}`;
  else if (block?.kind === 'para') block.text += `\n${line}`;
  else item.rest.push({ kind: 'para', text: line });
}

function enterLevel(levels: Level[], indent: number): Level {
  const top = levels.at(-1);
  if (!top || indent >= top.indent + 2) levels.push({ indent, number: null });
  else while (levels.length > 1 && indent < levels.at(-1)!.indent - 1) levels.pop();
  return levels.at(-1)!;
}

function showMarker(level: Level, marker: string): string {
  if (!/^\d/.test(marker)) return '•';
  level.number = level.number === null ? Number.parseInt(marker, 10) : level.number + 1;
  return `${level.number}${marker.at(-1)}`;
}

/** The width of the leading white space, a tab counting four columns. */
function indentWidth(line: string): number {
  const blanks = /^[ \t]*/.exec(line)![0];
  return blanks.length + 3 * (blanks.split('\t').length - 1);
}
