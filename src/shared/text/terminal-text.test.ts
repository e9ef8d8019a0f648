import { expect, test } from 'vitest';
import { outputTailLines, plainTerminalText } from './terminal-text.ts';

const esc = '\x1b';

test.each([
  ['a carriage return writes over the line', 'abc\rX', 'Xbc'],
  ['a back space writes over a letter', 'abc\b\bX\na\bb\n\b', 'aXc\nb\n'],
  ['a progress line ends as its last state', ' 5%\r50%\r100%\r\ndone', '100%\ndone'],
  ['a spinner turns in its place', `${esc}[1G${esc}[0K⠙${esc}[1G${esc}[0K⠹${esc}[G${esc}[Kdone`, 'done'],
  ['a shorter text clears the longer one', `50% of 9\r${esc}[Kok\n50%${esc}[2K\rok${esc}[K\n`, 'ok\nok\n'],
  ['an emoji is one place', '😀b\rX', 'Xb'],
  ['line endings and blanks at line ends', 'a  \r\n\r\nb\t\n', 'a\n\nb\n'],
  ['a tab stays, other controls go', 'a\tb\0\x07\x7fc\x85', 'a\tbc\x85'],
  ['colours', `${esc}[1;31mred${esc}[0m \x9b32mgreen`, 'red green'],
  ['a window title ended by a bell', `a${esc}]0;title\x07b`, 'ab'],
  ['a device string ended by a back slash', `a${esc}Pq\x1b[x\n${esc}\\b`, 'ab'],
  ['a character set', `a${esc}(Bb${esc}=c`, 'abc'],
  ['an open command takes the rest', `a${esc}]0;title\nb`, 'a'],
  ['an open control sequence takes the rest', `a${esc}[12;\n3`, 'a'],
  ['an escape at the very end', `a${esc}`, 'a'],
  ['an escape whose last character is missing', `a${esc}(`, 'a'],
])('%s', (_name, raw, plain) => {
  expect(plainTerminalText(raw)).toBe(plain);
});

test('megabytes of output take no longer than reading them', () => {
  const titles = `${esc}]0;x\x07a`.repeat(300_000);
  const progress = `${'#'.repeat(400_000)}${'\r#'.repeat(400_000)}`;
  const start = performance.now();
  expect(plainTerminalText(titles)).toHaveLength(300_000);
  expect(plainTerminalText(progress)).toHaveLength(400_000);
  expect(performance.now() - start).toBeLessThan(5_000);
});

test('the tail is the last three filled lines, safe to draw', () => {
  expect(outputTailLines('1\n2\n\n3\n  \n4\n5\n')).toEqual(['3', '4', '5']);
  expect(outputTailLines(`a\tb\n\u202ec\u061c\x85d\n${'😀'.repeat(250)}`)).toEqual([
    'a    b',
    '\\u202ec\\u061c\\u0085d',
    '😀'.repeat(200),
  ]);
  expect(outputTailLines('\n \n')).toEqual([]);
});
