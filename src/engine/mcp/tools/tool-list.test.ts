/*
 * Feeds made-up tool listings to McpToolList and checks what is left of them for the model: a
 * cleaned schema, a description that carries the remaining rules, and a count of what was left
 * out. The names tools get are checked at the end.
 */
import { expect, test } from 'vitest';
import { McpToolList } from './tool-list.ts';
import { mcpToolName } from './tool-name.ts';

function read(...tools: unknown[]) {
  const list = new McpToolList();
  list.add(tools);
  return list;
}

/**
 * Has nothing to remove, so the tests can expect it back unchanged and spoil one part at a time.
 */
const good = {
  type: 'object',
  properties: { a: { type: ['string', 'null'], enum: ['x', null] }, b: { $ref: '#/$defs/b' } },
  required: ['a'],
  additionalProperties: false,
  $defs: { b: { anyOf: [{ const: 1 }, true] } },
};

// A faulty part is dropped alone and its sound neighbours stay: in the last row `minimum` outlives
// a bad `type` and `items`. `toEqual` treats an undefined key as absent, hence `required:
// undefined`.
test.each([
  ['one without fault', good, good],
  ['none', undefined, { type: 'object' }],
  ['no type', { properties: {} }, { type: 'object', properties: {} }],
  ['a wrong type', { type: 'string' }, { type: 'object' }],
  ['a faulty keyword', { ...good, required: 'a' }, { ...good, required: undefined }],
  [
    'faults further in',
    { type: 'object', properties: { a: { type: 'text', items: [{}], minimum: 1 }, b: 'number' } },
    { type: 'object', properties: { a: { minimum: 1 } } },
  ],
])('the model gets a schema it takes: %s', (_name, inputSchema, expected) => {
  expect(read({ name: 'a', inputSchema }).tools[0]!.inputSchema).toEqual(expected);
});

test('what stands beside the properties is said in words', () => {
  const anyOf = [{ required: ['a'] }, { required: ['b'] }];
  const [tool] = read({ name: 'a', description: 'Does.', inputSchema: { ...good, anyOf } }).tools;
  expect(tool).toEqual({
    name: 'a',
    description: `Does.\nThe input must also match this JSON Schema: ${JSON.stringify({ anyOf })}`,
    inputSchema: good,
  });
});

test('a server takes only so much of the model', () => {
  const deep = JSON.parse(`${'{"not":'.repeat(200)}{}${'}'.repeat(200)}`);
  // The first name is over 200 characters and the second schema is nested too deep; both are
  // counted as left out, and the third still gets in.
  const odd = read({ name: 'a'.repeat(300) }, { name: 'b', inputSchema: deep }, { name: 'c' });
  expect([odd.tools.map(({ name }) => name), odd.leftOut]).toEqual([['c'], 2]);
  // Each description is cut to 10,000 characters and the schema adds 17. 29 tools take 290,493 of
  // the 300,000; the 30th would pass the limit, and its size still counts, which makes the list
  // full.
  const many = read(
    ...Array.from({ length: 100 }, (_, at) => ({ name: `t${at}`, description: 'x'.repeat(1e6) })),
  );
  expect([many.tools.length, many.leftOut, many.full]).toEqual([29, 71, true]);
});

test('a tool has a name that every service takes, and one that no other has', () => {
  expect(mcpToolName('내 서버', 'read.file')).toBe('mcp________read_file');
  // Both names would be 73 characters long and share the 55 that are kept, so only the mark at the
  // end tells them apart.
  const long = ['a', 'b'].map(end => mcpToolName('files', 'x'.repeat(60) + end));
  expect([...long.map(({ length }) => length), new Set(long).size]).toEqual([64, 64, 2]);
});
