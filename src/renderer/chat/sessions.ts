import type { Activity } from '../facts.ts';
import type { ChatSessionState } from './session-state.ts';

const mostEndedRuns = 20;

/** The session in the chat pane, and those out of sight in which a run goes on. */
export class ChatSessions {
  private readonly background = new Map<string, ChatSessionState>();
  /** The sessions of the runs that ended last, by the runs. */
  private readonly endedRuns = new Map<string, string>();
  private current: ChatSessionState;

  constructor(first: ChatSessionState) {
    this.current = first;
  }

  get shown(): ChatSessionState {
    return this.current;
  }

  get all(): ChatSessionState[] {
    return [this.current, ...this.background.values()];
  }

  byRun(runId: string): ChatSessionState | undefined {
    return this.all.find(state => state.runId === runId);
  }

  byId(sessionId: string): ChatSessionState | undefined {
    return this.all.find(state => state.sessionId === sessionId);
  }

  /** Puts another session in the place of the shown one, whose run goes on out of sight. */
  show(state: ChatSessionState): void {
    const before = this.current;
    if (before.runId && before.sessionId) this.background.set(before.sessionId, before);
    if (state.sessionId) this.background.delete(state.sessionId);
    this.current = state;
  }

  /** Keeps a session in which a run begins out of sight. */
  keep(state: ChatSessionState): void {
    this.background.set(state.sessionId!, state);
  }

  /** The session of a run that ended not long ago. */
  ofEnded(runId: string): string | undefined {
    return this.endedRuns.get(runId);
  }

  /** Lets go of a session out of sight in which nothing goes on any more. */
  ended(state: ChatSessionState, runId?: string): void {
    if (runId && state.sessionId) this.endedRuns.set(runId, state.sessionId);
    if (this.endedRuns.size > mostEndedRuns) this.endedRuns.delete(this.endedRuns.keys().next().value!);
    if (state !== this.current && !state.runId && state.sessionId) this.background.delete(state.sessionId);
  }

  activity(): Activity {
    const running = this.all.filter(state => state.runId && state.sessionId);
    const ids = (states: ChatSessionState[]) => states.map(state => state.sessionId!).sort();
    return { running: ids(running), waiting: ids(running.filter(({ approvals }) => approvals.size > 0)) };
  }
}
