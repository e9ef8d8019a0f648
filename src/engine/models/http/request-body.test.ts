import { expect, test } from 'vitest';
import { requestBytes } from './request-body.ts';

const sliceLength = 65_536;

test.each([
  ['every kind of value', { a: [1, null, true, 'x', [], {}, { b: '"\n' }], c: undefined, 'd"': -0.5 }],
  ['emoji across the ends of slices', { a: `x${'👋'.repeat(sliceLength)}`, b: '👋'.repeat(sliceLength) }],
  ['a long text with marks', { a: '가"\\\n\u0000'.repeat(sliceLength) }],
])('%s is written as JSON', async (_what, body) => {
  expect((await requestBytes(body)).toString()).toBe(JSON.stringify(body));
});

test('a conversation with large images leaves everyone else their turns', async () => {
  const image = { type: 'image', data: 'iVBO'.repeat(1_000_000) };
  let turns = 0;
  const timer = setInterval(() => {
    turns += 1;
  }, 1);
  const bytes = await requestBytes({ messages: Array(8).fill(image) });
  clearInterval(timer);
  expect(bytes.length).toBeGreaterThan(32_000_000);
  expect(turns).toBeGreaterThan(1);
});
