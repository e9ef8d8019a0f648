/*
 * Turns a `DiffPreview` into elements: a block of rows and a count for the heading. `renderDiff`
 * leaves the number cells empty and stores only offsets in them, which `numberDiff` turns into
 * line numbers once the first line is known. `appendRest` needs a block that `renderDiff` has
 * made, since it replaces the row that tells how many lines are left out.
 */
import type { DiffPreview, DiffRow } from '../../../../shared/diff-preview.ts';
import { makeElement } from '../../../dom/elements.ts';
import { diffStatText, removedLines } from './tool-rules.ts';

const rowClasses = { '-': 'del', '+': 'add', ' ': 'ctx' };

/** The changed lines. They are dim until the change has really been made. */
export function renderDiff(diff: DiffPreview, dim = true): HTMLElement {
  const block = makeElement('div', dim ? 'diff dim' : 'diff');
  const { replaces } = diff;
  if (replaces !== undefined) {
    // With `null` a file is replaced but its number of lines is not told; `undefined` gets no such
    // row at all.
    const old = replaces === null ? '기존 파일을' : `기존 파일(${replaces}줄)을`;
    block.append(makeElement('div', 'diff-old', `${old} 대신하는 내용`));
  }
  block.append(...diff.rows.map(renderRow));
  if (diff.more > 0) block.append(makeElement('div', 'diff-more', `… +${diff.more}줄`));
  return block;
}

/** Puts the lines that a preview leaves out below it, to be unfolded. */
export function appendRest(block: HTMLElement, rest: () => DiffRow[]): void {
  // `renderDiff` adds this row only when `more` is above 0, so without it there is nothing to
  // unfold.
  const more = block.querySelector('.diff-more');
  if (!more) return;
  const fold = makeElement('details', 'diff-rest fold');
  fold.append(makeElement('summary', '', more.textContent));
  // The rows are worked out at the first unfolding. Without `once`, each further toggle would
  // append them again.
  fold.addEventListener('toggle', () => fold.append(...rest().map(renderRow)), { once: true });
  more.replaceWith(fold);
}

function renderRow(row: DiffRow): HTMLElement {
  const line = makeElement('div', rowClasses[row.sign]);
  const number = makeElement('span', 'diff-num');
  // A removed line counts in the old text, an added or unchanged one in the new.
  const offset = row.sign === '-' ? row.old : row.new;
  if (offset !== null) number.dataset.offset = String(offset);
  const text = makeElement('span', 'diff-text');
  text.append(...markedText(row));
  line.append(number, makeElement('span', 'diff-sign', row.sign), text);
  return line;
}

function markedText({ text, mark }: DiffRow): (string | Node)[] {
  if (!mark) return [text];
  // Spreading splits by code point, so a mark cannot cut a surrogate pair in two. With mark [2,
  // 4], `abcdef` becomes `ab`, the marked `cd` and `ef`.
  const characters = [...text];
  const part = (from: number, to?: number) => characters.slice(from, to).join('');
  return [part(0, mark[0]), makeElement('span', 'diff-mark', part(...mark)), part(mark[1])];
}

/** Writes the line numbers, the first line of the preview being line `base`. */
export function numberDiff(block: HTMLElement, base: number): void {
  for (const number of block.querySelectorAll<HTMLElement>('.diff-num')) {
    // The offset is a string, so `"0"` is truthy and the first row gets `base` itself; offset 3
    // with base 41 gives 44. Rows without an offset stay blank.
    if (number.dataset.offset) number.textContent = String(base + Number(number.dataset.offset));
  }
}

export function diffCount(diff: DiffPreview): HTMLElement {
  const count = makeElement('span', 'diff-count');
  count.title = diffStatText(diff);
  count.append(makeElement('span', 'add', `+${diff.added}`));
  const removed = removedLines(diff);
  if (removed !== null) count.append(' ', makeElement('span', 'del', `−${removed}`));
  return count;
}
