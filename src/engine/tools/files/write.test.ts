/*
 * Runs the write and edit tools on files of a test project and compares two things: the result
 * text the model gets and the bytes left on disk. The tables cover what a change has to keep or
 * choose: encoding, byte-order mark and line ends, with special cases for PowerShell and batch
 * files. The later tests cover failure: a refused or broken write must leave the old text and no
 * new file. For changes between approval and write, a target is captured first, the disk is
 * altered, and the stale target is handed to the tool.
 */
import { spawnSync } from 'node:child_process';
import { linkSync, readdirSync, readFileSync, renameSync, rmSync, statSync, symlinkSync } from 'node:fs';
import { setImmediate as nextTurn } from 'node:timers/promises';
import { buildSync } from 'esbuild';
import { expect, onTestFinished, test } from 'vitest';
import { withFault } from '../../../../testing/file-system.ts';
import { testProject } from '../../../../testing/project.ts';
import { encodeText } from '../../../node/text-encoding.ts';
import { editTool } from './edit.ts';
import { writeTool } from './write.ts';
import { captureWriteTarget, sameWriteTarget } from './write-target.ts';

test('writes whole files', async () => {
  // The old text is longer than the new one, so a tail that was not cut off would show in the
  // file.
  const { cwd, read, call } = testProject({ old: 'a longer text than the new one' });
  const write = (file_path: string, content?: unknown) => call(writeTool, { file_path, content });
  // The Korean syllable takes three bytes in UTF-8 and the line end two, hence 5.
  expect(await write('a/b/new', '가\r\n')).toBe('Created <cwd>/a/b/new (5 bytes)');
  expect(await write('old', 'short')).toBe('Updated <cwd>/old (5 bytes)');
  expect([read('a/b/new'), read('old')]).toEqual(['가\r\n', 'short']);
  expect(await write('a', '')).toBe('ToolError: <cwd>/a is a directory');
  expect(await write('c')).toBe('ToolError: content is required (string)');
  // The parent to be made is a file here, so making the folders already fails, before any file is
  // opened.
  expect(await write('old/below', '')).toMatch(/^ToolError: cannot write <cwd>\/old\/below: EEXIST/);
  const stopped = { signal: AbortSignal.abort() };
  expect(await call(writeTool, { file_path: 'c', content: '' }, stopped)).toBe('ToolError: cancelled');
  // Neither the call without content nor the cancelled one has left a "c" behind.
  expect(readdirSync(cwd)).toEqual(['a', 'old']);
});

const edit = (old_string: unknown, new_string?: unknown, replace_all?: unknown) => ({
  old_string,
  new_string,
  replace_all,
});

