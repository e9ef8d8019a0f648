import { requireElement } from '../../dom/elements.ts';
import type { OfferedModels } from '../models.ts';
import type { ChatSessionState } from '../session-state.ts';
import { sessionChips } from './session-chips.ts';
import { renderStatusLine } from './status-line.ts';

const clockTick = 100;

/** The line under the prompt box. While a run goes on its clocks move. */
export class SessionStatus {
  private readonly models: OfferedModels;
  private readonly line = requireElement('chat-status');
  private clock = 0;

  constructor(models: OfferedModels) {
    this.models = models;
  }

  show(state: ChatSessionState): void {
    renderStatusLine(this.line, state.sessionId ? sessionChips(state, this.models, Date.now()) : []);
  }

  follow(state: ChatSessionState): void {
    this.show(state);
    clearInterval(this.clock);
    if (!state.runId) return;
    this.clock = window.setInterval(() => {
      this.show(state);
      state.transcript.tick();
    }, clockTick);
  }
}
