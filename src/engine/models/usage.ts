import type { ModelInfo, ModelUsage } from './types.ts';

export type TokenCounts = Pick<ModelUsage, 'input' | 'output' | 'cacheRead'>;

export function addTokens(total: TokenCounts, { input, output, cacheRead = 0 }: TokenCounts): void {
  total.input += input;
  total.output += output;
  if (cacheRead > 0) total.cacheRead = (total.cacheRead ?? 0) + cacheRead;
}

/** What services ask for a token out of their cache, as a part of its price. */
const cachedShare = 0.1;

/** USD. */
export function modelCost(
  { priceIn = 0, priceOut = 0 }: ModelInfo,
  { input, output, cacheRead = 0 }: TokenCounts,
): number {
  const cached = Math.min(cacheRead, input);
  return ((input - cached + cached * cachedShare) * priceIn + output * priceOut) / 1_000_000;
}
