/** What services ask for a token out of their cache, as a part of its price. */
const cachedShare = 0.1;

/** USD, at prices for a million tokens. `cacheRead` is a part of the input. */
export function tokenCost(
  price: { in: number; out: number },
  { input, output, cacheRead = 0 }: { input: number; output: number; cacheRead?: number },
): number {
  const cached = Math.min(cacheRead, input);
  return ((input - cached + cached * cachedShare) * price.in + output * price.out) / 1_000_000;
}
