/*
 * Checks how Markdown is read into blocks and inline nodes, and how a text that is still streaming
 * is trimmed before it is read. Two helpers flatten the nested results into short strings, so that
 * most cases are rows of a table with the text beside its expected reading. Other cases hold long
 * repetitive texts to a time limit and a wide table to a size limit. Nothing is drawn here.
 */
import { expect, test } from 'vitest';
import { type MarkdownBlock, parseMarkdown } from './blocks.ts';
import { type InlineNode, parseInline } from './inline.ts';
import { steadyMarkdown } from './steady.ts';

/** Blocks as short texts: easier to read in a table than records. */
function outline(blocks: MarkdownBlock[]): string[] {
  return blocks.flatMap(block => {
    switch (block.kind) {
      case 'para':
        return `p(${block.text})`;
      case 'heading':
        return `h${block.level}(${block.text})`;
      case 'code':
        return `code${block.open ? '…' : ''} ${block.lang}(${block.text})`;
      case 'table':
        // An array inside a template is joined by commas, hence `-,center` in the expected texts;
        // cells are parted by "|" and rows by " / ".
        return `table ${block.align.map(align => align ?? '-')} ${[block.head, ...block.rows].map(row => row.join('|')).join(' / ')}`;
      case 'rule':
        return 'rule';
      case 'quote':
        return `quote[${outline(block.blocks)}]`;
      default:
        // Each ">" is one level of depth, and each "<" before a block below an item is one level
        // of `out`. So `>• e <p(f)` is an item at depth 1 followed by a paragraph that belongs to
        // the item one level further out.
        return `list[${block.items.map(item => ['>'.repeat(item.depth) + item.marker, item.text, ...(item.rest ?? []).map(rest => '<'.repeat(rest.out ?? 0) + outline([rest]))].join(' ').trim())}]`;
    }
  });
}

/**
 * Two rows show how numbers are chosen. After `4. 1. e`, a day that keeps its written number,
 * `1999. f` merely counts on and becomes 5. In `3. a`, `7. c`, `7. d` the paragraph below the
 * first item lets written numbers win when they are higher: 7 beats 4, then 8 beats the second 7.
 */
const blocks: [what: string, text: string, expected: string[]][] = [
  ['paragraphs', 'a\r\n  b\n\nc', ['p(a\n  b)', 'p(c)']],
  ['a fence still open', 'a\n```ts\nx\n\ny', ['p(a)', 'code… ts(x\n\ny)']],
  ['a closing fence must match', '````\n```\n~~~~\n````\nb', ['code (```\n~~~~)', 'p(b)']],
  ['an indented fence', '  ~~~\n    x\n y\n  ~~~', ['code (  x\ny)']],
  ['underlined headings', 'a\nb\n---\nc\n===', ['h2(a b)', 'h1(c)']],
  ['a rule after a blank line', 'a\n\n---\n- - -', ['p(a)', 'rule', 'rule']],
  ['number signs', '#a\n# b ##\n#\n####### c', ['p(#a)', 'h1(b)', 'h1()', 'p(####### c)']],
  ['a table', 'x | y\n-|:-:\n1 | 2 | 3\n4 \\| 5|\n\nz', ['table -,center x|y / 1|2 / 4 | 5|', 'p(z)']],
  ['no table over other columns', 'x | y\n-|-|-', ['p(x | y\n-|-|-)']],
  ['a quote', '> a\n> > b\nc', ['quote[p(a),quote[p(b)]]', 'p(c)']],
  ['numbers count on', '1. a\n7. b\n\n3) c', ['list[1. a,2. b,3) c]']],
  ['two blank lines part lists', '- a\n\n\n- b', ['list[• a]', 'list[• b]']],
  ['levels of a list', '3) a\n   - b\n     1. c\n   - d\n4) e', ['list[3) a,>• b,>>1. c,>• d,4) e]']],
  ['lines that go on in an item', '- a\n  b\nc', ['list[• a\nb]', 'p(c)']],
  [
    'code inside an item keeps its shape, and the list goes on',
    '1. a\n\n   ```py\n   if x:\n     y\n   ```\n   b\n\n2. c',
    ['list[1. a code py(if x:\n  y) p(b),2. c]'],
  ],
  [
    'steps with explanations',
    '1. **a**\n\n   b\n     c\n\n   - d\n   - e\n\n   f\n\n2. g\n   - h\n\ni',
    ['list[1. **a** p(b\n  c),>• d,>• e <p(f),2. g,>• h]', 'p(i)'],
  ],
  [
    'tables and quotes below an item',
    '- a\n  | b | c |\n  |---|---|\n\n  > d\n- e',
    ['list[• a table -,- b|c quote[p(d)],• e]'],
  ],
  [
    'numbers that begin again behind a text',
    '- a\n  1. b\n  2. c\n\n  d\n\n  1. e',
    ['list[• a,>1. b,>2. c <p(d),>1. e]'],
  ],
  ['items further left than the first', '  - a\n- b\n    - c\n  - d', ['list[• a,• b,>• c,>• d]']],
  [
    'dates are not counted on',
    '2026. 3. 1. a\n2026. 12월 b\n\n3. 1. c\n3. 12. d\n4. 1. e\n1999. f',
    ['p(2026. 3. 1. a\n2026. 12월 b)', 'list[3. 1. c,3. 12. d,4. 1. e,5. f]'],
  ],
  [
    'steps with explanations keep the numbers that they leave out',
    '3. a\n\n   b\n\n7. c\n7. d',
    ['list[3. a p(b),7. c,8. d]'],
  ],
];

