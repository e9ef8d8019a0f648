import { randomUUID } from 'node:crypto';

/** As much base64 text as tells the size of nearly every picture. */
export const pictureHead = 65_536;

const kind = '"media_type":"image/';
const pictureStart = /^"media_type":"image\/[a-z]+","data":"/;
const longestStart = 100;
const base64 = /^[A-Za-z\d+/=]*$/;
/** Stands in a text where a picture was. No transcript can hold it. */
const mark = randomUUID();

/**
 * The text of a transcript's line without its pictures, and what puts them back, up to a length, while the text is
 * parsed. A picture is longer than all that is said around it, and to decode and parse it takes ten times as long as
 * to take it as it is.
 */
export function picturesApart(
  line: Buffer,
  pictureLength = Number.POSITIVE_INFINITY,
): { text: string; putBack?: (key: string, value: unknown) => unknown } {
  const pictures = new Map<unknown, string>();
  let text = '';
  let from = 0;
  for (let at = line.indexOf(kind); at >= 0; at = line.indexOf(kind, at + 1)) {
    const begun = pictureStart.exec(line.toString('latin1', at, at + longestStart))?.[0];
    if (!begun) continue;
    const start = at + begun.length;
    const end = line.indexOf('"', start);
    const picture = line.toString('latin1', start, Math.min(end, start + pictureLength));
    if (end < 0 || !base64.test(picture)) continue;
    const name = `${mark}${pictures.size}`;
    pictures.set(name, picture);
    text += line.toString('utf8', from, start) + name;
    from = end;
  }
  text += line.toString('utf8', from);
  return pictures.size === 0 ? { text } : { text, putBack: (_key, value) => pictures.get(value) ?? value };
}
