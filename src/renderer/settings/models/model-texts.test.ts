/*
 * Checks the detail text of a row and the two number parsers with tables of cases, where the
 * fixture `row` gives 128K of context and unknown vision and each case lists only what it changes.
 */
import { expect, test } from 'vitest';
import { row } from '../../../../tests/page-harness/tab-fixtures.ts';
import { modelDetailText, parsePositiveInt, parsePrice } from './model-texts.ts';

/**
 * A detected size shows only when the context window is null, so the cases with one need this.
 */
const unknown = { contextWindow: null };

test.each<[Parameters<typeof row>[1], string]>([
  [{}, 'ctx 128K · 이미지 모름(보냄)'],
  [{ autoCompactTokens: 50_000, vision: false }, 'ctx 128K · 압축 50K · 이미지 안 받음'],
  [{ ...unknown, foundVision: true }, 'ctx 모름 · 이미지 받음 (서버)'],
  [
    { ...unknown, vision: true, detected: { size: 4_000, source: 'ollamaLoaded' } },
    'ctx 4K (/api/ps) · 이미지 받음',
  ],
  [
    { ...unknown, detected: { size: 4_000, source: 'ollamaModelfile' } },
    'ctx 4K (/api/show) · 이미지 모름(보냄)',
  ],
  [{ pricing: { in: 0.25, out: 15 } }, 'ctx 128K · 이미지 모름(보냄) · $0.25 / $15 (100만 토큰)'],
])('a model with %j', (changes, text) => expect(modelDetailText(row('m', changes))).toBe(text));

const noNumber = '크기은 0 이상의 정수여야 합니다';
const noPrice = '가격은 0 이상의 숫자여야 합니다';

test.each<[typeof parsePositiveInt, string, number | null | string]>([
  [parsePositiveInt, ' ', null],
  [parsePositiveInt, '0', null],
  [parsePositiveInt, '01000', 1_000],
  // As one writes 128K.
  [parsePositiveInt, '128', '크기: 1,000 이상이어야 합니다'],
  [parsePositiveInt, '1e5', noNumber],
  [parsePositiveInt, '-1', noNumber],
  [parsePrice, '', 0],
  [parsePrice, ' 0.25 ', 0.25],
  [parsePrice, '-1', noPrice],
  [parsePrice, 'free', noPrice],
  [parsePrice, 'Infinity', noPrice],
  [parsePrice, '1e6', '가격은 1,000,000보다 작아야 합니다'],
])('%o of "%s"', (parse, text, expected) => {
  // A string stands for an error message here, which works because neither parser returns one.
  // `parsePrice` ignores the second argument.
  if (typeof expected === 'string') expect(() => parse(text, '크기')).toThrow(expected);
  else expect(parse(text, '크기')).toBe(expected);
});
