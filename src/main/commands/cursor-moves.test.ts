import { expect, test } from 'vitest';
import { plainTerminalText } from '../../shared/text/terminal-text.ts';
import { withoutCursorMoves } from './cursor-moves.ts';

test.each([
  ['\x1b[2J\x1b[m\x1b[H첫 줄\r\n둘째\x1b[4;1H넷째\x1b[7;3H끝\r\n', '첫 줄\n둘째\n\n넷째\n\n\n  끝\n'],
  ['이름\x1b[20X\x1b[20C버전', `이름${' '.repeat(20)}버전`],
  // A scrolled console begins again at its last row; a bar is drawn over and over.
  [`${'x\r\n'.repeat(40)}a\x1b[30;1H\rb\r\nc`, `${'x\n'.repeat(40)}b\nc`],
  ['1\r\n2\r\n3\x1b[1;1H4\x1b[3;1H5', '1\n2\n345'],
  ['a\x1b[999;999Hb\x1b[9999Cc\x1b[31md', 'abcd'],
])('the console of Windows writes %j', (raw, plain) => {
  expect(plainTerminalText(withoutCursorMoves(raw))).toBe(plain);
});
