import { expect, test } from 'vitest';
import { plainTerminalText } from '../../shared/text/terminal-text.ts';
import { type ConsoleKind, screenText } from './screen-text.ts';

const x = (count: number) => 'x'.repeat(count);
const syllables = (count: number) => '가'.repeat(count);
const read = async (raw: string, console?: ConsoleKind) =>
  plainTerminalText(await screenText(raw, { columns: 100, rows: 30 }, console));

/** Two projects of which one fails, as `dotnet build` writes it. */
const build = [
  '\x1b[?25l\x1b[1F\r\n  Web \x1b[36;1mnet10.0\x1b[m \x1b[120G\x1b[12DSlow (10.4s)\r\n',
  '  Data \x1b[36;1mnet10.0\x1b[m \x1b[120G\x1b[19DCoreCompile (10.5s)\r\n\x1b[?25h',
  '\x1b[?25l\x1b[3F\r\n\x1b[120G\x1b[7D(10.5s)\r\n\x1b[120G\x1b[7D(10.6s)\r\n\x1b[?25h',
  '\x1b[3F\r\n\x1b[J  Data \x1b[36;1mnet10.0\x1b[m \x1b[31;1mfailed with 1 error(s)\x1b[m (10.6s)\r\n',
  "    Class1.cs(6,14): \x1b[31;1merror\x1b[m CS0029: Cannot convert type 'string' to 'int'\r\n",
  '\x1b[?25l\x1b[1F\r\n  Web \x1b[36;1mnet10.0\x1b[m \x1b[120G\x1b[19DCoreCompile (10.6s)\r\n\x1b[?25h',
  '\x1b[2F\r\n\x1b[J  Web \x1b[36;1mnet10.0\x1b[m \x1b[32;1msucceeded\x1b[m (11.7s)\r\n',
].join('');
const built = `
  Data net10.0 failed with 1 error(s) (10.6s)
    Class1.cs(6,14): error CS0029: Cannot convert type 'string' to 'int'
  Web net10.0 succeeded (11.7s)
`;

/** A commit hook of `lint-staged`: it writes all its lines anew for each turn of its wheel. */
const hook = [
  '⠙\x1b[1G\x1b[0K\x1b[?25l\x1b[33m⠋\x1b[39m Running tasks…\r\n\x1b[2m◼\x1b[22m Cleaning up…\r\n',
  '\x1b[2K\x1b[1A\x1b[2K\x1b[1A\x1b[2K\x1b[G\x1b[33m⠙\x1b[39m Running tasks…\r\n\x1b[2m◼\x1b[22m Cleaning up…\r\n',
  '\x1b[2K\x1b[1A\x1b[2K\x1b[1A\x1b[2K\x1b[G\x1b[31m✖\x1b[39m eslint \x1b[2m[FAILED]\x1b[22m\r\n',
  '\x1b[32m✔\x1b[39m Cleaning up…\r\n\x1b[?25h\r\na.js:3:7\terror  x is not defined\r\n',
].join('');

const error = 'error: no such file\r\n';
const lines = Array.from({ length: 10_000 }, (_, at) => `line ${at}\n`).join('');

test.each([
  ['progress in several lines', build, built],
  [
    'lines that are written anew',
    hook,
    '✖ eslint [FAILED]\n✔ Cleaning up…\n\na.js:3:7\terror  x is not defined\n',
  ],
  ['all that scrolls away', `\x1b7${lines.replaceAll('\n', '\r\n')}`, lines],
  ['tabs, as in a Makefile', '\x1b[H\x1b[2Ja:\r\n\tcc\t\tb\r\n        cc\r\n', 'a:\n\tcc\t\tb\n        cc\n'],
  ['an error before a cleared screen', `${error}\x1b[H\x1b[2J\x1b[3Jb`, 'error: no such file\nb'],
  ['an error before a reset', `${error}\x1bcb`, 'error: no such file\nb'],
  ['an error before a screen that Node clears', `${error}\x1b[1;1H\x1b[0Jb`, 'error: no such file\nb'],
  ['a syllable that finds one column left', `\x1b7a${syllables(120)} b`, `a${syllables(120)} b`],
  ['an editor that was stopped', 'a\r\n\x1b[?1049h\x1b[H\x1b[2Jb\x1b[3;2Hc', 'a\n\nb\n\n c'],
  ['an editor that was left', 'a\r\n\x1b[?1049h\x1b[H\x1b[2Jb\x1b[3;2Hc\x1b[?1049ld', 'a\nd'],
  ['who asks how large the terminal is', 'a\x1b7\x1b[999;999H\x1b[6n\x1b8b', 'ab'],
  ['more lines than there are', 'a\r\n\x1b[2000000000L\x1b[2000000000Mb', 'a\nb'],
])('the model reads of %s what a terminal shows', async (_name, raw, shown) => {
  expect(await read(raw)).toBe(shown);
});

