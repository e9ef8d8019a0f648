/*
 * Checks that rows handed from one call to the next keep growing in the same array, while null and
 * a payload without a decision are passed over.
 */
import { expect, test } from 'vitest';
import { countPermissionDecisions } from './decision-counts.ts';

test('Decisions of several sessions add up in the order they were first seen', () => {
  const write = { tool: 'Write', decision: 'ask', response: 'once' };
  const read = { tool: 'Read', decision: 'allow' };
  const rows = countPermissionDecisions([write, null, { tool: 'Write' }, { ...read, source: 'mode' }]);
  expect(
    countPermissionDecisions([{ ...read, source: 'rule' }, write, { ...write, response: 'denied' }], rows),
  ).toBe(rows);
  // "Read allow" is followed by two blanks because its response is empty.
  expect(rows.map(row => Object.values(row).join(' '))).toEqual([
    'Write ask once 2',
    'Read allow  2',
    'Write ask denied 1',
  ]);
});
