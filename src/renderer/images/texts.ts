/*
 * Holds the Korean wording for attached images, builds their data URLs, and tells a picture's size
 * from its base64 text without decoding it.
 */
import type { AttachedImage } from '../../shared/messages/fields.ts';
import { imageMark, type PendingImage } from './pending-images.ts';

export const imageAttachTexts = {
  refused: '이 모델은 이미지를 받지 않습니다. 이미지를 받는 모델을 고르거나 이미지 없이 보내세요.',
  notQueued: '이미지가 붙은 메시지는 대기열에 넣지 않습니다. 실행이 끝난 뒤 보내세요.',
  failed: (name: string, why: string) => `이미지를 붙이지 못했습니다(${name}): ${why}`,
  denied: (name: string) => `Read 거절 규칙에 맞는 파일이라 붙이지 않았습니다: ${name}`,
  attached: (kinds: string) => `↳ 이미지 첨부 (${kinds})`,
  shown: (kinds: string) => `↳ 모델에 이미지를 보여 줌 (${kinds})`,
};

export const imageDataUrl = ({ mediaType, data }: Pick<AttachedImage, 'mediaType' | 'data'>) =>
  `data:${mediaType};base64,${data}`;

/**
 * Each kind is named once, in the order it first comes: two PNGs and a JPEG give "png, jpeg".
 */
export const imageKinds = (images: readonly Pick<AttachedImage, 'mediaType'>[]) =>
  [...new Set(images.map(({ mediaType }) => mediaType.replace('image/', '')))].join(', ');

export function pendingImageLabel({ n, name, image }: PendingImage): string {
  if (!image) return `${imageMark(n)} ${name} · 준비 중`;
  const { width, height, data } = image;
  return `${imageMark(n)} ${name} · ${width}x${height} · ${sizeLabel(decodedLength(data))}`;
}

/**
 * Four characters hold three bytes, less one for each `=` at the end, so padded base64 is needed:
 * "QUJDRA==" gives 6 - 2 = 4.
 */
export function decodedLength(base64: string): number {
  // Only the end is looked at: to search a large picture would hold up the page.
  return (base64.length / 4) * 3 - (/=*$/.exec(base64.slice(-2))?.[0].length ?? 0);
}

const mebibyte = 1_048_576;

/**
 * Even 300 bytes read "1 KB", and one byte below a mebibyte reads "1024 KB".
 */
export function sizeLabel(bytes: number): string {
  if (bytes >= mebibyte) return `${(bytes / mebibyte).toFixed(1)} MB`;
  return `${Math.max(1, Math.round(bytes / 1_024))} KB`;
}
