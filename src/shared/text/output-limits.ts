import { firstCodePoints } from './code-points.ts';

const controls = '\\0-\\x17\\x19\\x1c-\\x1f\\x7f';
/** A sequence that says how often something is done: its parameters and its last letter. Controls may stand in it. */
const counted = new RegExp(`(?:\\x1b[${controls}]*\\[|\\x9b)([${controls}\\x20-\\x3f]*)([ILMSTZb])`, 'g');
const unfinished = new RegExp(
  `^(?:\\x1b[${controls}]*(?:\\[[${controls}\\x20-\\x3f]*)?|\\x9b[${controls}\\x20-\\x3f]*)$`,
);
const control = new RegExp(`[${controls}]`, 'g');
const longestSequence = 1_024;

/** What takes no place of its own and is drawn over the letter before it. */
const marks = /[\p{Mn}\p{Me}\p{Cf}\u1160-\u11ff]+/gu;
const mostMarks = 8;

/**
 * A few bytes of output can ask a terminal for seconds of work: to insert two thousand million lines, or to draw
 * thousands of marks over one letter. Such counts are cut to the terminal's size, and a letter keeps a few marks.
 */
export class OutputLimits {
  /** A sequence whose end has not come yet. */
  private begun = '';
  /** How many the last letter has. */
  private marks = 0;

  take(output: string, size: { cols: number; rows: number }): string {
    const whole = this.begun + output;
    const last = Math.max(whole.lastIndexOf('\x1b'), whole.lastIndexOf('\x9b'));
    this.begun = last >= 0 && unfinished.test(whole.slice(last)) ? whole.slice(last) : '';
    const text = whole.slice(0, whole.length - this.begun.length);
    // No terminal reads one that long.
    if (this.begun.length > longestSequence) this.begun = '';
    return this.withFewMarks(text).replace(counted, (found, parameters: string, kind: string) => {
      const plain = parameters.replace(control, '');
      const most = 'LMST'.includes(kind) ? size.rows : size.cols;
      if (!(Number.parseInt(plain, 10) > most)) return found;
      const kept = parameters.match(control)?.join('') ?? '';
      return `${kept}\x1b[${plain.replace(/^\d+/, String(most))}${kind}`;
    });
  }

  private withFewMarks(text: string): string {
    if (text === '') return text;
    const before = this.marks;
    this.marks = 0;
    return text.replace(marks, (run, at: number) => {
      const has = at === 0 ? before : 0;
      const kept = firstCodePoints(run, Math.max(0, mostMarks - has));
      if (at + run.length === text.length) this.marks = has + kept.length;
      return kept;
    });
  }
}
