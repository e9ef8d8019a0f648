/*
 * Tests the Grep tool through its call: what it finds, how it names files, what it says about
 * files it left out, and how it ends when an expression runs too long. Results are compared as
 * whole texts, so order, blank lines and notes all count. One group hands the names that Grep
 * gives on to Read, which must open the same file.
 */
import { symlinkSync } from 'node:fs';
import { afterAll, expect, test, vi } from 'vitest';
import { testProject } from '../../../../testing/project.ts';
import { buildWorkers } from '../../../../testing/workers.ts';
import { encodeText } from '../../../node/text-encoding.ts';
import { readTool } from '../files/read.ts';
import { grepTool } from './grep.ts';
import { frontOf } from './search.ts';

afterAll(buildWorkers());

/**
 * The contents vary in encoding, byte order mark and line ends. In binary.ts the zero stands at
 * index 8006, in late-zero.txt at 8192; the first is left out as binary, the second is searched as
 * text.
 */
const files = {
  'b.ts': 'const b = 1;\r\nlet c;\r\n',
  '.env': 'const SECRET\n',
  'src/a.ts': 'first\nconst a\n\nConst A\nconst a again\n',
  'src/a/deep.md': '가나다 const',
  'src/a-b.ts': '\ufeffconst start\n',
  '.git/config': 'const hidden\n',
  'excel.csv': encodeText('이름,값\r\n똠방각하,1\r\n', 'cp949'),
  'output.txt': Buffer.from('\ufeffa\r\n한글\r\n', 'utf16le'),
  'binary.ts': `const ${'x'.repeat(8_000)}\0`,
  'late-zero.txt': `${'x'.repeat(8_192)}\0\nconst\n`,
};
/**
 * Six characters more than 1 MiB, so that the file counts as large although its first line would
 * match.
 */
const large = `const\n${'x'.repeat(1_048_576)}`;
const entries = (...texts: string[]) => texts.join('\n\n');

// Line ends are not part of a line: ";$" counts both lines of b.ts despite their carriage returns,
// and "\s$|^$" finds just the empty line of src/a.ts. A glob has no effect when path names a file,
// and that file is shown by its full path. The key "-i" is refused when true, yet "-i" as false
// and "-n" as true pass, since they ask for what happens anyway. A head_limit of 0 means no limit.
test.each([
  [
    { pattern: 'const' },
    entries(
      '.env:\n  1: const SECRET',
      'b.ts:\n  1: const b = 1;',
      'late-zero.txt:\n  2: const',
      'src/a-b.ts:\n  1: const start',
      'src/a.ts:\n  2: const a\n  5: const a again',
      'src/a/deep.md:\n  1: 가나다 const',
    ),
  ],
  [
    { pattern: '^const', i: true, path: 'src', glob: '?.ts', n: 'false' },
    'src/a.ts:\n  const a\n  Const A\n  const a again',
  ],
  [{ pattern: ';$', output_mode: 'count' }, 'b.ts:2'],
  [{ pattern: '\\s$|^$', output_mode: 'files_with_matches' }, 'src/a.ts'],
  [
    { pattern: 'const', output_mode: 'files_with_matches', head_limit: 2 },
    '.env\nb.ts\n[truncated at 2 entries]',
  ],
  [
    { pattern: 'const', output_mode: 'count', head_limit: 0, path: 'src' },
    'src/a-b.ts:1\nsrc/a.ts:2\nsrc/a/deep.md:1',
  ],
  [{ pattern: '한글' }, 'output.txt:\n  2: 한글'],
  [{ pattern: '^똠방' }, 'excel.csv:\n  2: 똠방각하,1'],
  [{ pattern: 'let', path: 'b.ts', glob: '*.md' }, '<cwd>/b.ts:\n  2: let c;'],
  [{ pattern: 'nothing' }, '(no matches)'],
  [{ pattern: '(' }, 'ToolError: bad pattern: ('],
  [{ pattern: 'CONST', '-i': true }, 'ToolError: invalid input: key "-i" must be spelled "i"'],
  [{ pattern: 'let', '-i': false, '-n': true }, 'b.ts:\n  2: let c;'],
  [{ pattern: 'a', output_mode: 'lines' }, 'ToolError: unknown output_mode lines'],
  [{ pattern: 'a', path: 'none' }, 'ToolError: not found: <cwd>/none'],
])('Grep %o', async (input, result) => {
  expect(await testProject(files).call(grepTool, input)).toBe(result);
});

const noFiles =
  '(no files were searched: check glob and path; binary files are skipped, and hidden folders unless path names one)';
/**
 * Two more than the five names that the note spells out, hence "and 2 more".
 */
