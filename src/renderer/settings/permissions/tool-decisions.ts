/*
 * Sums the rows of decisions per tool, sorts the tools by their totals and words the counts for
 * display.
 */
import type { PermissionStatRow } from '../../../shared/messages/views.ts';

export type ToolDecisions = {
  tool: string;
  allowed: number;
  denied: number;
  approved: number;
  refused: number;
};

/**
 * Null means that nothing was decided: an unknown decision, or a question with a response other
 * than those listed. Such rows add to no count.
 */
const kindOf = ({ decision, response }: PermissionStatRow): Exclude<keyof ToolDecisions, 'tool'> | null => {
  if (decision === 'allow') return 'allowed';
  if (decision === 'deny') return 'denied';
  if (decision !== 'ask') return null;
  if (response === 'denied') return 'refused';
  return ['once', 'session', 'project', 'user'].includes(response) ? 'approved' : null;
};

const total = ({ allowed, denied, approved, refused }: ToolDecisions) =>
  allowed + denied + approved + refused;

/** How the calls of each tool were decided, the tool most often asked for first. */
export function toolDecisions(rows: PermissionStatRow[]): ToolDecisions[] {
  const tools = new Map<string, ToolDecisions>();
  for (const row of rows) {
    const { tool, n } = row;
    // The entry is made before the kind is known, so a tool with uncounted rows only is still
    // listed, with zeros.
    const counts = tools.get(tool) ?? { tool, allowed: 0, denied: 0, approved: 0, refused: 0 };
    tools.set(tool, counts);
    const kind = kindOf(row);
    if (kind) counts[kind] += n;
  }
  // Equal totals are ordered by name, so the result does not depend on the order of the rows.
  return [...tools.values()].sort((a, b) => total(b) - total(a) || (a.tool < b.tool ? -1 : 1));
}

export const toolDecisionText = ({ allowed, denied, approved, refused }: ToolDecisions): string =>
  `허용 ${allowed} · 거절 ${denied} · 승인 ${approved} · 물음 거절 ${refused}`;
