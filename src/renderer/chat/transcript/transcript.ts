import type { RunEvent } from '../../../shared/messages/run-events.ts';
import { makeElement } from '../../dom/elements.ts';
import { watchPress } from '../../dom/press.ts';
import { applyMarkdown } from '../markdown/apply.ts';
import { keepPlace, rowInView } from './place.ts';
import { answerRow, lineRow, userRow } from './rows.ts';
import { StreamedText } from './streamed-text.ts';
import { thinkingLabel } from './times.ts';
import {
  finishCard,
  noteVerdict,
  setAsked,
  type ToolCard,
  type ToolEnd,
  type ToolStart,
  toolCard,
} from './tools/tool-card.ts';
import { groupQuietTools, refreshLiveToolGroup } from './tools/tool-groups.ts';
import { detailsOpenState } from './tools/tool-rules.ts';
import { WaitingLine } from './waiting-line.ts';

export type TranscriptPage = {
  /** Whether the page shows all details unfolded. */
  expanded(): boolean;
  /** Called whenever a transcript grew. */
  grown(transcript: Transcript): void;
};

const partRows = 40;

/**
 * The rows of one session, in an element of their own: it is in the page while the session is shown
 * and goes on growing outside of it when the user looks at another one.
 *
 * They stand in parts, each beginning with a message: a part out of sight is not laid out, and only the last can
 * still change.
 */
export class Transcript {
  readonly list = makeElement('div', 'transcript');
  private readonly page: TranscriptPage;
  private part = makeElement('div', 'part');
  /** The calls that have not ended. */
  private readonly tools = new Map<string, ToolCard>();
  private readonly tails = new Map<ToolCard, string[]>();
  private readonly waiting = new WaitingLine();
  private readonly stream: StreamedText;
  private running = false;
  private replaying = false;
  private readonly pressed = watchPress(this.list, () => this.regroup());

  constructor(page: TranscriptPage) {
    this.page = page;
    this.stream = new StreamedText({
      append: row => this.append(row),
      thinkingBlock: label => this.thinkingBlock(label),
      inSight: () => this.list.isConnected,
      drawn: () => page.grown(this),
    });
    const noteToggle = ({ target }: Event) => {
      const details = target as HTMLDetailsElement;
      if (details.open === page.expanded()) delete details.dataset.toggled;
      else details.dataset.toggled = '1';
    };
    this.list.addEventListener('toggle', noteToggle, true);
  }

  append(row: HTMLElement): void {
    const fold = row.matches('.user') && row.querySelector<HTMLDetailsElement>('.prompt-rest');
    if (fold) this.openByRule(fold);
    if (this.replaying) {
      this.part.append(row);
      return;
    }
    this.stream.flush();
    this.waiting.sign(row.matches('.user'));
    this.waiting.remove();
    if (row.matches('.msg-row') && this.part.childElementCount >= partRows) {
      this.part = makeElement('div', 'part');
    }
    if (!this.part.parentElement) this.list.append(this.part);
    this.part.append(row);
    this.regroup();
    this.page.grown(this);
  }

  /** Takes rows away that turned out to be no part of the conversation. */
  remove(rows: HTMLElement[]): void {
    for (const row of rows) {
      const part = row.parentElement;
      row.remove();
      if (part?.childElementCount === 0) part.remove();
    }
  }

  notice(text: string, className = 'notice', button?: HTMLElement): void {
    if (!text) return;
    const row = lineRow(`msg ${className}`, text);
    if (button) row.append(' ', button);
    this.append(row);
  }

  user(text: string): void {
    this.append(userRow(text));
  }

  /** Draws stored rows in front of all that stand there. */
  drawBefore(draw: () => void): void {
    const { part } = this;
    const before = makeElement('div', 'part stored');
    this.part = before;
    this.replaying = true;
    try {
      draw();
    } finally {
      this.replaying = false;
      if (part.parentElement) this.part = part;
    }
    this.group(before, false);
    this.list.prepend(before);
  }

  wholeAnswer(text: string): void {
    const { row, bubble } = answerRow();
    applyMarkdown(bubble, text);
    this.append(row);
  }

  wholeThinking(text: string): void {
    const made = this.thinkingBlock(thinkingLabel(null));
    made.text.textContent = text;
    this.append(made.block);
  }

  /** What the model knows of an earlier conversation. */
  summary(label: string, text: string): void {
    const block = makeElement('details', 'earlier fold');
    const body = makeElement('div', 'msg assistant');
    applyMarkdown(body, text);
    block.append(makeElement('summary', '', label), body);
    this.openByRule(block);
    this.append(block);
  }