const seven = Object.fromEntries(Array.from('1234567', digit => [`${digit}.ipynb`, large]));
// A large file is reported when it was searched for in a folder and the glob fits it; a binary one
// is reported only when path names it. If no file at all could be searched, the answer says so
// instead of "(no matches)", which would suggest that the contents had been looked at.
test.each([
  [
    'a large file',
    { path: 'b' },
    { 'b/a.ipynb': large },
    '(no matches)\n[not searched, over 1 MiB: b/a.ipynb]',
  ],
  [
    'many of them',
    {},
    { ...seven, b: 'const' },
    'b:\n  1: const\n[not searched, over 1 MiB: 1.ipynb, 2.ipynb, 3.ipynb, 4.ipynb, 5.ipynb and 2 more]',
  ],
  [
    'packages of others',
    {},
    { b: 'const', 'c/node_modules/d': 'const' },
    'b:\n  1: const\n[packages in folders like c/node_modules were not searched; to search one, pass its folder as path]',
  ],
  [
    'no packages when nothing else matches',
    {},
    { a: large, b: '', 'node_modules/c': 'const' },
    'node_modules/c:\n  1: const\n[not searched, over 1 MiB: a]',
  ],
  [
    'nothing when there is no match',
    { glob: '*.ts' },
    { 'a.ts': '', 'node_modules/b.js': '' },
    '(no matches)',
  ],
  ['none that was not meant', { glob: '*.ts' }, { 'a.ipynb': large, 'b.ts': '' }, '(no matches)'],
  ['all that the glob does not fit', { glob: '*.tsx' }, { 'a.ts': 'const', '.b/a.tsx': 'const' }, noFiles],
  ['all that is no text', { glob: '*.docx' }, { 'a.ts': 'const', 'a.docx': 'const\0' }, noFiles],
  [
    'no hidden folder that path names',
    { path: '.b', glob: '*.tsx' },
    { '.b/a.tsx': 'const' },
    '.b/a.tsx:\n  1: const',
  ],
  [
    'a large file that was named',
    { path: 'a.ipynb' },
    { 'a.ipynb': large },
    'ToolError: <cwd>/a.ipynb is over 1 MiB, so it was not searched — use Select-String with -Encoding UTF8 (Default for CP949), or Read in parts',
  ],
  [
    'one that is no text',
    { path: 'a.docx' },
    { 'a.docx': 'const\0' },
    'ToolError: <cwd>/a.docx looks like a binary file',
  ],
])('Grep names what it has left out: %s', async (_, input, files, result) => {
  expect(await testProject(files).call(grepTool, { pattern: 'const', ...input })).toBe(result);
});

// The third value is the working folder of the call, the project itself by default. From pay/src,
// the folder shop lies outside, so its files get full paths; a folder reached through a link keeps
// the link's name.
test.each([
  ['.', 'shop/config.js'],
  ['shop', 'shop/config.js'],
  ['./shop//', 'shop/config.js'],
  ['<cwd>/shop', 'shop/config.js'],
  ['../../shop', '<cwd>/shop/config.js', 'pay/src'],
  ['link', 'link/config.js'],
  ['shop/config.js', '<cwd>/shop/config.js'],
])('Read takes the name that Grep gives in %s', async (path, name, folder = '') => {
  // Three files share the name config.js, but one alone has content. A name resolved against the
  // wrong folder would make Read return something else than "shop".
  const project = testProject({ 'config.js': '', 'shop/config.js': 'shop', 'pay/src/config.js': '' });
  symlinkSync('shop', project.path('link'));
  const context = { cwd: project.path(folder) };
  const input = {
    pattern: 'shop',
    path: path.replace('<cwd>', project.cwd),
    output_mode: 'files_with_matches',
  };
  const found = await project.call(grepTool, input, context);
  expect(found).toBe(name);
  const file_path = found.replace('<cwd>', project.cwd);
  expect(await project.call(readTool, { file_path }, context)).toBe('     1\tshop');
});

test.each([
  ['C:\\Work', ''],
  ['c:\\work\\packages\\shop', 'packages/shop/'],
  ['D:\\', 'D:/'],
  ['\\\\server\\share\\x', '//server/share/x/'],
])('on Windows the names in %s begin with "%s"', (folder, front) => {
  // The platform is passed in, so these rows do not depend on the system that runs them. Letter
  // case does not matter when the folder is compared with the working folder, and a folder outside
  // it keeps its full path with forward slashes.
  expect(frontOf(folder, { cwd: 'C:\\Work', platform: 'win32' })).toBe(front);
});

