/*
 * Turns a JSON Schema into a tree of maps from keyword to checked value, so that validation need
 * not look at malformed schemas. Each keyword has a function that checks its value and converts
 * it, and those that hold schemas call back into `compileSchemaNode`, which makes the walk
 * recursive. The location grows with each step down and ends up in the errors. Two kinds of
 * failure are kept apart: a schema that is wrong, and one that uses something this validator does
 * not support.
 */
import { messageOf } from '../../../../shared/errors.ts';
import { pyRepr, pyStrRepr } from '../json/python.ts';
import { goJsonQuote } from '../json/quote.ts';
import { JsonNumber, JsonObject, type JsonValue } from '../json/value.ts';
import { InvalidSchemaError, UnsupportedSchemaKeywordError } from './errors.ts';
import { type AssertionKeyword, type Assertions, type SchemaNode, type TypeName, typeNames } from './node.ts';
import { translatePyRegex } from './pattern.ts';

const draft = 'https://json-schema.org/draft/2020-12/schema';

/**
 * Accepted but left out of the compiled node, so they constrain nothing; this includes `format`.
 */
const annotations = new Set([
  '$id',
  '$comment',
  'title',
  'description',
  'default',
  'examples',
  'deprecated',
  'readOnly',
  'writeOnly',
  'format',
]);

/**
 * Both places are needed because the errors differ: an invalid value is reported at the keyword,
 * an unsupported keyword at the schema around it. For `minLength` in the root they are
 * "#/minLength" and "#".
 */
type Place = {
  keyword: string;
  /** Of the keyword itself. */
  location: string;
  /** Of the schema that holds it. */
  schema: string;
};

type Compile<T> = (value: JsonValue, place: Place) => T;

const isText = (value: JsonValue): value is string => typeof value === 'string';

const types: Compile<TypeName[]> = (value, { location }) => {
  // A single name becomes a list of one, so later code handles one shape only.
  const names = isText(value) ? [value] : value;
  if (!Array.isArray(names) || !names.every(isText)) {
    throw new InvalidSchemaError(location, 'type must be a type name or an array of them');
  }
  return names.map(name => {
    // Returns the entry of `typeNames` instead of the input, which narrows the type from string to
    // `TypeName` without a cast.
    const known = typeNames.find(type => type === name);
    if (!known) throw new InvalidSchemaError(location, `unknown type ${goJsonQuote(name)}`);
    return known;
  });
};

const values: Compile<JsonValue[]> = (value, { location }) => {
  if (!Array.isArray(value)) throw new InvalidSchemaError(location, 'enum must be an array');
  return value;
};

const names: Compile<string[]> = (value, { location }) => {
  if (Array.isArray(value) && value.every(isText)) return value;
  throw new InvalidSchemaError(location, 'required must be an array of strings');
};

const properties: Compile<Map<string, SchemaNode>> = (value, { location }) => {
  if (!(value instanceof JsonObject)) {
    throw new InvalidSchemaError(location, 'properties must be an object');
  }
  // Escapes a name for a JSON Pointer. The tilde must go first: "a/b~c" becomes "a~1b~0c", whereas
  // the other order would escape the tilde of "~1" again.
  const step = (name: string) => name.replaceAll('~', '~0').replaceAll('/', '~1');
  return new Map(
    value.keys.map(name => [name, compileSchemaNode(value.value(name), `${location}/${step(name)}`)]),
  );
};

/**
 * `compileSchemaNode` is defined further down; that works because it is looked up when this runs,
 * not when the table is built.
 */
const schema: Compile<SchemaNode> = (value, { location }) => compileSchemaNode(value, location);

const schemas: Compile<SchemaNode[]> = (value, { keyword, location }) => {
  if (!Array.isArray(value) || value.length === 0) {
    throw new InvalidSchemaError(location, `${keyword} must be a non-empty array of schemas`);
  }
  return value.map((member, index) => compileSchemaNode(member, `${location}/${index}`));
};

