import { firstCodePoints, lastCodePoints } from '../../shared/text/code-points.ts';
import { transcriptRecords } from '../context/memory/transcript-stream.ts';
import type { SessionStore } from '../sessions/store.ts';
import { ViewItems } from '../sessions/view/view-items.ts';

/** What a side question is told of a session: who said what, and which tools were called. */
export type Row = { kind: 'user' | 'answer' | 'tool'; text: string };

/** In small steps, and without what the tools gave. One that cannot be read has said nothing. */
export async function sessionRows(store: SessionStore, id: string): Promise<Row[]> {
  const drawn = new ViewItems();
  const rows: Row[] = [];
  try {
    for await (const record of transcriptRecords(store.transcriptFile(id))) {
      drawn.add(record);
      for (const item of drawn.items.splice(0)) {
        if (item.kind === 'user' || item.kind === 'answer') rows.push({ kind: item.kind, text: item.text });
        else if (item.kind === 'tool') rows.push({ kind: 'tool', text: `${item.name} ${item.summary}` });
      }
    }
  } catch {
    return [];
  }
  return rows;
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
