/*
 * Checks the token counts of texts, of single message blocks and of long conversations. Expected
 * values are mostly put together from counts of smaller pieces, so the tests show that cutting a
 * text changes nothing but the known slices of long runs. The last test compares the pausing count
 * with the one that runs through.
 */
import { expect, test } from 'vitest';
import type { ContentBlock, ModelMessage } from '../models/types.ts';
import { countInSlices, countMessagesTokens, countTokens, messageTokens } from './tokens.ts';

/**
 * A fixed seed gives the same letters in every run. The products stay below 2^53, so the
 * remainders are exact; the first is 337897, which gives 1 modulo 26 and so the letter b.
 */
const random = (length: number) => {
  let seed = 7;
  const next = () => (seed = (seed * 48_271) % 2_147_483_647);
  return Array.from({ length }, () => String.fromCharCode(97 + (next() % 26))).join('');
};
const encoded = random(1_000);
/**
 * Of 1000 characters, seven slices have 128 and the last has 104.
 */
const slices = Array.from({ length: 8 }, (_, n) => encoded.slice(128 * n, 128 * (n + 1)));
const sum = (texts: string[]) => texts.reduce((total, text) => total + countTokens(text), 0);
const paragraph =
  '토큰을 세는 일은 모두의 시간을 씁니다. Counting takes everyone’s time;\n  so it is done in pieces.\n\n';

test.each([
  ['nothing', '', 0],
  ['a word', ' hello', 1],
  ['a special token', '<|endoftext|>', 1],
  ['a long run without blanks, in slices', encoded, sum(slices)],
  ['such a run between words', `a b ${encoded} c d`, sum(['a b ', ...slices, ' c d'])],
  ['millions of characters without a blank', 'a'.repeat(6_400_000), 50_000 * countTokens('a'.repeat(128))],
  ['a long text, as if it were whole', paragraph.repeat(200), 200 * countTokens(paragraph)],
])('counts %s', (_name, text, count) => {
  expect(countTokens(text)).toBe(count);
});

test.each<[ContentBlock, number]>([
  [{ type: 'text', text: ' hello' }, 1],
  [{ type: 'image', media_type: 'image/png', data: 'abc' }, 1_600],
  [{ type: 'thinking', text: 'hm', signature: 's' }, 0],
  [{ type: 'tool_result', tool_use_id: 'a', content: ' hello' }, 1],
  [{ type: 'tool_use', id: 'a', name: 'Read', input: { a: 1 } }, countTokens('Read{"a":1}')],
])('a message with %o', (block, count) => {
  // Each message costs 4 tokens beside its blocks.
  expect(messageTokens({ role: 'user', content: [block] })).toBe(4 + count);
});

test('a long conversation is counted without holding up anyone', async () => {
  const message = (n: number): ModelMessage => ({
    role: 'user',
    content: [{ type: 'text', text: `${n} ${paragraph}`.repeat(n === 0 ? 20_000 : 10) }],
  });
  // The first message alone repeats its text 20,000 times, so pauses between messages would not be
  // enough: the count must also pause within one.
  const messages = Array.from({ length: 300 }, (_, n) => message(n));
  let turns = 0;
  const timer = setInterval(() => {
    turns += 1;
  }, 1);
  const counted = await countInSlices(messages);
  clearInterval(timer);
  expect(turns).toBeGreaterThan(2);
  // Counts of messages are cached by object. Copies make the second count add up the blocks again,
  // though the counts of their texts are still known by hash.
  const copies = messages.map(each => ({ ...each }));
  expect(counted).toBe(countMessagesTokens(copies));
});
