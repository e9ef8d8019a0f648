/*
 * Checks the cost of one usage, first without cached input and then with it.
 */
import { expect, test } from 'vitest';
import { modelCost } from './usage.ts';

test('a token out of the cache costs a tenth', () => {
  const model = { id: 'm', baseUrl: '', key: null, own: true, priceIn: 10, priceOut: 100 };
  const usage = { input: 1_000_000, output: 10_000 };
  expect(modelCost(model, usage)).toBeCloseTo(11);
  // 100,000 fresh tokens cost 1, 900,000 cached ones 0.9, the output 1.
  expect(modelCost(model, { ...usage, cacheRead: 900_000 })).toBeCloseTo(2.9);
});
