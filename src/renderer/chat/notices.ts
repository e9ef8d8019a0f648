import type { ChatSessionState } from './session-state.ts';

const mostKept = 20;

/**
 * What the engine has said in a session since its last run. It stands in no record, and a group may take a minute to
 * be there: whoever has looked at another session meanwhile is told when he is back.
 */
export class SessionNotices {
  private readonly kept = new Map<string, string[]>();

  add(sessionId: string, text: string): void {
    this.kept.set(sessionId, [...(this.kept.get(sessionId) ?? []), text].slice(-mostKept));
  }

  /** Says it again in a conversation that was drawn anew. */
  repeat({ sessionId, transcript }: ChatSessionState): void {
    for (const text of this.kept.get(sessionId ?? '') ?? []) transcript.notice(text);
  }

  forget(sessionId: string | null): void {
    this.kept.delete(sessionId ?? '');
  }
}