// Each row holds the text before, the edit, the text after (null when it must stay) and a part of
// the result. Matches do not overlap: "aa" fits twice into "aaaaa" and leaves one "a", so "bba". A
// line feed in old_string also matches CR LF, and then the whole pair is replaced, never its
// second half. New lines take the end used at that place: in "a\nb\r\n", splitting "a" gives a
// line feed, splitting "b" gives CR LF.
test.each([
  ['one place', 'a\nb\n', edit('b', 'c'), 'a\nc\n', '(1 replacement) at line 2'],
  [
    'a place that comes twice',
    'a a',
    edit('a', 'b'),
    null,
    'not unique in <cwd>/file (2 occurrences) — add surrounding text',
  ],
  ['every place', 'aaaaa', edit('aa', 'b', 'true'), 'bba', '(2 replacements)'],
  ['the only place of all', 'x\ny', edit('y', 'z', true), 'x\nz', '(1 replacement) at line 2'],
  ['nothing', 'a', edit('b', 'c'), null, 'old_string not found in <cwd>/file — read the file'],
  ['text with signs of a pattern', 'a.b', edit('.', "$&$1$'"), "a$&$1$'b", '(1 replacement) at line 1'],
  [
    'several lines that end in CR LF',
    'a\r\nb\r\nc',
    edit('a\nb', 'x\r\ny\nz'),
    'x\r\ny\r\nz\r\nc',
    'at line 1',
  ],
  ['one line to several that end in CR LF', 'a\r\nb\r\n', edit('a', 'x\ny'), 'x\r\ny\r\nb\r\n', 'at line 1'],
  ['CR LF itself', 'a\r\nb', edit('\r\n', '\n'), 'a\nb', 'at line 1'],
  ['a line and the break before it', 'a\r\n나\r\nc', edit('\n나', ''), 'a\r\nc', 'at line 1'],
  ['a break and what follows it', 'a\r\nb', edit('\nb', '\nx\nb'), 'a\r\nx\r\nb', 'at line 1'],
  ['every break', 'a\r\nb\r\n', edit('\n', ';\n', true), 'a;\r\nb;\r\n', '(2 replacements)'],
  ['every break among both line ends', 'a\r\nb\n', edit('\n', '\n\n', true), 'a\r\n\r\nb\n\n', '(2 repl'],
  ['no half of a CR LF', 'a\r\nb\nc', edit('\nb\nc', ''), 'a', 'at line 1'],
  ['all lines, whatever they end in', 'b\r\nb\n', edit('b\n', 'c\n', true), 'c\r\nc\n', '(2 replacements)'],
  [
    'lines that look alike',
    'a\nb\r\na\r\nb',
    edit('a\nb', 'c'),
    null,
    'not unique in <cwd>/file (2 occurrences)',
  ],
  ['one line among both line ends', 'a\nb\r\n', edit('a', 'x\ny'), 'x\ny\nb\r\n', 'at line 1'],
  ['a line that ends in CR LF, among others', 'a\nb\r\n', edit('b', 'x\ny'), 'a\nx\r\ny\r\n', 'at line 2'],
  ['lines that end in both', 'a(\r\nb\nc', edit('a(\nb\nc', 'x\ny'), 'x\r\ny', 'at line 1'],
  ['a file with both line ends', 'a\nb\r\n', edit('a\nb', 'c\nd'), 'c\nd\r\n', 'at line 1'],
  ['a file with a byte-order mark', '\ufeff가', edit('가', '나'), '\ufeff나', 'at line 1'],
  ['an empty text', 'a', edit('', 'b'), null, 'ToolError: old_string must not be empty'],
  ['without a new text', 'a', edit('a'), null, 'ToolError: new_string is required'],
  ['to the same', 'a', edit('a', 'a'), null, 'ToolError: new_string must differ from old_string'],
])('edits %s', async (_, before, input, after, result) => {
  const { read, call } = testProject({ file: before });
  expect(await call(editTool, { file_path: 'file', ...input })).toContain(result);
  expect(read('file')).toBe(after ?? before);
});

// The sought text is 20,000 equal lines and then a "1", so it fails only at its very end, from
// some 80,000 starting lines. Comparing afresh at each of them would take about 1.6 billion line
// comparisons, far more than the second allowed here.
test('lines that are not there are missed in no time among many that are alike', async () => {
  const { call } = testProject({ file: '0,0,0\r\n'.repeat(100_000) });
  const began = performance.now();
  const input = { file_path: 'file', ...edit(`${'0,0,0\n'.repeat(20_000)}1`, '') };
  expect(await call(editTool, input)).toContain('old_string not found');
  expect(performance.now() - began).toBeLessThan(1_000);
});

const little = (text: string) => Buffer.from(text, 'utf16le');
const korean = (text: string) => encodeText(text, 'cp949');
// Each row holds the bytes before, after the Edit, and after the Write that follows on the same
// file. The content of the Write has no byte-order mark, yet the mark of the old file has to come
// back.
test.each([
  ['UTF-16', little('\ufeff가 a\r\n'), little('\ufeff나 a\r\n'), little('\ufeff새 글')],
  [
    'UTF-16 the other way round',
    little('\ufeff가').swap16(),
    little('\ufeff나').swap16(),
    little('\ufeff새 글').swap16(),
  ],
  ['CP949', korean('가 똠\r\n'), korean('나 똠\r\n'), korean('새 글')],
  ['UTF-8 with BOM', Buffer.from('\ufeff가'), Buffer.from('\ufeff나'), Buffer.from('\ufeff새 글')],
])('%s stays what it is, and the model hears that', async (encoding, before, edited, written) => {
  const { path, call } = testProject({ file: before });
  await call(editTool, { file_path: 'file', ...edit('가', '나') });
  expect(readFileSync(path('file'))).toEqual(edited);
  const result = await call(writeTool, { file_path: 'file', content: '새 글' });
  // Cuts "UTF-16 the other way round" down to "UTF-16", since the result does not tell the byte
  // orders apart; the other names stay whole.
  const [name] = encoding.split(' the other');
  expect(result).toBe(`Updated <cwd>/file (${written.length} bytes, in ${name} as before)`);
  expect(readFileSync(path('file'))).toEqual(written);
});

