import { readFile, stat } from 'node:fs/promises';
import { ImageFailure } from '../../../shared/errors.ts';
import { imageErrorTexts, maxImageFileBytes, sniffImageSize } from '../../../shared/images.ts';
import type { AttachedImage, ImageErrorCode, ImageMediaType } from '../../../shared/messages/fields.ts';
import { isLeftOutText } from '../../models/refusals/fewer-images.ts';
import type { ModelMessage } from '../../models/types.ts';
import type { PrepareImage } from '../types.ts';

/** Makes image bytes fit for a model, or for a bug report. */
export async function prepareImageBytes(
  bytes: Uint8Array,
  prepare: PrepareImage | null,
  forBugReport: boolean,
): Promise<AttachedImage> {
  if (!sniffImageSize(bytes)) throw failure('notImage');
  if (!prepare) throw failure('noScaler');
  return prepare(bytes, forBugReport);
}

/** Every `ImageFailure` names the path. */
export async function loadImageFile(
  path: string,
  prepare: PrepareImage | null,
  forBugReport = false,
): Promise<AttachedImage> {
  try {
    return await prepareImageBytes(await imageFileBytes(path), prepare, forBugReport);
  } catch (error) {
    if (!(error instanceof ImageFailure)) throw error;
    throw new ImageFailure(error.problem, `image ${path}: ${imageErrorTexts[error.problem]}`);
  }
}

async function imageFileBytes(path: string): Promise<Uint8Array> {
  const status = await stat(path).catch(() => null);
  if (!status?.isFile()) throw failure('notFound');
  if (status.size > maxImageFileBytes) throw failure('tooBig');
  return readFile(path).catch(() => {
    throw failure('unreadable');
  });
}

const failure = (problem: ImageErrorCode) => new ImageFailure(problem, imageErrorTexts[problem]);

/** The n-th image, from 1, of the latest prompt that has so many. */
export function attachedImageAt(messages: readonly ModelMessage[], n: number): AttachedImage | null {
  if (n < 1) return null;
  for (const { role, content } of messages.toReversed()) {
    if (role !== 'user' || content.some(block => block.type === 'tool_result')) continue;
    const images = content.filter(
      block => block.type === 'image' || (block.type === 'text' && isLeftOutText(block.text)),
    );
    const image = images[n - 1];
    if (!image) continue;
    // A compaction has left it out: no other may go in its place.
    if (image.type !== 'image') return null;
    // Its size is not kept in the conversation.
    return { mediaType: image.media_type as ImageMediaType, data: image.data, width: 0, height: 0 };
  }
  return null;
}
