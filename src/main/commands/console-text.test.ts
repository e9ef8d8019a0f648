import { expect, test } from 'vitest';
import { plainTerminalText } from '../../shared/text/terminal-text.ts';
import { consoleText } from './console-text.ts';

const x = (count: number) => 'x'.repeat(count);
const syllables = (count: number) => '가'.repeat(count);

test.each([
  ['\x1b[2J\x1b[m\x1b[H첫 줄\r\n둘째\x1b[4;1H넷째\x1b[7;3H끝\r\n', '첫 줄\n둘째\n\n넷째\n\n\n  끝\n'],
  ['이름\x1b[20X\x1b[20C버전', `이름${' '.repeat(20)}버전`],
  // A scrolled console begins again at its last row; a bar is drawn over and over.
  [`${'x\r\n'.repeat(40)}a\x1b[30;1H\rb\r\nc`, `${'x\n'.repeat(40)}b\nc`],
  ['1\r\n2\r\n3\x1b[1;1H4\x1b[3;1H5', '1\n2\n345'],
  ['a\x1b[999;999Hb\x1b[9999Cc\x1b[31md', 'abcd'],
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
  [`${x(97)}   \r\nb`, `${x(97)}\nb`],
])('the console of Windows writes %j', (raw, plain) => {
  expect(plainTerminalText(consoleText(raw, { columns: 100, rows: 30 }))).toBe(plain);
});

test('megabytes are read in the time that they are long', () => {
  const began = performance.now();
  for (const piece of [x(100), `${syllables(60)}\r`, '\x1b[m', '\r\x1b[m', '\x1b[1;1Hx', 'x\b'])
    consoleText(piece.repeat(500_000 / piece.length), { columns: 100, rows: 30 });
  expect(performance.now() - began).toBeLessThan(5_000);
});
