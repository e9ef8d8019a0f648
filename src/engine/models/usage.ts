/*
 * Adds token counts and reported costs into a running total, which is changed in place, and prices
 * counts at one model's rates.
 */
import { tokenCost } from '../../shared/token-cost.ts';
import type { ModelInfo, ModelUsage } from './types.ts';

export type TokenCounts = Pick<ModelUsage, 'input' | 'output' | 'cacheRead'>;

export function addTokens(total: TokenCounts, { input, output, cacheRead = 0 }: TokenCounts): void {
  total.input += input;
  total.output += output;
  // A total keeps no cacheRead until a count above zero arrives.
  if (cacheRead > 0) total.cacheRead = (total.cacheRead ?? 0) + cacheRead;
}

export function addUsage(total: TokenCounts & { reported: number }, usage: ModelUsage): void {
  addTokens(total, usage);
  // Usage without a cost adds 0.
  total.reported += usage.cost ?? 0;
}

/** USD. */
export const modelCost = ({ priceIn = 0, priceOut = 0 }: ModelInfo, counts: TokenCounts): number =>
  tokenCost({ in: priceIn, out: priceOut }, counts);
