/*
 * Calls Read on small throwaway projects and compares the exact text that a model would get. Two
 * tables cover contents, ranges and the cutting of long texts; single tests cover emoji, things
 * that are no files, and images. `call` gives errors as text too, with their class in front and
 * the folder written as `<cwd>`, so good and bad results are compared in the same way.
 */
import { execFileSync } from 'node:child_process';
import { expect, test } from 'vitest';
import { testProject } from '../../../../testing/project.ts';
import { encodeText } from '../../../node/text-encoding.ts';
import { ImageFailure } from '../../../shared/errors.ts';
import type { AttachedImage } from '../../../shared/messages/fields.ts';
import { readTool } from './read.ts';

/**
 * Both ends are included: from 2 to 3 gives two rows.
 */
const numbered = (from: number, to: number) =>
  Array.from(
    { length: to - from + 1 },
    (_, index) => `${String(from + index).padStart(6)}\tline ${from + index}`,
  );
/**
 * The last line has its line feed too, so `lines(5)` counts as five lines, not six.
 */
const lines = (count: number) => Array.from({ length: count }, (_, index) => `line ${index + 1}\n`).join('');

// Numbers are cut to integers and raised to at least 1: a limit of 2.9 becomes 2, while an offset
// of -5 and a limit of 0 become 1. One CR goes with each line end, so of `b\r\r\n` a CR remains. A
// number of seven digits fills more than the six columns and is not shortened.
test.each([
  ['an empty file', '', {}, '(empty file)'],
  ['one line feed', '\n', {}, '     1\t'],
  ['no last line feed', 'a\n\nb', {}, '     1\ta\n     2\t\n     3\tb'],
  ['CR LF and a byte-order mark', '\ufeff가\r\nb\r\r\n', {}, '     1\t가\n     2\tb\r'],
  ['only a byte-order mark', '\ufeff', {}, '(empty file)'],
  ['UTF-16', Buffer.from('\ufeff가\r\nb😀\r\n', 'utf16le'), {}, '     1\t가\n     2\tb😀'],
  ['UTF-16 the other way round', Buffer.from('\ufeff가\n', 'utf16le').swap16(), {}, '     1\t가'],
  // The first character that tells lies on both sides of the first megabyte.
  [
    'the Korean code page',
    encodeText(`a\n됬다\n${'b'.repeat(1_048_570)}가`, 'cp949'),
    { limit: 2 },
    '     1\ta\n     2\t됬다\n[the file is in CP949: PowerShell reads it with -Encoding Default]\n[showing lines 1-2 of 3; pass offset/limit to read more]',
  ],
  [
    'a range',
    lines(5),
    { offset: '2', limit: 2.9 },
    [...numbered(2, 3), '[showing lines 2-3 of 5; pass offset/limit to read more]'].join('\n'),
  ],
  [
    'the default range',
    lines(3_000),
    { offset: -5 },
    [...numbered(1, 2_000), '[showing lines 1-2000 of 3000; pass offset/limit to read more]'].join('\n'),
  ],
  ['a large number', '\n'.repeat(1_234_567), { offset: 1_234_567 }, '1234567\t'],
  ['too large an offset', 'a\nb', { offset: 3 }, 'ToolError: offset 3 is past the end of the file (2 lines)'],
  ['a bad offset', 'a', { offset: 'x' }, 'ToolError: offset must be a number'],
  ['a zero byte', 'a\0', {}, 'ToolError: <cwd>/file looks like a binary file'],
  ['a late zero byte', `${'a'.repeat(8_000)}\0`, { limit: 0 }, `     1\t${'a'.repeat(8_000)}\0`],
])('reads %s', async (_, content, input, result) => {
  expect(await testProject({ file: content }).call(readTool, { file_path: 'file', ...input })).toBe(result);
});