const count: Compile<number> = (value, { keyword, location }) => {
  // Anything but a number becomes -1, which the range test below refuses, so one error covers
  // wrong types, fractions, negatives and values above 2147483647.
  const number = value instanceof JsonNumber ? value.float() : -1;
  if (Number.isInteger(number) && number >= 0 && number < 2 ** 31) return number;
  throw new InvalidSchemaError(location, `${keyword} must be a non-negative integer`);
};

/**
 * Keeps the `JsonNumber` as it is instead of converting it to a float here.
 */
const limit: Compile<JsonNumber> = (value, { keyword, location }) => {
  if (value instanceof JsonNumber) return value;
  throw new InvalidSchemaError(location, `${keyword} must be a number`);
};

const flag: Compile<boolean> = (value, { keyword, location }) => {
  if (typeof value === 'boolean') return value;
  throw new InvalidSchemaError(location, `${keyword} must be a boolean`);
};

/**
 * A value that is no string makes the schema invalid; a string that cannot be translated or
 * compiled counts as unsupported. The source is kept beside the compiled expression.
 */
const pattern: Compile<Assertions['pattern']> = (source, { location, schema }) => {
  if (!isText(source)) throw new InvalidSchemaError(location, 'pattern must be a string');
  const unsupported = (detail: string) => new UnsupportedSchemaKeywordError('pattern', schema, detail);
  let translated: string;
  try {
    translated = translatePyRegex(source);
  } catch (error) {
    throw unsupported(messageOf(error));
  }
  try {
    // The `u` flag makes the expression work on code points, so a character outside the basic
    // plane counts as one.
    return { source, expression: new RegExp(translated, 'u') };
  } catch (error) {
    throw unsupported(`pattern ${pyStrRepr(source)}: ${messageOf(error)}`);
  }
};

/**
 * The `satisfies` clause makes a missing keyword or a function of the wrong result type a compile
 * error. The map also keeps inherited names such as "constructor" from being taken for keywords.
 */
const assertions = new Map<string, Compile<Assertions[AssertionKeyword]>>(
  Object.entries({
    type: types,
    enum: values,
    // Any JSON value is a valid constant, null included, so there is nothing to refuse.
    const: value => value,
    required: names,
    properties,
    additionalProperties: schema,
    items: schema,
    minItems: count,
    maxItems: count,
    uniqueItems: flag,
    minLength: count,
    maxLength: count,
    pattern,
    minimum: limit,
    maximum: limit,
    allOf: schemas,
    anyOf: schemas,
    oneOf: schemas,
    not: schema,
    if: schema,
    // biome-ignore lint/suspicious/noThenProperty: this is the keyword's name, and the table is never awaited.
    then: schema,
    else: schema,
  } satisfies { [K in AssertionKeyword]: Compile<Assertions[K]> }),
);

const checkDraft = (value: JsonValue, location: string): void => {
  // One trailing "#" is dropped before comparing, so the draft's address is accepted with or
  // without an empty fragment.
  if (isText(value) && value.replace(/#$/, '') === draft) return;
  const detail = `only ${draft} is supported, not ${pyRepr(value)}`;
  throw new UnsupportedSchemaKeywordError('$schema', location, detail);
};

/** Stops at the first keyword that validation could not judge, so that no schema is half checked. */
export const compileSchemaNode = (value: JsonValue, location: string): SchemaNode => {
  // A boolean is a complete schema: true accepts every value and false accepts none.
  if (typeof value === 'boolean') return value;
  if (!(value instanceof JsonObject)) {
    throw new InvalidSchemaError(location, 'a schema must be an object or a boolean');
  }
  const node: Exclude<SchemaNode, boolean> = new Map();
  for (const keyword of value.keys) {
    // A keyword in neither table, such as `$ref`, throws instead of being skipped; otherwise a
    // value could pass a rule that was never applied.
    const compile = assertions.get(keyword);
    if (compile) {
      const place = { keyword, location: `${location}/${keyword}`, schema: location };
      node.set(keyword as AssertionKeyword, compile(value.value(keyword), place));
    } else if (keyword === '$schema') checkDraft(value.value(keyword), location);
    else if (!annotations.has(keyword)) throw new UnsupportedSchemaKeywordError(keyword, location);
  }
  return node;
};
