/**
 * Turns the text after /loop into an order, and intervals and prompts back into short text for the
 * user. `parseLoopArgs` looks for list and stop first and hands the rest to `parseLoopSpec`, which
 * splits off an interval at either end.
 */
const units = {
  s: 1_000,
  초: 1_000,
  m: 60_000,
  분: 60_000,
  h: 3_600_000,
  시간: 3_600_000,
  d: 86_400_000,
  일: 86_400_000,
};
const interval = `(\\d+)\\s*(${Object.keys(units).join('|')})`;
/**
 * The unit must end at a space or at the end of the text: "10 min ping" has "in" after the m, so
 * it stays a prompt as a whole.
 */
const leading = new RegExp(`^${interval}(?=\\s|$)`, 'i');
const trailing = new RegExp(`(?:^|\\s)every\\s+${interval}$`, 'i');

const usualMs = 600_000;
export const shortestMs = 60_000;

export const loopUsageText =
  '사용법: /loop [간격] <프롬프트|/명령> · <프롬프트> every 2h · /loop list · /loop stop [번호|all] (간격 s·m·h·d·분·시간·일, 없으면 10분)';

export type LoopOrder =
  | { kind: 'list' }
  | { kind: 'stop'; which: number | 'all' | null }
  | { kind: 'start'; everyMs: number; prompt: string }
  | { kind: 'error'; text: string };

/** The interval may stand before the prompt, or behind it after "every". */
export function parseLoopSpec(text: string): { everyMs: number | null; prompt: string } {
  const given = text.trim();
  const found = leading.exec(given) ?? trailing.exec(given);
  if (!found) return { everyMs: null, prompt: given };
  const [whole, count, unit] = found;
  const prompt =
    found.index === 0 && !/^\s*every/i.test(whole) ? given.slice(whole.length) : given.slice(0, found.index);
  return { everyMs: Number(count) * units[unit!.toLowerCase() as keyof typeof units], prompt: prompt.trim() };
}

export function parseLoopArgs(args: string): LoopOrder {
  const words = args.trim().split(/\s+/);
  const [first = '', second = null] = words.map(word => word.toLowerCase());
  if (words.length === 1 && (first === '' || first === 'list')) return { kind: 'list' };
  // With three words or more, as in "stop the server", it is a prompt to repeat.
  if (first === 'stop' && words.length <= 2) {
    if (second === null || second === 'all') return { kind: 'stop', which: second };
    return /^\d+$/.test(second)
      ? { kind: 'stop', which: Number(second) }
      : { kind: 'error', text: loopUsageText };
  }
  const { everyMs, prompt } = parseLoopSpec(args);
  if (prompt === '') return { kind: 'error', text: loopUsageText };
  // Only a missing interval gives ten minutes. "0m" is 0, not null, so like "30s" it is raised to
  // one minute.
  return { kind: 'start', everyMs: Math.max(shortestMs, everyMs ?? usualMs), prompt };
}

export function loopIntervalText(ms: number): string {
  // The largest unit that divides evenly wins: 7,200,000 is 2 hours, but 90 minutes stay minutes.
  if (ms % units.d === 0) return `${ms / units.d}일`;
  if (ms % units.h === 0) return `${ms / units.h}시간`;
  return `${Math.round(ms / units.m)}분`;
}

const summaryLength = 60;

/** The first line of a prompt, and how many follow. */
export function loopPromptSummary(prompt: string): string {
  const lines = prompt.trim().split('\n');
  const [first = '', ...rest] = lines.slice(
    Math.max(
      0,
      lines.findIndex(line => line.trim() !== ''),
    ),
  );
  // Spreading splits by code point, so the cut cannot halve a surrogate pair.
  const letters = [...first.trim()];
  const shown =
    letters.length > summaryLength ? `${letters.slice(0, summaryLength).join('')}…` : letters.join('');
  return rest.length > 0 ? `${shown} (+${rest.length}줄)` : shown;
}