// The number takes six characters and the tab one: 2,992 + 7 + 1 for the line feed is 3,000. So 33
// rows fill 99,000 characters, and the cut at 100,000 falls in row 34. With 99,993 characters the
// row alone fills the 100,000, and it still counts as whole although its line feed is cut off.
test.each<[string, string, number, lost?: string]>([
  // Each line takes 3,000 characters with its number and its end.
  ['in the middle of a line', `${'x'.repeat(2_992)}\n`.repeat(60), 33],
  ['in the middle of its last line', `${'x'.repeat(2_992)}\n`.repeat(34), 33],
  // Each line takes 1,000 characters with its number and its end.
  ['behind a line', `${'x'.repeat(992)}\n`.repeat(120), 100],
  ['in front of the end of a line', `${'x'.repeat(99_993)}\nb`, 1],
  ['in a line of its own', `${'가'.repeat(2_000_000)}\nb`, 1, '; the rest of line 1 is too long for Read'],
  [
    'in a line that no part has room for',
    `a\n${'x'.repeat(100_000)}\nb`,
    2,
    '; the rest of line 2 is too long for Read',
  ],
  ['in front of such a line', `${'x'.repeat(99_992)}\n${'x'.repeat(100_000)}`, 1],
])('cuts a long text %s and names the lines it shows', async (_, content, last, lost = '') => {
  const text = await testProject({ file: content }).call(readTool, { file_path: 'file' });
  // A line feed at the very end closes a line and opens none.
  const count = content.split('\n').length - (content.endsWith('\n') ? 1 : 0);
  const notes = `\n[output truncated at 100000 characters${lost}]\n[showing lines 1-${last} of ${count}; pass offset/limit to read more]`;
  // What follows the first 100,000 characters must be the notes and nothing else.
  expect(text.slice(100_000)).toBe(notes);
});

test('an emoji is not cut in half', async () => {
  // The seven characters in front put the cut inside a surrogate pair. Half a pair would not
  // survive the way through UTF-8 and back.
  const text = await testProject({ file: '😀'.repeat(60_000) }).call(readTool, { file_path: 'file' });
  expect(Buffer.from(text).toString()).toBe(text);
});

test('tells what is no file', async () => {
  const { cwd, path, call } = testProject({ 'a/b': '' });
  // Opening a pipe that nobody writes to would wait, so Read has to refuse it before that.
  execFileSync('mkfifo', [path('pipe')]);
  expect(await call(readTool, { file_path: 'none' })).toBe('ToolError: file not found: <cwd>/none');
  expect(await call(readTool, { file_path: cwd })).toBe('ToolError: <cwd> is a directory, not a file');
  expect(await call(readTool, { file_path: 'pipe' })).toBe('ToolError: cannot read <cwd>/pipe');
  expect(await call(readTool, {})).toBe('ToolError: file_path is required');
});

test('shows an image', async () => {
  // A signature and a size of 2 by 3, which is enough to be taken for a GIF. The extension in
  // capitals counts as well.
  const gif = Buffer.from('GIF89a\x02\0\x03\0', 'latin1');
  const { call } = testProject({ 'one.GIF': gif, 'text.png': 'x' });
  const shown: AttachedImage[] = [];
  const prepared = { mediaType: 'image/png', data: 'AAAA', width: 2, height: 3 } as const;
  const context = {
    prepareImage: async () => prepared,
    showImage: (image: AttachedImage) => shown.push(image),
  };
  expect(await call(readTool, { file_path: 'one.GIF' }, context)).toBe('[image: one.GIF, 2x3]');
  expect(shown).toEqual([prepared]);

  // The message is empty on purpose: the text expected below comes from the kind of failure, and
  // the path is added while loading.
  const broken = async () => Promise.reject(new ImageFailure('broken', ''));
  const unready = 'the image cannot be prepared now (the app window is not ready)';
  expect(await call(readTool, { file_path: 'one.GIF' }, { prepareImage: null })).toBe(
    `ImageFailure: image <cwd>/one.GIF: ${unready}`,
  );
  expect(await call(readTool, { file_path: 'one.GIF' }, { prepareImage: broken })).toBe(
    'ImageFailure: image <cwd>/one.GIF: broken image',
  );
  expect(await call(readTool, { file_path: 'text.png' }, context)).toBe(
    'ImageFailure: image <cwd>/text.png: not a PNG, JPEG, GIF or WebP image',
  );
});
