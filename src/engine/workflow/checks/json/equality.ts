import { JsonNumber, type JsonValue } from './value.ts';

/** Numbers are equal by exact value, across 1 and 1.0; doubles beyond the range are all infinite. */
const numberKey = (number: JsonNumber): string => {
  if (number.isInt()) return number.lit === '-0' ? '0' : number.lit;
  const double = number.float();
  return Number.isInteger(double) ? BigInt(double).toString() : String(double);
};

const keyOf = (value: JsonValue, booleansAreNumbers: boolean): string => {
  if (value === null) return 'null';
  if (typeof value === 'string') return JSON.stringify(value);
  if (typeof value === 'boolean') return booleansAreNumbers ? String(Number(value)) : String(value);
  if (value instanceof JsonNumber) return numberKey(value);
  if (Array.isArray(value)) return `[${value.map(item => keyOf(item, booleansAreNumbers)).join()}]`;
  const members = [...value.keys]
    .sort()
    .map(key => `${JSON.stringify(key)}:${keyOf(value.value(key), booleansAreNumbers)}`);
  return `{${members.join()}}`;
};

/**
 * A text that two values share exactly when they are `jsonEqual`. Whoever looks for repeated values keeps these
 * in a set, so that a long list costs no more than its length.
 */
export const equalityKey = (value: JsonValue): string => keyOf(value, true);

/** The same for `jsonEqualStrict`. */
export const strictEqualityKey = (value: JsonValue): string => keyOf(value, false);

/** Equality as Python has it: true equals 1, 1 equals 1.0, the order of an object's keys does not matter. */
export const jsonEqual = (a: JsonValue, b: JsonValue): boolean => {
  if (typeof a === 'string' || typeof b === 'string') return a === b;
  return equalityKey(a) === equalityKey(b);
};

/** As `jsonEqual`, but at no depth is a boolean equal to a number. */
export const jsonEqualStrict = (a: JsonValue, b: JsonValue): boolean => {
  if (typeof a === 'string' || typeof b === 'string') return a === b;
  return strictEqualityKey(a) === strictEqualityKey(b);
};

export const jsonContains = (list: readonly JsonValue[], value: JsonValue): boolean =>
  list.some(item => jsonEqual(item, value));

/** Whether any two items are `jsonEqualStrict`. */
export const hasStrictDuplicates = (list: readonly JsonValue[]): boolean =>
  new Set(list.map(strictEqualityKey)).size < list.length;
