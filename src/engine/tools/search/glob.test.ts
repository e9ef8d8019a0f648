/*
 * Tests the Glob tool through its call in projects made from maps of names to contents, and calls
 * walkFiles and findFiles directly where a bound or a platform has to be chosen. The expected
 * texts include the tool's notes and errors, so a change of wording there fails here too. Order
 * matters in nearly all of the results, since the paths are compared as one joined text.
 */
import { symlinkSync } from 'node:fs';
import { afterAll, expect, test } from 'vitest';
import { testProject } from '../../../../testing/project.ts';
import { buildWorkers } from '../../../../testing/workers.ts';
import type { PlatformKind } from '../../../shared/paths.ts';
import { findFiles } from './find-files.ts';
import { globTool } from './glob.ts';
import { earlyEndNote, walkFiles } from './walk.ts';

// buildWorkers runs at once, as the module loads; what it returns is what waits until the tests
// are over.
afterAll(buildWorkers());

const names = ['.env', '.git/config', 'b.ts', 'src/.cache/x.ts', 'src/a-b.ts', 'src/a.ts', 'src/a/deep.md'];
const files = Object.fromEntries(names.map(name => [name, '']));

const nothing =
  '(no matches: patterns begin at the search folder; folders are never listed, nor what lies in hidden folders or behind links unless path names one)';

const packagesIn = (folder: string) =>
  `[packages in folders like ${folder} were not searched; to search one, pass its folder as path]`;

test.each([
  ['*.ts', {}, ['b.ts', 'src/a-b.ts', 'src/a.ts']],
  ['.\\src\\**\\*.*', {}, ['src/a-b.ts', 'src/a.ts', 'src/a/deep.md']],
  ['?.ts', { path: 'src' }, ['a.ts']],
  ['.*', {}, ['.env']],
  ['{src,lib}/**/*.{md,{j,t}s}', {}, ['src/a-b.ts', 'src/a.ts', 'src/a/deep.md']],
  ['{a,b}.ts', {}, ['b.ts', 'src/a.ts']],
  ['A.ts', {}, [nothing]],
  ['sr*', {}, [nothing]],
  ['.git/*', {}, [nothing]],
  ['src/*.ts', { path: 'src' }, [nothing]],
  ['*', { path: '.git' }, ['config']],
  ['*.ts', { path: 'b.ts' }, ['ToolError: not a folder: <cwd>/b.ts']],
])('Glob %s %o', async (pattern, input, result) => {
  expect(await testProject(files).call(globTool, { pattern, ...input })).toBe(result.join('\n'));
});

test('leaves out links and what Read deny rules close', async () => {
  const { cwd, path, call } = testProject({ ...files, 'secret/a.ts': '' });
  symlinkSync(path('src'), path('link'));
  symlinkSync(path('b.ts'), path('c.ts'));
  const closed = [`${cwd}/secret`, `${cwd}/**/a-*`];
  // The tool asks readDenied about the search folder itself, here true for secret alone; the deny
  // rules close what lies below a folder, such as src/a-b.ts.
  const context = { readDenyRules: closed, readDenied: (file: string) => file === closed[0] };
  expect(await call(globTool, { pattern: '*.ts' }, context)).toBe('b.ts\nsrc/a.ts');
  // Through the link, the same files stay closed.
  expect(await call(globTool, { pattern: '*.ts', path: 'link' }, context)).toBe('a.ts');
  expect(await call(globTool, { pattern: '*', path: 'secret' }, context)).toBe(
    'ToolError: permission denied: <cwd>/secret is covered by a Read deny rule',
  );
});

test('shows a thousand paths at most, in the order of their characters', async () => {
  // The remainders spread the files over seven folders, with 142 of them in folder 6, far below
  // the limit. Exactly 1000 matches already bring the note, because the search stops at that
  // count.
  const many = Array.from({ length: 1_000 }, (_, index) => `${index % 7}/${index}`);
  const { call } = testProject(Object.fromEntries(many.map(name => [name, ''])));
  const shown = [...many.sort(), '[results truncated at 1000]'].join('\n');
  expect(await call(globTool, { pattern: '**' })).toBe(shown);
  expect(await call(globTool, { pattern: '**', path: '6' })).not.toContain('truncated');
});

