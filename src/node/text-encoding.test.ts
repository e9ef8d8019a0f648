/*
 * Holds the Korean code page to fixed bytes and to round trips, and pins which reading wins where
 * bytes fit both UTF-8 and the code page. The last tests cut the same bytes at several sizes,
 * since KoreanTest and programText carry half characters from one piece to the next.
 */
import { expect, test } from 'vitest';
import { decodeText, encodeText, KoreanTest, programText } from './text-encoding.ts';

const korean = (text: string) => encodeText(text, 'cp949');

test.each([
  ['가힝伽詰', 'b0a1 c8fe caa1 fdfe'],
  // The syllables that Windows has added: the first, the last in the free part, and those behind.
  ['갂똠됬힣', '8141 8c63 89e7 c652'],
  ['€®①ㄱA\\~\n', 'a2e6 a2e7 a8e7 a4a1 41 5c 7e 0a'],
])('%j is in the code page as %s', (text, bytes) => {
  // The blanks have to go first: Buffer stops reading hex at the first sign that is no digit.
  expect(korean(text)).toEqual(Buffer.from(bytes.replaceAll(' ', ''), 'hex'));
  expect(decodeText(korean(text))).toBe(text);
});

test('every syllable comes back', () => {
  const all = Array.from({ length: 11_172 }, (_, index) => String.fromCharCode(0xac00 + index)).join('');
  // From U+AC00 to U+D7A3, two bytes for each syllable: 22,344 in all.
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

test.each([
  ['체크', true],
  ['- 체크: 1\n- [체크]', true],
  ['체크box', false],
])('%j in the code page can also be read as UTF-8, and is known as Korean: %s', (text, isKnown) => {
  // Proves that the bytes are valid UTF-8; otherwise the case would not be ambiguous.
  expect(korean(text).toString()).not.toContain('\ufffd');
  expect(decodeText(korean(text)) === text).toBe(isKnown);
  expect(isKorean(korean(text))).toEqual([isKnown]);
});

test.each(['[äöü]', '[àâçœ]', '¼½', '§§', 'a · b', 'ağĞ', '[ğ]', '체크 각각', '(체크) [äöü]'])(
  '%j stays UTF-8',
  text => {
    // The code page bytes read as "üũ" here, so the text is UTF-8 with a part that could be
    // Korean.
    const bytes = Buffer.from(text.replace('체크', korean('체크').toString()));
    expect(decodeText(bytes)).toBe(bytes.toString());
    expect(isKorean(bytes)).toEqual([false]);
  },
);

/** What is found, wherever the text is cut. */
function isKorean(bytes: Buffer): boolean[] {
  const found = [1, 2, 3, 100].map(size => {
    const test = new KoreanTest();
    for (let at = 0; at < bytes.length; at += size) test.add(bytes.subarray(at, at + size));
    return test.holds;
  });
  return [...new Set(found)];
}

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
    // The last line has no line feed, so the call without bytes must give what still waits.
    expect(read + textOf()).toBe(`시작 중…\n${text}끝났습니다\n됬다`);
  }
});