  streamAnswer(delta: string): void {
    this.waiting.sign();
    this.stream.takeAnswer(delta);
  }

  streamThinking(delta: string): void {
    this.waiting.sign();
    this.stream.takeThinking(delta);
  }

  endAnswer(): void {
    this.stream.end();
  }

  /** Draws the text that came since the last frame. */
  flush(): void {
    this.stream.flush();
  }

  startTool(start: ToolStart): ToolCard {
    const card = toolCard(start);
    this.tools.set(start.id, card);
    this.openByRule(card);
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
    if (!card) return;
    this.tails.set(card, lines);
    this.refreshLive(card);
  }

  finishTool(id: string, end: ToolEnd): void {
    const card = this.tools.get(id);
    if (!card) return;
    this.tools.delete(id);
    this.tails.delete(card);
    finishCard(card, end);
    if (this.replaying) return;
    this.waiting.sign();
    this.regroup();
    this.page.grown(this);
  }

  auto({ id, verdict }: Extract<RunEvent, { kind: 'auto' }>): void {
    const card = this.tools.get(id);
    if (card) noteVerdict(card, verdict);
    if (verdict) this.waiting.sign();
  }

  /** The user is asked whether this call may run; `answered` ends that. */
  asked(requestId: string, id: string): void {
    const call = this.tools.get(id);
    if (call) this.setAsked(call, requestId);
  }

  answered(requestId: string): void {
    const call = [...this.tools.values()].find(({ dataset }) => dataset.asked === requestId);
    if (call) this.setAsked(call, null);
  }

  setRunning(running: boolean): void {
    this.running = running;
    this.list.classList.toggle('running', running);
    this.waiting.sign();
    if (running) this.waiting.show(this.list);
    else {
      this.endAnswer();
      this.waiting.remove();
      // Nobody tells the end of those that went on when the engine died. They are drawn as they will be stored.
      for (const [id, { dataset }] of this.tools) {
        if (!dataset.user) this.finishTool(id, { isError: true, preview: 'interrupted before completion' });
      }
    }
    this.regroup();
  }

  /** The run waits for something else than the model, until the next row. */
  await(what: string, forService = false): void {
    this.waiting.await(what, forService);
  }

  /** Moves on the clock of the tool at work, or of the wait for the model. */
  tick(): void {
    const live = this.part.querySelector<HTMLElement>('.tool-group.live');
    if (live) refreshLiveToolGroup(live, this.tailOf);
    if (this.running && (this.tools.size === 0 || this.waiting.forService))
      this.waiting.showWhenSilent(this.list);
  }

  /** Opens or folds every detail after the page's own state changed. */
  applyDetails(): void {
    const apply = () => {
      for (const details of this.list.querySelectorAll('details')) this.openByRule(details);
    };
    const view = this.list.parentElement;
    // At its end the view stays there by itself.
    const row = view && view.scrollTop < 0 ? rowInView(view, '.part > *') : null;
    if (view && row) keepPlace(view, row, apply);
    else apply();
  }

  private setAsked(call: ToolCard, requestId: string | null): void {
    setAsked(call, requestId);
    this.refreshLive(call);
  }

  private regroup(): void {
    if (!this.pressed()) this.group(this.part, this.running);
  }

  private group(part: HTMLElement, running: boolean): void {
    groupQuietTools(part, {
      running,
      dress: group => this.openByRule(group),
      turned: group => this.turned(group),
      tail: this.tailOf,
    });
  }

  /** Out of sight nobody turns anything, and the page's own state has yet to be applied. */
  private turned(details: HTMLDetailsElement): boolean {
    return this.list.isConnected ? details.open !== this.page.expanded() : !!details.dataset.toggled;
  }

  private readonly tailOf = (card: ToolCard): string[] => this.tails.get(card) ?? [];

  private refreshLive(card: ToolCard): void {
    const group = card.closest<HTMLElement>('.tool-group.live');
    if (group) refreshLiveToolGroup(group, this.tailOf);
    this.page.grown(this);
  }

  private thinkingBlock(label: string) {
    const block = makeElement('details', 'thinking fold');
    const text = makeElement('pre', 'thinking-text');
    block.append(makeElement('summary', '', label), text);
    this.openByRule(block);
    return { block, text };
  }

  private openByRule(details: HTMLDetailsElement): void {
    details.open = detailsOpenState(this.page.expanded(), !!details.dataset.toggled);
  }
}
