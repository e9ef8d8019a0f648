import { firstCodePoints, lastCodePoints } from './code-points.ts';
import { skipEscapeSequence } from './terminal-text.ts';

const cutNote = (count: number) => `… (${count} characters cut) …`;
const cutNoteForm = /\n… \((\d+) characters cut\) …\n/;

/** An escape sequence that is cut in two would leave its rest as text. */
const begunSequence = /\x1b\[?[\d;?]*$/;

/**
 * A long text without its middle: the end of an output says what came of it. A note says how much is missing, with
 * what was missing before. In code points.
 */
export function bothEnds(text: string, most: number, note = cutNote): string {
  const head = firstCodePoints(text, most / 2);
  const tail = lastCodePoints(text, most / 2);
  const middle = text.slice(head.length, text.length - tail.length);
  if (middle === '') return text;
  const [before = '', missing = 0] = cutNoteForm.exec(middle) ?? [];
  const pairs = middle.match(/[\ud800-\udbff][\udc00-\udfff]/g)?.length ?? 0;
  return `${head}\n${note(middle.length - pairs - before.length + Number(missing))}\n${tail}`;
}

/** Both ends of an output that may be endless. */
export class OutputEnds {
  private readonly most: number;
  private readonly half: number;
  private head = '';
  private tail = '';
  private cut = 0;

  /** So many characters at most, with the note. */
  constructor(most: number) {
    this.most = most;
    this.half = Math.floor((most - cutNote(Number.MAX_SAFE_INTEGER).length - 2) / 2);
  }

  add(text: string): void {
    const room = this.half - this.head.length;
    this.head += text.slice(0, room);
    this.tail += text.slice(room);
    // Not for every piece: it copies all that stays.
    if (this.tail.length > 2 * this.half) this.shorten();
  }

  get text(): string {
    return this.parts.join('');
  }

  /** The whole text, or its ends with the note between them. */
  get parts(): string[] {
    this.shorten();
    if (this.cut === 0) return [this.head + this.tail];
    const head = this.head.replace(begunSequence, '');
    return [head, `\n${cutNote(this.cut + this.head.length - head.length)}\n`, this.tail];
  }

  private shorten(): void {
    let over = this.tail.length - this.half;
    if (over <= 0 || (this.cut === 0 && this.head.length + this.tail.length <= this.most)) return;
    const begun = begunSequence.exec(this.tail.slice(0, over));
    if (begun) over = skipEscapeSequence(this.tail, begun.index);
    this.cut += over;
    this.tail = this.tail.slice(over);
  }
}
