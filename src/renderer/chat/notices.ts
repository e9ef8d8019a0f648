import type { PageFacts } from '../facts.ts';
import type { OutputHandlers } from '../outputs.ts';
import type { ChatSessionState } from './session-state.ts';
import type { ChatSessions } from './sessions.ts';

type Notice = { text: string; className?: string };

const mostKept = 20;

/** What is said in conversations beside their runs. */
export class SessionNotices {
  readonly outputs: OutputHandlers<'session.notice' | 'lsp.notice'>;
  private readonly sessions: ChatSessions;
  private readonly facts: PageFacts;
  /**
   * What was said in a session since its last run. It stands in no record, and a group or a project may take a minute
   * to be there: whoever has looked at another session meanwhile is told when he is back.
   */
  private readonly kept = new Map<string, Notice[]>();
  /** Errors that wait for a conversation to stand in. */
  private readonly errors: string[] = [];

  constructor(sessions: ChatSessions, facts: PageFacts) {
    this.sessions = sessions;
    this.facts = facts;
    this.outputs = {
      'session.notice': ({ sessionId, text }) => this.tell(sessionId, text),
      'lsp.notice': ({ text }) => sessions.shown.transcript.notice(text, 'notice lsp-warning'),
    };
    facts.sessions.follow(list => {
      if (list?.length === 0) this.tellErrors();
    });
  }

  /** Says something in the conversation of a session: now, and again when the user comes back to it. */
  tell(sessionId: string, text: string, className?: string): void {
    const { shown } = this.sessions;
    this.sessions.byId(sessionId)?.transcript.notice(text, className);
    // What comes in the middle of a run that the user sees is soon behind him.
    if (sessionId === shown.sessionId && shown.runId) return;
    const before = this.kept.get(sessionId) ?? [];
    this.kept.set(sessionId, [...before, { text, className }].slice(-mostKept));
  }

  /** Tells an error as soon as there is a conversation for it to stand in. */
  error(text: string): void {
    this.errors.push(text);
    if (this.sessions.shown.sessionId || this.facts.sessions.value?.length === 0) this.tellErrors();
  }

  tellErrors(): void {
    for (const error of this.errors.splice(0)) this.sessions.shown.transcript.notice(error, 'error');
  }

  /** Says what was kept again in a conversation that was drawn anew. */
  repeat({ sessionId, transcript }: ChatSessionState): void {
    for (const { text, className } of this.kept.get(sessionId ?? '') ?? []) {
      transcript.notice(text, className);
    }
  }

  forget(sessionId: string | null): void {
    this.kept.delete(sessionId ?? '');
  }
}
