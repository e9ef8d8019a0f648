import { type FileHandle, open } from 'node:fs/promises';
import { join } from 'node:path';
import { isImageMediaType } from '../../shared/messages/fields.ts';
import type { PictureName } from '../../shared/stored-pictures.ts';
import type { PageFile } from '../desktop/page-files.ts';

/** Where a picture's base64 text lies in its transcript. */
type Place = { mediaType: string; start: number; end: number };

/**
 * How far a transcript was looked through: up to the line feed at `end`, which `whole` pictures lie before. The bytes
 * there tell it from another that has taken its place.
 */
type Looked = { places: Place[]; whole: number; end: number; before: Buffer };

const nothing: Looked = { places: [], whole: 0, end: 0, before: Buffer.alloc(0) };
const knownBytes = 200;
const knownSessions = 50;
const sliceSize = 262_144;

/** The pictures of stored conversations. Only their places are kept in memory. */
export class StoredPictures {
  private readonly sessions: string;
  private readonly looked = new Map<string, Promise<Looked>>();

  constructor(dataDir: string) {
    this.sessions = join(dataDir, 'sessions');
  }

  /** Null when there is none of that number. */
  async read({ session, number }: PictureName): Promise<PageFile | null> {
    const file = await open(join(this.sessions, session, 'transcript.jsonl')).catch(() => null);
    if (!file) return null;
    try {
      const place = (await this.placesIn(session, file))[number - 1];
      if (!place || !isImageMediaType(place.mediaType)) return null;
      const text = await bytesOf(file, place.start, place.end);
      return { body: Buffer.from(text.toString('latin1'), 'base64'), mediaType: place.mediaType };
    } catch {
      return null;
    } finally {
      await file.close();
    }
  }

  /** A page asks for many at once: the first one looks, and the others wait for it. */
  private async placesIn(session: string, file: FileHandle): Promise<Place[]> {
    const earlier = this.looked.get(session);
    const looking = (async () => lookOn(file, (await earlier?.catch(() => nothing)) ?? nothing))();
    this.looked.delete(session);
    this.looked.set(session, looking);
    if (this.looked.size > knownSessions) this.looked.delete(this.looked.keys().next().value!);
    return (await looking).places;
  }
}

/** The start of a line, and whether it is a message of the user: no other record shows pictures. Or that of a picture. */
const marks = /\n(\{"type":"user",)?|"type":"image","media_type":"([^"]{1,40})","data":"/g;
const longestMark = 100;
const quote = '"'.charCodeAt(0);

async function lookOn(file: FileHandle, known: Looked): Promise<Looked> {
  const same = known.before.equals(await bytesOf(file, known.end - known.before.length, known.end));
  let { whole, end } = same ? known : nothing;
  const places = same ? known.places.slice(0, whole) : [];
  let isUser = false;
  let begun: Omit<Place, 'end'> | null = null;

  /** Looks for marks that begin before `until`, and gives the position from which to go on. */
  const look = (text: string, at: number, until: number): number => {
    for (let from = 0; ; ) {
      if (begun) {
        const last = text.indexOf('"', from);
        if (last < 0) return text.length;
        places.push({ ...begun, end: at + last });
        begun = null;
        from = last;
      }
      marks.lastIndex = from;
      const mark = marks.exec(text);
      if (!mark || mark.index >= until) return Math.max(from, until);
      from = marks.lastIndex;
      const [, user, mediaType] = mark;
      if (mediaType === undefined) {
        isUser = user !== undefined;
        whole = places.length;
        end = at + mark.index;
      } else if (isUser) {
        begun = { mediaType, start: at + from };
      }
    }
  };

  const stream = file.createReadStream({ start: end, autoClose: false, highWaterMark: sliceSize });
  let at = end;
  let text = '';
  for await (const slice of stream as AsyncIterable<Buffer>) {
    // Most of the file is the middle of pictures.
    if (begun && !slice.includes(quote)) {
      at += slice.length;
      continue;
    }
    // One character for each byte.
    text += slice.toString('latin1');
    const next = look(text, at, Math.max(0, text.length - longestMark));
    text = text.slice(next);
    at += next;
  }
  look(text, at, text.length);
  return { places, whole, end, before: await bytesOf(file, Math.max(0, end - knownBytes), end) };
}

async function bytesOf(file: FileHandle, start: number, end: number): Promise<Buffer> {
  const { buffer, bytesRead } = await file.read(Buffer.alloc(end - start), 0, end - start, start);
  return buffer.subarray(0, bytesRead);
}
