import { createHash } from 'node:crypto';
import type { ProviderError } from '../errors.ts';
import type { ContentBlock, ImageBlock, ModelMessage, ModelRequest } from '../types.ts';
import { imagesIn, isOfTools, leftOutText } from './fewer-images.ts';

/** What is kept with a conversation: marks of its images that a service does not take. */
export type RefusedMarks = { refused_images?: string[] };

const fewSuspects = 5;
const markedLength = 4_096;

export const refusedImageNotice =
  '모델 서비스가 받지 않는 이미지를 빼고 보냅니다. 꼭 필요하면 더 작게, 또는 다른 형식으로 저장해 다시 붙이세요.';

/**
 * What to leave out, one try after the other: each of the newest, since the service has taken the others before, then
 * several of these, then the older ones in parts. If all that fails, it takes none.
 */
function* suspectsIn(newest: ImageBlock[]): Generator<ImageBlock[], undefined> {
  const few = newest.slice(0, fewSuspects);
  const older = newest.slice(fewSuspects);
  for (const image of few) yield [image];
  for (let count = 2; count <= few.length; count += 1) yield few.slice(0, count);
  const part = Math.ceil(older.length / fewSuspects);
  for (let from = 0; from < older.length; from += part) yield older.slice(from, from + part);
  if (older.length > 0) yield newest;
}

/**
 * The images that a service calls too large or broken. It does not name them, and is asked again without the one that it
 * must have meant, until it answers. After a restart, and in copies of the conversation, that is still known.
 */
export class RefusedImages {
  private readonly place: string;
  private readonly kept: RefusedMarks;
  private sent: ImageBlock[] | null = null;
  private large: ImageBlock[] = [];
  private suspects: ImageBlock[] = [];
  private search: Iterator<ImageBlock[], undefined> | null = null;

  constructor(place: string, kept: RefusedMarks) {
    this.place = place;
    this.kept = kept;
  }

  without(request: ModelRequest): ModelRequest {
    const { refused_images: known = [] } = this.kept;
    const out = new Set([...known, ...this.marks()]);
    if (out.size === 0) return request;
    const left = (block: ContentBlock): ContentBlock =>
      block.type === 'image' && out.has(this.markOf(block))
        ? { type: 'text', text: leftOutText(block, { mostImages: 0 }) }
        : block;
    const messages = request.messages.map(each => ({ ...each, content: each.content.map(left) }));
    return { ...request, messages };
  }

  /** The user has attached again what is known to be refused, and would not hear of it. */
  isAttachedAgain({ messages }: ModelRequest): boolean {
    const { refused_images: known = [] } = this.kept;
    const answered = messages.findLastIndex(({ role }) => role === 'assistant');
    const attached = messages.slice(answered + 1).filter(message => !isOfTools(message));
    return imagesIn(attached).some(image => known.includes(this.markOf(image)));
  }

  /** Chooses what to leave out next. False: the refusal is about something else, or nothing is left to try. */
  suspect({ message, status, streamed }: ProviderError, messages: readonly ModelMessage[]): boolean {
    if (streamed || (status !== 400 && status !== 422)) return false;
    this.sent ??= imagesIn(messages);
    const images = this.sent.filter(image => !this.large.includes(image));
    if (/image exceeds/i.test(message)) {
      const largest = images.toSorted((a, b) => b.data.length - a.data.length).slice(0, 1);
      this.large.push(...largest);
      return largest.length > 0;
    }
    if (!/(?:could not|unable to) process (?:input )?image|unsupported image\b/i.test(message)) return false;
    this.search ??= suspectsIn(images.toReversed());
    const { value = [] } = this.search.next();
    this.suspects = value;
    return value.length > 0;
  }

  /** It has answered without them. */
  keep(): void {
    const { refused_images: known = [] } = this.kept;
    const marks = this.marks();
    if (marks.length > 0) this.kept.refused_images = [...new Set([...known, ...marks])];
  }

  private marks(): string[] {
    return [...this.large, ...this.suspects].map(image => this.markOf(image));
  }

  /** By its end: images of one length that end alike are the same. */
  private markOf({ source = '', data }: ImageBlock): string {
    const text = [this.place, source, data.length, data.slice(-markedLength)].join('\0');
    return createHash('sha256').update(text).digest('base64url').slice(0, 12);
  }
}
