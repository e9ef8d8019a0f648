import { firstCodePoints, lastCodePoints } from '../../shared/text/code-points.ts';
import { TranscriptFollower } from '../context/memory/transcript-follower.ts';
import type { SessionStore } from '../sessions/store.ts';
import type { TranscriptRecord } from '../sessions/transcript/records.ts';
import { ViewItems } from '../sessions/view/view-items.ts';

/** What a side question is told of a session: who said what, and which tools were called. */
export type Row = { kind: 'user' | 'answer' | 'tool'; text: string };

/** No question is told more of one message. */
export const longestRow = 2_000;

class GatheredRows {
  readonly rows: Row[] = [];

  add(record: TranscriptRecord): void {
    // Each record by itself: what the tools gave is not wanted.
    const drawn = new ViewItems();
    drawn.add(record);
    for (const item of drawn.items) {
      if (item.kind === 'user') this.rows.push({ kind: 'user', text: startOf(item.text.trim(), longestRow) });
      else if (item.kind === 'answer')
        this.rows.push({ kind: 'answer', text: endOf(item.text.trim(), longestRow) });
      else if (item.kind === 'tool') this.rows.push({ kind: 'tool', text: `${item.name} ${item.summary}` });
    }
  }
}

export class SessionRows {
  private readonly store: Pick<SessionStore, 'transcriptFile'>;
  private readonly follower = new TranscriptFollower(() => new GatheredRows());

  constructor(store: Pick<SessionStore, 'transcriptFile'>) {
    this.store = store;
  }

  /** One that cannot be read has said nothing. */
  async of(id: string): Promise<Row[]> {
    try {
      return [...(await this.follower.gathered(id, this.store.transcriptFile(id))).rows];
    } catch {
      return [];
    }
  }

  forget(id: string): void {
    this.follower.forget(id);
  }
}

export const promptsIn = (rows: Row[]): Row[] => rows.filter(({ kind }) => kind === 'user');

/** The first characters of a text, with a mark when there are more. */
export function startOf(text: string, length: number): string {
  const start = firstCodePoints(text, length);
  return start === text ? text : `${start}…`;
}

/** The last characters of a text, with a mark when there are more. */
export function endOf(text: string, length: number): string {
  const end = lastCodePoints(text, length);
  return end === text ? text : `…${end}`;
}
