import { type IBuffer, type IBufferCell, type IBufferLine, type IMarker, Terminal } from '@xterm/headless';
import { breather } from '../../node/breather.ts';
import { OutputLimits } from '../../shared/text/output-limits.ts';
import { commandOutput } from './command.ts';
import type { TerminalSize } from './pseudo-terminal.ts';

/** Whose console has drawn an output before it came here. */
export type ConsoleKind = 'windows' | 'wine';

/** Whatever moves the cursor out of its line, or clears more than that line. */
const drawing = /\x1b(?:[78DEMc]|\[(?:[\d;]*[@-FHIJLMPSTXZ`abdefrsu]|(?:[2-9]|\d\d)\d*G|\?(?:47|104[79])h))/;

/**
 * Ways to clear the screen, other than the one whose text the terminal keeps: errors may stand there. The console of
 * Windows clears row by row.
 */
const clearing = (rows: number) =>
  new RegExp(
    String.raw`\x1bc|\x1b\[(?:1;1)?H(?:\x1b\[0?J|(?:\x1b\[\?25l)?(?:\x1b\[K\r\n){${rows - 1}}\x1b\[K)`,
    'g',
  );

/** In characters. However short a line is, the terminal takes a kilobyte for it: it keeps those of one piece. */
const pieceLength = 4_096;

/**
 * What a terminal shows in the end of an output that draws, such as progress in several lines, with all that has
 * scrolled away or was cleared. Any other output stays as it was written.
 */
export async function screenText(raw: string, size: TerminalSize, kind?: ConsoleKind): Promise<string> {
  if (!kind && !drawing.test(raw)) return raw;
  const text = raw.replace(clearing(size.rows), '\x1b[2J\x1b[H');
  const breathe = breather();
  try {
    const screen = new Screen(size, kind);
    for (let at = 0; at < text.length; at += pieceLength) {
      screen.write(text.slice(at, at + pieceLength));
      await breathe();
    }
    return screen.end();
  } catch {
    // The terminal breaks at a few sequences.
    return raw;
  }
}

/** The same at once, for some thousand characters. */
export function shortScreenText(raw: string, size: TerminalSize, kind: ConsoleKind): string {
  try {
    const screen = new Screen(size, kind);
    screen.write(raw);
    return screen.end();
  } catch {
    return raw;
  }
}

class Screen {
  private readonly kind: ConsoleKind | undefined;
  private readonly terminal: Terminal;
  private readonly limits = new OutputLimits();
  private readonly text = commandOutput();
  private readonly cell: IBufferCell;
  private hasTabs = false;
  /** The last row whose text has been taken out. */
  private taken: IMarker | undefined;

  constructor({ columns, rows }: TerminalSize, kind?: ConsoleKind) {
    this.kind = kind;
    this.terminal = new Terminal({
      cols: columns,
      rows,
      scrollback: pieceLength,
      scrollOnEraseInDisplay: true,
      allowProposedApi: true,
      logLevel: 'off',
    });
    const { buffer, parser, unicode } = this.terminal;
    this.cell = buffer.active.getNullCell();
    // What has scrolled away stays.
    parser.registerCsiHandler({ final: 'J' }, ([mode]) => mode === 3);
    if (!kind) return;
    const wcwidth = kind === 'wine' ? () => 1 as const : columnsOf;
    unicode.register({ version: kind, wcwidth, charProperties: code => wcwidth(code) << 1 });
    unicode.activeVersion = kind;
    // Wine shows or hides the cursor between what a program writes and what it writes next.
    const beginsLine = () => {
      if (this.terminal.buffer.active.cursorX === 0) this.terminal.registerMarker();
      return false;
    };
    if (kind === 'wine')
      for (const final of 'hl') parser.registerCsiHandler({ prefix: '?', final }, beginsLine);
  }

  write(piece: string): void {
    const { terminal } = this;
    this.hasTabs ||= piece.includes('\t');
    // Behind an input a terminal reads at once, and not in a turn of its own, where nobody would catch its errors.
    terminal.input('');
    terminal.write(this.limits.take(moved(piece, /[\x80-\x9f]/g, privateUse), terminal));
    const { active, normal } = terminal.buffer;
    // No row leaves a screen that a program has taken for itself.
    if (active !== normal) return;
    this.take(normal, this.firstRow, normal.baseY);
    // Else each row is looked for among those of thousands of lines.
    for (const marker of [...terminal.markers]) if (marker.line < normal.baseY) marker.dispose();
    this.taken = terminal.registerMarker(-normal.cursorY - 1);
  }

  end(): string {
    const { active, normal } = this.terminal.buffer;
    this.take(normal, this.firstRow, lastRow(normal) + 1);
    if (active !== normal) this.take(active, 0, lastRow(active) + 1);
    this.terminal.dispose();
    return moved(this.text.text.replace(/\n$/, ''), /[\ue080-\ue09f]/g, -privateUse);
  }

  private get firstRow(): number {
    return (this.taken?.line ?? -1) + 1;
  }

  private take(buffer: IBuffer, from: number, to: number) {
    for (let row = from; row < to; row += 1) {
      const { text, columns } = this.read(buffer.getLine(row)!);
      const next = buffer.getLine(row + 1);
      const nextIsWide = next?.getCell(0, this.cell)?.getWidth() === 2;
      const left = this.terminal.cols - columns;
      let whole: string | null = null;
      // A syllable that finds only one column left stands in the next row.
      if (next?.isWrapped) whole = text + ' '.repeat(nextIsWide && left > 0 ? left - 1 : left);
      else if (this.kind && !this.beginsLine(row + 1)) whole = joined(text, left, nextIsWide);
      this.text.add(whole ?? `${text}\n`);
    }
  }

  private read(line: IBufferLine): { text: string; columns: number } {
    const { cell } = this;
    const cells: string[] = [];
    let columns = 0;
    for (let at = 0; at < line.length; at += cell.getWidth() || 1) {
      line.getCell(at, cell);
      const written = cell.getChars();
      if (written === '') continue;
      if (at > columns) cells.push(this.gap(columns, at));
      cells.push(written);
      columns = at + cell.getWidth();
    }
    return { text: cells.join(''), columns };
  }

  /** What has led over places that nothing was written to: blanks, or tabs. */
  private gap(from: number, to: number): string {
    if (this.hasTabs && to % tabWidth === 0) return '\t'.repeat(Math.ceil((to - from) / tabWidth));
    return ' '.repeat(to - from);
  }

  private beginsLine(row: number): boolean {
    return this.terminal.markers.some(({ line }) => line === row);
  }
}

/**
 * Text that was read in a wrong encoding is full of characters that are commands to the terminal: it would show nothing
 * of what follows. So they pass it as others.
 */
const privateUse = 0xe000;
const moved = (text: string, characters: RegExp, by: number) =>
  text.replace(characters, character => String.fromCharCode(character.charCodeAt(0) + by));

const tabWidth = 8;

/** The last row that holds something, or in which the cursor stands. */
function lastRow(buffer: IBuffer): number {
  let row = buffer.length - 1;
  while (row > buffer.baseY + buffer.cursorY && buffer.getLine(row)!.translateToString(true) === '') row -= 1;
  return row;
}

/** Syllables, Chinese characters and their signs, and pictures are wide. */
function columnsOf(code: number): 1 | 2 {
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

/** How rows of a table end: with a cut text, or with a number at the right. JSON, too, has two blanks: behind colons. */
const tableEnd = /(?:…|\.\.\.|(?<!:) {2}\S+)$/;

/** Frames are as wide as the terminal. */
const framed = /^[─-╿].*[│┃┐-┓┘-┛┤-┫║╕-╗╛-╝╡-╣╮╯]$/;

/**
 * Several versions of the console of Windows end a line wherever it reaches the edge. Here such rows are one line
 * again: what this one adds to it, or null when the line ends here. Behind a line that really ends there comes an empty
 * row.
 */
function joined(row: string, left: number, nextIsWide: boolean): string | null {
  // Several blanks only fill up the row; two may be the one between words, and one in the place of a syllable.
  const fill = left === 0 && nextIsWide ? '   ' : '  ';
  if (left > 1 || row === '' || row.endsWith(fill) || framed.test(row)) return null;
  // A syllable that finds only one column left stands in the next row,
  if (left === 1) return nextIsWide && !tableEnd.test(row) ? row : null;
  // and a blank may fill its place.
  return row.endsWith(' ') && nextIsWide ? row.slice(0, -1) : row;
}