test('what draws nothing stays as it was written', async () => {
  const raw = `\x1b]0;make\x07${x(150)}\ta\r\n\x1b[31m-\tcc\x1b[0m\r\n 5%\r\x1b[K50%\x1b[1G\x1b[2K\x1b[?25h\tdone\n`;
  expect(await screenText(raw, { columns: 100, rows: 30 })).toBe(raw);
});

test.each([
  ['\x1b[2J\x1b[m\x1b[H첫 줄\r\n둘째\x1b[4;1H넷째\x1b[7;3H끝\r\n', '첫 줄\n둘째\n\n넷째\n\n\n  끝\n'],
  ['이름\x1b[20X\x1b[20C버전', `이름${' '.repeat(20)}버전`],
  // UTF-8 that was read as Latin-1.
  ['ê°\x90í\x98\x84\r\nerror', 'ê°\x90í\x98\x84\nerror'],
  // A scrolled console begins again at its last row; a bar is drawn over and over.
  [`${'x\r\n'.repeat(40)}a\x1b[30;1H\rb\r\nc`, `${'x\n'.repeat(40)}b\nc`],
  ['1\r\n2\r\n3\x1b[1;1H4\x1b[3;1H5', '4\n2\n5'],
  // So it clears its screen, on which an error stood.
  [`a\r\n\x1b[?25h\x1b[H\x1b[?25l${'\x1b[K\r\n'.repeat(29)}\x1b[K\x1b[H\x1b[?25hb\r\n`, 'a\nb\n'],
  // A row that is full goes on in the next one; where the line ends there, that one is empty.
  [`${x(100)}\r\n${x(100)}\x1b[K\r\x1b[?25l\n${x(50)}\r\nb`, `${x(250)}\nb`],
  [`${x(100)}\r\n\r\nb\r\n${x(100)}\x1b[6;1Hc`, `${x(100)}\nb\n${x(100)}\nc`],
  // What is written again stands in its own row, not at the start of the line.
  [`${x(100)}\r\n50%\r60%\r\nb`, `${x(100)}60%\nb`],
  // Versions that leave it to the terminal count the rows all the same.
  [`${x(250)}\x1b[5;1Hb`, `${x(250)}\n\nb`],
  // A syllable that finds only one column left, filled up with a blank or not.
  [`"${syllables(49)}\r\n${syllables(49)}\r\n나`, `"${syllables(98)}\n나`],
  [`"${syllables(49)} \r\n나머지"`, `"${syllables(49)}나머지"`],
  [`ab${syllables(48)}  \r\n나머지`, `ab${syllables(48)} 나머지`],
  [`"abc":  "${syllables(45)}\r\n${syllables(9)}"`, `"abc":  "${syllables(54)}"`],
  [`${x(99)} \r\nand`, `${x(99)} and`],
  // Lines that end where it looks like that: of a table, and with blanks that only fill the row.
  [`${x(98)}…\r\n가\r\n나${' '.repeat(95)}12\r\n다`, `${x(98)}…\n가\n나${' '.repeat(95)}12\n다`],
  [`╭${'─'.repeat(98)}╮\r\n│${x(98)}│\r\nb`, `╭${'─'.repeat(98)}╮\n│${x(98)}│\nb`],
  [`${x(97)}   \r\nb`, `${x(97)}\nb`],
])('the console of Windows writes %j', async (raw, plain) => {
  expect(await read(raw, 'windows')).toBe(plain);
});

test('megabytes are read in the time that they are long', async () => {
  // By the clock, a busy machine would count.
  const since = process.cpuUsage();
  for (const piece of [
    x(100),
    'x\r\n',
    `${syllables(60)}\r`,
    '\x1b[m',
    '\r\x1b[m',
    '\x1b[1;1Hx',
    'x\b',
    '\x1b[A',
  ])
    await read(piece.repeat(500_000 / piece.length), 'windows');
  await read('x\r\n\x1b[?25h'.repeat(50_000), 'wine');
  const { user, system } = process.cpuUsage(since);
  expect((user + system) / 1_000).toBeLessThan(5_000);
});
