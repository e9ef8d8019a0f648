import { expect, test } from 'vitest';
import { catalogText } from './catalogue.ts';
import { englishCatalogue } from './english.ts';
import { koreanCatalogue, type TextKey } from './korean.ts';

test('both languages say something for every key, with the same placeholders', () => {
  const shape = (catalogue: { [key: string]: string }) =>
    Object.entries(catalogue).map(([key, text]) => [
      key,
      text.trim().length > 0,
      [...new Set(text.match(/\{\w+\}/g))].sort(),
    ]);
  expect(shape(englishCatalogue)).toEqual(shape(koreanCatalogue));
});

const version: TextKey = 'common.settings.version';

test.each([
  ['a number', catalogText(version, { v: 1.5 }), '버전 1.5'],
  ['no values', catalogText(version), '버전 {v}'],
  ['no value for the placeholder', catalogText(version, {}), '버전 {v}'],
  ['a value that looks like a placeholder', catalogText(version, { v: '$& {v}' }), '버전 $& {v}'],
  ['English', catalogText(version, { v: 2 }, 'en'), 'Version 2'],
  ['English of a region', catalogText(version, { v: 2 }, 'en-US'), '버전 2'],
  [
    'a placeholder used twice',
    catalogText('desktop.win.ollama.shimOnly', { name: 'Codex', found: 'codex.cmd', cli: 'codex' }),
    'Codex 래퍼: codex.cmd은(는) 찾았지만 그것이 시작하는 codex.exe가 없습니다. codex를 다시 설치한 뒤 [다시 확인]을 눌러 주세요.',
  ],
])('a text is filled in: %s', (_case, text, expected) => {
  expect(text).toBe(expected);
});