const said = "'가'";
const marked = `\ufeff${said}`;
// Windows PowerShell takes a script without a byte-order mark to be in the system's code page, so
// a script that gets its first character beyond ASCII needs the mark. It is not added to plain
// ASCII, to other extensions, or to a file that already held such characters without one.
test.each([
  ['new.ps1', null, said, marked],
  ['new.PSM1', null, marked, marked],
  ['new.psd1', null, "'a'", "'a'"],
  ['new.psx', null, said, said],
  ['ascii.ps1', "'a'", said, marked],
  ['utf-8.ps1', "'나'", said, said],
])('%s with %j before is written as Windows PowerShell reads it', async (name, before, content, after) => {
  const { read, call } = testProject(before === null ? {} : { [name]: before });
  // The result mentions the mark only where the tool added it, not where the content brought it
  // along.
  const mark = content === after ? '' : ', in UTF-8 with BOM';
  const result = await call(writeTool, { file_path: name, content });
  expect(result).toContain(`(${Buffer.byteLength(after)} bytes${mark})`);
  expect(read(name)).toBe(after);
});

// The old text is pure ASCII and so has no encoding to keep, which is why the mark may be added
// here too.
test('so is one that gets its first Korean by an Edit', async () => {
  const { read, call } = testProject({ 'a.ps1': "'a'" });
  await call(editTool, { file_path: 'a.ps1', ...edit('a', '가') });
  expect(read('a.ps1')).toBe(marked);
});

const chcp = '@chcp 65001 >nul';
/**
 * Only the beginning of the note; the test cuts off the rest of it before comparing.
 */
const misread = '\n[misread when the user runs it: it should begin with `@chcp 65001 >nul`';
// New batch files get CR LF, while an existing one with bare line feeds keeps them. A CP949 file
// stays CP949 unless its first line becomes the chcp line: then it turns into UTF-8, as "rem"
// lines above chcp would still be read in the old code page. The sizes show which was used: "rem
// 나" is 6 bytes in CP949 and would be 7 in UTF-8.
test.each<
  [name: string, before: string | Buffer | null, change: object, after: string | Buffer, result: string]
>([
  ['new.bat', null, { content: 'a\r\nb\n' }, 'a\r\nb\r\n', '(6 bytes, lines end in CR LF)'],
  ['new.CMD', null, { content: 'rem 가\n' }, 'rem 가\r\n', `(9 bytes, lines end in CR LF)${misread}`],
  ['new.bat', null, { content: `${chcp}\r\nrem 가` }, `${chcp}\r\nrem 가`, '(25 bytes)'],
  ['of-both-systems.cmd', 'a\n', { content: 'b\n' }, 'b\n', '(2 bytes)'],
  ['old.bat', korean('가\r\n'), { content: 'rem 나' }, korean('rem 나'), '(6 bytes, in CP949 as before)'],
  ['old.bat', korean('가'), { content: `${chcp}\r\n나` }, `${chcp}\r\n나`, '(21 bytes)'],
  ['old.bat', korean('가'), edit('가', `${chcp}\r\n나`), `${chcp}\r\n나`, 'at line 1'],
  // What is read before that line still has to be CP949.
  ['old.bat', korean('가\r\nb'), edit('b', chcp), korean(`가\r\n${chcp}`), 'at line 2'],
  ['new.bat', null, { content: `rem 가\r\n${chcp}` }, `rem 가\r\n${chcp}`, `(25 bytes)${misread}`],
  ['marked.bat', '\ufeff가', edit('가', chcp), chcp, 'at line 1'],
  ['old.bat', korean(`가\r\n${chcp}`), edit('가', '나'), korean(`나\r\n${chcp}`), 'at line 1'],
  ['ascii.bat', 'a', edit('a', 'rem 가'), 'rem 가', `at line 1${misread}`],
  ['read.bat', `a\r\n${chcp}\r\n값`, edit('a', 'rem 가'), `rem 가\r\n${chcp}\r\n값`, `at line 1${misread}`],
  ['utf-8.bat', 'rem 값', edit('값', '가나'), 'rem 가나', 'at line 1'],
  ['loses-lines.bat', 'rem 값\na', edit('a', 'b'), 'rem 값\nb', `at line 2${misread}`],
])('%s is written as it has to be run (%#)', async (name, before, change, after, result) => {
  const { path, call } = testProject(before === null ? {} : { [name]: before });
  const said = await call('content' in change ? writeTool : editTool, { file_path: name, ...change });
  const [told] = said.split('; your own terminal');
  // The bar marks the end of the text, so a row that expects no note about misreading fails when
  // one follows.
  expect(`${told}|`).toContain(`${result}|`);
  expect(readFileSync(path(name))).toEqual(Buffer.from(after));
});