test('dependencies and what was built use up neither the results nor the walk', async () => {
  const many = Array.from({ length: 1_000 }, (_, index) => [`node_modules/a/${index}.ts`, '']);
  const { cwd, call } = testProject({
    ...Object.fromEntries(many),
    'build/b.ts': '',
    'src/build/c.ts': '',
    'src/d.ts': '',
  });
  const shown = (await call(globTool, { pattern: '*.ts' })).split('\n');
  // The packages alone could fill all 1000 results. What lies in build folders is still found, but
  // comes after the other files, which is why src/d.ts stands first.
  expect(shown).toEqual(['src/d.ts', 'build/b.ts', 'src/build/c.ts', packagesIn('node_modules')]);

  const leftOut: string[] = [];
  const walked = walkFiles(
    `${cwd}/`,
    ['node_modules/', 'src/build/'],
    () => false,
    folder => leftOut.push(folder),
    10,
  );
  expect([...walked]).toHaveLength(9);
  // Both the folder in which the walk ended and the one it had yet to begin are reported;
  // findFiles keeps the first.
  expect(leftOut).toEqual(['node_modules/a/', 'src/build/']);
  expect(earlyEndNote(leftOut[0]!)).toContain('ended in node_modules/a/ after 200000 folder entries');
});

// The "index.*" row matches nothing outside packages, so findFiles runs again with the package
// folders as its beginning, and nested ones are then included. The "node_modules" row finds a
// plain file of that name.
test.each([
  ['*.ts', {}, ['src/a.ts', 'vendor/b.ts', packagesIn('node_modules')]],
  ['*.ts', { path: 'src' }, ['a.ts', packagesIn('src/Lib/Site-Packages')]],
  ['index.*', {}, ['node_modules/c/index.ts', 'node_modules/c/node_modules/d/index.ts']],
  ['src/*/**', {}, ['src/Lib/Site-Packages/e.ts']],
  ['*', { path: 'node_modules/c' }, ['index.ts', 'node_modules/d/index.ts']],
  ['node_modules', {}, ['src/node_modules', packagesIn('node_modules')]],
])(
  'packages of others are searched only when nothing else matches: %s %o',
  async (pattern, input, result) => {
    const { call } = testProject({
      'node_modules/c/index.ts': '',
      'node_modules/c/node_modules/d/index.ts': '',
      'src/Lib/Site-Packages/e.ts': '',
      'src/a.ts': '',
      'src/node_modules': '',
      'vendor/b.ts': '',
    });
    expect(await call(globTool, { pattern, ...input })).toBe(result.join('\n'));
  },
);

test('names from a Mac match what anybody types, and the rules for them', async () => {
  const { cwd, call } = testProject({
    ['각본/초안.md'.normalize('NFD')]: '',
    ['비밀/a.md'.normalize('NFD')]: '',
  });
  // The rule is written with composed characters, the names on disk with decomposed ones. If the
  // two did not meet, "a" in the braces would also find 비밀/a.md.
  const context = { readDenyRules: [`${cwd}/비밀/**`] };
  expect((await call(globTool, { pattern: '**/{초안,a}.md' }, context)).normalize()).toBe('각본/초안.md');
});

test('names match in any letter case on Windows', () => {
  const { cwd } = testProject(files);
  // Zero as most sets no limit, as the count is already 1 when it is first compared. The names of
  // a list come joined by a zero character.
  const find = (platform: PlatformKind) =>
    findFiles({ kind: 'find', root: `${cwd}/`, closed: [], glob: 'SRC/A*.ts', most: 0, platform }).lists;
  expect(find('win32')).toEqual(['src/a-b.ts\0src/a.ts']);
  expect(find('posix')).toEqual([]);
});
