import { afterAll, afterEach, beforeAll, beforeEach } from 'vitest';
import { type Harness, type PageUnderTest, startHarness } from './harness.ts';

/** A page of its own for each test of the file: this is always the one of the test that runs. */
export function pageForEachTest(size?: { width: number; height: number }): PageUnderTest {
  let harness: Harness;
  const oru = {} as PageUnderTest;
  beforeAll(async () => {
    harness = await startHarness();
  });
  afterAll(() => harness.close());
  beforeEach(async () => {
    Object.assign(oru, await harness.open(size));
  });
  afterEach(() => oru.close());
  return oru;
}