test.each(blocks)('reads %s', (_, text, expected) => {
  expect(outline(parseMarkdown(text))).toEqual(expected);
});

const marks = { bold: 'b', italic: 'i' };

function html(nodes: InlineNode[]): string {
  return nodes
    .map(node => {
      // Text is put out without escaping, so the `<b>x</b>` expected in one row comes from the
      // source and not from emphasis.
      if (node.kind === 'text') return node.text;
      if (node.kind === 'code') return `<c>${node.text}</c>`;
      if (node.kind === 'link') return `<a ${node.url}>${html(node.children)}</a>`;
      return `<${marks[node.kind]}>${html(node.children)}</${marks[node.kind]}>`;
    })
    .join('');
}

// In the row with the path, the backslash before "_" vanishes because "_" can be escaped, while
// the one before "w" stays. Inside backticks both stay, as code is taken over as written.
test.each([
  ['**굵게**한 글과 *기운* 글', '<b>굵게</b>한 글과 <i>기운</i> 글'],
  ['***both*** and **a *b* c**', '<b><i>both</i></b> and <b>a <i>b</i> c</b>'],
  ['2*3*4, 2 * 3 * 4, ** and a*', '2<i>3</i>4, 2 * 3 * 4, ** and a*'],
  ['snake_case_name __init__.py _a_', 'snake_case_name <b>init</b>.py <i>a</i>'],
  ['**`src/**/*.ts`**와 *`a*`* `b', '<b><c>src/**/*.ts</c></b>와 <i><c>a*</c></i> `b'],
  ['`` a ` b `` and `c', '<c>a ` b</c> and `c'],
  ['[*a*](https://x.y/z) [b](c d) [e\n](f)', '<a https://x.y/z><i>a</i></a> [b](c d) [e\n](f)'],
  ['\\*a\\* \\q <b>x</b> ~~y~~', '*a* \\q <b>x</b> ~~y~~'],
  // Why the model is asked for paths in backticks.
  ['C:\\work\\_build `C:\\work\\_build`', 'C:\\work_build <c>C:\\work\\_build</c>'],
  ['*a\nb*', '*a\nb*'],
])('reads %j', (text, expected) => {
  expect(html(parseInline(text))).toBe(expected);
});

