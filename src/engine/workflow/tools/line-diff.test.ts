import { expect, test } from 'vitest';
import { issueBodyDigest } from './body-digest.ts';
import { lineDiff } from './line-diff.ts';

const lines = (count: number, text = '') => Array.from({ length: count }, (_, n) => `${text}${n}`).join('\n');

test.each<[string, string, string, object]>([
  ['nothing', 'a\nb', 'a\nb', { added: 0, removed: 0, lines: [], sections: [] }],
  ['a line under a heading', '## A\nx\ny', '## A\nz\ny', { lines: ['+ z', '- x'], sections: ['A'] }],
  ['a line before any heading', 'x\n## A', '## A', { lines: ['- x'], sections: ['(머리)'] }],
  ['a new heading', '## A', '## A\n## B\nx', { lines: ['+ ## B', '+ x'], sections: ['B'] }],
  ['a removed heading', '## A\n## B\nx', '## A', { lines: ['- ## B', '- x'], sections: ['A'] }],
  ['25 lines', 'x', `x\n${lines(25)}`, { added: 25, more: 5 }],
  ['texts just short enough', lines(2_000), lines(2_000), { added: 0 }],
  ['too long texts', lines(2_001), lines(2_000), { added: 2_000, sections: ['(너무 커서 줄 비교 안 함)'] }],
])('shows %s', (_, before, after, expected) => {
  expect(lineDiff(before, after)).toMatchObject(expected);
});

test('line ends make no other body', () => {
  expect(issueBodyDigest('a\r\n\rb\r\n\n')).toBe(issueBodyDigest('a\n\nb'));
  expect(issueBodyDigest('a\nb')).not.toBe(issueBodyDigest('a\n\nb'));
});
