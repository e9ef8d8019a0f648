import type { PermissionMode } from '../../../shared/messages/fields.ts';

/** A prompt that may have to be sent again. */
export type ResendRecord = {
  requestId: string;
  sessionId: string;
  text: string;
  model: string | null;
  mode: PermissionMode;
  /** When it was sent first. */
  queuedAt: number;
};

const mostWaiting = 5;
const mostAgeMs = 600_000;

/** Prompts that no service has read, for when the connection is back. Each belongs to its session. */
export class ResendQueue {
  private items: ResendRecord[] = [];
  private inFlight: string | null = null;
  /** Those that were sent again: none of them goes out a third time by itself. */
  private readonly handed = new Set<string>();

  get count(): number {
    return this.items.length;
  }

  countOf(sessionId: string | null): number {
    return this.items.filter(record => record.sessionId === sessionId).length;
  }

  enqueue(record: ResendRecord): 'queued' | 'duplicate' | 'full' {
    const { requestId } = record;
    if (this.handed.has(requestId) || this.items.some(known => known.requestId === requestId)) {
      return 'duplicate';
    }
    if (this.items.length >= mostWaiting) return 'full';
    this.items.push(record);
    return 'queued';
  }

  /** Takes out what has waited too long. */
  expire(now: number): ResendRecord[] {
    return this.takeOut(
      ({ requestId, queuedAt }) => requestId !== this.inFlight && now - queuedAt >= mostAgeMs,
    );
  }

  /** The oldest prompt of the session, to be sent again now. It stays in the queue until it is settled. */
  take(sessionId: string | null): ResendRecord | null {
    if (this.inFlight !== null) return null;
    const record = this.items.find(waiting => waiting.sessionId === sessionId);
    if (!record || this.handed.has(record.requestId)) return null;
    this.inFlight = record.requestId;
    this.handed.add(record.requestId);
    return record;
  }

  /** It was read, or will never be. */
  settle(requestId: string): void {
    this.land(requestId);
    this.takeOut(record => record.requestId === requestId);
  }

  /** The connection was not there after all: it can be taken once more. */
  unsent(requestId: string): void {
    this.land(requestId);
    this.handed.delete(requestId);
  }

  /** A new prompt of a session takes the place of those that wait there; without one all go. */
  clear(sessionId?: string | null): ResendRecord[] {
    const removed = this.takeOut(record => sessionId === undefined || record.sessionId === sessionId);
    for (const { requestId } of removed) {
      this.land(requestId);
      this.handed.delete(requestId);
    }
    return removed;
  }

  private land(requestId: string): void {
    if (this.inFlight === requestId) this.inFlight = null;
  }

  private takeOut(goes: (record: ResendRecord) => boolean): ResendRecord[] {
    const removed = this.items.filter(goes);
    this.items = this.items.filter(record => !removed.includes(record));
    return removed;
  }
}
