import { firstCodePoints, lastCodePoints } from '../../../shared/text/code-points.ts';

const foldNewlines = 3;
const maxChars = 500;
/** With more than this in it, each key in the box takes its time. */
const mostInBox = 10_000;

/** Long pastes stand in the prompt box as a short mark each, and go out whole. */
export class PasteTokens {
  private count = 0;
  private readonly texts = new Map<string, string>();

  /** What to put into the box for a pasted text. */
  add(pasted: string): string {
    const text = cleanPaste(pasted);
    const breaks = text.split('\n').length - 1;
    if (breaks < foldNewlines && text.length <= 2 * maxChars && [...text].length <= maxChars) return text;
    return this.tokenFor(text, breaks);
  }

  /**
   * A text that comes back into the box: of one that is too long for it a mark stands for the middle. What the user has
   * written himself stands before what he has pasted, or after it.
   */
  fold(written: string): string {
    if (written.length <= mostInBox) return written;
    const text = this.expand(written);
    const head = firstCodePoints(text, maxChars);
    const tail = lastCodePoints(text, maxChars);
    const middle = text.slice(head.length, text.length - tail.length);
    return head + this.tokenFor(middle, middle.split('\n').length - 1) + tail;
  }

  private tokenFor(text: string, breaks: number): string {
    this.count += 1;
    const token = `[Pasted text #${this.count}${breaks > 0 ? ` +${breaks} lines` : ''}]`;
    this.texts.set(token, text);
    return token;
  }

  has(token: string): boolean {
    return this.texts.has(token);
  }

  /** The text with every mark replaced by what it stands for. */
  expand(text: string): string {
    return text.replace(/\[Pasted text #\d+(?: \+\d+ lines)?\]/g, token => this.texts.get(token) ?? token);
  }

  /** After a text went out. What was folded in another one stays. */
  forget(text: string): void {
    for (const token of this.texts.keys()) if (text.includes(token)) this.texts.delete(token);
  }
}

const terminalCodes = /\x1b(?:\[[0-?]*[ -/]*[@-~]|\][^\x07\x1b]*(?:\x07|\x1b\\)|[@-Z\\-_])/g;

/** Plain text with plain line ends: nothing that a terminal would take for a command, or that turns the text around. */
export const cleanPaste = (text: string): string =>
  text
    .replace(terminalCodes, '')
    .replace(/\r\n?/g, '\n')
    .replaceAll('\t', '    ')
    .replace(/[\0-\x09\x0b-\x1f\x7f-\x9f\u200e\u200f\u202a-\u202e\u2066-\u2069]/g, '');

/** The bracketed mark that ends or begins at the caret; null when it is no known one. */
export function tokenAt(
  text: string,
  caret: number,
  backward: boolean,
  isToken: (token: string) => boolean,
): { start: number; end: number } | null {
  const start = backward ? text.lastIndexOf('[', caret - 1) : caret;
  const end = backward ? caret : text.indexOf(']', caret) + 1;
  const token = text.slice(start, end);
  return start >= 0 && /^\[[^[\]]*\]$/.test(token) && isToken(token) ? { start, end } : null;
}
