/*
 * Checks the order of the tools and which rows are counted, by way of the text that is shown.
 */
import { expect, test } from 'vitest';
import { toolDecisions, toolDecisionText } from './tool-decisions.ts';

const row = (tool: string, decision: string, response: string, n: number) => ({
  tool,
  decision,
  response,
  n,
});

// Edit has 11 calls, but the 9 unavailable ones do not count. Its 2 put it behind Bash with 3, and
// level with Read, where the name decides.
test('the tool most often asked for comes first, and only what was decided counts', () => {
  const tools = toolDecisions([
    row('Read', 'allow', '', 2),
    row('Edit', 'ask', 'unavailable', 9),
    row('Edit', 'ask', 'project', 1),
    row('Edit', 'ask', 'denied', 1),
    row('Bash', 'deny', '', 3),
  ]);
  expect(tools.map(counts => `${counts.tool}: ${toolDecisionText(counts)}`)).toEqual([
    'Bash: 허용 0 · 거절 3 · 승인 0 · 물음 거절 0',
    'Edit: 허용 0 · 거절 0 · 승인 1 · 물음 거절 1',
    'Read: 허용 2 · 거절 0 · 승인 0 · 물음 거절 0',
  ]);
});