test.each(['*a ', '**a ', '_a ', '[', '[a](', '`a``', '__a__b ', '> ', '- ', '#', '|', '***', '_*'])(
  'a hundred thousand times %j neither hang nor exhaust the page',
  piece => {
    // The text has about 100,000 characters whatever the piece: `repeat` drops the fraction, so
    // `*a ` comes 33,333 times.
    const text = piece.repeat(100_000 / piece.length);
    const started = performance.now();
    steadyMarkdown(`${text}x`);
    // Only outermost paragraphs are read further; text inside lists, quotes and tables goes no
    // further than the block reader. An exhausted stack would throw and fail the test by itself.
    for (const block of parseMarkdown(text)) if (block.kind === 'para') parseInline(block.text);
    expect(performance.now() - started).toBeLessThan(5_000);
  },
);

const many = 100_000;

// Each row aims at a search that could start over at every repetition. In `(_a` each "_" may open,
// but the later ones are followed by a letter and cannot close, so only the remembered failure
// avoids a scan to the end each time. The addresses share one end in the same way. U+2028 is a
// line break to "." unless a pattern has the `s` flag; without it, the heading and item patterns
// would try every split of the blanks before failing.
test.each([
  ['tildes before a backtick', `${'~'.repeat(many)}\``],
  ['the same inside an item', `- a\n  ${'~'.repeat(many)}\``],
  ['underlines that never end a word', `${'(_a'.repeat(many)} _`],
  ['addresses that never end', `${'[a](b'.repeat(many)} )`],
  ['a heading and an item of blanks', `# ${' '.repeat(many)}\u2028\n- ${' '.repeat(many)}\u2028`],
  ['code blocks in one item', `- a\n${'  ~~~\n  ~~~\n'.repeat(many / 10)}`],
])('a long text is read in the time of its length: %s', (_, text) => {
  const started = performance.now();
  steadyMarkdown(text);
  for (const block of parseMarkdown(text)) if (block.kind === 'para') parseInline(block.text);
  expect(performance.now() - started).toBeLessThan(5_000);
});

test('a wide table with empty rows does not grow into a million cells', () => {
  // A thousand columns over a thousand rows of one empty cell each. Every row lacks 999 cells, so
  // the limit of 10,000 fills ten rows, gives the eleventh 10 cells and leaves the others short.
  const wide = `${'a|'.repeat(1_000)}\n${'-|'.repeat(1_000)}\n${'|\n'.repeat(1_000)}`;
  const [table] = parseMarkdown(wide);
  // The limit may shorten rows but must not drop them.
  expect(table).toMatchObject({ kind: 'table', rows: { length: 1_000 } });
  expect(JSON.stringify(table).length).toBeLessThan(100_000);
});

// The rows show three outcomes: a last line that may still turn into a marker, a fence or part of
// a table is held back; emphasis or code begun in prose is closed, and an unfinished link is
// reduced to its label; inside an open fence, markers stay untouched.
test.each([
  ['다음과 같습니다:\n-', '다음과 같습니다:\n'],
  ['a\n\n1', 'a\n\n'],
  ['a\n``', 'a\n'],
  ['a\n```t', 'a\n'],
  ['a\n```ts\nx **', 'a\n```ts\nx **'],
  ['- a\n  ```py\n  f(**b', '- a\n  ```py\n  f(**b'],
  ['a\n2026. 3', 'a\n'],
  ['a\n  | b |\n  ', 'a\n'],
  ['| a | b |\n|--', ''],
  ['a\n| a | b |\n|---|---|\n| 1', 'a\n| a | b |\n|---|---|\n'],
  ['**굵', '**굵**'],
  ['**굵게** 또 *', '**굵게** 또 '],
  ['**굵게*', '**굵게**'],
  ['쓰는 `co', '쓰는 `co`'],
  ['[문서](https://exa', '문서'],
  ['끝.\n', '끝.\n'],
])('while it streams, %j reads as %j', (text, expected) => {
  expect(steadyMarkdown(text)).toBe(expected);
});
