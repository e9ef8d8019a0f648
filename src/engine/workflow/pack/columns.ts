/*
 * Lays out terminal text for a pack: aligned tables, sizes and section counts. tocTable turns
 * section entries into rows of cells and passes them to columnTable, which measures cells with
 * displayWidth so that Korean and Latin text line up.
 */
import { sectionCounts, type TocEntry } from './markdown.ts';

const wideRanges = [
  [0x1100, 0x115f],
  [0x2e80, 0xa4cf],
  [0xac00, 0xd7a3],
  [0xf900, 0xfaff],
  [0xfe30, 0xfe4f],
  [0xff00, 0xff60],
  [0xffe0, 0xffe6],
] as const;

/** Columns of a terminal: Korean letters and their like take two. */
export function displayWidth(text: string): number {
  let width = 0;
  // Goes by code points, so a character stored as a surrogate pair is counted once.
  for (const character of text) {
    const point = character.codePointAt(0)!;
    width += wideRanges.some(([from, to]) => from <= point && point <= to) ? 2 : 1;
  }
  return width;
}

/** Every row ends with a line feed; its last cell is not filled up. */
export function columnTable(rows: readonly (readonly string[])[]): string {
  const widths: number[] = [];
  for (const row of rows) {
    for (const [index, cell] of row.entries()) {
      // Rows may differ in length; a column seen for the first time starts from 0.
      widths[index] = Math.max(widths[index] ?? 0, displayWidth(cell));
    }
  }
  // Two spaces part the columns: where the widest cell takes 6, a cell of width 2 gets 6 + 2 - 2 =
  // 6 spaces.
  const filled = (cell: string, index: number, row: readonly string[]) =>
    index === row.length - 1 ? cell : cell + ' '.repeat(widths[index]! + 2 - displayWidth(cell));
  return rows.map(row => `${row.map(filled).join('')}\n`).join('');
}

export function tocTable(toc: readonly TocEntry[]): string {
  if (toc.length === 0) return '절 없음\n';
  const rows = toc.map(({ number, level, title, line, end }) => [
    number,
    `L${line}-${end}`,
    level === 3 ? `  ${title}` : title,
  ]);
  return columnTable([['절', '줄', '제목'], ...rows]);
}

export const sizeText = (bytes: number): string =>
  bytes < 1024 ? `${bytes}B` : `${(bytes / 1024).toFixed(1)}KB`;

/** " · 절 5(하위 3)" */
export function sectionsText(toc: readonly TocEntry[]): string {
  const { h2, h3 } = sectionCounts(toc);
  return ` · 절 ${h2}(하위 ${h3})`;
}
