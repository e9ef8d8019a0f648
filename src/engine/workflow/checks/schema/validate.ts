/*
 * Walks a compiled schema and a JSON value side by side and collects each violation with its path.
 * validateNode goes through the keywords of a node and hands each to its entry in the checks
 * table; entries for nested schemas call validateNode again with a longer path or the same one.
 * One FoundViolations is shared by the whole walk, and once it is full the walk winds down.
 * Keywords that only need to know whether a schema fits use schemaMatches, which collects apart
 * from the rest.
 */
import { codePointLength, compareCodePoints } from '../../../../shared/text/code-points.ts';
import { equalityKey, hasStrictDuplicates, jsonEqual, jsonEqualStrict } from '../json/equality.ts';
import { pyRepr, pyStrRepr } from '../json/python.ts';
import { JsonNumber, JsonObject, type JsonValue } from '../json/value.ts';
import { type FindingPath, FoundViolations } from './findings.ts';
import type { AssertionKeyword, Assertions, SchemaNode, TypeName } from './node.ts';
import { compareJsonNumbers } from './numbers.ts';

/**
 * What a check gets besides its keyword's compiled value; made anew for each keyword, though found
 * is the same object throughout the walk.
 */
type Checked = {
  value: JsonValue;
  path: FindingPath;
  /** The schema that holds the keyword, for keywords that look at their neighbours. */
  node: Exclude<SchemaNode, boolean>;
  found: FoundViolations;
  /** A violation at this very value. */
  report: (message: () => string) => void;
};

/**
 * Goes by value and not by spelling: 1.0 and 1e2 are integers, 1.5 is not, nor is 1e400, which
 * reads as infinity.
 */
const isInteger = (number: JsonNumber) => number.isInt() || Number.isInteger(number.float());

const typeMatches = (value: JsonValue, name: TypeName): boolean => {
  if (name === 'null') return value === null;
  if (name === 'array') return Array.isArray(value);
  if (name === 'object') return value instanceof JsonObject;
  if (name === 'number') return value instanceof JsonNumber;
  if (name === 'integer') return value instanceof JsonNumber && isInteger(value);
  // The names that are left are JavaScript's own.
  return typeof value === name;
};

/** Keeps true and 1 apart, and false and 0, but only as the value itself: inside lists they are equal. */
const enumContains = (list: readonly JsonValue[], value: JsonValue): boolean => {
  const key = equalityKey(value);
  const boolean = typeof value === 'boolean';
  // For the enum [1, 2] and the value true, jsonEqual alone would accept the 1. The key of true is
  // '1', so the kinds are compared too, and a number is no boolean. For [true] against [[1]] the
  // key is neither, and equality suffices.
  const kindMatters = key === '0' || key === '1';
  return list.some(
    item => jsonEqual(item, value) && (!kindMatters || (typeof item === 'boolean') === boolean),
  );
};

const schemaMatches = (node: SchemaNode, value: JsonValue): boolean => {
  // A collector of its own keeps the failures of a mere trial out of the caller's findings, and
  // room for one ends the trial at the first violation.
  const found = new FoundViolations(1);
  validateNode(node, value, [], found);
  return !found.any;
};

/**
 * The keys must be present in the object; both callers see to that beforehand.
 */
const checkMembers = (
  object: JsonObject,
  keys: Iterable<string>,
  node: SchemaNode,
  { path, found }: Checked,
) => {
  for (const key of keys) {
    if (found.full) return;
    validateNode(node, object.value(key), [...path, key], found);
  }
};

/**
 * The mapped type demands an entry for every keyword, so a new one in Assertions does not compile
 * until it is handled here. A check that concerns one kind of value passes all others in silence:
 * required has nothing to say about an array.
 */
