/*
 * Exercises the text logic behind the prompt box with plain strings and caret positions: walking
 * and searching earlier prompts, folding pastes into marks, and finding or inserting "@" paths.
 * The walker, the search and the paste store keep state between calls, so the order of calls
 * within a test matters, and a test that needs one makes its own. Folding and walking meet where
 * the walker is given `fold`, so a long earlier prompt is shown short and `expand` restores it.
 * Several cases use huge inputs to catch work that grows faster than the text.
 */
import { expect, test } from 'vitest';
import { AtPathMatcher } from './menus/at-paths.ts';
import { HistorySearch, HistoryWalker } from './menus/history.ts';
import { findAtToken, findImageMentions, insertAtPath, mentionForPath } from './menus/mentions.ts';
import { cleanPaste, PasteTokens, tokenAt } from './paste-tokens.ts';

test('the walk through earlier prompts leads back to what was being written', () => {
  const walker = new HistoryWalker();
  expect(walker.up([], 'x')).toBeNull();
  const history = ['old', 'new'];
  // Three steps up through two entries: the third stays on 'old' instead of wrapping or returning
  // null. The draft handed to `up` is what the second `down` returns, and a further `down` gives
  // null.
  const steps = [1, 2, 3].map(() => walker.up(history, 'draft'));
  expect([...steps, walker.down(history), walker.down(history), walker.down(history)]).toEqual([
    'new',
    'old',
    'old',
    'new',
    'draft',
    null,
  ]);
});

test('a search finds the newest first, and gives back what was there when it finds nothing', () => {
  const history = ['run tests', 'fix\nit', 'run all'];
  const search = new HistorySearch('mine');
  expect(search.shown(history)).toBe('');
  search.type('run', history);
  expect(search.shown(history)).toBe('run all');
  search.older(history);
  // The second call has no older match left, so the search stays on 'run tests'. 'fix\nit' is
  // passed over because it lacks 'run'.
  search.older(history);
  expect(search.accepted(history)).toBe('run tests');
  search.type('it', history);
  expect(search.shown(history)).toBe('fix ⏎ it');
  search.type('nothing', history);
  expect([search.shown(history), search.accepted(history)]).toEqual(['(no match)', 'mine']);
});

test('a long paste becomes a mark, and whole again', () => {
  const pastes = new PasteTokens();
  // Two short lines get no mark, only cleaning: CRLF becomes LF, the tab four blanks, and the
  // colour code, the title sequence and the direction override disappear.
  expect(pastes.add('a\r\nb\tc\x1b[31m\x1b]0;title\x07!\u202e')).toBe('a\nb    c!');
  const lines = 'a\nb\nc\nd';
  // The mark counts line breaks, so four lines give +3. The 501 characters below are a single line
  // and get a mark without a count.
  expect(pastes.add(lines)).toBe('[Pasted text #1 +3 lines]');
  expect(pastes.add('한'.repeat(501))).toBe('[Pasted text #2]');
  expect(pastes.expand('x [Pasted text #1 +3 lines] [Pasted text #9]')).toBe(`x ${lines} [Pasted text #9]`);
  pastes.forget('[Pasted text #2]');
  expect(['[Pasted text #1 +3 lines]', '[Pasted text #2]'].map(token => pastes.has(token))).toEqual([
    true,
    false,
  ]);
  // None of these sequences is closed. Scanning to the end of the text from each start would take
  // quadratic time.
  expect(cleanPaste(`${'\x1b]'.repeat(100_000)}x`)).toBe('x');
});

