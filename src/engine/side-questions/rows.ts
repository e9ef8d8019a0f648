import { firstCodePoints, lastCodePoints } from '../../shared/text/code-points.ts';
import { TranscriptFollower } from '../context/memory/transcript-follower.ts';
import type { ToolCall } from '../permissions/auto/classifier.ts';
import type { SessionStore } from '../sessions/store.ts';
import type { TranscriptRecord } from '../sessions/transcript/records.ts';
import { toolSummary, ViewItems } from '../sessions/view/view-items.ts';

/** What a side question is told of a session: who said what, and which tools were called. */
export type Row = {
  kind: 'user' | 'answer' | 'tool';
  text: string;
  /** Somebody has said no to the call, or it could not be carried out. */
  failed?: true;
};

/** No question is told more of one message. */
export const longestRow = 2_000;

class GatheredRows {
  readonly rows: Row[] = [];
  /** Calls whose results are still to come, by their ids. */
  private readonly open = new Map<string, Row>();

  add(record: TranscriptRecord): void {
    // Each record by itself: what the tools gave is not wanted.
    const drawn = new ViewItems();
    drawn.add(record);
    for (const item of drawn.items) {
      if (item.kind === 'user') this.rows.push({ kind: 'user', text: startOf(item.text.trim(), longestRow) });
      else if (item.kind === 'answer')
        this.rows.push({ kind: 'answer', text: endOf(item.text.trim(), longestRow) });
      else if (item.kind === 'tool') {
        const row: Row = { kind: 'tool', text: `${item.name} ${item.summary}` };
        this.rows.push(row);
        this.open.set(item.id, row);
      }
    }
    if (record.type === 'called') this.carriedOut(record.call);
    if (record.type !== 'user') return;
    for (const block of record.blocks) {
      if (block.type !== 'tool_result') continue;
      const row = this.open.get(block.tool_use_id);
      if (row && block.is_error) row.failed = true;
      this.open.delete(block.tool_use_id);
    }
  }

  /** The file is written, whatever a hook has made of the result. */
  private carriedOut({ tool, input }: ToolCall): void {
    const text = `${tool} ${toolSummary(tool, input)}`;
    for (const [id, row] of this.open) if (row.text === text) this.open.delete(id);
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
