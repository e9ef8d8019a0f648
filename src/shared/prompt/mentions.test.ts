/*
 * Checks the handling of @ mentions from the typed prompt to the displayed row: finding paths in a
 * prompt, ordering and cutting the picker list, and wording failures and attached blocks.
 */
import { expect, test } from 'vitest';
import { collectAtPaths, mentionFailureText, mentionPickerList, referencedRowText } from './mentions.ts';

// An @ counts only at the start or after white space, so the mail address gives nothing.
// Punctuation stays in the path, as in "b/c,".
test.each([
  ['@a.txt and\n@b/c, @a.txt', ['a.txt', 'b/c,']],
  ['see @src/a\\ b.txt now', ['src/a b.txt']],
  ['me@example.com @', []],
  ['@a\\b @한글.md를', ['a\\b', '한글.md를']],
])('the paths in %j', (prompt, paths) => {
  expect(collectAtPaths(prompt)).toEqual(paths);
});

// Depth is the number of slashes, with a folder's closing slash left out, so "a/" stands beside
// "z.txt".
test('the picker shows shallow paths first, folders before files, by code point', () => {
  expect(mentionPickerList(['a/b/c.txt', 'z.txt', 'B.txt', 'a/b/d/e'])).toEqual({
    paths: ['a/', 'B.txt', 'z.txt', 'a/b/', 'a/b/d/', 'a/b/c.txt', 'a/b/d/e'],
    cut: false,
  });
  // U+FF01 comes before an emoji, though not in UTF-16.
  expect(mentionPickerList(['😀', '！', 'a']).paths).toEqual(['a', '！', '😀']);
});

// The 59,999 files and the folder "z/" fill the list exactly; "z/deep" is entry 60,001 and sets
// the cut.
test('the picker list leaves out the deepest paths when it is full', () => {
  const files = Array.from({ length: 59_999 }, (_, at) => `f${at}`);
  const full = mentionPickerList([...files, 'z/deep']);
  expect([full.paths.length, full.cut, full.paths.at(-1)]).toEqual([60_000, true, 'f9999']);
  expect(mentionPickerList([...files, 'z']).cut).toBe(false);
});

test.each([
  ['ignored', '붙이지 않았습니다: @a — .gitignore 대상 (ignored)'],
  ['unreadable', '붙이지 않았습니다: @a — 읽을 수 없음 (unreadable)'],
])('the note for a mention that is %s', (reason, note) => {
  expect(mentionFailureText('a', reason)).toBe(note);
});

test.each([
  ['<referenced-file path="a.txt" lines="1">\nx', '⎿ @a.txt (1 line)'],
  ['<referenced-file path="C:\\\\a \\"b\\"\\u0007" lines="0">', '⎿ @C:\\a "b" (0 lines)'],
  ['<referenced-file path="a" lines="1" truncated="true">', '⎿ @a (first 1 lines)'],
  ['<referenced-directory path="src" entries="1">', '⎿ @src (1 entry)'],
  ['<referenced-directory path="src" entries="0">', '⎿ @src (0 entries)'],
  ['<referenced-file path="\\q" lines="1">', null],
  ['<referenced-file path=a lines="1">', null],
  ['text <referenced-file path="a" lines="1">', null],
])('the row of %j', (text, row) => {
  expect(referencedRowText(text)).toBe(row);
});
