/*
 * Pins down how the ids and names of tool calls are made fit to send on, and when an answer's
 * plain text counts as a tool call that the model failed to make properly.
 */
import { expect, test } from 'vitest';
import { withFreshCallIds, withPlainNames } from '../models/call-ids.ts';
import type { ContentBlock } from '../models/types.ts';
import { looksLikePseudoToolCall } from './take-answer.ts';

const call = (id: string): ContentBlock => ({ type: 'tool_use', id, name: 'Read', input: {} });

test('an id that was used before, or twice in one answer, becomes a new one', () => {
  // `call_0` and `call_0_2` are both taken here, so the next `call_0` has to go on to `call_0_3`.
  const messages = [{ role: 'assistant' as const, content: [call('call_0'), call('call_0_2')] }];
  const long = `fn:${'x'.repeat(60)}`;
  const blocks = withFreshCallIds([call('call_0'), call('a'), call('a'), call(long), call(long)], messages);
  const ids = blocks.map(block => (block as { id: string }).id);
  expect(ids.slice(0, 4)).toEqual(['call_0_3', 'a', 'a_2', long]);
  expect(ids[4]).toMatch(/^fn_x+_2$/);
  // The id has 63 characters: `fn:` and 60 times x. Renamed, it keeps 35 of them, so that `fn_`
  // and `_2` fit into 40.
  expect(ids[4]).toHaveLength(40);
  expect(withFreshCallIds([call('')], [])).toEqual([call('_2')]);
});

test.each([
  ['mcp__docs__find-page', 'mcp__docs__find-page'],
  ['Read<|channel|>json', 'Read__channel__json'],
  ['', 'unnamed'],
  ['x'.repeat(300), 'x'.repeat(64)],
])('a call of %j goes on as %s', (name, plain) => {
  const use = { type: 'tool_use', id: 'a', input: {} } as const;
  expect(withPlainNames([{ ...use, name }])).toEqual([{ ...use, name: plain }]);
});

// In the last row the backticks do not close the fence that `~~~` opened; the second `~~~` does,
// so only `<tool_use>` counts.
test.each([
  ['<tool_call>{"name":"Read"}</tool_call>', true],
  ['Sure:\n<invoke name = "Read">', true],
  ['<function_calls_made> is a column', false],
  ['Write `<tool_call>` like this.', false],
  ['> <tool_call>', false],
  ['```xml\n<tool_call>\n```\ndone', false],
  ['~~~\n```\n<tool_call>\n~~~\n<tool_use>', true],
])('%j is a call written as text: %s', (text, found) => {
  expect(looksLikePseudoToolCall(text)).toBe(found);
});
