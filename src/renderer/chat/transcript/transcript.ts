import type { RunEvent } from '../../../shared/messages/run-events.ts';
import { makeElement } from '../../dom/elements.ts';
import { watchPress } from '../../dom/press.ts';
import { applyMarkdown } from '../markdown/render.ts';
import { steadyMarkdown } from '../markdown/steady.ts';
import { answerRow, userRow } from './rows.ts';
import { thinkingLabel } from './times.ts';
import {
  finishCard,
  isFinished,
  noteVerdict,
  type ToolCard,
  type ToolEnd,
  type ToolStart,
  toolCard,
} from './tool-card.ts';
import { groupQuietTools, refreshLiveToolGroup } from './tool-groups.ts';
import { detailsOpenState } from './tool-rules.ts';

export type TranscriptPage = {
  /** Whether the page shows all details unfolded. */
  expanded(): boolean;
  /** Called whenever a transcript grew. */
  grown(transcript: Transcript): void;
};

type Thinking = { block: HTMLDetailsElement; text: HTMLElement; since: number; took: number | null };

/**
 * The rows of one session, in an element of their own: it is in the page while the session is shown
 * and goes on growing outside of it when the user looks at another one.
 */
export class Transcript {
  readonly list = makeElement('div', 'transcript');
  private readonly page: TranscriptPage;
  private readonly tools = new Map<string, ToolCard>();
  private readonly tails = new Map<ToolCard, string[]>();
  private answer: { bubble: HTMLElement; text: string } | null = null;
  private thinking: Thinking | null = null;
  /** Streamed text that is not drawn yet. */
  private answerText = '';
  private thinkingText = '';
  private frame = 0;
  private running = false;
  private replaying = false;
  private readonly pressed = watchPress(this.list, () => this.regroup());

  constructor(page: TranscriptPage) {
    this.page = page;
  }

  append(node: HTMLElement): void {
    this.flush();
    this.list.append(node);
    this.regroup();
    this.page.grown(this);
  }

  notice(text: string, className = 'notice'): void {
    if (text) this.append(makeElement('div', `msg ${className}`, text));
  }

  user(text: string): void {
    this.append(userRow(text));
  }

  /** Draws many stored rows at once: they are grouped when all stand there. */
  replay(draw: () => void): void {
    this.replaying = true;
    try {
      draw();
    } finally {
      this.replaying = false;
    }
    this.regroup();
    this.page.grown(this);
  }

  wholeAnswer(text: string): void {
    const { row, bubble } = answerRow();
    applyMarkdown(bubble, text);
    this.append(row);
  }

  wholeThinking(text: string): void {
    this.append(this.thinkingBlock(thinkingLabel(null), text).block);
  }

  streamAnswer(delta: string): void {
    if (this.thinking) this.endThinking(this.thinking);
    if (!this.answer) {
      const { row, bubble } = answerRow();
      this.append(row);
      this.answer = { bubble, text: '' };
    }
    this.answerText += delta;
    this.schedule();
  }

  streamThinking(delta: string): void {
    if (!this.thinking) {
      const made = this.thinkingBlock(thinkingLabel(null, true), '');
      this.append(made.block);
      this.thinking = { ...made, since: Date.now(), took: null };
    }
    this.thinkingText += delta;
    this.schedule();
  }

  endAnswer(): void {
    this.flush();
    if (this.answer) applyMarkdown(this.answer.bubble, this.answer.text);
    this.answer = null;
    if (this.thinking) this.endThinking(this.thinking);
    this.thinking = null;
  }

  /** The thinking lasted until the answer began, whatever still comes to its block. */
  private endThinking(thinking: Thinking): void {
    if (thinking.took !== null) return;
    thinking.took = Date.now() - thinking.since;
    thinking.block.querySelector('summary')!.textContent = thinkingLabel(thinking.took / 1000);
  }

  /** Draws the text that came since the last frame. */
  flush(): void {
    cancelAnimationFrame(this.frame);
    this.frame = 0;
    if (!this.answerText && !this.thinkingText) return;
    if (this.answer && this.answerText) {
      this.answer.text += this.answerText;
      applyMarkdown(this.answer.bubble, steadyMarkdown(this.answer.text));
    }
    this.thinking?.text.append(this.thinkingText);
    this.answerText = '';
    this.thinkingText = '';
    this.page.grown(this);
  }

  private schedule(): void {
    // Out of sight there are no frames to keep up with: the text is drawn when the session is shown.
    if (this.frame === 0 && this.list.isConnected) this.frame = requestAnimationFrame(() => this.flush());
  }

  startTool(start: ToolStart): ToolCard {
    const card = toolCard(start);
    this.tools.set(start.id, card);
    this.dress(card);
    this.append(card);
    return card;
  }

  toolRunning(id: string): void {
    const card = this.tools.get(id);
    if (!card) return;
    card.dataset.started = String(Date.now());
    this.refreshLive(card);
  }

  toolOutput(id: string, lines: string[]): void {
    const card = this.tools.get(id);
    if (!card || isFinished(card)) return;
    this.tails.set(card, lines);
    this.refreshLive(card);
  }

  finishTool(id: string, end: ToolEnd): void {
    const card = this.tools.get(id);
    if (!card) return;
    this.tails.delete(card);
    finishCard(card, end);
    this.regroup();
    this.page.grown(this);
  }

  auto({ id, verdict }: Extract<RunEvent, { kind: 'auto' }>): void {
    const card = this.tools.get(id);
    if (card) noteVerdict(card, verdict);
  }

  setRunning(running: boolean): void {
    this.running = running;
    if (!running) this.endAnswer();
    this.regroup();
  }

  /** Moves on the clock of the tool at work. */
  tick(): void {
    const live = this.list.querySelector<HTMLElement>('.tool-group.live');
    if (live) refreshLiveToolGroup(live, this.tailOf);
  }

  /** Opens or folds every detail after the page's own state changed. */
  applyDetails(): void {
    for (const details of this.list.querySelectorAll('details')) this.openByRule(details);
  }

  private regroup(): void {
    if (this.replaying || this.pressed()) return;
    groupQuietTools(this.list, {
      running: this.running,
      dress: group => this.dress(group),
      tail: this.tailOf,
    });
  }

  private readonly tailOf = (card: ToolCard): string[] => this.tails.get(card) ?? [];

  private refreshLive(card: ToolCard): void {
    const group = card.closest<HTMLElement>('.tool-group.live');
    if (group) refreshLiveToolGroup(group, this.tailOf);
    this.page.grown(this);
  }

  private thinkingBlock(label: string, text: string) {
    const block = makeElement('details', 'thinking');
    const body = makeElement('pre', 'thinking-text', text);
    block.append(makeElement('summary', '', label), body);
    this.dress(block);
    return { block, text: body };
  }

  private dress(details: HTMLDetailsElement): void {
    this.openByRule(details);
    details.addEventListener('toggle', () => {
      if (details.open === this.page.expanded()) delete details.dataset.toggled;
      else details.dataset.toggled = '1';
    });
  }

  private openByRule(details: HTMLDetailsElement): void {
    details.open = detailsOpenState(this.page.expanded(), !!details.dataset.toggled);
  }
}
