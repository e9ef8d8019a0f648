/*
 * Runs the schema compiler and the validator together, from JSON text to the finished findings.
 * The tables cover what refuses to compile, how patterns translated from Python read, and which
 * findings a value gets. The last test bounds the time and the size of the output for a huge
 * faulty document.
 */
import { expect, test } from 'vitest';
import { parseStrictJson } from '../json/parse.ts';
import { JsonNumber, type JsonValue } from '../json/value.ts';
import { findingPathText } from './findings.ts';
import { compileSchema, mostSchemaFindings } from './index.ts';

/**
 * Going through JSON text gives the compiler the parser's own values, such as JsonNumber, and not
 * plain JavaScript numbers.
 */
const compile = (schema: unknown) => compileSchema(parseStrictJson(JSON.stringify(schema)));
const draft = 'https://json-schema.org/draft/2020-12/schema';

// The place in each message is a JSON Pointer, in which a slash inside a name is written ~1: the
// property a/b becomes #/properties/a~1b.
test.each([
  [{ $ref: '#' }, 'unsupported schema keyword "$ref" at #'],
  [{ properties: { 'a/b': { $ref: '#' } } }, 'unsupported schema keyword "$ref" at #/properties/a~1b'],
  [{ allOf: [{}, { not: 1 }] }, 'invalid schema at #/allOf/1/not: a schema must be an object or a boolean'],
  [{ $schema: 'x' }, `unsupported schema keyword "$schema" at #: only ${draft} is supported, not 'x'`],
  [{ type: 'int' }, 'invalid schema at #/type: unknown type "int"'],
  [{ minItems: -1 }, 'invalid schema at #/minItems: minItems must be a non-negative integer'],
  [{ minItems: 2.5 }, 'invalid schema at #/minItems: minItems must be a non-negative integer'],
  [{ anyOf: [] }, 'invalid schema at #/anyOf: anyOf must be a non-empty array of schemas'],
  [
    { pattern: '\\w+' },
    `unsupported schema keyword "pattern" at #: pattern '\\\\w+': \\w (Unicode word rules) is not supported`,
  ],
  [
    { pattern: '[\\S]' },
    `unsupported schema keyword "pattern" at #: pattern '[\\\\S]': \\S inside a character class is not supported`,
  ],
])('%j does not compile', (schema, message) => {
  // The matcher compares the whole message; a bare string given to toThrow would be content with a
  // part of it.
  expect(() => compile(schema)).toThrow(expect.objectContaining({ message }));
});

test.each<[pattern: string, accepted: string[], refused: string[]]>([
  ['^a$', ['a', 'a\n'], ['a\n\n', 'ab']],
  ['^a\\Z', ['a'], ['a\n']],
  ['^.$', ['\r', '\u{1f600}'], ['\n']],
  ['^\\s[\\s]\\S\\d$', ['\x1c\u3000x\u0664'], ['\ufeff x1', '  x\u00b2']],
  ['^[]a[]$', [']', '[', 'a'], ['b']],
  ['^[^]$.]$', ['x'], [']', '$', '.']],
  ['[\\b]', ['\b'], ['b']],
])('the pattern %s reads as in Python', (pattern, accepted, refused) => {
  const schema = compile({ pattern });
  // Filtering for the misjudged texts makes a failure show which ones they are.
  expect(accepted.filter(text => !schema.valid(text))).toEqual([]);
  expect(refused.filter(text => schema.valid(text))).toEqual([]);
});

