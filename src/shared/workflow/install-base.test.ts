/*
 * Runs installBaseUrl over a table of sources and compares the address it gives, where an empty
 * string means that there is none to install from. Each row names just the sources it is about,
 * and the test body fills in the rest. Together the rows cover how an address is cut down to its
 * root, when the environment counts, and when plain http is refused.
 */
import { expect, test } from 'vitest';
import { installBaseUrl } from './install-base.ts';

test.each<[Partial<Parameters<typeof installBaseUrl>[0]>, string]>([
  [{}, ''],
  [{ build: 'https://b/repository/oru/' }, 'https://b/repository/oru-bin'],
  [{ build: 'https://b/oru' }, ''],
  [{ env: { ORU_NEXUS_URL: ' http://n/x/ ' } }, 'http://n/x/repository/oru-bin'],
  [{ env: { ORU_NEXUS_URL: 'http://n' }, isDevelopment: false }, ''],
  [{ organization: { address: 'http://o', allowInsecure: false }, build: 'https://b/repository/oru' }, ''],
  [{ organization: { address: 'http://o', allowInsecure: true } }, 'http://o/repository/oru-bin'],
])('the workflow tools come from %j', (sources, base) => {
  expect(
    installBaseUrl({ env: {}, organization: null, build: undefined, isDevelopment: true, ...sources }),
  ).toBe(base);
});
