import type { AttachedImage, ImageErrorCode } from '../../shared/messages/fields.ts';
import { ImagePrepError } from './drawing.ts';
import { type ImageSource, prepareImage } from './prepare.ts';

export type PrepOrder = ImageSource & { id: number };
export type PrepAnswer = { id: number; image?: AttachedImage; problem?: ImageErrorCode };

type Waiting = {
  source: ImageSource;
  done(image: AttachedImage | Promise<AttachedImage>): void;
  fail(why: Error): void;
};

/** Prepares images out of the way of whoever types meanwhile. */
class ImagePreparer {
  private readonly waiting = new Map<number, Waiting>();
  private worker: Worker | null = null;
  private works = true;
  private count = 0;

  prepare(source: ImageSource): Promise<AttachedImage> {
    if (!this.works) return prepareImage(source);
    this.worker ??= this.start();
    this.count += 1;
    const id = this.count;
    this.worker.postMessage({ id, ...source } satisfies PrepOrder);
    return new Promise((done, fail) => this.waiting.set(id, { source, done, fail }));
  }

  private start(): Worker {
    const worker = new Worker('images.js');
    worker.addEventListener('message', ({ data: { id, image, problem } }: MessageEvent<PrepAnswer>) => {
      const waiting = this.waiting.get(id);
      this.waiting.delete(id);
      if (image) waiting?.done(image);
      else waiting?.fail(new ImagePrepError(problem ?? 'broken'));
    });
    // It could not be started: better slowly than not at all.
    worker.addEventListener('error', () => {
      this.works = false;
      for (const { source, done } of this.waiting.values()) done(prepareImage(source));
      this.waiting.clear();
    });
    return worker;
  }
}

const preparer = new ImagePreparer();

/** An image as a model or a bug report can take it; fails with an `ImagePrepError`. */
export const prepared = (source: ImageSource): Promise<AttachedImage> => preparer.prepare(source);
