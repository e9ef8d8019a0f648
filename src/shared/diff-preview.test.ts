import { describe, expect, test } from 'vitest';
import { diffPreview, shortPath } from './diff-preview.ts';

const edit = (before: string, after: string) =>
  diffPreview('Edit', { file_path: 'C:\\w\\a.ts', old_string: before, new_string: after }, 'c:/w/');
const lines = (count: number, text = '') =>
  Array.from({ length: count }, (_, at) => `${text}${at}\n`).join('');

test('an edit shows two lines around it and marks what changed inside the lines', () => {
  expect(edit('1\r\n2\n3\nlet 😀 = 1;\n5\n6\n7', '1\n2\n3\nlet 😀 = 20;\n5\n6\n7')).toEqual({
    path: 'a.ts',
    added: 1,
    removed: 1,
    write: false,
    rows: [
      { sign: ' ', text: '2', old: 1, new: 1 },
      { sign: ' ', text: '3', old: 2, new: 2 },
      { sign: '-', text: 'let 😀 = 1;', old: 3, new: null, mark: [8, 9] },
      { sign: '+', text: 'let 😀 = 20;', old: null, new: 3, mark: [8, 10] },
      { sign: ' ', text: '5', old: 4, new: 4 },
      { sign: ' ', text: '6', old: 5, new: 5 },
    ],
    more: 0,
  });
});

test.each([
  ['two lines become three', 'a\nb\nz', 'c\nd\ne\nz', ['-a', '-b', '+c', '+d', '+e', ' z'], 3, 2],
  ['a repeated line is taken out', 'a\na', 'a', [' a', '-a'], 0, 1],
  ['a line is put in at the start', 'b', 'a\nb', ['+a', ' b'], 1, 0],
  ['nothing becomes something', '', 'a\n\n', ['+a', '+'], 2, 0],
])('%s', (_name, before, after, rows, added, removed) => {
  const preview = edit(before, after)!;
  expect(preview.rows.map(row => row.sign + row.text)).toEqual(rows);
  expect(preview).toMatchObject({ added, removed });
  expect(preview.rows.filter(row => row.mark)).toEqual([]);
});

test('a long change is cut, its counts are not', () => {
  const preview = edit(lines(30, 'a'), lines(30, 'b'))!;
  expect(preview).toMatchObject({ added: 30, removed: 30, more: 40 });
  expect(preview.rows).toHaveLength(20);
  expect(preview.rows[19]).toEqual({ sign: '-', text: 'a19', old: 19, new: null, mark: [0, 1] });
});

test.each([
  ['Write', { file_path: 'a', content: 'x\ny\n' }, ['x', 'y']],
  ['Write', { file_path: 'a', content: '' }, []],
  ['Write', { file_path: 'a' }, undefined],
  ['Write', { file_path: '', content: 'x' }, undefined],
  ['Edit', { file_path: 'a', old_string: 'x' }, undefined],
  ['Read', { file_path: 'a', content: 'x' }, undefined],
])('%s of %j', (tool, input, rows) => {
  expect(diffPreview(tool, input, '/w')?.rows.map(row => row.text)).toEqual(rows);
});

describe('the path shown', () => {
  const deep = `${'d'.repeat(40)}/${'e'.repeat(25)}/f.ts`;
  const name = `${'n'.repeat(62)}.ts`;
  test.each([
    ['C:\\Work\\src\\a.ts', 'c:/work/', 'src\\a.ts'],
    ['/work//a.ts', '/work', 'a.ts'],
    ['/workspace/a.ts', '/work', '/workspace/a.ts'],
    ['/a.ts', '/', '/a.ts'],
    [`/w/${deep}`, '/w', `…${deep.slice(-59)}`],
    [`/w/dir/${name}`, '/w', `…${name}`],
    [`/w/${'가'.repeat(30)}${'😀'.repeat(30)}`, '/w', `${'가'.repeat(30)}${'😀'.repeat(30)}`],
  ])('%s in %s', (path, folder, shown) => {
    expect(shortPath(path, folder)).toBe(shown);
  });
});
