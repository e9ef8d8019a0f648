import { isRecord } from '../../../shared/checks.ts';
import { firstCodePoints, lastCodePoints } from '../../../shared/text/code-points.ts';

const longestString = 300;
const keptStart = 200;

/** Says in a shortened text how many characters are missing. */
const trimmedMarker = (count: number) => `\n…[${count} chars trimmed by compaction]`;

/** Shortens every long string in a tool's input. What needs no change stays the same value. */
export function trimLongStrings<T>(value: T): T {
  return trimmed(value) as T;
}

function trimmed(value: unknown): unknown {
  if (typeof value === 'string') {
    const length = characterCount(value);
    return length > longestString
      ? firstCodePoints(value, keptStart) + trimmedMarker(length - keptStart)
      : value;
  }
  if (Array.isArray(value)) {
    const members = value.map(trimmed);
    return members.some((member, index) => member !== value[index]) ? members : value;
  }
  if (isRecord(value)) {
    const entries = Object.entries(value).map(([key, member]) => [key, trimmed(member)] as const);
    return entries.some(([key, member]) => member !== value[key]) ? Object.fromEntries(entries) : value;
  }
  return value;
}

/** In code points, without making a list of them. */
function characterCount(text: string): number {
  return text.length - (text.match(/[\ud800-\udbff][\udc00-\udfff]/g)?.length ?? 0);
}

/** Takes the middle out of a text that is longer than `limit`: files, logs and commands say most at their ends. */
export function shortenMiddle(text: string, limit: number): string {
  if (text.length <= limit) return text;
  const start = firstCodePoints(text, Math.ceil(limit * 0.6));
  const end = lastCodePoints(text, Math.floor(limit * 0.4));
  return `${start}${trimmedMarker(characterCount(text) - characterCount(start) - characterCount(end))}\n${end}`;
}

/** The length to which the longest of several texts must be cut so that all fit into `room` together. */
export function evenLimit(lengths: number[], room: number): number {
  let left = room;
  for (const [index, length] of lengths.toSorted((a, b) => a - b).entries()) {
    const share = left / (lengths.length - index);
    if (length > share) return Math.max(0, Math.floor(share));
    left -= length;
  }
  return Number.POSITIVE_INFINITY;
}

const trimmedPlace = /…\[(\d+) chars trimmed by compaction\]/;

/** How many characters were taken out of the text. */
export const trimmedFrom = (text: string): number => Number(trimmedPlace.exec(text)?.[1] ?? 0);

export const trimmedInputText =
  'invalid input: it holds "…[N chars trimmed by compaction]" — that part of an earlier call was cut from this ' +
  "session's memory when the context was compacted. Write the full text again (read the file again, or compose it " +
  'anew) instead of copying the trimmed call; nothing was run.';

/** The model copied a shortened call instead of writing its text anew. */
export function holdsTrimmedText(value: unknown): boolean {
  if (typeof value === 'string') return trimmedPlace.test(value);
  return typeof value === 'object' && value !== null && Object.values(value).some(holdsTrimmedText);
}
