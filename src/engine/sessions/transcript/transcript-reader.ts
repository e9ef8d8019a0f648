import { isRecord } from '../../../shared/checks.ts';
import { picturesApart } from './pictures-apart.ts';
import type { TranscriptRecord } from './records.ts';

const recordTypes = new Set([
  'header',
  'system/init',
  'user',
  'assistant',
  'result',
  'call_ended',
  'withdrawn',
  'file_seen',
  'said',
  'called',
  'start_said',
  'compact',
  'task_started',
  'task_updated',
  'goal',
  'permission',
  'dispatch_name',
  'persona',
]);

export class TranscriptDamagedError extends Error {
  override readonly name = 'TranscriptDamagedError';
}

/**
 * Takes the lines of a transcript one by one. A torn last line is what a crash leaves; a torn line elsewhere
 * is damage.
 */
export class TranscriptReader {
  private readonly records: TranscriptRecord[] = [];
  private readonly pictureLength: number | undefined;
  private count = 0;
  private torn = false;

  /** `pictureLength`: how much of each picture's base64 text is wanted. */
  constructor(pictureLength?: number) {
    this.pictureLength = pictureLength;
  }

  add(line: Buffer): void {
    const { text, putBack } = picturesApart(line, this.pictureLength);
    if (text.trim() === '') return;
    if (this.torn) throw this.invalid();
    this.count += 1;
    const value = parseLine(text, putBack);
    if (value === undefined) {
      this.torn = true;
      return;
    }
    if (!isRecord(value) || typeof value.type !== 'string') {
      throw new TranscriptDamagedError(`transcript line ${this.count} has an unknown event type`);
    }
    // A newer version may write kinds that this one does not know.
    if (recordTypes.has(value.type)) this.records.push(value as TranscriptRecord);
  }

  end(): TranscriptRecord[] {
    if (this.torn && this.count === 1) throw this.invalid();
    const header = this.records[0];
    if (header?.type !== 'header' || typeof header.format_version !== 'number') {
      throw new TranscriptDamagedError('transcript has no header');
    }
    if (header.format_version > 1) {
      throw new TranscriptDamagedError(
        `transcript format ${header.format_version} is newer than this app supports`,
      );
    }
    return this.records;
  }

  private invalid(): TranscriptDamagedError {
    return new TranscriptDamagedError(`transcript line ${this.count} is not valid JSON`);
  }
}

export function parseTranscript(bytes: Buffer): TranscriptRecord[] {
  const reader = new TranscriptReader();
  let from = 0;
  for (let end = bytes.indexOf('\n'); end >= 0; end = bytes.indexOf('\n', from)) {
    reader.add(bytes.subarray(from, end));
    from = end + 1;
  }
  reader.add(bytes.subarray(from));
  return reader.end();
}

/** Undefined for a line that a crash has left half written or damaged. */
export function parseLine(line: string, revive?: (key: string, value: unknown) => unknown): unknown {
  try {
    return JSON.parse(line, revive);
  } catch {
    return undefined;
  }
}