test('a closed folder is not searched', async () => {
  const { cwd, call } = testProject(files);
  const context = { readDenyRules: [`${cwd}/src`], readDenied: (path: string) => path === `${cwd}/src` };
  const input = { pattern: 'const', output_mode: 'files_with_matches' };
  expect(await call(grepTool, input, context)).toBe('.env\nb.ts\nlate-zero.txt');
  expect(await call(grepTool, { ...input, path: 'src' }, context)).toBe(
    'ToolError: permission denied: <cwd>/src is covered by a Read deny rule',
  );
});

test('of a very long line, the part around the match is shown', async () => {
  const line = `${'a'.repeat(5_000)}needle${'b'.repeat(5_000)}`;
  const result = await testProject({ 'app.min.js': line }).call(grepTool, { pattern: 'needle' });
  // Between the ellipses stand 250 + 6 + 744 = 1000 characters.
  expect(result).toMatch(/^app\.min\.js:\n {2}1: …a{250}needleb{744}…$/);
});

test('a long answer is cut, and says how much is missing', async () => {
  const { call } = testProject({ a: 'line\n'.repeat(20_000), b: 'line\n' });
  const result = await call(grepTool, { pattern: 'line', n: false });
  // The entry of a has 3 characters for its name line, 120000 for its lines and 19999 newlines,
  // together 140002. Two newlines and the 9 characters of b's entry make 140013, so 40013 lie
  // beyond the cut.
  expect(result.slice(100_000)).toBe(
    '\n[output truncated at 100000 characters; 40013 more were found — use a narrower pattern, path or glob]',
  );
});

test('the first files count, whichever worker is done first', async () => {
  // Sorted before every fifth is made a hit, so that the 600 hits stand in the order in which the
  // search lists them. 3000 names make three lists of at most 1024, whose results may come in any
  // order.
  const names = Array.from({ length: 3_000 }, (_, index) => `${index % 9}/${index}`).sort();
  const { call } = testProject(
    Object.fromEntries(names.map((name, index) => [name, index % 5 ? '' : 'hit'])),
  );
  const hits = names.filter((_, index) => index % 5 === 0);
  const input = { pattern: 'hit', output_mode: 'files_with_matches' };
  expect(await call(grepTool, { ...input, head_limit: 0 })).toBe(hits.join('\n'));
  expect(await call(grepTool, input)).toBe([...hits.slice(0, 250), '[truncated at 250 entries]'].join('\n'));
});

/** Runs for ages, without ever looking at the clock. */
const endless = { pattern: '^(a+)+$' };
/**
 * The final "!" makes each way of dividing the 60 letters into groups fail, and there are 2 to the
 * power of 59 of them.
 */
const trap = `${'a'.repeat(60)}!`;

test('an expression that never ends can be stopped and holds up nobody', async () => {
  const { call } = testProject({ trap, 'z/other': 'a' });
  const stop = new AbortController();
  // Not awaited yet, so that the next search has to get through while this one is stuck.
  const stuck = call(grepTool, endless, { signal: stop.signal });
  // Other searches go on meanwhile, and so does this program.
  expect(await call(grepTool, { pattern: 'a', path: 'z' })).toBe('z/other:\n  1: a');
  const start = performance.now();
  stop.abort();
  expect(await stuck).toBe('ToolError: cancelled');
  // The expression cannot finish in this time, so the call must have ended without waiting for it.
  expect(performance.now() - start).toBeLessThan(100);
});

test('half a minute on one file ends the call, which names the file', async () => {
  const { call } = testProject({ 'z/a': 'a', 'z/trap': trap });
  // Intervals alone are faked: the half minute passes quickly, while the search itself runs in
  // real time.
  vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval'] });
  let result: string | undefined;
  void call(grepTool, { ...endless, path: 'z' }).then(text => {
    result = text;
  });
  // Goes on second by second, as the search needs real time to reach z/trap before the count for
  // that file can begin.
  while (result === undefined) await vi.advanceTimersByTimeAsync(1_000);
  vi.useRealTimers();
  expect(result).toBe(
    'ToolError: the pattern took more than 30 s on z/trap and was stopped — use a simpler pattern',
  );
});

test('it does not matter behind the last entry that is wanted', async () => {
  // With trap these are 2001 names, so trap falls into the second list. One worker may hang on it
  // while the first list already yields the single entry that completes the result.
  const names = Array.from({ length: 2_000 }, (_, index) => [`a${index}`, 'a'] as const);
  const { call } = testProject({ ...Object.fromEntries(names), trap });
  expect(await call(grepTool, { ...endless, output_mode: 'files_with_matches', head_limit: 1 })).toBe(
    'a0\n[truncated at 1 entries]',
  );
});
