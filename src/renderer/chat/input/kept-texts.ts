import { isRecord } from '../../../shared/checks.ts';
import { imageMark, type PendingImage } from '../../images/pending-images.ts';
import type { KeptMessage, ReturnedMessage } from '../session-state.ts';

const storageKey = 'oru.kept-texts';

/** Most have only a text. */
type Stored = string | KeptMessage;

/**
 * What belongs into the prompt boxes of sessions out of sight: half-written messages, and prompts that came back. The
 * texts of it outlive the window, with the requests of other sessions that belong to them.
 */
export class KeptTexts {
  private readonly kept = new Map<string, ReturnedMessage[]>();
  private readonly storage: Storage;
  private readonly toForget = new Set<string>();
  private saved = '';

  constructor(storage: Storage = localStorage) {
    this.storage = storage;
    for (const [sessionId, messages] of Object.entries(readStored(storage))) {
      this.kept.set(
        sessionId,
        messages.map(message => ({ ...message, images: [] })),
      );
    }
  }

  /** What came back stands in front of what was being written. */
  add(sessionId: string, message: ReturnedMessage, place: 'front' | 'back'): void {
    const before = this.kept.get(sessionId) ?? [];
    this.kept.set(sessionId, place === 'front' ? [message, ...before] : [...before, message]);
  }

  take(sessionId: string): ReturnedMessage[] {
    const messages = this.kept.get(sessionId) ?? [];
    this.kept.delete(sessionId);
    return messages;
  }

  replaceMark(image: PendingImage, text: string): void {
    for (const message of [...this.kept.values()].flat()) {
      if (!message.images.includes(image)) continue;
      message.text = message.text.replace(imageMark(image.n), () => text);
      message.images = message.images.filter(other => other !== image);
    }
  }

  /** Another session takes over from the one it was written in. */
  move(from: string, to: string): void {
    for (const message of from === to ? [] : this.take(from)) this.add(to, message, 'back');
  }

  /** The user does not want the session any more. It may turn out that it stays. */
  deleted(sessionId: string): void {
    this.toForget.add(sessionId);
  }

  /** A session that is only missing in a list may be back in the next one: its file could not be read just then. */
  listed(sessionIds: readonly string[]): void {
    for (const id of this.toForget) if (!sessionIds.includes(id)) this.kept.delete(id);
  }

  /**
   * Writes down the texts of it, with those that stand in the box or wait in runs now. Images are not among them.
   * `whole` gives a text without marks for what is folded in it: nobody knows them in the next window.
   */
  save(now: ReadonlyMap<string, readonly KeptMessage[]>, whole: (text: string) => string): void {
    const all: { [sessionId: string]: readonly KeptMessage[] } = Object.fromEntries(this.kept);
    for (const [id, more] of now) all[id] = [...more, ...(all[id] ?? [])];
    const stored = ({ text: written, received }: KeptMessage): Stored[] => {
      const text = whole(withoutMarks(written));
      if (received) return [{ text, received }];
      return text.trim() ? [text] : [];
    };
    const filled = Object.entries(all)
      .map(([id, messages]) => [id, messages.flatMap(stored)] as const)
      .filter(([, list]) => list.length > 0);
    const text = filled.length > 0 ? JSON.stringify(Object.fromEntries(filled)) : '';
    if (text === this.saved) return;
    this.saved = text;
    try {
      if (text) this.storage.setItem(storageKey, text);
      else this.storage.removeItem(storageKey);
    } catch {
      // More than fits: the texts live as long as the window.
    }
  }
}

const withoutMarks = (text: string) => text.replace(/\[Image #\d{1,3}\]/g, '');

const readMessage = (stored: unknown): KeptMessage[] => {
  if (typeof stored === 'string') return [{ text: stored }];
  return isRecord(stored) && typeof stored.text === 'string' ? [stored as KeptMessage] : [];
};

function readStored(storage: Storage): { [sessionId: string]: KeptMessage[] } {
  try {
    const stored: unknown = JSON.parse(storage.getItem(storageKey) ?? '{}');
    const entries = Object.entries(isRecord(stored) ? stored : {});
    return Object.fromEntries(
      entries.flatMap(([id, messages]) =>
        Array.isArray(messages) ? [[id, messages.flatMap(readMessage)]] : [],
      ),
    );
  } catch {
    return {};
  }
}
