import { isRecord } from '../../../shared/checks.ts';
import { imageMark, type PendingImage } from '../../images/pending-images.ts';
import { type LastingPicture, type LastingPictures, LastingText } from '../../lasting-text.ts';
import { newId } from '../new-id.ts';
import { type KeptMessage, newMessage, type SentMessage } from '../session-state.ts';

/** An image is named by where it lies; one that was still being prepared lies nowhere. */
type StoredImage = { n: number; id: string | null };
/** Only a text: from before messages had ids. */
type Stored = string | (Partial<Omit<SentMessage, 'images'>> & { text: string; images?: StoredImage[] });

const lostImagesText = (count: number) => `이미지 ${count}개는 남지 않았습니다. 다시 붙이세요.`;

/**
 * What belongs into the prompt boxes of sessions out of sight: half-written messages, and prompts that came back. It
 * outlives the window, with the requests of other sessions that belong to it.
 */
export class KeptTexts {
  private readonly kept = new Map<string, KeptMessage[]>();
  private readonly lasting = new LastingText('oru.kept-texts');
  private readonly imageIds = new WeakMap<PendingImage, string>();
  private readonly toForget = new Set<string>();

  /** Brings what was left by the window before. */
  async load(): Promise<void> {
    const { text, pictures } = await this.lasting.read();
    for (const [sessionId, messages] of Object.entries(readStored(text))) {
      for (const stored of messages.toReversed())
        this.add(sessionId, this.restored(stored, pictures), 'front');
    }
  }

  /** What came back stands in front of what was being written. */
  add(sessionId: string, message: KeptMessage, place: 'front' | 'back'): void {
    const before = this.kept.get(sessionId) ?? [];
    this.kept.set(sessionId, place === 'front' ? [message, ...before] : [...before, message]);
  }

  take(sessionId: string): KeptMessage[] {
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
   * Writes it down, with what stands in the box or waits in runs now. `whole` gives a text without marks for what is
   * folded in it: nobody knows them in the next window.
   */
  save(
    now: ReadonlyMap<string, readonly KeptMessage[]>,
    whole: (text: string) => string,
    leaving: boolean,
  ): void {
    const all: { [sessionId: string]: readonly KeptMessage[] } = Object.fromEntries(this.kept);
    for (const [id, more] of now) all[id] = [...more, ...(all[id] ?? [])];
    const pictures = new Map<string, LastingPicture>();
    const stored = (message: KeptMessage): Stored[] => {
      const { id, earlier, text: written, images: attached, received, lostImages = 0 } = message;
      const text = whole(withMarks(written, attached));
      const images = [
        ...attached.map(image => ({ n: image.n, id: this.idOf(image, pictures) })),
        ...Array<StoredImage>(lostImages).fill({ n: 0, id: null }),
      ];
      return text.trim() || received || images.length > 0 ? [{ id, earlier, text, received, images }] : [];
    };
    const filled = Object.entries(all)
      .map(([id, messages]) => [id, messages.flatMap(stored)] as const)
      .filter(([, list]) => list.length > 0);
    const text = filled.length > 0 ? JSON.stringify(Object.fromEntries(filled)) : '';
    this.lasting.write(text, leaving, pictures);
  }

  private idOf(pending: PendingImage, pictures: Map<string, LastingPicture>): string | null {
    const { name, image } = pending;
    if (!image) return null;
    const id = this.imageIds.get(pending) ?? newId();
    this.imageIds.set(pending, id);
    pictures.set(id, { name, image });
    return id;
  }

  private restored(stored: Stored, pictures: LastingPictures): KeptMessage {
    const { images: named = [], ...given } = typeof stored === 'string' ? { text: stored } : stored;
    const images = named.flatMap(({ n, id }): PendingImage[] => {
      const picture = pictures.get(id ?? '');
      if (!id || !picture) return [];
      const pending = { n, ...picture };
      this.imageIds.set(pending, id);
      return [pending];
    });
    const lostImages = named.length - images.length;
    const notices = lostImages > 0 ? [{ text: lostImagesText(lostImages), className: 'error' }] : [];
    const message = newMessage({ ...given, text: withMarks(given.text, images), images });
    return { ...message, notices, lostImages, left: true };
  }
}

/** Only with the marks of these images. */
const withMarks = (text: string, images: readonly PendingImage[]) =>
  text.replace(/\[Image #\d{1,3}\]/g, mark => (images.some(({ n }) => imageMark(n) === mark) ? mark : ''));

const isStored = (stored: unknown): stored is Stored =>
  typeof stored === 'string' || (isRecord(stored) && typeof stored.text === 'string');

function readStored(text: string): { [sessionId: string]: Stored[] } {
  try {
    const stored: unknown = JSON.parse(text || '{}');
    const entries = Object.entries(isRecord(stored) ? stored : {});
    return Object.fromEntries(
      entries.flatMap(([id, messages]) => (Array.isArray(messages) ? [[id, messages.filter(isStored)]] : [])),
    );
  } catch {
    return {};
  }
}