/** Its second half is no line feed. */
const gurmukhi = '\u0a05\u0a0a';
/**
 * The CR is the last of the first 1,048,576 bytes and the line feed comes right after them, so the
 * pair lies across the border of a mebibyte.
 */
const long = `${'a'.repeat(1_048_575)}\r\n`;
// Bare line feeds become CR LF only if the old text ended all its lines that way and the new one
// has no CR LF of its own. In UTF-16 a search for single bytes would go wrong: the two Gurmukhi
// letters are 05 0a 0a 0a, which holds three bytes of value 10 and no line feed.
test.each([
  ['CR LF', 'a\r\nb', 'x\ny\n', 'x\r\ny\r\n'],
  ['CR LF in UTF-16', little(`\ufeff${gurmukhi}\r\n`), 'x\n', little('\ufeffx\r\n')],
  [
    'CR LF in UTF-16 the other way round',
    little(`\ufeff${gurmukhi}\r\n`).swap16(),
    'x\n',
    little('\ufeffx\r\n').swap16(),
  ],
  ['CR LF far away', long, 'x\n', 'x\r\n'],
  ['both ends', `${long}\n`, 'x\n', 'x\n'],
  ['no line end', 'a', 'x\n', 'x\n'],
  ['CR LF, and the new one both', 'a\r\n', 'x\ny\r\n', 'x\ny\r\n'],
  ['CR LF, and the new one none', 'a\r\n', 'x', 'x'],
])('a text is written in the place of one with %s', async (_, before, content, after) => {
  const { path, call } = testProject({ file: before });
  // Only the UTF-16 rows give their outcome as a buffer; the strings are all ASCII, so their
  // length is also their size in bytes.
  const encoding = typeof after === 'string' ? '' : ', in UTF-16 as before';
  const ends = content === after ? '' : ', lines end in CR LF as before';
  const said = `Updated <cwd>/file (${after.length} bytes${encoding}${ends})`;
  expect(await call(writeTool, { file_path: 'file', content })).toBe(said);
  expect(readFileSync(path('file'))).toEqual(Buffer.from(after));
});

// In CP949 the word is the bytes c3 bc c5 a9, which are also valid UTF-8 for "üũ". Taken for
// UTF-8, the file would end up with two encodings in it after the edit.
test('Korean that could also be something else stays in its code page', async () => {
  const { path, call } = testProject({ file: korean('체크: 1\n') });
  await call(editTool, { file_path: 'file', ...edit('1', '가') });
  expect(readFileSync(path('file'))).toEqual(korean('체크: 가\n'));
});

