import { sameButLineEnds } from './line-ends.ts';

// The region is the pack's, everything around it the user's. Files are searched as bytes, one character each: what
// is no valid UTF-8 must stay as it is.

const anyMark = '<!-- oru-workflow:';
const marks = (packName: string) => ({
  start: `${anyMark}start ${packName} -->`,
  end: `${anyMark}end ${packName} -->`,
});

const asText = (bytes: Uint8Array): string => Buffer.from(bytes).toString('latin1');
const asBytes = (text: string): Uint8Array => Buffer.from(text, 'latin1');

const withFinalLineEnd = (content: string) => (/(?:^|\n)$/.test(content) ? content : `${content}\n`);

export const wrapManagedRegion = (packName: string, content: Uint8Array): Uint8Array => {
  const { start, end } = marks(packName);
  return asBytes(`${start}\n${withFinalLineEnd(asText(content))}${end}\n`);
};

/** Where the inside of the region begins and ends; null for a file without one. */
const regionPlace = (packName: string, file: string): { from: number; to: number } | null => {
  const { start, end } = marks(packName);
  const starts: number[] = [];
  const ends: number[] = [];
  let at = 0;
  for (const line of file.match(/[^\n]*\n|[^\n]+$/g) ?? []) {
    const text = line.replace(/(?<![\r\n])[\r\n]+$/, '');
    if (text === start) starts.push(at + line.length);
    else if (text === end) ends.push(at);
    else if (text.includes(anyMark)) {
      const shown = Buffer.from(text, 'latin1').toString('utf8').trim();
      throw new Error(`oru-workflow 표시 줄이 정해진 꼴이 아니다: ${JSON.stringify(shown)}`);
    }
    at += line.length;
  }
  if (starts.length === 0 && ends.length === 0) return null;
  if (starts.length !== 1 || ends.length !== 1) {
    throw new Error(`구역 시작 표시 ${starts.length}개, 끝 표시 ${ends.length}개(정확히 하나씩이어야 한다)`);
  }
  const [from, to] = [starts[0]!, ends[0]!];
  if (to < from) throw new Error('구역 끝 표시가 시작 표시보다 앞에 있다');
  return { from, to };
};

export const findManagedRegion = (
  packName: string,
  file: Uint8Array,
): { found: boolean; inner: Uint8Array } => {
  const text = asText(file);
  const place = regionPlace(packName, text);
  return { found: place !== null, inner: asBytes(place ? text.slice(place.from, place.to) : '') };
};

/** Whether the inside of a region is what wrapping the content gave, which adds a missing last line end. */
export const isRegionContent = (inner: Uint8Array, content: Uint8Array): boolean =>
  sameButLineEnds(inner, content) || sameButLineEnds(inner, asBytes(withFinalLineEnd(asText(content))));

/** The file with another inside of its region; every other byte stays. */
export const replaceRegionContent = (packName: string, file: Uint8Array, content: Uint8Array): Uint8Array => {
  const text = asText(file);
  const place = regionPlace(packName, text);
  if (!place) throw new Error('구역이 없다');
  return asBytes(text.slice(0, place.from) + withFinalLineEnd(asText(content)) + text.slice(place.to));
};
