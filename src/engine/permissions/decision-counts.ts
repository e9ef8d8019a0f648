/*
 * Folds raw permission payloads into rows, one for each combination of tool, decision and
 * response. The array passed in is changed and returned, so handing it on from call to call sums
 * up several sessions.
 */
import { isRecord } from '../../shared/checks.ts';
import type { PermissionStatRow } from '../../shared/messages/views.ts';

/** Adds the decisions that a session's permission records tell of to `rows`, new rows at the end. */
export function countPermissionDecisions(
  payloads: Iterable<unknown>,
  rows: PermissionStatRow[] = [],
): PermissionStatRow[] {
  const keyOf = ({ tool, decision, response }: Omit<PermissionStatRow, 'n'>) =>
    [tool, decision, response].join('\0');
  // Holds the row objects themselves, so raising n through the map changes the caller's rows.
  const known = new Map(rows.map(row => [keyOf(row), row]));
  for (const payload of payloads) {
    if (!isRecord(payload)) continue;
    const { tool, decision, response } = payload;
    if (typeof tool !== 'string' || typeof decision !== 'string') continue;
    const row = { tool, decision, response: typeof response === 'string' ? response : '', n: 1 };
    const same = known.get(keyOf(row));
    if (same) same.n += 1;
    else {
      rows.push(row);
      known.set(keyOf(row), row);
    }
  }
  return rows;
}