test.each([
  ['longer', 100, 900_000],
  ['shorter', 900_000, 100],
])('a file is at no time emptied for a %s text', async (_, before, after) => {
  const { path, read, call } = testProject({ file: 'a'.repeat(before) });
  // A set keeps the order of insertion, so any third size seen on the way, zero above all, makes
  // the comparison below fail.
  const sizes = new Set([before, after]);
  let writing = true;
  const written = call(writeTool, { file_path: 'file', content: 'b'.repeat(after) }).finally(() => {
    writing = false;
  });
  // Looks at the size once per turn of the event loop. The flag is also cleared when the write
  // fails, so the loop ends and the error comes out of the await after it.
  for (; writing; await nextTurn()) sizes.add(statSync(path('file')).size);
  await written;
  expect([...sizes]).toEqual([before, after]);
  expect(read('file')).toBe('b'.repeat(after));
});

/** A limit on the size of files stops a write just where a full disk does. */
test.skipIf(process.platform === 'win32')('a full disk costs nothing of the old text', () => {
  const { cwd, path, read } = testProject({ file: 'old text' });
  const program = path('write.cjs');
  // The limit has to hold for a process of its own, so the tool is bundled into a single file that
  // plain Node can run.
  buildSync({
    stdin: {
      contents: `
        import { writeTool } from './write.ts';
        const context = { cwd: process.argv[2], signal: new AbortController().signal };
        const write = (file_path, size) =>
          writeTool.run({ file_path, content: 'x'.repeat(size) }, context).catch(error => error.message);
        (async () => console.log([await write('file', 900_000), await write('new', 900_000)].join('\\n')))();`,
      resolveDir: __dirname,
    },
    outfile: program,
    bundle: true,
    platform: 'node',
  });
  // The shell sets the limit and then becomes Node, which inherits it: "$0" is the Node binary,
  // "$@" the program and the folder. Whether a shell counts blocks of 512 or 1,024 bytes, 100 of
  // them are far below the 900,000 to be written.
  const limited = ['-c', 'ulimit -f 100 && exec "$0" "$@"', process.execPath, program, cwd];
  const { stdout } = spawnSync('/bin/sh', limited, { encoding: 'utf8' });
  // One failure is for the existing file and one for the new file, which must also be gone from
  // the folder afterwards.
  expect(stdout.match(/cannot write .*: EFBIG/g)).toHaveLength(2);
  expect(read('file')).toBe('old text');
  expect(readdirSync(cwd)).toEqual(['file', 'write.cjs']);
});

test('a file in another encoding is left as it is', async () => {
  // In Latin-1 the accented letter is the single byte e9; with a line feed after it, that is valid
  // neither in UTF-8 nor in CP949.
  const french = Buffer.from('a é\n', 'latin1');
  const { read, call } = testProject({ file: french });
  expect(await call(editTool, { file_path: 'file', ...edit('a', 'b') })).toMatch(
    /^ToolError: <cwd>\/file is not valid UTF-8 text/,
  );
  expect(read('file')).toBe(french.toString('utf8'));
  expect(await call(editTool, { file_path: 'none', ...edit('a', 'b') })).toBe(
    'ToolError: file not found: <cwd>/none',
  );
});

test('what the Korean code page has no sign for is not written, and the model hears why', async () => {
  // The Korean comes late: what counts is the whole file.
  const old = Buffer.concat([Buffer.alloc(1_048_577, 'a'), korean('가')]);
  // The Korean syllable lies beyond the first mebibyte. Judged by its start alone, the file would
  // pass for ASCII, and nothing would speak against the emoji.
  const { path, call } = testProject({ file: old });
  const reason = 'cannot write <cwd>/file: it is in the Korean code page CP949, which has no "😀" — write';
  expect(await call(editTool, { file_path: 'file', ...edit('가', '나😀') })).toContain(reason);
  expect(await call(writeTool, { file_path: 'file', content: '나😀' })).toContain(reason);
  expect(readFileSync(path('file')).equals(old)).toBe(true);
});

/** What may happen between the approval of a call and its write. */
const changes: [string, (path: (name: string) => string) => void][] = [
  [
    'the folder became a link',
    path => {
      // The path still opens a file afterwards, but it is the one in "out": only a look at the
      // folders above can tell.
      renameSync(path('in'), path('moved'));
      symlinkSync(path('out'), path('in'));
    },
  ],
  [
    'the file became a link',
    path => {
      // Here the last name itself is the link, and the folders above it are unchanged.
      rmSync(path('in/file'));
      symlinkSync(path('out/file'), path('in/file'));
    },
  ],
  ['the file got a second name', path => linkSync(path('in/file'), path('other'))],
  ['another file took its place', path => renameSync(path('out/file'), path('in/file'))],
];

