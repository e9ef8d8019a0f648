import { expect, it } from 'vitest';
import { quickActionLine } from './quick-actions.ts';

it.each<[string, string]>([
  ['alone', '/close'],
  ['with its argument', 'text\n/assign @kim'],
  ['after blanks', '   /Close'],
  ['before a tab', '/label\t~bug'],
  ['after Windows and old Mac line ends', 'a\r\nb\r/close\r\nc'],
  ['in HTML', '<div>\n/close\n</div>'],
  ['in a comment', '<!--\n/close\n-->'],
  ['after code', '```\ncode\n```\n/close'],
  ['after code with a shorter fence in it', '````\n```\n````\n/close'],
  ['in code that is never closed', '```\n/close\n~~~\n'],
  ['after code in a list', '- ```\n  code\n  ```\n/close\n```\n'],
  ['after a list that ends its code', '- a\n\n  ```\nb\n```\nc\n```\n/close\n```\n'],
  ['after a fence in a comment', '<!--\n```\n-->\n/close\n```\n'],
  ['after a fence in HTML', '<div>\n```\n</div>\n\n/close\n```\n'],
  ['after a fence in long HTML', '<pre>\n\n```\n</pre>\n/close\n```\n'],
  ['between code words', '```a```\n/close\n```b```'],
  // Versions of GitLab may differ on whether these are code, or its end.
  ['between tildes', '~~~\n/close\n~~~'],
  ['between long fences', '````\n/close\n````'],
  ['in code with a longer end', '```\n/close\n````\n'],
  ['in code after such an end', '```\na\n  ```\n\n```\n/close\n```'],
  ['after a fence in a quote', '>>>\n```\n>>>\n/close\n```'],
  ['in code after a fence in a comment', '<!--\n```\n-->\n\n```\n/close\n```'],
])('finds a command %s', (_, text) => {
  expect(quickActionLine(text)).toMatch(/^\/(?:close|assign @kim|label\s~bug)$/i);
});

it.each<[string, string]>([
  ['a path', '/usr/bin\n/etc/hosts x\n/v2\n/'],
  ['a word in a line', 'see /close\n- /close\n> /close'],
  ['indented code', 'a\n\n    /close'],
  ['code', 'a\n```sh\n/close\n~~~\n/close\n```\nb\n``` x\n/assign @kim\n```  \nc'],
  ['code after a comment and HTML', '<!-- a\nb -->\n<!-- c -->\n<b>x</b>\n\n```\n/close\n```'],
])('lets %s pass', (_, text) => {
  expect(quickActionLine(text)).toBeNull();
});

it('takes a long text in its stride', () => {
  const lines = [
    '> '.repeat(200_000),
    '/'.repeat(200_000),
    ' '.repeat(200_000),
    '`'.repeat(200_000),
    '<!--'.repeat(50_000),
  ];
  expect(quickActionLine(lines.join('\n'))).toBeNull();
});
