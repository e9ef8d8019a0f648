import { maxBugImageBytes, maxImagePixels, maxModelImageBytes, sniffImageSize } from '../../shared/images.ts';
import type { AttachedImage } from '../../shared/messages/fields.ts';
import { decodeImage, drawImage, encodeImage, fromBase64, ImagePrepError, toBase64 } from './drawing.ts';
import { fitWithin, modelImageTarget, type Size, shrinkStep } from './sizes.ts';

const modelQuality = 0.85;
const bugQualities = [0.85, 0.7, 0.55, 0.4];
const longestBugSide = 1_600;

export type ImageSource = {
  /** Or its base64. */
  bytes: Uint8Array<ArrayBuffer> | string;
  /** `unknown`: the report may also hold a picture whose format only the decoder knows. */
  for: 'model' | 'report' | 'report-unknown';
};

export async function prepareImage({ bytes: given, for: use }: ImageSource): Promise<AttachedImage> {
  const bytes = typeof given === 'string' ? fromBase64(given) : given;
  return use === 'model' ? prepareModelImage(bytes) : prepareBugReportImage(bytes, use === 'report-unknown');
}

/** Makes an image fit for the model: as it is when that is possible, else smaller. */
async function prepareModelImage(bytes: Uint8Array<ArrayBuffer>): Promise<AttachedImage> {
  const size = sniffImageSize(bytes);
  if (!size) throw new ImagePrepError('notImage');
  const mediaType = `image/${size.format}` as const;
  const picture = await decodeImage(bytes, mediaType);
  try {
    // Not the size that the file's header tells: a camera held upright writes a picture that lies on its side.
    const { width, height } = picture;
    const target = modelImageTarget(width, height, bytes.length);
    if (!target) return { mediaType, data: toBase64(bytes), width, height };
    // A photo would be six times as large as a PNG.
    const isPhoto = size.format === 'jpeg';
    const image =
      (!isPhoto && (await encodeImage(drawImage(picture, target), 'image/png', maxModelImageBytes))) ||
      // A JPEG knows no transparency: without a ground it would turn black.
      (await encodeImage(drawImage(picture, target, '#fff'), 'image/jpeg', maxModelImageBytes, modelQuality));
    if (!image) throw new ImagePrepError('stillTooBig');
    return image;
  } finally {
    picture.close();
  }
}

/** Makes a picture fit for a bug report. `unsniffed`: also one whose format only the decoder knows. */
async function prepareBugReportImage(
  bytes: Uint8Array<ArrayBuffer>,
  unsniffed: boolean,
): Promise<AttachedImage> {
  const size = sniffImageSize(bytes);
  if (!size && !unsniffed) throw new ImagePrepError('notImage');
  if (size) checkPixels(size);
  const mediaType = size ? (`image/${size.format}` as const) : undefined;
  const picture = await decodeImage(bytes, mediaType);
  try {
    if (size && mediaType && mediaType !== 'image/gif' && bytes.length <= maxBugImageBytes) {
      return { mediaType, data: toBase64(bytes), width: picture.width, height: picture.height };
    }
    checkPixels(picture);
    let target: Size | null = fitWithin(picture.width, picture.height, longestBugSide);
    while (target) {
      const canvas = drawImage(picture, target, '#fff');
      for (const quality of bugQualities) {
        const image = await encodeImage(canvas, 'image/jpeg', maxBugImageBytes, quality);
        if (image) return image;
      }
      target = shrinkStep(target.width, target.height);
    }
    throw new ImagePrepError('bugStillTooBig');
  } finally {
    picture.close();
  }
}

function checkPixels({ width, height }: Size) {
  if (width * height > maxImagePixels) throw new ImagePrepError('tooManyPixels');
}