const checks: { [K in AssertionKeyword]: (expected: Assertions[K], checked: Checked) => void } = {
  type: (types, { value, report }) => {
    if (types.some(name => typeMatches(value, name))) return;
    report(() => `${pyRepr(value)}의 형식이 ${types.join('|')}가 아니다`);
  },
  enum: (allowed, { value, report }) => {
    if (!enumContains(allowed, value)) report(() => `${pyRepr(value)}는 허용 값 ${pyRepr(allowed)}가 아니다`);
  },
  const: (expected, { value, report }) => {
    if (!jsonEqualStrict(expected, value)) {
      report(() => `${pyRepr(expected)}여야 한다 (값 ${pyRepr(value)})`);
    }
  },
  required: (names, { value, report }) => {
    if (!(value instanceof JsonObject)) return;
    for (const name of names) {
      if (!value.has(name)) report(() => `필수 속성 ${pyStrRepr(name)}가 없다`);
    }
  },
  properties: (properties, checked) => {
    const { value } = checked;
    if (!(value instanceof JsonObject)) return;
    for (const [name, node] of properties) {
      if (value.has(name)) checkMembers(value, [name], node, checked);
    }
  },
  additionalProperties: (additional, checked) => {
    const { value, node, report } = checked;
    if (!(value instanceof JsonObject)) return;
    // Only the properties keyword of the same node counts; names declared inside an allOf branch,
    // for instance, are still extra here.
    const declared = node.get('properties') as Assertions['properties'] | undefined;
    const extra = value.keys.filter(key => !declared?.has(key));
    if (extra.length === 0) return;
    if (additional !== false) return checkMembers(value, extra, additional, checked);
    // One finding names all the extra members, sorted by code point. Sorting in place is harmless,
    // since filter has made a new array.
    report(() => `허용하지 않는 속성: ${extra.sort(compareCodePoints).map(pyStrRepr).join(', ')}`);
  },
  items: (node, { value, path, found }) => {
    if (!Array.isArray(value)) return;
    for (let index = 0; index < value.length && !found.full; index++) {
      validateNode(node, value[index]!, [...path, index], found);
    }
  },
  minItems: (least, { value, report }) => {
    if (!Array.isArray(value) || value.length >= least) return;
    report(() => `항목이 ${least}개 이상이어야 한다 (${value.length}개)`);
  },
  maxItems: (most, { value, report }) => {
    if (!Array.isArray(value) || value.length <= most) return;
    report(() => `항목이 ${most}개 이하여야 한다 (${value.length}개)`);
  },
  // Strict equality tells true from 1 at any depth that enum would not: [1, true] passes, while
  // [1, 1.0] is a repetition.
  uniqueItems: (unique, { value, report }) => {
    if (!unique || !Array.isArray(value) || !hasStrictDuplicates(value)) return;
    report(() => `${pyRepr(value)}에 같은 항목이 있다`);
  },
  // Counts code points, not UTF-16 units: a single emoji has the length 2 in JavaScript but counts
  // as 1 here, too short for a minLength of 2.
  minLength: (least, { value, report }) => {
    if (typeof value !== 'string' || codePointLength(value) >= least) return;
    report(() => `${pyRepr(value)}는 ${least}자 이상이어야 한다`);
  },
  maxLength: (most, { value, report }) => {
    if (typeof value !== 'string' || codePointLength(value) <= most) return;
    report(() => `${pyRepr(value)}는 ${most}자 이하여야 한다`);
  },
  // The expression may match anywhere in the text; only anchors in the pattern itself tie it to
  // the ends.
  pattern: ({ source, expression }, { value, report }) => {
    if (typeof value !== 'string' || expression.test(value)) return;
    report(() => `${pyRepr(value)}가 ${pyStrRepr(source)}에 맞지 않는다`);
  },
  minimum: (least, { value, report }) => {
    if (!(value instanceof JsonNumber) || compareJsonNumbers(value, least) >= 0) return;
    report(() => `${pyRepr(value)}는 ${pyRepr(least)} 이상이어야 한다`);
  },
  maximum: (most, { value, report }) => {
    if (!(value instanceof JsonNumber) || compareJsonNumbers(value, most) <= 0) return;
    report(() => `${pyRepr(value)}는 ${pyRepr(most)} 이하여야 한다`);
  },
  // Passes on the caller's collector, so violations show up under the keywords of the branches.
  // anyOf, oneOf and not give a single finding of their own instead.
  allOf: (nodes, { value, path, found }) => {
    for (const node of nodes) validateNode(node, value, path, found);
  },
  anyOf: (nodes, { value, report }) => {
    if (nodes.some(node => schemaMatches(node, value))) return;
    report(() => 'anyOf의 어느 스키마에도 맞지 않는다');
  },
  oneOf: (nodes, { value, report }) => {
    // All branches are tried, because the message needs the count: [true, {}] both take 1, which
    // gives 2.
    const matching = nodes.filter(node => schemaMatches(node, value)).length;
    if (matching === 0) report(() => 'oneOf의 어느 스키마에도 맞지 않는다');
    if (matching > 1) report(() => `oneOf의 스키마 ${matching}개에 맞는다 (하나여야 한다)`);
  },
  not: (node, { value, report }) => {
    if (schemaMatches(node, value)) report(() => 'not 스키마에 맞으면 안 된다');
  },
  // Violations of the condition are never reported; it only picks the branch. A branch that is not
  // written accepts everything.
  if: (condition, { value, path, node, found }) => {
    const branch = node.get(schemaMatches(condition, value) ? 'then' : 'else') as SchemaNode | undefined;
    if (branch !== undefined) validateNode(branch, value, path, found);
  },
  // These two are judged by "if".
  // biome-ignore lint/suspicious/noThenProperty: this is the keyword's name, and the table is never awaited.
  then: () => {},
  else: () => {},
};

/**
 * Ties the keyword to the type of its value for the table lookup. The loop over a node cannot
 * prove that pairing, since the map's type does not link key and value, hence its cast to never.
 */
const check = <K extends AssertionKeyword>(keyword: K, expected: Assertions[K], checked: Checked) =>
  checks[keyword](expected, checked);

export const validateNode = (
  node: SchemaNode,
  value: JsonValue,
  path: FindingPath,
  found: FoundViolations,
): void => {
  // The test for a full collector also stops allOf, whose loop has none.
  if (node === true || found.full) return;
  if (node === false) {
    found.add(path, 'false', () => 'false 스키마는 어떤 값도 받지 않는다');
    return;
  }
  for (const [keyword, expected] of node) {
    if (found.full) return;
    // The message is passed as a function, so quoting a large value costs nothing unless the
    // collector asks for the text.
    const report = (message: () => string) => found.add(path, keyword, message);
    check(keyword, expected as never, { value, path, node, found, report });
  }
};
