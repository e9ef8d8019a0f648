/*
 * Checks which images `withoutSpare` keeps, by building conversations from counts and comparing
 * the images left in each message. It also checks the texts put in place of the others.
 */
import { expect, test } from 'vitest';
import type { ContentBlock, ModelMessage } from '../types.ts';
import { withoutSpare } from './fewer-images.ts';

type Came = [from: 'tools' | 'user', images: number];
const times = <T>(count: number, item: T): T[] => Array(count).fill(item);

const small = 'AAAA';
const megabyte = 'A'.repeat(2 ** 20);

// With 90 allowed, 31 messages of 3 make 93: the oldest 15 go, leaving 45, half the room, and the
// new 3 make 48. The megabyte rows meet the size limit instead, where 24 fit and 25 do not.
test.each<[string, string, Came[], sent: number[]]>([
  ['as many as a request holds', small, times(30, ['tools', 3]), times(30, 3)],
  ['more than that', small, times(31, ['tools', 3]), [...times(15, 0), ...times(16, 3)]],
  // So that the service's cache holds.
  [
    'the same ones until it is full again',
    small,
    times(45, ['tools', 3]),
    [...times(15, 0), ...times(30, 3)],
  ],
  ['then as many again', small, times(46, ['tools', 3]), [...times(30, 0), ...times(16, 3)]],
  [
    'what tools have shown',
    megabyte,
    [['user', 10], ...times<Came>(15, ['tools', 1])],
    [10, ...times(12, 0), 1, 1, 1],
  ],
  [
    'nothing that was just asked for',
    megabyte,
    [
      ['user', 20],
      ['tools', 5],
    ],
    [12, 5],
  ],
  [
    'what is too much alone',
    megabyte,
    [
      ['user', 1],
      ['tools', 30],
    ],
    [0, 24],
  ],
])('of %s of the images, the rest is sent', (_what, data, came, sent) => {
  // Each image is a copy of its own, because spare ones are found by identity: with one shared
  // object, leaving out one would leave out all in that message.
  const messages = came.map(([from, images], at): ModelMessage => {
    const source = `"${at}.png"`;
    const result: ContentBlock = { type: 'tool_result', tool_use_id: 'x', content: '' };
    const image: ContentBlock = { type: 'image', media_type: 'image/png', data, source };
    return {
      role: 'user',
      content: [...(from === 'tools' ? [result] : []), ...times(images, image).map(each => ({ ...each }))],
    };
  });
  const left = withoutSpare(messages, {});
  expect(left.map(({ content }) => content.filter(({ type }) => type === 'image').length)).toEqual(sent);
  for (const [at, { content }] of left.entries()) {
    const texts = content.flatMap(block => (block.type === 'text' ? [block.text] : []));
    expect(texts).toEqual(
      times(came[at]![1] - sent[at]!, expect.stringContaining(`[image "${at}.png" left out`)),
    );
  }
});

// The image has twice the characters allowed, so no request could hold it. The first test sets no
// `mostBase64`, so its texts advise reading the file again.
test('the model is not sent to read again what is too large alone', () => {
  const image: ContentBlock = { type: 'image', media_type: 'image/png', data: megabyte, source: '"a.png"' };
  const [message] = withoutSpare([{ role: 'user', content: [image] }], { mostBase64: 2 ** 19 });
  expect(message!.content).toMatchObject([
    { text: expect.stringMatching(/^\[image "a.png" .* smaller copy/) },
  ]);
});
