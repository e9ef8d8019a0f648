import {
  type AttachedImage,
  type ImageErrorCode,
  isAttachedImage,
  isImageErrorCode,
} from '../../shared/messages/fields.ts';

type Prepared = AttachedImage | ImageErrorCode;

/** Lets the page prepare images for the engine: neither of the other programs can decode them. */
export class ImageRelay {
  private readonly push: (id: string, data: string, bug: boolean) => boolean;
  private readonly pending = new Map<string, (prepared: Prepared) => void>();
  private count = 0;

  /** `push` is false when there is no page. */
  constructor(push: (id: string, data: string, bug: boolean) => boolean) {
    this.push = push;
  }

  prepare(data: string, bug: boolean): Promise<Prepared> {
    this.count += 1;
    const id = `prep${this.count}`;
    return new Promise(resolve => {
      this.pending.set(id, resolve);
      if (this.push(id, data, bug)) return;
      this.pending.delete(id);
      resolve('noScaler');
    });
  }

  /** An answer of the page, unchecked. */
  prepared(id: unknown, image: unknown, error: unknown): void {
    const resolve = typeof id === 'string' ? this.pending.get(id) : undefined;
    if (!resolve) return;
    this.pending.delete(id as string);
    if (isAttachedImage(image)) resolve(image);
    else resolve(isImageErrorCode(error) ? error : 'broken');
  }

  /** The page is gone or begins anew, and with it what it was to prepare. */
  drop(): void {
    for (const resolve of this.pending.values()) resolve('noScaler');
    this.pending.clear();
  }
}
