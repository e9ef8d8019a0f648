import { boolean, isRecord, listOf, number, oneOf, type PlainRecord, text } from '../../../shared/checks.ts';

/** Gives what may stay of a value; undefined when nothing may. */
type Cleaner = (value: unknown) => unknown;

const only =
  (check: (value: unknown) => boolean): Cleaner =>
  value =>
    check(value) ? value : undefined;

function cleanSchema(value: unknown): unknown {
  if (!isRecord(value)) return boolean(value) ? value : undefined;
  return cleanFields(value, (key, part) => {
    const clean = keywords.get(key);
    return clean ? clean(part) : part;
  });
}

function cleanFields(value: PlainRecord, clean: (key: string, part: unknown) => unknown): PlainRecord {
  const fields = Object.entries(value).map(([key, part]) => [key, clean(key, part)] as const);
  return Object.fromEntries(fields.filter(([, part]) => part !== undefined));
}

const namedSchemas: Cleaner = value =>
  isRecord(value) ? cleanFields(value, (_name, part) => cleanSchema(part)) : undefined;

const schemas: Cleaner = value => {
  const kept = Array.isArray(value) ? value.map(cleanSchema).filter(part => part !== undefined) : [];
  return kept.length > 0 ? kept : undefined;
};

const isType = oneOf('string', 'number', 'integer', 'boolean', 'object', 'array', 'null');

/** The keywords of JSON Schema that a value of the wrong kind makes invalid. */
const keywords = new Map<string, Cleaner>([
  ['type', only(value => isType(value) || listOf(isType, 7, 1)(value))],
  ['required', value => (listOf(text())(value) ? [...new Set(value)] : undefined)],
  ['enum', only(Array.isArray)],
  ...names('properties patternProperties $defs definitions dependentSchemas', namedSchemas),
  ...names('allOf anyOf oneOf prefixItems', schemas),
  ...names('items additionalProperties propertyNames contains not if then else', cleanSchema),
  ...names('title description pattern format $ref $schema $id $comment', only(text())),
  ...names('minimum maximum exclusiveMinimum exclusiveMaximum multipleOf', only(number)),
  ...names('minLength maxLength minItems maxItems minProperties maxProperties', only(Number.isInteger)),
  ...names('uniqueItems deprecated readOnly writeOnly', only(boolean)),
]);

function names(keys: string, clean: Cleaner): [string, Cleaner][] {
  return keys.split(' ').map(key => [key, clean]);
}

/** What the services of models refuse beside the properties of an input. */
const inputRules = ['allOf', 'anyOf', 'oneOf', 'not', 'enum'];

/**
 * A tool's input schema as every model's service takes it: one that is refused would fail the whole request,
 * with all other tools. `rules` has what may only be said in words.
 */
export function usableInputSchema(given: unknown): { schema: PlainRecord; rules: PlainRecord | null } {
  const clean = (isRecord(given) ? cleanSchema(given) : {}) as PlainRecord;
  const isRule = ([key]: [string, unknown]) => inputRules.includes(key);
  const rules = Object.entries(clean).filter(isRule);
  const rest = Object.entries(clean).filter(entry => !isRule(entry));
  return {
    schema: { ...Object.fromEntries(rest), type: 'object' },
    rules: rules.length > 0 ? Object.fromEntries(rules) : null,
  };
}
