import { isRecord } from '../../../shared/checks.ts';
import type { TranscriptRecord } from './records.ts';

const recordTypes = new Set([
  'header',
  'system/init',
  'user',
  'assistant',
  'result',
  'call_ended',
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
  private count = 0;
  private torn = false;

  add(line: string): void {
    if (line.trim() === '') return;
    if (this.torn) throw this.invalid();
    this.count += 1;
    const value = parseLine(line);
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

export function parseTranscript(text: string): TranscriptRecord[] {
  const reader = new TranscriptReader();
  for (const line of text.split('\n')) reader.add(line);
  return reader.end();
}

/** Undefined for a line that a crash has left half written or damaged. */
export function parseLine(line: string): unknown {
  try {
    return JSON.parse(line);
  } catch {
    return undefined;
  }
}
