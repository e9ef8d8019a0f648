import type { Unasked } from '../../../shared/messages/fields.ts';
import type { SentMessage } from '../session-state.ts';

/** A prompt that may have to be sent again. */
export type ResendRecord = {
  /** The id of what stands last in the conversation. */
  last: string;
  /** Of all that stands there and no service has read: what leaves it when nothing is sent any more. */
  ids: string[];
  sessionId: string;
  /** It was written for this one, where it answered then. */
  model: string;
  service: string | null;
  text: string;
  /** What the user has written of it, and of those before it that no service has read either. */
  typed: SentMessage[];
  /** What he has written of it on a phone. Where he has only left, it stays in the conversation. */
  byPhone?: SentMessage[];
  /** The first prompt of a goal stands before it, and no service has read that either. */
  goal?: boolean;
  /** Who wrote it, if not the user here: a loop gives it again, and a phone wants to hear. */
  origin?: Unasked | null;
  /** When it was sent first. */
  queuedAt: number;
};

const mostWaiting = 5;
const mostAgeMs = 600_000;

/**
 * Prompts that no service has read, for when the connection is back. Only the last of a session: those before it stand
 * in the same conversation.
 */
export class ResendQueue {
  private readonly records = new Map<string, ResendRecord>();

  get all(): ResendRecord[] {
    return [...this.records.values()];
  }

  /** How many prompts of the session wait. */
  countOf(sessionId: string | null): number {
    const record = this.records.get(sessionId ?? '');
    return record ? Math.max(record.typed.length, 1) : 0;
  }

  /** What has to go so that the record can wait: a loop's prompt, for one that somebody has typed. */
  inTheWayOf({ typed }: ResendRecord): ResendRecord | undefined {
    const isFull = this.records.size >= mostWaiting;
    return isFull && typed.length > 0 ? this.all.find(({ origin }) => origin === 'loop') : undefined;
  }

  /** False when too many sessions wait. */
  add(record: ResendRecord): boolean {
    if (this.records.size >= mostWaiting) return false;
    this.records.set(record.sessionId, record);
    return true;
  }

  take(sessionId: string): ResendRecord | null {
    const record = this.records.get(sessionId) ?? null;
    this.records.delete(sessionId);
    return record;
  }

  /** Takes out what has waited too long. */
  expire(now: number): ResendRecord[] {
    const expired = this.all.filter(({ queuedAt }) => now - queuedAt >= mostAgeMs);
    for (const { sessionId } of expired) this.take(sessionId);
    return expired;
  }
}
