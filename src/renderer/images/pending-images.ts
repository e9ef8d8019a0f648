import type { AttachedImage } from '../../shared/messages/fields.ts';

/** An image that waits in the prompt box, where its mark stands for it; null until it is prepared. */
export type PendingImage = { n: number; name: string; image: AttachedImage | null };
export type PreparedImage = PendingImage & { image: AttachedImage };

export const isPrepared = (pending: PendingImage): pending is PreparedImage => pending.image !== null;

export const imageMark = (n: number) => `[Image #${n}]`;

export function imageNumbersIn(text: string): Set<number> {
  return new Set(Array.from(text.matchAll(/\[Image #(\d{1,3})\]/g), ([, digits]) => Number(digits)));
}

export class PendingImages {
  private items: PendingImage[] = [];
  private next = 1;

  get all(): readonly PendingImage[] {
    return this.items;
  }

  add(name: string, image: AttachedImage | null): PendingImage {
    const item = { n: this.next, name, image };
    this.next += 1;
    this.items.push(item);
    return item;
  }

  /** Its number is not given again. */
  remove(n: number): void {
    this.items = this.items.filter(item => item.n !== n);
  }

  /** Those whose marks stand in the text. */
  sent(text: string): PendingImage[] {
    const numbers = imageNumbersIn(text);
    return this.items.filter(({ n }) => numbers.has(n));
  }

  /**
   * Takes images back with the text that names them, and gives that text with their new marks. They stay the same
   * objects: one may still be prepared.
   */
  takeBack(text: string, images: readonly PendingImage[]): string {
    const renamed = new Map<string, string>();
    for (const item of images) {
      const before = imageMark(item.n);
      item.n = this.next;
      this.next += 1;
      this.items.push(item);
      renamed.set(before, imageMark(item.n));
    }
    return text.replace(/\[Image #\d{1,3}\]/g, mark => renamed.get(mark) ?? mark);
  }

  /** `left` is still in the box. */
  clear(left = ''): void {
    this.restore(this.sent(left));
  }

  restore(items: readonly PendingImage[]): void {
    this.items = [...items];
    this.next = Math.max(0, ...items.map(({ n }) => n)) + 1;
  }
}
