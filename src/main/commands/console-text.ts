import { skipEscapeSequence } from '../../shared/text/terminal-text.ts';
import type { TerminalSize } from './pseudo-terminal.ts';

const plain = /[^\0-\x08\n-\x1f]+/y;
/** Colours and the like, which leave the cursor where it is. */
const settings = /(?:\x1b\[[\d;?]*[hlmKX])+/y;
const lineEnd = /(?:\r(?:\x1b\[[\d;?]*[hlm])*)?\n/y;
const kinds = [plain, settings, lineEnd];
const cursorShown = /\x1b\[\?25[hl]/y;

/**
 * What the console of Windows has written, as lines. The console knows only rows, and has ways that plain text knows
 * nothing of:
 * - It passes over empty lines and wide gaps by moving the cursor. Without that "one", an empty line and "two" would be
 *   "onetwo". Here they are line ends and blanks again. Moves to what has been written before stay.
 * - Several versions end a line wherever it reaches the edge. Here such rows are one line again. Behind a line that
 *   really ends there comes an empty row.
 *
 * Wine, on which the application is tried without a Windows, gives every character one column and has no such empty
 * row. But it shows or hides the cursor between what a program writes and what it writes next.
 */
export function consoleText(raw: string, size: TerminalSize, ofWine = false): string {
  const measure = ofWine ? () => 1 : columnsOf;
  const rows = new ConsoleRows(size, measure);
  let text = '';
  let taken = 0;
  let at = 0;
  while (at < raw.length) {
    const start = at;
    const kind = kinds.find(pattern => startsAt(pattern, raw, start));
    if (kind) at = kind.lastIndex;
    else at = raw[start] === '\x1b' ? skipEscapeSequence(raw, start) : start + 1;
    const part = raw.slice(start, at);
    let instead: string | null = null;
    if (kind === plain) rows.write(part);
    else if (kind === lineEnd && ofWine && startsAt(cursorShown, raw, at)) rows.endLine();
    else if (kind === lineEnd) instead = rows.end(startsWide(raw, at, measure));
    else if (!kind) instead = rows.follow(part, startsWide(raw, at, measure));
    if (instead === null) continue;
    text += raw.slice(taken, start) + instead;
    taken = at;
  }
  return text + raw.slice(taken);
}

/** Whether `pattern`, which is sticky, matches at `at`; then its `lastIndex` is the end. */
function startsAt(pattern: RegExp, text: string, at: number): boolean {
  pattern.lastIndex = at;
  return pattern.test(text);
}

/** Whether the next character takes two columns. */
function startsWide(raw: string, at: number, measure: Measure): boolean {
  const next = startsAt(settings, raw, at) ? settings.lastIndex : at;
  return measure(raw.codePointAt(next) ?? 0) === 2;
}

/** How many columns the console gives to a character. */
type Measure = (code: number) => number;

/** Syllables, Chinese characters and their signs, and pictures are wide. */
function columnsOf(code: number): number {
  if (code < 0x1100) return 1;
  const wide =
    code < 0x1160 ||
    (code >= 0x2e80 && code < 0xa4d0) ||
    (code >= 0xac00 && code < 0xd7a4) ||
    (code >= 0xf900 && code < 0xfb00) ||
    (code >= 0xfe30 && code < 0xfe70) ||
    (code >= 0xff01 && code < 0xff61) ||
    (code >= 0xffe0 && code < 0xffe7) ||
    code > 0xffff;
  return wide ? 2 : 1;
}

const cursorMove = /^\x1b\[(\d*)(?:;(\d*))?([CH])$/;
/** No terminal is larger: who goes further only wants to know where it ends. */
const mostRows = 500;
const mostColumns = 1_000;
/** How rows of a table end: with a cut text, or with a number at the right. JSON, too, has two blanks: behind colons. */
const tableEnd = /(?:…|\.\.\.|(?<!:) {2}\S+)$/;

/** Follows the cursor. Where plain text would lose something, the answer stands in place of what was written. */
class ConsoleRows {
  private readonly size: TerminalSize;
  private readonly measure: Measure;
  private row = 1;
  private lowest = 1;
  private column = 0;
  /** What stands in this row, up to the cursor. */
  private written = '';
  /** The row belongs to the line above. */
  private continues = false;

  constructor(size: TerminalSize, measure: Measure) {
    this.size = size;
    this.measure = measure;
  }

  write(run: string) {
    let start = 0;
    for (let at = 0; at < run.length; at += 1) {
      const code = run.codePointAt(at)!;
      const columns = this.measure(code);
      // Other versions leave it to the terminal to go on in the next row.
      if (this.column + columns > this.size.columns) {
        this.enter(this.row + 1, true);
        start = at;
      }
      this.column += columns;
      if (code > 0xffff) at += 1;
    }
    this.written += run.slice(start);
  }

  endLine() {
    this.enter(this.row + 1, false);
  }

  end(nextIsWide: boolean): string | null {
    const joint = this.joint(nextIsWide);
    this.enter(this.row + 1, joint !== null);
    return joint;
  }

  /** A control character or an escape sequence. */
  follow(sequence: string, nextIsWide: boolean): string | null {
    const { written } = this;
    if (sequence === '\r') {
      this.column = 0;
      this.written = '';
      // To the start of its row, which may be in the middle of its line.
      return this.continues ? '\b'.repeat([...written].length) : null;
    }
    if (sequence === '\b' && written !== '') {
      this.column -= this.measure(written.charCodeAt(written.length - 1));
      this.written = written.slice(0, -1);
    }
    const [, first = '', second = '', kind = ''] = cursorMove.exec(sequence) ?? [];
    const count = Number(first) || 1;
    if (kind === 'C' && count <= mostColumns) return this.blanks(count);
    if (kind !== 'H' || count > mostRows) return null;
    const down = count - this.lowest;
    const column = Math.min(Number(second) || 1, mostColumns) - 1;
    if (down <= 0) {
      if (count !== this.row) this.enter(count, false);
      this.column = column;
      return null;
    }
    const joint = this.row === this.lowest ? this.joint(nextIsWide) : null;
    this.enter(count, joint !== null && down === 1);
    const ends = '\r\n'.repeat(joint === null ? down : down - 1);
    return (joint ?? '') + ends + this.blanks(column);
  }

  private blanks(count: number): string {
    const blanks = ' '.repeat(Math.min(count, this.size.columns - this.column));
    this.write(blanks);
    return blanks;
  }

  private enter(row: number, continues: boolean) {
    // At the bottom the screen moves up instead.
    this.row = Math.min(row, this.size.rows);
    this.lowest = Math.max(this.lowest, this.row);
    this.column = 0;
    this.written = '';
    this.continues = continues;
  }

  /** What joins this row with the next one; null when its line ends here. */
  private joint(nextIsWide: boolean): string | null {
    const left = this.size.columns - this.column;
    // Several blanks only fill up the row; two may be the one between words, and one in the place of a syllable.
    const fill = left === 0 && nextIsWide ? '   ' : '  ';
    if (left > 1 || this.written === '' || this.written.endsWith(fill)) return null;
    // A syllable that finds only one column left stands in the next row,
    if (left === 1) return nextIsWide && !tableEnd.test(this.written) ? '' : null;
    // and a blank may fill its place.
    return this.written.endsWith(' ') && nextIsWide ? '\b' : '';
  }
}
