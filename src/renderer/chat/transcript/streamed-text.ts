import { makeElement } from '../../dom/elements.ts';
import { applyMarkdown } from '../markdown/apply.ts';
import { answerRow } from './rows.ts';
import { thinkingLabel } from './times.ts';

export type StreamPage = {
  append(row: HTMLElement): void;
  thinkingBlock(label: string): { block: HTMLDetailsElement; text: HTMLElement };
  /** Out of sight there are no frames to keep up with: the text is drawn when the session is shown. */
  inSight(): boolean;
  /** Text was drawn. */
  drawn(): void;
};

type Thinking = { block: HTMLDetailsElement; text: HTMLElement; since: number; took: number | null };

/** The answer and the thinking that stream in, drawn once a frame. */
export class StreamedText {
  private readonly page: StreamPage;
  private answer: { bubble: HTMLElement; text: string } | null = null;
  private thinking: Thinking | null = null;
  /** What is not drawn yet. */
  private answerText = '';
  private thinkingText = '';
  private frame = 0;

  constructor(page: StreamPage) {
    this.page = page;
  }

  takeAnswer(delta: string): void {
    if (this.thinking) this.endThinking(this.thinking);
    if (!this.answer) {
      const { row, bubble } = answerRow();
      this.page.append(row);
      this.answer = { bubble, text: '' };
    }
    this.answerText += delta;
    this.schedule();
  }

  takeThinking(delta: string): void {
    if (!this.thinking) {
      const made = this.page.thinkingBlock(thinkingLabel(null, true));
      made.block.firstElementChild!.append(makeElement('span', 'dot working'));
      this.page.append(made.block);
      this.thinking = { ...made, since: Date.now(), took: null };
    }
    this.thinkingText += delta;
    this.schedule();
  }

  end(): void {
    this.flush();
    if (this.answer) applyMarkdown(this.answer.bubble, this.answer.text);
    this.answer = null;
    if (this.thinking) this.endThinking(this.thinking);
    this.thinking = null;
  }

  /** Draws what came since the last frame. */
  flush(): void {
    cancelAnimationFrame(this.frame);
    this.frame = 0;
    if (!this.answerText && !this.thinkingText) return;
    if (this.answer && this.answerText) {
      this.answer.text += this.answerText;
      applyMarkdown(this.answer.bubble, this.answer.text, true);
    }
    this.thinking?.text.append(this.thinkingText);
    this.answerText = '';
    this.thinkingText = '';
    this.page.drawn();
  }

  /** The thinking lasted until the answer began, whatever still comes to its block. */
  private endThinking(thinking: Thinking): void {
    if (thinking.took !== null) return;
    thinking.took = Date.now() - thinking.since;
    thinking.block.querySelector('summary')!.textContent = thinkingLabel(thinking.took / 1000);
  }

  private schedule(): void {
    if (this.frame === 0 && this.page.inSight()) this.frame = requestAnimationFrame(() => this.flush());
  }
}