// The change has to be noticed twice: by comparing a fresh capture with the approved one, and by
// the write itself when it gets the stale target. A link shows in the resolved path, a second name
// in the number of links (2 instead of 1), and a replaced file in its inode.
test.each(changes)('nothing is written when %s', async (_, change) => {
  const { path, call, read } = testProject({ 'in/file': 'in', 'out/file': 'out' });
  const approved = await captureWriteTarget(path('in/file'));
  change(path);
  expect(sameWriteTarget(approved, await captureWriteTarget(path('in/file')))).toBe(false);
  // Read after the change, because the path may lead to the text "out" by now; whichever file it
  // names has to stay as it is.
  const before = read('in/file');
  const input = { file_path: 'in/file', content: 'new' };
  expect(await call(writeTool, input, { writeTarget: approved })).toMatch(
    /^ToolError: cannot write <cwd>\/in\/file: the path changed after it was checked \(.*\) — nothing was written; .* again$/,
  );
  expect(read('in/file')).toBe(before);
});

test('a folder above that may only be passed is no link', async () => {
  const { cwd, read, call } = testProject({ file: 'a' });
  // Fails lstat for the folders above the project, not for the project itself. The check for links
  // walks up through them and must take such a refusal as "no link known" instead of giving up.
  onTestFinished(withFault('lstat', path => (cwd.startsWith(`${path}/`) ? 'EPERM' : null)));
  expect(await call(editTool, { file_path: 'file', ...edit('a', 'b') })).toContain('Edited');
  expect(await call(writeTool, { file_path: 'new', content: 'c' })).toContain('Created');
  expect([read('file'), read('new')]).toEqual(['b', 'c']);
});

test('a new file made through a link is taken back', async () => {
  const { path, call } = testProject({ 'in/file': '', 'out/file': '' });
  const writeTarget = await captureWriteTarget(path('in/new'));
  // Relies on the order of the table: its first entry turns "in" into a link to "out". Opening
  // "in/new" then creates "out/new", which has to be removed once the link is noticed.
  changes[0]![1](path);
  const input = { file_path: 'in/new', content: 'new' };
  expect(await call(writeTool, input, { writeTarget })).toContain('nothing was written');
  expect(readdirSync(path('out'))).toEqual(['file']);
});

test('an approved file is written through its links', async () => {
  const { path, read, call } = testProject({ 'in/file': 'a long text' });
  linkSync(path('in/file'), path('second'));
  symlinkSync(path('in'), path('link'));
  const writeTarget = await captureWriteTarget(path('link/file'));
  // The capture resolves the link and counts both names, so the write later finds no link on the
  // path and no more names than were approved.
  expect(writeTarget).toMatchObject({ path: path('in/file'), links: 2 });
  const changed = await call(editTool, { file_path: 'link/file', ...edit('long', 'new') }, { writeTarget });
  expect(changed).toBe('Edited <cwd>/link/file (1 replacement) at line 1');
  // Reading the other name proves that the file was changed in place; a new file put there instead
  // would have left the old text here.
  expect(read('second')).toBe('a new text');

  // Neither "a" nor "b" exists yet, so only the link above them can be resolved. The target
  // carries no inode, and the file created by the write is accepted with its single name.
  const deep = await captureWriteTarget(path('link/a/b'));
  expect(await call(writeTool, { file_path: 'link/a/b', content: '' }, { writeTarget: deep })).toContain(
    'Created',
  );
  expect(read('in/a/b')).toBe('');
});

test('another machine is not asked about a path before the call is approved', async () => {
  // With the platform given, the path counts as a Windows share on any system. No lookup is
  // allowed by default, so it comes back unresolved and with 0 links.
  const share = '\\\\server\\share\\file';
  expect(await captureWriteTarget(share, 'win32')).toEqual({ path: share, links: 0 });
});
