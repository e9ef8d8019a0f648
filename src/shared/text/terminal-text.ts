import { firstCodePoints } from './code-points.ts';
import { escapeUnsafe } from './safe-text.ts';

const tailLines = 3;
const tailLineLength = 200;

/** What a terminal would show for its raw output, without blanks at the ends of lines. */
export function plainTerminalText(raw: string): string {
  const text = raw.replaceAll('\r\n', '\n');
  const lines: string[] = [];
  let line = new Line();
  let at = 0;
  while (at < text.length) {
    const end = indexFrom(control, text, at);
    if (end > at) line.write(text.slice(at, end));
    at = end + 1;
    switch (text[end]) {
      case '\n':
        lines.push(line.text());
        line = new Line();
        break;
      case '\r':
        line.moveCursor(() => 0);
        break;
      case '\b':
        line.moveCursor(cursor => Math.max(0, cursor - 1));
        break;
      case '\x1b':
        at = skipEscapeSequence(text, end);
        line.follow(text.slice(end + 1, Math.min(at, end + 5)));
        break;
      case '\x9b':
        at = skipControlSequence(text, end + 1);
        break;
    }
  }
  lines.push(line.text());
  return lines.join('\n');
}

/** The last lines of a running command, safe to draw. */
export function outputTailLines(raw: string): string[] {
  return plainTerminalText(raw)
    .split('\n')
    .filter(line => line.trim() !== '')
    .slice(-tailLines)
    .map(line => escapeUnsafe(line.replaceAll('\t', '    ')).replaceAll('\u061c', '\\u061c'))
    .map(line => firstCodePoints(line, tailLineLength));
}

/** Kept as a text for as long as the cursor stays at its end: commands may write megabytes. */
class Line {
  private written = '';
  private cells: string[] | null = null;
  private cursor = 0;

  write(text: string) {
    if (this.cells === null) {
      this.written += text;
      return;
    }
    for (const point of text) {
      this.cells[this.cursor] = point;
      this.cursor += 1;
    }
  }

  moveCursor(from: (cursor: number) => number) {
    if (this.cells === null) {
      this.cells = [...this.written];
      this.cursor = this.cells.length;
    }
    this.cursor = from(this.cursor);
  }

  /** Programs also write progress over itself with sequences: to the start of the line, clear its rest, clear it. */
  follow(sequence: string) {
    if (/^\[[01]?G$/.test(sequence)) this.moveCursor(() => 0);
    else if (/^\[0?K$/.test(sequence)) this.cells?.splice(this.cursor);
    else if (sequence === '[2K') {
      this.written = '';
      this.cells = null;
    }
  }

  text(): string {
    return (this.cells?.join('') ?? this.written).trimEnd();
  }
}

/** Everything that is not simply written; a tab is. */
const control = /[\0-\x08\n-\x1f\x7f\x9b]/g;
const commandEnd = /\x07|\x1b\\/g;
const controlSequenceEnd = /[@-~]/g;

/** The index after the escape sequence that starts at `at`. */
export function skipEscapeSequence(text: string, at: number): number {
  const kind = text[at + 1] ?? '';
  if (kind === '[') return skipControlSequence(text, at + 2);
  if (/[\]PX^_]/.test(kind)) {
    const end = indexFrom(commandEnd, text, at + 2);
    return end + (text[end] === '\x1b' ? 2 : 1);
  }
  const second = at + 1 + pointLength(text, at + 1);
  return /[()*+\-./#% ]/.test(kind) ? second + pointLength(text, second) : second;
}

function skipControlSequence(text: string, at: number): number {
  return indexFrom(controlSequenceEnd, text, at) + 1;
}

/** Where `pattern` (with the g flag) first matches from `at` on, else the end of the text. */
function indexFrom(pattern: RegExp, text: string, at: number): number {
  pattern.lastIndex = at;
  return pattern.exec(text)?.index ?? text.length;
}

const pointLength = (text: string, at: number) => ((text.codePointAt(at) ?? 0) > 0xffff ? 2 : 1);
