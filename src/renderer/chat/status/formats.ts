/**
 * Turns counts, costs, times and texts into the short forms that the status chips and other lines
 * show. The functions keep no state; the units must stay in rising order, since formatTokens takes
 * the first one that fits.
 */
const units: [number, string][] = [
  [1e3, 'K'],
  [1e6, 'M'],
  [1e9, 'B'],
];

/** A count in at most three digits and a unit: 1234 is "1.2K", 99,950 is "100K". */
export function formatTokens(count: number): string {
  if (count < 0) return `-${formatTokens(-count)}`;
  if (count < 1000) return String(count);
  for (const [size, unit] of units) {
    const share = count / size;
    // Rounding comes before the choice of unit: 999,500 rounds to 1000 thousands, which is too
    // long, so the loop goes on and gives "1M". Billions have no larger unit and may grow, as in
    // "2000B".
    const rounded = Math.round(share * 10) / 10;
    const shown = rounded >= 100 ? Math.round(share) : rounded;
    if (shown < 1000 || unit === 'B') return `${shown}${unit}`;
  }
  return String(count);
}

const grouped = new Intl.NumberFormat('en-US');
const dollars = new Intl.NumberFormat('en-US', { minimumFractionDigits: 4, maximumFractionDigits: 4 });

export const formatNumber = (count: number): string => grouped.format(count);
export const formatInt = (count: number): string => grouped.format(Math.round(count));
export const formatCost = (amount: number): string => `$${dollars.format(amount)}`;

export function formatRunTime(seconds: number): string {
  // Cut to whole milliseconds. 59.96 seconds is still below a minute, yet toFixed rounds it to
  // "60.0s".
  const ms = Math.floor(seconds * 1000);
  if (ms < 60_000) return `${(ms / 1000).toFixed(1)}s`;
  const whole = Math.floor(ms / 1000);
  const rest = `${Math.floor((whole % 3600) / 60)}m ${whole % 60}s`;
  return whole >= 3600 ? `${Math.floor(whole / 3600)}h ${rest}` : rest;
}

export function contextUseText(tokens: number, window: number | null): string {
  // Null, 0 or a negative window allows no percentage, so only the count is shown.
  if (!window || window < 0) return `${formatTokens(tokens)} tok`;
  return `${Math.round((tokens / window) * 100)}% ${formatTokens(tokens)}/${formatTokens(window)}`;
}

/** Token counts of the result line. */
export const shortCount = (count: number): string =>
  count >= 1000 ? `${(count / 1000).toFixed(1)}k` : String(count);

export function firstLineCut(text: string, limit: number): string {
  const line = text.split('\n').find(row => row.trim()) ?? text;
  // Spreading splits by code points, so the cut never halves a surrogate pair.
  const characters = [...line];
  return characters.length > limit ? `${characters.slice(0, limit).join('')}…` : line;
}
