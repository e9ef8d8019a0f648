/*
 * Checks that the log text of an error thrown by the language names its type and stack, but leaves
 * out the message.
 */
import { expect, test } from 'vitest';
import { faultText } from './faults.ts';

test.each<[work: () => unknown, words: string]>([
  [() => JSON.parse('kim'), 'run: SyntaxError'],
  [() => 'a' in ('kim' as never), 'run: TypeError'],
])('what %s says of the data is not told', (work, words) => {
  try {
    work();
    expect.unreachable();
  } catch (error) {
    expect(faultText(error)).toMatch(new RegExp(`^${words}\n {4}at `));
  }
});
