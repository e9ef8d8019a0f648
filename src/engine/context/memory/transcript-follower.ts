import { open } from 'node:fs/promises';
import { ReadRecords } from '../../sessions/transcript/read-records.ts';
import type { TranscriptRecord } from '../../sessions/transcript/records.ts';
import { transcriptRecords } from './transcript-stream.ts';

/** Gathers something from the records of one transcript, in their order. */
type Gatherer = { add(record: TranscriptRecord): void };

/** How far a transcript was read. Its last bytes tell it from another that has taken its place. */
type Place<T> = { gathered: T; read: ReadRecords; next: number; before: Buffer };

const knownBytes = 200;

/**
 * Keeps what was gathered from the transcripts of sessions, and reads on from where it stopped: most of a long one is
 * the same after every run. One that was cleared is read anew.
 */
export class TranscriptFollower<T extends Gatherer> {
  private readonly begin: () => T;
  private readonly places = new Map<string, Promise<Place<T> | null>>();

  constructor(begin: () => T) {
    this.begin = begin;
  }

  /** Fails when the transcript cannot be read; the next time begins anew then. */
  async gathered(sessionId: string, file: string): Promise<T> {
    const known = this.places.get(sessionId);
    const read = (async () => this.readOn(file, (await known?.catch(() => null)) ?? null))();
    this.places.set(sessionId, read);
    return (await read).gathered;
  }

  forget(sessionId: string): void {
    this.places.delete(sessionId);
  }

  private async readOn(file: string, known: Place<T> | null): Promise<Place<T>> {
    const place = known?.before.equals(await bytesBefore(file, known.next))
      ? known
      : { gathered: this.begin(), read: new ReadRecords(), next: 0, before: Buffer.alloc(0) };
    const from = { start: place.next };
    for await (const record of transcriptRecords(file, from)) {
      for (const each of place.read.add(record)) place.gathered.add(each);
    }
    return { ...place, next: from.start, before: await bytesBefore(file, from.start) };
  }
}

async function bytesBefore(file: string, end: number): Promise<Buffer> {
  const handle = await open(file);
  try {
    const start = Math.max(0, end - knownBytes);
    const { buffer, bytesRead } = await handle.read(Buffer.alloc(end - start), 0, end - start, start);
    return buffer.subarray(0, bytesRead);
  } finally {
    await handle.close();
  }
}
