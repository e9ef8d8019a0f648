/*
 * Holds the line matcher to a plain reference that runs each expression on one line after another,
 * so its faster search through the whole text must give the same numbers, texts and offsets.
 */
import { expect, test } from 'vitest';
import { lineMatcher } from './matching-lines.ts';

const text = 'one two\r\n\ntwo  three\rfour\n\t[two]\nONE-two\n\u2028two\n가two나 \r\n';

test.each([
  'two',
  '^two',
  'two$',
  'o$|^$',
  '^',
  '$',
  '\\btwo\\b',
  '\\Btwo',
  'two\\s',
  '\\s+$',
  '[^a]$',
  '[^\\n]',
  'three.four',
  '\\S\\s\\S',
  'two(?=\\])',
  'two(?!.)',
  '(?<!e )two',
  '(t)w(o)\\S?',
  '.{8,}',
  '\\[two\\]',
  'e\\W+t',
  '[\\b-a]$',
  '\\x74wo',
  'nothing',
  '\\r',
  '[^a-]$',
  'o[\\s,]t',
  'one\\Wtwo|\\D$',
  '[ \\t]\\[',
  '(one|two)\\s',
  '[^]two[^]',
  '[]|[\\]]$',
  '[\\t-a]$',
  '[^\\]]$',
  '\\n',
])('finds the lines of %s one by one', source => {
  const lines = text.replaceAll('\r\n', '\n').split('\n').slice(0, -1);
  for (const flags of ['', 'i']) {
    const expression = new RegExp(source, flags);
    const expected = lines.flatMap((line, index) =>
      expression.test(line) ? [{ number: index + 1, text: line, match: line.search(expression) }] : [],
    );
    expect([...lineMatcher(source, flags === 'i')(text)]).toEqual(expected);
  }
});