test('a prompt too long for the box comes back with its ends and a mark, and whole again', () => {
  const pastes = new PasteTokens();
  const log = `왜 이래?\n${'한 줄\n'.repeat(200_000)}고쳐 줘`;
  const walker = new HistoryWalker(entry => pastes.fold(entry));
  const shown = walker.up([log], 'draft')!;
  // Without the `s` flag the dot stops at a line break, so the mark must stand on the line where
  // the beginning was cut.
  expect(shown).toMatch(/^왜 이래\?\n(한 줄\n)+.*\[Pasted text #1 \+199\d\d\d lines\][^[]+고쳐 줘$/);
  expect(shown.length).toBeLessThan(1_100);
  expect(pastes.expand(shown)).toBe(log);
  // The walker has to recognise the folded text as its own, though it differs from the history
  // entry; otherwise the draft would be lost.
  expect([walker.shows(shown), walker.own(shown)]).toEqual([true, 'draft']);
  expect(pastes.fold(`${shown}${'x'.repeat(10_000)}`)).toMatch(/^왜 이래.*\[Pasted text #2 [^[]+x$/s);
  expect(pastes.fold('짧은 말')).toBe('짧은 말');
});

const cell = '!mkdir out\nrm -r old\na\nb';
const routes = '/users\n/items\n/a\n/b';
const log = '로그\n'.repeat(5_000);
test.each([
  ['pasted line for the shell', `${cell} 설명해 줘`, '[] 설명해 줘'],
  ['one beside a picture', `[Image #1]\n${cell}`, '[Image #1]\n[]'],
  ['one before a long text', cell + log, `[]${log.slice(-500)}`],
  ['pasted slash', `${routes} 를 더해 줘`, '[] 를 더해 줘'],
  ['pair of lines for the shell', '!cd out\ndel x 뭐야?', '[] 뭐야?'],
  ['typed "!" before a paste', '!echo 1\n2\n3\n4', '!echo 1\n2\n3\n4'],
  ['short line', '!ls', '!ls'],
])('a %s comes back so that Enter does with it what it did before', (_, written, shown) => {
  const pastes = new PasteTokens();
  // The first paste has line breaks around it that the written prompts lack, and it must still be
  // found in them.
  for (const text of [`\n${cell}\n`, routes, 'echo 1\n2\n3\n4', '!ls\n\n\n']) pastes.add(text);
  // Two lines are enough for a mark here because the first begins with "!"; the plain two-line
  // paste in the earlier test stayed text.
  expect(pastes.add('!cd out\ndel x')).toMatch(/^\[Pasted/);
  const folded = pastes.fold(written);
  // Only the first mark is replaced, so '[]' also proves that a paste and the cut text after it
  // share one mark.
  expect([folded.replace(/\[Pasted[^\]]+\]/, '[]'), pastes.expand(folded)]).toEqual([shown, written]);
});

test.each([
  ['a [T]', 5, true, { start: 2, end: 5 }],
  ['[T] a', 0, false, { start: 0, end: 3 }],
  ['a [x]', 5, true, null],
  ['[T] a', 4, true, null],
  ['a', 0, true, null],
])('the mark at the caret of %j at %i', (text, caret, backward, found) => {
  expect(tokenAt(text, caret, backward, token => token === '[T]')).toEqual(found);
});

test.each([
  ['see @src/a', 10, { start: 4, end: 10, query: 'src/a' }],
  ['@my\\ file x', 6, { start: 0, end: 9, query: 'my f' }],
  ['@src\\my\\ files\\', 15, { start: 0, end: 15, query: 'src/my files/' }],
  ['mail@me', 7, null],
  ['@a b', 4, null],
  ['@', 0, null],
])('the word at the caret of %j at %i', (text, caret, found) => {
  expect(findAtToken(text, caret)).toEqual(found);
});

test('a file is followed by a blank, a folder by what it holds', () => {
  expect(insertAtPath('@a', 2, 'my file')).toEqual({ text: '@my\\ file ', caret: 10 });
  // The blank already there is reused, so the caret stops before it at 2.
  expect(insertAtPath('@a b', 2, 'x')).toEqual({ text: '@x b', caret: 2 });
  expect(insertAtPath('@a', 2, 'src/')).toEqual({ text: '@src/', caret: 5 });
});

test('images are found whatever is written around their names', () => {
  const text = '@a.png를 보고, (@no.png) @b.JPG. @c.txt @한글.webp에서 @d.gif! @화면\\ 1\\ (2).png의';
  const found = findImageMentions(text);
  expect(found.map(({ path }) => path)).toEqual(['a.png', 'b.JPG', '한글.webp', 'd.gif', '화면 1 (2).png']);
  // `end` is exclusive: it points at the first character after the name, even when a Korean
  // particle is attached without a blank.
  expect(found.map(({ end }) => text[end])).toEqual(['를', '.', '에', '!', '의']);
  const started = performance.now();
  expect(findImageMentions(`@${'.'.repeat(200_000)}x @${'가'.repeat(200_000)}`)).toEqual([]);
  expect(performance.now() - started).toBeLessThan(5_000);
});

// Drive paths match whatever their case, and a closing slash on the folder is accepted. The path
// with '..' begins like the folder but leads out of it, so it gives null, as does the folder
// itself.
test.each([
  ['C:\\Work\\shop\\a b.md', false, 'c:\\work\\shop', '@a\\ b.md '],
  ['/work/shop/src', true, '/work/shop/', '@src/ '],
  ['/work/shop/../other/a', false, '/work/shop', null],
  ['/work/shop', true, '/work/shop', null],
])('%s in a prompt', (path, isFolder, folder, mention) => {
  expect(mentionForPath(path, isFolder, folder)).toBe(mention);
});

test('the best path comes first', async () => {
  const paths = [
    'src/',
    'src/app/main.ts',
    'app/',
    'docs/app-notes.md',
    'src/map.ts',
    'zap/pa.ts',
    'a/한글 앱.md',
    'b/각본.txt'.normalize('NFD'),
  ];
  const matcher = await AtPathMatcher.of(paths);
  // 'zap/pa.ts' also holds a, p, p in that order, but must not push out the three closer matches.
  expect(matcher.match('app', 3)).toEqual(['app/', 'docs/app-notes.md', 'src/app/main.ts']);
  expect(matcher.match('SRC/', 9)).toEqual(['src/map.ts', 'src/app/main.ts']);
  expect(matcher.match('앱', 9)).toEqual(['a/한글 앱.md']);
  // The query is composed and the path decomposed; they match, and the path comes back in its own
  // spelling.
  expect(matcher.match('각본', 9)).toEqual(['b/각본.txt'.normalize('NFD')]);
  expect(matcher.match('smt', 9)).toEqual(['src/map.ts', 'src/app/main.ts']);
  expect(matcher.match('', 2)).toEqual(['src/', 'src/app/main.ts']);
});

test('a letter after "@" takes a small part of the time in which 60,000 paths are read', async () => {
  const folders = ['src', 'test', 'service', 'component', '주문'];
  const paths = Array.from(
    { length: 60_000 },
    (_, at) => `${folders[at % 5]}/${folders[at % 3]}/${folders[at % 4]}/use-case-${at}.ts`,
  );
  // Measured against each other, so that a busy machine slows both.
  const timed = async (work: () => unknown) => {
    const began = performance.now();
    await work();
    return performance.now() - began;
  };
  let matcher!: AtPathMatcher;
  const reading = await timed(async () => {
    matcher = await AtPathMatcher.of(paths);
  });
  const letters: number[] = [];
  for (let round = 0; round < 5; round += 1) letters.push(await timed(() => matcher.match('s', 8)));
  // The fastest of five rounds counts, so one pause cannot fail the test.
  expect(Math.min(...letters)).toBeLessThan(reading / 3);
});
