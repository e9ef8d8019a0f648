/*
 * Keeps the status line in step with the session shown. Both a new state and a change in one of
 * the followed page facts end in show, which builds the chips afresh and renders them. During a
 * run a timer does the same, so that elapsed times move without any event.
 */
import { requireElement } from '../../dom/elements.ts';
import type { PageFacts } from '../../facts.ts';
import type { OfferedModels } from '../models.ts';
import type { ChatSessionState } from '../session-state.ts';
import type { StatusChip } from './chips.ts';
import { sessionChips } from './session-chips.ts';
import { renderStatusLine } from './status-line.ts';

/**
 * In milliseconds; run times under a minute show tenths of a second.
 */
const clockTick = 100;

/** The line under the prompt box. While a run goes on its clocks move. */
export class SessionStatus {
  private readonly models: OfferedModels;
  private readonly line = requireElement('chat-status');
  private readonly facts: PageFacts;
  private state: ChatSessionState | null = null;
  /** The session whose clocks move. */
  private running: ChatSessionState | null = null;
  private clock = 0;

  constructor(
    models: OfferedModels,
    facts: PageFacts,
    open: (window: NonNullable<StatusChip['opens']>) => void,
  ) {
    this.models = models;
    this.facts = facts;
    this.line.addEventListener('click', ({ target }) => {
      const chip = (target as Element).closest<HTMLElement>('button');
      // Chips that open nothing are spans, so closest finds no button for them.
      if (chip) open(chip.dataset.opens as NonNullable<StatusChip['opens']>);
    });
    // Facts can change before a session was shown; then there is nothing to draw.
    const again = () => this.state && this.show(this.state);
    facts.goal.follow(again);
    facts.tasks.follow(again);
    facts.sandboxProblem.follow(again);
    facts.persona.follow(again);
    facts.dispatch.follow(again);
  }

  show(state: ChatSessionState): void {
    this.state = state;
    renderStatusLine(
      this.line,
      sessionChips(state, this.models, this.facts, Date.now()),
      state.sessionId !== null,
    );
  }

  follow(state: ChatSessionState): void {
    this.show(state);
    const running = state.runId ? state : null;
    // The same state object keeps its timer. Restarting it at each call would put the next tick
    // off again and again.
    if (running === this.running) return;
    this.running = running;
    // The old timer holds on to the former state and would go on drawing it over the new one.
    clearInterval(this.clock);
    if (!running) return;
    this.clock = window.setInterval(() => {
      this.show(state);
      state.transcript.tick();
    }, clockTick);
  }
}
