/*
 * Checks the prompt given to a program that joins a conversation late, and the cutting of long
 * tool texts by bytes instead of characters.
 */
import { expect, test } from 'vitest';
import type { ModelMessage } from '../types.ts';
import { clipForPrompt, firstPrompt } from './conversation-text.ts';

const user = (text: string): ModelMessage => ({ role: 'user', content: [{ type: 'text', text }] });

test('a program that begins anew is told all that was said, and the gist of what was done', () => {
  expect(firstPrompt([user('a'), user(' '), user('b')])).toBe('a\n\nb');
  // Each of these characters takes 3 bytes, 6000 in all. What the user said stays whole, while the
  // same text as a tool result is cut to 1333 characters.
  const long = 'ㄱ'.repeat(2_000);
  const messages: ModelMessage[] = [
    user(long),
    {
      role: 'assistant',
      content: [
        { type: 'thinking', text: 'hm' },
        { type: 'tool_use', id: '1', name: 'Read', input: { file_path: 'a' } },
      ],
    },
    { role: 'user', content: [{ type: 'tool_result', tool_use_id: '1', content: long, is_error: true }] },
  ];
  const told = (rest: string) =>
    `This conversation continues from oru. The tool calls below already ran; do not repeat them.

<earlier-conversation>
[user]
${long}

[tool call Read] {"file_path":"a"}

[tool error]
${clipForPrompt(long)}

</earlier-conversation>

${rest}`;
  expect(firstPrompt(messages)).toBe(told('Continue from the last tool results.'));
  expect(firstPrompt([...messages, user('b')])).toBe(told('b'));
});

test('a long result is cut between two characters', () => {
  expect(clipForPrompt('x'.repeat(4_000))).toHaveLength(4_000);
  // The text has 3999 + 3 + 3 = 4005 bytes. Byte 4000 lies within the first Korean character, so
  // the cut moves back to 3999 and leaves 6.
  expect(clipForPrompt(`${'x'.repeat(3_999)}한글`)).toBe(`${'x'.repeat(3_999)}\n… (6 more bytes)`);
});
