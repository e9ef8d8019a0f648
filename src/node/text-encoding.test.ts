import { expect, test } from 'vitest';
import { decodeText, encodeText, programText } from './text-encoding.ts';

const korean = (text: string) => encodeText(text, 'cp949');

test.each([
  ['가힝伽詰', 'b0a1 c8fe caa1 fdfe'],
  // The syllables that Windows has added: the first, the last in the free part, and those behind.
  ['갂똠됬힣', '8141 8c63 89e7 c652'],
  ['€®①ㄱA\\~\n', 'a2e6 a2e7 a8e7 a4a1 41 5c 7e 0a'],
])('%j is in the code page as %s', (text, bytes) => {
  expect(korean(text)).toEqual(Buffer.from(bytes.replaceAll(' ', ''), 'hex'));
  expect(decodeText(korean(text))).toBe(text);
});

test('every syllable comes back', () => {
  const all = Array.from({ length: 11_172 }, (_, index) => String.fromCharCode(0xac00 + index)).join('');
  expect(korean(all)).toHaveLength(2 * all.length);
  expect(decodeText(korean(all))).toBe(all);
});

test.each([
  ['UTF-8 that could be the other', Buffer.from('각각'), '각각'],
  ['French of old', Buffer.from('café\n', 'latin1'), null],
  ['half a character', korean('가').subarray(0, 1), null],
])('%s', (_, bytes, text) => {
  expect(decodeText(bytes)).toBe(text);
});

test('what programs say is read wherever it is cut', () => {
  const text = "'서버'은(는) 내부 또는 외부 명령이 아닙니다.\r\n";
  const said = Buffer.concat([
    Buffer.from('시작 중…\n'),
    korean(text),
    Buffer.from('끝났습니다\n'),
    korean('됬다'),
  ]);
  for (const size of [1, 2, 3, 7, 1_000]) {
    const textOf = programText();
    let read = '';
    for (let at = 0; at < said.length; at += size) read += textOf(said.subarray(at, at + size));
    expect(read + textOf()).toBe(`시작 중…\n${text}끝났습니다\n됬다`);
  }
});
