import type { ImageErrorCode, ImageFormat } from './messages/fields.ts';

/** A larger file is refused before it is read. */
export const maxImageFileBytes = 52_428_800;
/** Services take 5 MiB, and some of them count the base64. */
export const maxModelImageBytes = 3_932_160;
export const maxBugImageBytes = 1_048_576;
export const maxImagePixels = 104_857_600;

const modelImageMebibytes = maxModelImageBytes / 1_048_576;
const bugImageMebibytes = maxBugImageBytes / 1_048_576;

/** For the model: follows "image ", the path and ": ". */
export const imageErrorTexts: Record<ImageErrorCode, string> = {
  notFound: 'no such file',
  unreadable: 'it cannot be read',
  tooBig: 'larger than 50 MB',
  notImage: 'not a PNG, JPEG, GIF or WebP image',
  broken: 'broken image',
  stillTooBig: `image still larger than ${modelImageMebibytes} MB after scaling`,
  noScaler: 'the image cannot be prepared now (the app window is not ready)',
  tooManyPixels: 'image too large',
  bugStillTooBig: `image still larger than ${bugImageMebibytes} MiB after scaling`,
};

export const koreanImageErrorTexts: Record<ImageErrorCode, string> = {
  notFound: '파일이 없습니다',
  unreadable: '파일을 읽을 수 없습니다',
  tooBig: '50MB보다 큽니다',
  notImage: 'PNG·JPEG·GIF·WebP 이미지가 아닙니다',
  broken: '깨진 이미지입니다',
  stillTooBig: `줄여도 ${modelImageMebibytes}MB보다 큽니다`,
  noScaler: '지금은 이미지를 준비할 수 없습니다',
  tooManyPixels: '화소가 너무 많습니다',
  bugStillTooBig: `줄여도 ${bugImageMebibytes}MiB보다 큽니다`,
};

/** Stands in the conversation for every image that a model without vision is not sent. */
export const imageOmittedText = '[image omitted: this model does not support images]';
/** The error of a run; the page recognises it. */
export const visionRefusalText =
  'this model does not support images — pick a vision model or send the message without the image';

export function isImagePath(name: string): boolean {
  return /\.(?:png|jpe?g|gif|webp)$/i.test(name);
}

export type ImageSize = { format: ImageFormat; width: number; height: number };

const windowBytes = 65_536;

/** Format and size of an image from its first bytes; null when they are no image. Nothing is decoded. */
export function sniffImageSize(bytes: Uint8Array): ImageSize | null {
  const head = bytes.subarray(0, windowBytes);
  const size = pngSize(head) ?? gifSize(head) ?? webpSize(head) ?? jpegSize(bytes);
  return size !== null && size.width > 0 && size.height > 0 ? size : null;
}

function pngSize(head: Uint8Array): ImageSize | null {
  if (latin(head, 0, 8) !== '\x89PNG\r\n\x1a\n' || latin(head, 12, 4) !== 'IHDR') return null;
  return { format: 'png', width: bigEndian(head, 16, 4), height: bigEndian(head, 20, 4) };
}

function gifSize(head: Uint8Array): ImageSize | null {
  if (!/^GIF8[79]a$/.test(latin(head, 0, 6))) return null;
  return { format: 'gif', width: littleEndian(head, 6, 2), height: littleEndian(head, 8, 2) };
}

function webpSize(head: Uint8Array): ImageSize | null {
  if (latin(head, 0, 4) !== 'RIFF' || latin(head, 8, 4) !== 'WEBP') return null;
  const format = 'webp';
  switch (latin(head, 12, 4)) {
    case 'VP8 ':
      return {
        format,
        width: littleEndian(head, 26, 2) & 0x3fff,
        height: littleEndian(head, 28, 2) & 0x3fff,
      };
    case 'VP8L': {
      if (head.length < 25 || head[20] !== 0x2f) return null;
      // Two numbers of 14 bits, each one less than the side.
      const sides = littleEndian(head, 21, 4);
      return { format, width: 1 + (sides & 0x3fff), height: 1 + ((sides >>> 14) & 0x3fff) };
    }
    case 'VP8X':
      return { format, width: 1 + littleEndian(head, 24, 3), height: 1 + littleEndian(head, 27, 3) };
    default:
      return null;
  }
}

/** Cameras put hundreds of kilobytes before the frame, but in few pieces. */
const jpegMarkers = 10_000;

/** Walks from marker to marker up to the first that starts a frame. */
function jpegSize(head: Uint8Array): ImageSize | null {
  if (head[0] !== 0xff || head[1] !== 0xd8) return null;
  let at = 2;
  for (let markers = 0; markers < jpegMarkers && at + 3 < head.length; markers += 1) {
    const marker = head[at + 1]!;
    if (head[at] !== 0xff) return null;
    if (marker === 0xff) {
      at += 1;
    } else if (marker === 0x01 || (marker >= 0xd0 && marker <= 0xd8)) {
      at += 2;
    } else {
      const length = bigEndian(head, at + 2, 2);
      if (length < 2) return null;
      if (startsFrame(marker)) {
        return { format: 'jpeg', width: bigEndian(head, at + 7, 2), height: bigEndian(head, at + 5, 2) };
      }
      at += 2 + length;
    }
  }
  return null;
}

/** The others of that range hold tables. */
const startsFrame = (marker: number) =>
  marker >= 0xc0 && marker <= 0xcf && marker !== 0xc4 && marker !== 0xc8 && marker !== 0xcc;

const latin = (bytes: Uint8Array, at: number, length: number) =>
  String.fromCharCode(...bytes.subarray(at, at + length));

/** 0 when the number is not whole inside the bytes. */
function bigEndian(bytes: Uint8Array, at: number, length: number): number {
  if (at + length > bytes.length) return 0;
  return bytes.subarray(at, at + length).reduce((number, byte) => number * 256 + byte, 0);
}

function littleEndian(bytes: Uint8Array, at: number, length: number): number {
  if (at + length > bytes.length) return 0;
  return bytes.subarray(at, at + length).reduceRight((number, byte) => number * 256 + byte, 0);
}
