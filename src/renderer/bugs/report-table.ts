/*
 * Builds the table of bug reports and turns their codes into labels. `reportTable` makes the head
 * from `columns`, then takes one or two rows for each report from `rowsOf`. The label functions
 * return a code they don't know unchanged, so a cell still has something to show.
 */
import { type BugRecord, bugKinds, bugProducts } from '../../shared/bug-report.ts';
import { safeMultiLine, safeOneLine } from '../../shared/text/safe-text.ts';
import { catalogText } from '../../shared/texts/catalogue.ts';
import { shortTime } from '../dispatch/texts.ts';
import { makeElement } from '../dom/elements.ts';

/**
 * The order must match `cells` in `rowsOf`, and the length is also the width of the note's row.
 */
const columns = [
  catalogText('desktop.bug.col.title'),
  catalogText('desktop.bug.col.kind'),
  catalogText('desktop.win.bug.col.product'),
  catalogText('desktop.bug.col.status'),
  catalogText('desktop.bug.col.attachments'),
  catalogText('desktop.win.bug.col.created'),
  catalogText('desktop.win.bug.col.updated'),
];

const states = new Map([
  ['open', { label: '접수', look: 'badge' }],
  ['taken', { label: '확인 중', look: 'badge taken' }],
  ['closed', { label: '처리 끝', look: 'badge good' }],
]);

const labelIn = (choices: { value: string; label: string }[], value: string) =>
  choices.find(choice => choice.value === value)?.label ?? value;

export const bugKindLabel = (kind: string): string => labelIn(bugKinds, kind);
export const bugProductLabel = (code: string): string => labelIn(bugProducts, code);
/** The service may know states that are newer than this application. */
export const bugStatusLabel = (status: string): string => states.get(status)?.label ?? status;

/** What the user has reported, and what has become of it. */
export function reportTable(reports: readonly BugRecord[]): HTMLTableElement {
  const table = makeElement('table', 'table bug-table');
  const head = table.createTHead().insertRow();
  for (const name of columns) {
    const cell = makeElement('th', '', name);
    cell.scope = 'col';
    head.append(cell);
  }
  const body = table.createTBody();
  for (const report of reports) body.append(...rowsOf(report));
  return table;
}

/**
 * Gives a second row only for a closed report with a note: 'closed' with an empty note, or 'taken'
 * with a note, gives one.
 */
function rowsOf({ title, kind, product, status, note, imageCount, ...report }: BugRecord) {
  const name = safeOneLine(title);
  const row = makeElement('tr');
  const time = (text: string) => (text === '' ? '—' : shortTime(text));
  // An unknown state has no entry, so its look is undefined and its own code is the label.
  const state = makeElement('span', states.get(status)?.look, safeOneLine(bugStatusLabel(status)));
  const cells = [
    name,
    bugKindLabel(kind),
    safeOneLine(bugProductLabel(product)),
    state,
    imageCount === 0 ? '—' : catalogText('desktop.bug.imageCount', { n: imageCount }),
    time(report.createdAt),
    time(report.updatedAt),
  ];
  // `append` turns strings into text nodes, so markup in a title shows as plain characters.
  for (const content of cells) row.insertCell().append(content);
  row.cells[0]!.className = 'bug-title';
  row.cells[0]!.title = name;
  if (status !== 'closed' || note === '') return [row];

  // Set only when a note's row follows, so styles can tell such a row from the others.
  row.className = 'noted';
  const below = makeElement('tr');
  const cell = below.insertCell();
  // One cell spans all seven columns.
  cell.colSpan = columns.length;
  cell.append(makeElement('p', 'muted', catalogText('desktop.win.bug.note', { note: safeMultiLine(note) })));
  return [row, below];
}
