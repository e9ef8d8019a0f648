/*
 * Pins down the JSON reader and the helpers that compare and print its values. Most tests are
 * tables that feed a document through `parseStrictJson` and check the value, its printed form or
 * the exact error text. The wording and the limits are part of what is tested, so a change of a
 * message or a threshold in the helpers shows up here.
 */
import { expect, test } from 'vitest';
import { jsonEqual, jsonEqualStrict } from './equality.ts';
import { parseStrictJson, StrictJsonError } from './parse.ts';
import { pyRepr, pyStrip, pyStrRepr, pyTypeName } from './python.ts';
import { goJsonQuote } from './quote.ts';
import { JsonNumber, type JsonObject } from './value.ts';

// Input that breaks off early gives "unexpected EOF"; otherwise the message names the first
// character that doesn't fit. For 01 the number ends after 0, and the 1 left over could begin a
// value, so it is extra data. In 1. the leftover point could not, so it is an invalid character.
test.each([
  ['', 'unexpected EOF'],
  [' \n', 'unexpected EOF'],
  ['{', 'unexpected EOF'],
  ['[1,', 'unexpected EOF'],
  ['"a', 'unexpected EOF'],
  ['tru', 'unexpected EOF'],
  ['-', 'unexpected EOF'],
  ['"\\u12', 'unexpected EOF'],
  ['{} x', "invalid character 'x' looking for beginning of value"],
  ['{} 2', 'extra data after the JSON value'],
  ['01', 'extra data after the JSON value'],
  ['1.', "invalid character '.' looking for beginning of value"],
  ['{"a":1,}', "invalid character '}' looking for beginning of value"],
  ['[1,]', "invalid character ']' looking for beginning of value"],
  ['{1:2}', 'object key 1 is not a string'],
  ['{null:2}', 'object key <nil> is not a string'],
  ['{true:2}', 'object key true is not a string'],
  ['{abc:2}', "invalid character 'a' looking for beginning of value"],
  ['[1 2]', "invalid character '2' after array element"],
  ['{"a" 1}', "invalid character '1' after object key"],
  ['{"a":1 "b":2}', "invalid character '\"' after object key:value pair"],
  ['nulL', "invalid character 'L' in literal null (expecting 'l')"],
  ['-x', "invalid character 'x' in numeric literal"],
  ['"\t"', "invalid character '\\t' in string literal"],
  ['"\\x"', "invalid character 'x' in string escape code"],
  ['"\\u12G4"', "invalid character 'G' in \\u hexadecimal character escape"],
  [new Uint8Array([0xef, 0xbb, 0xbf, 0x31]), "invalid character '\ufeff' looking for beginning of value"],
  [new Uint8Array([0xc3, 0x28]), 'invalid UTF-8'],
])('%j is refused: %s', (document, message) => {
  expect(() => parseStrictJson(document)).toThrow(new StrictJsonError(message));
});

test('a deep document is refused rather than read until the stack is full', () => {
  // The limit is hit at the 1001st bracket, long before the missing closing brackets could matter.
  expect(() => parseStrictJson('['.repeat(1_000_000))).toThrow('nested deeper than 1000 levels');
  // Exactly 1000 levels are still accepted. The innermost list is empty, so the printed form is
  // 1000 opening and 1000 closing brackets.
  expect(pyRepr(parseStrictJson(`${'['.repeat(1000)}${']'.repeat(1000)}`))).toHaveLength(2000);
});

test('a repeated key keeps its first place and its last value', () => {
  // `__proto__` has to behave like any other key, which holds because the members are kept in a
  // Map.
  const object = parseStrictJson('{"a":1,"__proto__":2,"a":3}') as JsonObject;
  expect(object.keys).toEqual(['a', '__proto__']);
  expect(object.get('a')).toEqual(new JsonNumber('3'));
});

test.each([
  ['"\\ud83d\\ude00"', '\u{1f600}'],
  ['"\\ud83d"', '\ufffd'],
  ['"\\ude00"', '\ufffd'],
  ['"\\ud83d\\u0041"', '\ufffdA'],
  ['"\ud83d"', '\ufffd'],
])('the text %s holds whole characters only', (document, text) => {
  expect(parseStrictJson(document)).toBe(text);
});

test.each([
  ['1.50', '1.5', 'float'],
  ['1E2', '100.0', 'float'],
  ['-0', '0', 'int'],
  ['-0.0', '0.0', 'float'],
  ['1e400', 'inf', 'float'],
  ['-0.00001', '-1e-05', 'float'],
  ['0.0001', '0.0001', 'float'],
  ['1.5e16', '1.5e+16', 'float'],
  ['9999999999999998.0', '9999999999999998.0', 'float'],
  ['123.456', '123.456', 'float'],
  ['12345678901234567890', '12345678901234567890', 'int'],
  ['{"b":[null,true],"a":"x"}', "{'b': [None, True], 'a': 'x'}", 'dict'],
])('%s prints as %s, a %s', (document, printed, type) => {
  expect([pyRepr(parseStrictJson(document)), pyTypeName(parseStrictJson(document))]).toEqual([printed, type]);
});

// The double 1e22 is exactly 10 to the 22nd, so it equals that integer but not the one above it.
// The pair with "a\",\"b" shows that quoting keeps one text from passing for two items.
test.each([
  ['1', '1.0', true, true],
  ['true', '1', true, false],
  ['false', '0.0', true, false],
  ['[true]', '[1]', true, false],
  ['{"a":1,"b":2}', '{"b":2.0,"a":1}', true, true],
  ['{"a":1}', '{"a":1,"b":null}', false, false],
  ['10000000000000000000001', '1e22', false, false],
  ['10000000000000000000000', '1e22', true, true],
  ['"1"', '1', false, false],
  ['["a","b"]', '["a\\",\\"b"]', false, false],
  ['null', 'false', false, false],
])('%s and %s: equal %s, strictly %s', (a, b, equal, strict) => {
  const [left, right] = [parseStrictJson(a), parseStrictJson(b)];
  expect([jsonEqual(left, right), jsonEqualStrict(left, right)]).toEqual([equal, strict]);
});

// Apostrophes alone switch the outer quotes to double ones; with both kinds present the outer
// quotes stay single and the apostrophe is escaped.
test.each([
  ["a'b", `"a'b"`],
  [`a'b"`, `'a\\'b"'`],
  ['\\\n\x7f', "'\\\\\\n\\x7f'"],
  ['\u00a0\u2028\ue000\u{1f600}\u{e0001}', "'\\xa0\\u2028\\ue000\u{1f600}\\U000e0001'"],
])('%j prints as %s', (text, printed) => {
  expect(pyStrRepr(text)).toBe(printed);
});

test('white space is what Python strips, and a quoted text escapes no more than digests expect', () => {
  // U+200B and U+FEFF have to survive, while \x1c and U+0085 are stripped; `trim` decides
  // differently on the last three.
  expect(pyStrip('\u00a0\u3000\x1c\u200ba\ufeff\u0085')).toBe('\u200ba\ufeff');
  expect(goJsonQuote('\b\f\n\u2028<&>\x7f\ud800"\\')).toBe('"\\u0008\\u000c\\n\\u2028<&>\x7f\\ufffd\\"\\\\"');
});
