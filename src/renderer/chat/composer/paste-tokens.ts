import { parseSlashCommand } from '../../../shared/prompt/commands.ts';
import { pushHistory } from '../../../shared/prompt/prompt-history.ts';
import { isShellCommand } from '../../../shared/prompt/shell-lines.ts';
import { firstCodePoints, lastCodePoints } from '../../../shared/text/code-points.ts';
import { LastingText } from '../../lasting-text.ts';

const foldNewlines = 3;
const maxChars = 500;
/** With more than this in it, each key in the box takes its time. */
const mostInBox = 10_000;

/** Long pastes stand in the prompt box as a short mark each, and go out whole. */
export class PasteTokens {
  private count = 0;
  private readonly texts = new Map<string, string>();
  /**
   * Pasted texts that begin like a command. Wherever one comes back, also out of the history of earlier days, it gets a
   * mark again: Enter would carry it out otherwise.
   */
  private readonly commands: string[] = [];
  private readonly lasting = new LastingText('oru.pasted-commands');

  /** Brings those of the windows before. */
  async load(): Promise<void> {
    const { text } = await this.lasting.read();
    if (text) this.commands.unshift(...text.split('\0'));
  }

  /** What to put into the box for a pasted text. */
  add(pasted: string): string {
    const text = cleanPaste(pasted);
    // What goes out has no blanks around it.
    const sent = text.trim();
    // However short: whoever pastes lines of a notebook means the model.
    const isScript = isShellCommand(sent) && sent.includes('\n');
    if (isShort(text) && !isScript) return text;
    if (isCommand(sent) && (isScript || !isShort(sent)) && pushHistory(this.commands, sent))
      this.lasting.write(this.commands.join('\0'), true);
    return this.tokenFor(text);
  }

  /** A text that comes back, with marks for the pasted commands in it. */
  refold(written: string): string {
    return this.commands.reduce(
      (text, pasted) => text.replaceAll(pasted, () => this.tokenFor(pasted)),
      written,
    );
  }

  /**
   * A text that comes back into the box: of one that is too long for it a mark stands for the middle. What the user has
   * written himself stands before what he has pasted, or after it.
   */
  fold(written: string): string {
    const refolded = this.refold(written);
    if (refolded.length <= mostInBox) return refolded;
    const text = this.expand(refolded);
    const isPasted = isCommand(text) && !isCommand(refolded);
    const head = isPasted ? '' : firstCodePoints(text, maxChars);
    const tail = lastCodePoints(text, maxChars);
    const middle = text.slice(head.length, text.length - tail.length);
    return head + this.tokenFor(middle) + tail;
  }

  private tokenFor(text: string): string {
    const breaks = breaksIn(text);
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
    return text.replace(mark, token => this.texts.get(token) ?? token);
  }

  /** The same again with marks of its own: those of the one go when it is sent. */
  copy(text: string): string {
    return text.replace(mark, token => (this.has(token) ? this.tokenFor(this.texts.get(token)!) : token));
  }

  /** After a text went out. What was folded in another one stays. */
  forget(text: string): void {
    for (const token of this.texts.keys()) if (text.includes(token)) this.texts.delete(token);
  }
}

const mark = /\[Pasted text #\d+(?: \+\d+ lines)?\]/g;

const isCommand = (text: string) => isShellCommand(text.trim()) || parseSlashCommand(text) !== null;

const breaksIn = (text: string) => text.split('\n').length - 1;

const isShort = (text: string) =>
  breaksIn(text) < foldNewlines && text.length <= 2 * maxChars && [...text].length <= maxChars;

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
