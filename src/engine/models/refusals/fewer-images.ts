import { maxImageBase64Together } from '../../../shared/messages/fields.ts';
import type { ContentBlock, ImageBlock, ModelMessage } from '../types.ts';
import type { Lessons } from './lessons.ts';

/** Public services take 100, and 32 MB with all that is said around them. */
const usualImages = 90;

export const imagesIn = (messages: readonly ModelMessage[]): ImageBlock[] =>
  messages.flatMap(({ content }) => content.filter(block => block.type === 'image'));

export const base64Length = (images: readonly ImageBlock[]): number =>
  images.reduce((sum, { data }) => sum + data.length, 0);

/**
 * The images that a request has no room for: those that tools have shown go first, and the oldest before the newer
 * ones. Of what came last, only as much goes as is too much alone. Whenever the conversation has filled the room, half
 * of it is cleared: in between the request begins as the one before did, and the service's cache holds.
 */
export function spareImages(
  messages: readonly ModelMessage[],
  { mostImages = usualImages, mostBase64 = maxImageBase64Together }: Lessons,
): Set<ImageBlock> {
  const fits = (images: readonly ImageBlock[], share = 1) =>
    images.length <= mostImages * share && base64Length(images) <= mostBase64 * share;
  const spare = new Set<ImageBlock>();
  const shown: ImageBlock[] = [];
  const attached: ImageBlock[] = [];
  for (const message of messages) {
    const came = imagesIn([message]);
    if (came.length === 0) continue;
    const isFull = () => !fits([...shown, ...attached, ...came]);
    for (const older of [shown, attached]) {
      if (!isFull()) break;
      while (older.length > 0 && (isFull() || !fits([...shown, ...attached], 0.5))) spare.add(older.shift()!);
    }
    while (came.length > 0 && isFull()) spare.add(came.shift()!);
    (isOfTools(message) ? shown : attached).push(...came);
  }
  return spare;
}

export function withoutSpare(messages: ModelMessage[], lessons: Lessons): ModelMessage[] {
  const spare = spareImages(messages, lessons);
  const left = (block: ContentBlock): ContentBlock =>
    block.type === 'image' && spare.has(block) ? { type: 'text', text: leftOutText(block, lessons) } : block;
  return spare.size === 0
    ? messages
    : messages.map(message => ({ ...message, content: message.content.map(left) }));
}

/** How many images of the last prompt are too much alone: only the user can send them again. */
export function spareAttached(messages: readonly ModelMessage[], lessons: Lessons): number {
  const last = messages.findLast(message => imagesIn([message]).length > 0);
  if (!last || isOfTools(last)) return 0;
  const spare = spareImages(messages, lessons);
  return imagesIn([last]).filter(image => spare.has(image)).length;
}

export const leftOutNotice = (count: number) =>
  `한 번에 보낼 수 있는 것보다 많거나 커서 마지막에 붙인 이미지 중 ${count}개를 빼고 보냅니다. 나누거나 줄여서 보내세요.`;

export const isOfTools = ({ content }: ModelMessage) => content.some(({ type }) => type === 'tool_result');

/** Whoever is told to read again what is too large alone does so without end. */
export function leftOutText(image: ImageBlock, { mostImages = 1, mostBase64 = image.data.length }: Lessons) {
  const why =
    mostImages < 1 || image.data.length > mostBase64
      ? 'the service does not take it, also when it is read again. Make a smaller copy of its file and read that, or do without.'
      : 'a request holds only so many. If it has a file, read that again to see it, with few others at a time.';
  return leftOutFor(image, why);
}

const leftOutFor = ({ source }: ImageBlock, why: string) =>
  `[image${source ? ` ${source}` : ''} left out: ${why}]`;

export const summedUpText = (image: ImageBlock) =>
  leftOutFor(image, 'it is older than the summary. To see it, read its file again, or ask the user for it.');

/** Such a text takes the place of an image, also in conversations that were compacted. Nobody has said it. */
export const isLeftOutText = (text: string): boolean => /^\[image (?:.* )?left out: /.test(text);
