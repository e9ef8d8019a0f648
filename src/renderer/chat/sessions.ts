import type { PageRequest } from '../../shared/messages/page-requests.ts';
import type { PageFacts } from '../facts.ts';
import type { ChatSessionState } from './session-state.ts';

/** What the parts of the chat have in common. */
export type ChatBase = { request(request: PageRequest): void; facts: PageFacts; sessions: ChatSessions };

const mostEndedRuns = 20;

/** The session in the chat pane, and those out of sight in which a run goes on. */
export class ChatSessions {
  private readonly background = new Map<string, ChatSessionState>();
  /** The sessions of the runs that ended last, by the runs. */
  private readonly endedRuns = new Map<string, string>();
  private readonly facts: PageFacts;
  private current: ChatSessionState;
  private readonly followers: (() => void)[] = [];
  /** Each says whether the state of a session stays although no run goes on there. */
  readonly keepers: ((sessionId: string) => boolean)[] = [];

  constructor(facts: PageFacts, first: ChatSessionState) {
    this.facts = facts;
    this.current = first;
  }

  get shown(): ChatSessionState {
    return this.current;
  }

  /** The shown session; null when there is none or it is only previewed. */
  get openId(): string | null {
    return this.current.preview ? null : this.current.sessionId;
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

  /** As the user knows it from the list. */
  nameOf({ sessionId }: ChatSessionState): string {
    return this.facts.sessions.value?.find(({ id }) => id === sessionId)?.title || '새 세션';
  }

  /** Puts another session in the place of the shown one, whose run goes on out of sight. */
  show(state: ChatSessionState): void {
    const before = this.current;
    if (before.sessionId && this.isUsed(before)) this.background.set(before.sessionId, before);
    if (state.sessionId) this.background.delete(state.sessionId);
    this.current = state;
  }

  /** Tells the other rooms which session is shown now. */
  tellShown(): void {
    const { sessionId, preview, cwd, persona } = this.current;
    this.facts.shown.set({ id: sessionId, preview, folder: cwd || null });
    this.facts.persona.set(persona);
  }

  /** Calls whenever something of the shown session may look different. */
  follow(draw: () => void): void {
    this.followers.push(draw);
  }

  /** To be called by whoever has changed something of a session, or of what can be done in the shown one. */
  changed(state = this.current): void {
    this.tellActivity();
    if (state === this.current) for (const draw of this.followers) draw();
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
    if (state !== this.current && state.sessionId && !this.isUsed(state))
      this.background.delete(state.sessionId);
  }

  private isUsed({ runId, sessionId }: ChatSessionState): boolean {
    return runId !== null || (sessionId !== null && this.keepers.some(keeps => keeps(sessionId)));
  }

  private tellActivity(): void {
    const running = this.all.filter(state => state.runId && state.sessionId);
    const ids = (states: ChatSessionState[]) => states.map(state => state.sessionId!).sort();
    const waiting = running.filter(({ approvals }) => approvals.size > 0);
    this.facts.activity.set({ running: ids(running), waiting: ids(waiting) });
  }
}
