import type { PlainRecord } from './checks.ts';
import { codePointLength, lastCodePoints } from './text/code-points.ts';
import { writtenPath } from './tool-acts.ts';

export type DiffRow = {
  sign: ' ' | '-' | '+';
  text: string;
  /** Line index in the old text, from 0; null for an added line. */
  old: number | null;
  new: number | null;
  /** The changed part of the line, in code points. */
  mark?: [start: number, end: number];
};

/** The small diff shown for a call that writes. */
export type DiffPreview = {
  path: string;
  added: number;
  removed: number;
  /** The call gives the whole file. */
  write: boolean;
  /** The file exists, and has so many lines; null when it is no text. */
  replaces?: number | null;
  rows: DiffRow[];
  /** Rows that were cut off. */
  more: number;
};

const diffRowsMax = 20;
const contextLines = 2;
const shortPathLength = 60;

/** What the call will change, from its input alone; null for other tools and for input that is not whole. */
export function diffPreview(
  toolName: string,
  input: PlainRecord,
  folder: string,
  rowsMax = diffRowsMax,
): DiffPreview | null {
  const path = writtenPath(toolName, input);
  if (path === null) return null;
  const { content, old_string: before, new_string: after } = input;
  let change: Change;
  if (toolName === 'Edit') {
    if (typeof before !== 'string' || typeof after !== 'string') return null;
    change = editChange(splitLines(before), splitLines(after));
  } else {
    if (typeof content !== 'string') return null;
    change = writeChange(splitLines(content));
  }
  const { added, removed, rows } = change;
  return {
    path: shortPath(path, folder),
    added,
    removed,
    write: toolName === 'Write',
    rows: rows.slice(0, rowsMax),
    more: Math.max(0, rows.length - rowsMax),
  };
}

type Change = Pick<DiffPreview, 'added' | 'removed' | 'rows'>;

function writeChange(lines: string[]): Change {
  return { added: lines.length, removed: 0, rows: lines.map((text, at) => addedRow(text, at)) };
}

function editChange(before: string[], after: string[]): Change {
  const { head, tail } = commonEnds(before, after);
  const endBefore = before.length - tail;
  const endAfter = after.length - tail;
  const context = (at: number, shift: number): DiffRow => ({
    sign: ' ',
    text: before[at]!,
    old: at,
    new: at + shift,
  });
  const rows: DiffRow[] = [];
  for (let at = Math.max(0, head - contextLines); at < head; at += 1) rows.push(context(at, 0));
  for (let at = head; at < endBefore; at += 1) {
    rows.push({ sign: '-', text: before[at]!, old: at, new: null });
  }
  for (let at = head; at < endAfter; at += 1) rows.push(addedRow(after[at]!, at));
  for (let at = endBefore; at < endBefore + Math.min(tail, contextLines); at += 1) {
    rows.push(context(at, endAfter - endBefore));
  }
  markCharChanges(rows);
  return { added: endAfter - head, removed: endBefore - head, rows };
}

const addedRow = (text: string, at: number): DiffRow => ({ sign: '+', text, old: null, new: at });

/** The lines without their endings; a line feed at the very end starts no further line. */
export function splitLines(text: string): string[] {
  if (text === '') return [];
  const lines = text.split('\n').map(line => (line.endsWith('\r') ? line.slice(0, -1) : line));
  if (lines.at(-1) === '') lines.pop();
  return lines;
}

/** Marks what changed inside the lines, where as many lines were added as removed. */
function markCharChanges(rows: DiffRow[]) {
  let at = 0;
  while (at < rows.length) {
    const removed = runLength(rows, at, '-');
    const added = runLength(rows, at + removed, '+');
    for (let pair = at; removed === added && pair < at + removed; pair += 1) {
      const [before, after] = [rows[pair]!, rows[pair + removed]!];
      const range = charChangeRange(before.text, after.text);
      if (range.old[0] < range.old[1]) before.mark = range.old;
      if (range.new[0] < range.new[1]) after.mark = range.new;
    }
    at += Math.max(1, removed + added);
  }
}

function runLength(rows: DiffRow[], start: number, sign: DiffRow['sign']): number {
  let end = start;
  while (rows[end]?.sign === sign) end += 1;
  return end - start;
}

type Range = [start: number, end: number];

/** The changed part of both lines, in code points. */
function charChangeRange(before: string, after: string): { old: Range; new: Range } {
  const [a, b] = [[...before], [...after]];
  const { head, tail } = commonEnds(a, b);
  return { old: [head, a.length - tail], new: [head, b.length - tail] };
}

/** How many items both lists share at their start, and then at their end. */
function commonEnds(a: string[], b: string[]): { head: number; tail: number } {
  const shorter = Math.min(a.length, b.length);
  let head = 0;
  while (head < shorter && a[head] === b[head]) head += 1;
  let tail = 0;
  while (tail < shorter - head && a.at(-1 - tail) === b.at(-1 - tail)) tail += 1;
  return { head, tail };
}

/** A path for display: relative to the folder when inside it, and at most 60 long where its last name allows. */
export function shortPath(path: string, folder: string): string {
  const parent = folder.replaceAll('\\', '/').replace(/\/+$/, '');
  const inside =
    parent !== '' && path.replaceAll('\\', '/').toLowerCase().startsWith(`${parent.toLowerCase()}/`);
  const shown = inside ? path.slice(parent.length + 1).replace(/^[\\/]+/, '') : path;
  if (codePointLength(shown) <= shortPathLength) return shown;
  const name = shown.slice(Math.max(shown.lastIndexOf('/'), shown.lastIndexOf('\\')) + 1);
  const end =
    codePointLength(name) >= shortPathLength - 1 ? name : lastCodePoints(shown, shortPathLength - 1);
  return `…${end}`;
}
