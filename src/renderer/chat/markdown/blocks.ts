export type Alignment = 'left' | 'center' | 'right' | null;
/** `rest` holds the blocks below the text of an item. */
export type ListItem = { depth: number; marker: string; text: string; rest?: ItemBlock[] };
/** `out`: it goes on with an item so many levels further out, which has others below it. */
export type ItemBlock = MarkdownBlock & { out?: number };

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
/** A year with a month behind it begins a date. */
const itemLine = /^([ \t]*)([-*+]|(?!\d{4}\.[ \t]+\d\d?[.월])\d{1,9}[.)])[ \t]+(.*)$/s;
const indentedText = /^[ \t]+\S/;

/** A level of a list: how far its items are indented, the last number it showed, and whether it has explanations. */
type Level = { indent: number; number: number | null; explains?: true };
/** What a list was before an outermost item, and the line on which that one begins. */
export type ListSoFar = { items: ListItem[]; level: Level; line: number };

/** Where reading goes on after a block, and the block itself. */
type Read = { block: MarkdownBlock; next: number; soFar?: ListSoFar };
/** `line`: where it begins, or the last two outermost items of a list that has more: what follows changes no others. */
export type ReadBlock = { block: MarkdownBlock; line: number; soFar?: ListSoFar };

export function parseMarkdown(text: string, depth = 0): MarkdownBlock[] {
  return readBlocks(text, depth).map(({ block }) => block);
}

/** The blocks of a text. It may go on with a list. */
export function readBlocks(text: string, depth = 0, list?: ListSoFar): ReadBlock[] {
  const lines = text.replace(/\r\n?/g, '\n').split('\n');
  const blocks: ReadBlock[] = [];
  let pending: string[] = [];
  let at = 0;

  const take = (block: MarkdownBlock, soFar?: ListSoFar) => {
    blocks.push({ block, line: soFar?.line ?? at - pending.length, soFar });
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
    const read = list && at === 0 ? readList(lines, at, depth, list) : readBlock(lines, at, depth);
    if (read) {
      closeParagraph();
      take(read.block, read.soFar);
      at = read.next;
      continue;
    }
    if (blankLine.test(line)) closeParagraph();
    else pending.push(line);
    at += 1;
  }
  closeParagraph();
  return blocks;
}

/** The block other than a paragraph that begins at this line. Inside a list item it may stand as deep as the item does. */
function readBlock(lines: string[], at: number, depth: number, inItem = false): Read | null {
  const line = inItem ? lines[at]!.trimStart() : lines[at]!;
  const fence = fenceOf(lines[at]!);
  if (fence && (inItem || /^ {0,3}$/.test(fence.indent))) return readFence(lines, at, fence);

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
  if (depth < maxQuoteDepth && quoteLine.test(line)) return readQuote(lines, at, depth, inItem);
  return inItem || !itemLine.test(line) ? null : readList(lines, at, depth);
}

type Fence = { indent: string; run: string; lang: string };

function fenceOf(line: string): Fence | null {
  const found = fenceStart.exec(line);
  // Behind the run a backtick would make it code within a line.
  if (!found || line.includes('`', found[1]!.length + found[2]!.length)) return null;
  return { indent: found[1]!, run: found[2]!, lang: found[3]! };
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

function readQuote(lines: string[], at: number, depth: number, inItem: boolean): Read {
  const inner: string[] = [];
  let next = at;
  for (; next < lines.length; next += 1) {
    const quoted = quoteLine.exec(inItem ? lines[next]!.trimStart() : lines[next]!);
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

/** Reads the list that begins at `start`, or goes on there. Numbers count on from the first one written. */
function readList(lines: string[], start: number, depth: number, before?: ListSoFar): Read {
  const items = before ? [...before.items] : [];
  const levels = before ? [{ ...before.level }] : [];
  const outermost = before ? [{ count: items.length, level: before.level, line: start }] : [];
  /** How far the paragraph is indented that a line goes on with. */
  let shift = 0;
  let next = start;
  while (next < lines.length) {
    const line = lines[next]!;
    const item = itemLine.exec(line);
    const last = items.at(-1);
    const isParted = next > start && blankLine.test(lines[next - 1]!);
    next += 1;
    if (item) {
      const outer = levels[0] && { ...levels[0] };
      const level = enterLevel(levels, indentWidth(item[1]!));
      if (outer && levels.length === 1) outermost.push({ count: items.length, level: outer, line: next - 1 });
      items.push({ depth: levels.length - 1, marker: showMarker(level, item[2]!, item[3]!), text: item[3]! });
    } else if (last && indentedText.test(line)) {
      const read = readBlock(lines, next - 1, depth, true);
      const above = last.rest?.at(-1);
      if (read || isParted || (above && above.kind !== 'para')) {
        leaveLevels(levels, indentWidth(line) - 2);
        shift = line.search(/\S/);
        const block = read?.block ?? { kind: 'para', text: line.trim() };
        const out = last.depth + 1 - levels.length;
        last.rest ??= [];
        last.rest.push(out > 0 ? { ...block, out } : block);
        levels.at(-1)!.explains = true;
        if (read) next = read.next;
      } else if (above) above.text += `\n${line.slice(Math.min(shift, line.search(/\S/))).trimEnd()}`;
      else last.text += `\n${line.trim()}`;
    } else if (!blankLine.test(line) || !goesOn(levels[0]!, lines[next] ?? '')) {
      next -= 1;
      break;
    }
  }
  const again = outermost.at(-2);
  const soFar = again && { ...again, items: items.slice(0, again.count) };
  return { block: { kind: 'list', items }, next, soFar };
}

/** Whether a list goes on with this line behind an empty one. */
function goesOn({ indent }: Level, line: string): boolean {
  if (itemLine.test(line)) return true;
  return indentedText.test(line) && (indentWidth(line) >= indent + 2 || fenceOf(line) !== null);
}

function enterLevel(levels: Level[], indent: number): Level {
  leaveLevels(levels, indent + 1);
  const top = levels.at(-1);
  if (!top || indent >= top.indent + 2) levels.push({ indent, number: null });
  else top.indent = Math.min(top.indent, indent);
  return levels.at(-1)!;
}

/** Leaves the levels whose items are indented further. */
function leaveLevels(levels: Level[], indent: number): void {
  while (levels.length > 1 && levels.at(-1)!.indent > indent) levels.pop();
}

function showMarker(level: Level, marker: string, text: string): string {
  if (!/^\d/.test(marker)) return '•';
  const written = Number.parseInt(marker, 10);
  const next = level.number === null ? written : level.number + 1;
  // A month with its day stays as it is written; so do steps that leave numbers out, since words speak of them.
  if (/^\d\d?\.(?!\d)/.test(text)) level.number = written;
  else level.number = level.explains ? Math.max(next, written) : next;
  return `${level.number}${marker.at(-1)}`;
}

/** The width of the leading white space, a tab counting four columns. */
function indentWidth(line: string): number {
  const blanks = /^[ \t]*/.exec(line)![0];
  return blanks.length + 3 * (blanks.split('\t').length - 1);
}