// Schema and value are raw text because JavaScript literals would lose what is tested: 1.0 would
// turn into 1, and 9007199254740993 would round to 9007199254740992. The last row expects a before
// b although the schema names b first, so findings do not come in the order of the walk.
test.each<[schema: string, value: string, findings: string[]]>([
  [
    '{"properties":{"a":{"type":"string"}},"additionalProperties":false}',
    '{"b":1,"a":2,"c":3}',
    ["$ 허용하지 않는 속성: 'b', 'c'", 'a 2의 형식이 string가 아니다'],
  ],
  ['{"required":["x","y"]}', '{}', ["$ 필수 속성 'x'가 없다", "$ 필수 속성 'y'가 없다"]],
  ['{"required":["x","y"]}', '[]', []],
  ['{"const":true}', '1', ['$ True여야 한다 (값 1)']],
  ['{"enum":[1,2]}', '1.0', []],
  ['{"enum":[1,2]}', 'true', ['$ True는 허용 값 [1, 2]가 아니다']],
  ['{"enum":[[1]]}', '[true]', []],
  ['{"uniqueItems":true}', '[1,1.0]', ['$ [1, 1.0]에 같은 항목이 있다']],
  ['{"uniqueItems":true}', '[1,true]', []],
  ['{"minimum":10}', '9.5', ['$ 9.5는 10 이상이어야 한다']],
  [
    '{"minimum":9007199254740993}',
    '9007199254740992',
    ['$ 9007199254740992는 9007199254740993 이상이어야 한다'],
  ],
  ['{"maximum":1e400}', '99999999999999999999999', []],
  ['{"maximum":10}', '10.5', ['$ 10.5는 10 이하여야 한다']],
  ['{"minimum":0}', '-0', []],
  ['{"type":["integer","null"]}', '[1.0,1e2,null]', ['$ [1.0, 100.0, None]의 형식이 integer|null가 아니다']],
  [
    '{"items":{"type":"integer"}}',
    '[1.0,1e2,1.5,1e400,true]',
    [
      '2 1.5의 형식이 integer가 아니다',
      '3 inf의 형식이 integer가 아니다',
      '4 True의 형식이 integer가 아니다',
    ],
  ],
  ['{"minLength":2,"maxLength":2}', '"\u{1f600}"', ["$ '\u{1f600}'는 2자 이상이어야 한다"]],
  ['{"oneOf":[true,{}]}', '1', ['$ oneOf의 스키마 2개에 맞는다 (하나여야 한다)']],
  ['{"anyOf":[{"type":"null"},false]}', '1', ['$ anyOf의 어느 스키마에도 맞지 않는다']],
  ['{"not":{"minItems":1}}', '[1]', ['$ not 스키마에 맞으면 안 된다']],
  ['{"if":{"type":"string"},"then":false,"else":{"maximum":1}}', '2', ['$ 2는 1 이하여야 한다']],
  ['{"if":{"type":"string"},"then":false}', '"a"', ['$ false 스키마는 어떤 값도 받지 않는다']],
  [
    '{"properties":{"b":false,"a":{"items":false,"maxItems":0}}}',
    '{"a":[1],"b":1}',
    [
      'a 항목이 0개 이하여야 한다 (1개)',
      'a/0 false 스키마는 어떤 값도 받지 않는다',
      'b false 스키마는 어떤 값도 받지 않는다',
    ],
  ],
])('%s judges %s', (schema, value, findings) => {
  const compiled = compileSchema(parseStrictJson(schema));
  const found = compiled.validate(parseStrictJson(value));
  expect(found.map(finding => `${findingPathText(finding)} ${finding.message}`)).toEqual(findings);
  // The quick yes or no has to agree with the full list: valid exactly when there are no findings.
  expect(compiled.valid(parseStrictJson(value))).toBe(findings.length === 0);
});

// Each of the 300,000 numbers fails anyOf, and the array itself fails type. Comparing all pairs
// for uniqueItems would take some 45 billion steps, so the time limit also guards against a
// quadratic search.
test('a document with countless faults is judged at once, and in few words', () => {
  const countless: JsonValue[] = Array.from({ length: 300_000 }, (_, index) => new JsonNumber(`${index}`));
  const schema = compile({ uniqueItems: true, type: 'object', items: { anyOf: [{ type: 'string' }] } });
  const started = performance.now();
  const findings = schema.validate(countless);
  expect(performance.now() - started).toBeLessThan(5000);
  expect(findings).toHaveLength(mostSchemaFindings);
  // The message about the type quotes the whole array, so this holds only if quoted values are
  // shortened.
  expect(JSON.stringify(findings).length).toBeLessThan(20_000);
});
