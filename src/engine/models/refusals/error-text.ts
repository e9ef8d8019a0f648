import { isRecord, type PlainRecord } from '../../../shared/checks.ts';

/** Where services keep the reason, the innermost first. */
const reasonKeys = ['raw', 'metadata', 'error', 'message', 'detail', 'msg', 'reason', 'errors'];
const mostDepth = 8;

/** What an error says to people, out of the records that it comes wrapped in. */
export function errorText(text: string): string {
  const trimmed = text.trim();
  // It may stand in the middle, behind the words of a gateway.
  const start = trimmed.search(/\{|\[\s*\{/);
  if (start < 0) return trimmed;
  const end = Math.max(trimmed.lastIndexOf('}'), trimmed.lastIndexOf(']')) + 1;
  const error = parsed(trimmed.slice(start, end));
  const reason = reasonIn(error, 0);
  if (reason) return trimmed.slice(0, start) + reason + trimmed.slice(end);
  if (start > 0) return trimmed;
  return error === null ? (cutReason(trimmed) ?? trimmed) : textsIn(error).join(', ');
}

/** The reason in what a service sent as an error; the empty text when there is none. */
export const errorReason = (error: unknown): string => reasonIn(error, 0);

function reasonIn(value: unknown, depth: number): string {
  if (depth > mostDepth) return '';
  if (typeof value === 'string') return errorText(value);
  if (Array.isArray(value)) {
    const reasons = value.map(item => reasonIn(item, depth + 1)).filter(Boolean);
    return [...new Set(reasons)].join('; ');
  }
  if (!isRecord(value)) return '';
  for (const key of reasonKeys) {
    const reason = reasonIn(value[key], depth + 1);
    if (reason) return reason + placeOf(value);
  }
  return '';
}

const textsIn = (value: unknown): string[] =>
  typeof value === 'string' ? [value] : isRecord(value) ? Object.values(value).flatMap(textsIn) : [];

/** Some name the refused field only beside their words. */
function placeOf({ loc }: PlainRecord): string {
  return Array.isArray(loc) ? ` (${loc.join('.')})` : '';
}

function parsed(json: string): unknown {
  try {
    return JSON.parse(json);
  } catch {
    return null;
  }
}

/** Of a long error only the start was kept. */
function cutReason(json: string): string | null {
  const [, reason] = /"message"\s*:\s*"((?:[^"\\]|\\.)*)/.exec(json) ?? [];
  const text = reason === undefined ? null : parsed(`"${reason}"`);
  return typeof text === 'string' ? text : null;
}
