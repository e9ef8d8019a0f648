import type { AttachedImage, ImageErrorCode, ImageMediaType } from '../../shared/messages/fields.ts';
import type { Size } from './sizes.ts';

export class ImagePrepError extends Error {
  override readonly name = 'ImagePrepError';
  readonly problem: ImageErrorCode;

  constructor(problem: ImageErrorCode) {
    super(problem);
    this.problem = problem;
  }
}

/**
 * Upright, whatever way the camera was held. The picture must be closed when it is no longer needed. Without a `type`
 * the decoder looks for itself.
 */
export async function decodeImage(bytes: Uint8Array<ArrayBuffer>, type = ''): Promise<ImageBitmap> {
  try {
    return await createImageBitmap(new Blob([bytes], { type }));
  } catch {
    throw new ImagePrepError(type ? 'broken' : 'notImage');
  }
}

export function drawImage(picture: ImageBitmap, { width, height }: Size, ground?: string): OffscreenCanvas {
  const canvas = new OffscreenCanvas(width, height);
  const context = canvas.getContext('2d');
  if (!context) throw new ImagePrepError('broken');
  if (ground) {
    context.fillStyle = ground;
    context.fillRect(0, 0, width, height);
  }
  context.imageSmoothingQuality = 'high';
  context.drawImage(picture, 0, 0, width, height);
  return canvas;
}

/** Null when the result is larger than the limit. */
export async function encodeImage(
  canvas: OffscreenCanvas,
  mediaType: ImageMediaType,
  maxBytes: number,
  quality?: number,
): Promise<AttachedImage | null> {
  const blob = await canvas.convertToBlob({ type: mediaType, ...(quality ? { quality } : {}) });
  if (blob.size > maxBytes) return null;
  const { width, height } = canvas;
  return { mediaType, data: toBase64(new Uint8Array(await blob.arrayBuffer())), width, height };
}

const pieceLength = 0x8000;

export function toBase64(bytes: Uint8Array): string {
  let text = '';
  // In pieces: the arguments of a call are limited.
  for (let at = 0; at < bytes.length; at += pieceLength) {
    text += String.fromCharCode(...bytes.subarray(at, at + pieceLength));
  }
  return btoa(text);
}

/** A plain loop takes a tenth of the time that `Uint8Array.from` needs for a photo. */
export function fromBase64(text: string): Uint8Array<ArrayBuffer> {
  const letters = atob(text);
  const bytes = new Uint8Array(letters.length);
  for (let at = 0; at < letters.length; at += 1) bytes[at] = letters.charCodeAt(at);
  return bytes;
}
