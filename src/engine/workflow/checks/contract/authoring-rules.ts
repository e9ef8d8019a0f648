/*
 * Turns the pack's JSON file of authoring rules into a checked `AuthoringRules` value, or throws.
 * The top-level object and each nested object pass through the same step, which folds the letter
 * case of the keys and refuses unknown names. Only then is the format compared, and the three
 * lists and the research object are read. Wrongly typed single texts become empty strings on the
 * way, so the completeness check has to come last, on the assembled value.
 */
import { pyText } from '../json/python.ts';
import { goJsonQuote } from '../json/quote.ts';
import { JsonObject, type JsonValue } from '../json/value.ts';
import { type ContractSources, readPackJsonObject } from './sources.ts';

/** What the author's free texts have to hold. */
export type AuthoringRules = {
  /**
   * Never empty, and no type stands in it twice; `checkComplete` holds to both.
   */
  issueRequired: { type: string; fields: string[] }[];
  /**
   * May be empty, as may `crossFieldDuplicates`: the completeness check looks at neither.
   */
  forbiddenPatterns: { field: string; literals: string[] }[];
  crossFieldDuplicates: { field: string; dependsOn: string[] }[];
  research: { symbolicRepository: string; artifactRoles: string[] };
};

const format = 'oru-issue-authoring-rules/1';

/**
 * Spelled in lower case because keys are lowered before the comparison. `description` and `source`
 * are listed so that they are accepted; their values are not read here.
 */
const topLevelNames = [
  'format',
  'description',
  'source',
  'issue_required',
  'forbidden_patterns',
  'cross_field_duplicates',
  'research',
];

/**
 * A number, null or object becomes '', so `checkComplete` refuses it as an issue type or symbolic
 * repository just like an empty text.
 */
const textOf = (value: JsonValue): string => (typeof value === 'string' ? value : '');

/**
 * Null counts as an empty list, but one wrong item spoils the whole: `["a", 1]` throws.
 */
const textsOf = (value: JsonValue, name: string): string[] => {
  const list = value ?? [];
  if (Array.isArray(list) && list.every(item => typeof item === 'string')) return list;
  throw new Error(`${name}: not a list of strings`);
};

/** Reads the pack's authoring rules; fails with a sentence that says what is wrong with the file. */
export const parseAuthoringRules = (sources: ContractSources, path: string): AuthoringRules => {
  /** The object under the names as they should be written: letter case does not count, the later key wins. */
  const named = (object: JsonObject, names: readonly string[], where = ''): JsonObject => {
    const members = new JsonObject();
    for (const key of object.keys) {
      // Only the key is lowered, so a name with a capital letter in `names` could never match.
      const name = names.find(known => known === key.toLowerCase());
      if (!name)
        throw new Error(`${path}: json: unknown field ${goJsonQuote(key)}${where && ` in ${where}`}`);
      members.set(name, object.value(key));
    }
    return members;
  };

  const top = named(readPackJsonObject(sources, path), topLevelNames);
  if (top.value('format') !== format) {
    const found = top.has('format') ? pyText(top.value('format')) : '';
    throw new Error(`${path}: format ${found}, want ${format}`);
  }

  /** A list of entries that each have one text and one list of texts. */
  const entries = (list: string, textName: string, listName: string): [text: string, texts: string[]][] => {
    // A null list is read as empty. For `issue_required` that still ends in "incomplete rules"
    // later on.
    const value = top.value(list) ?? [];
    const isObject = (entry: JsonValue): entry is JsonObject => entry instanceof JsonObject;
    if (!Array.isArray(value) || !value.every(isObject)) {
      throw new Error(`${path}: ${list}: not a list of objects`);
    }
    return value.map(entry => {
      const members = named(entry, [textName, listName], list);
      return [textOf(members.value(textName)), textsOf(members.value(listName), `${list}.${listName}`)];
    });
  };

  const rules: AuthoringRules = {
    issueRequired: entries('issue_required', 'type', 'fields').map(([type, fields]) => ({ type, fields })),
    forbiddenPatterns: entries('forbidden_patterns', 'field', 'literals').map(([field, literals]) => ({
      field,
      literals,
    })),
    crossFieldDuplicates: entries('cross_field_duplicates', 'field', 'depends_on').map(
      ([field, dependsOn]) => ({ field, dependsOn }),
    ),
    research: { symbolicRepository: '', artifactRoles: [] },
  };
  const research = top.value('research');
  // Null keeps the empty defaults from above and so fails as "incomplete rules", while a value
  // such as 1 fails here as "not an object".
  if (research !== null) {
    if (!(research instanceof JsonObject)) throw new Error(`${path}: research: not an object`);
    const members = named(research, ['symbolic_repository', 'artifact_roles'], 'research');
    rules.research.symbolicRepository = textOf(members.value('symbolic_repository'));
    rules.research.artifactRoles = textsOf(members.value('artifact_roles'), 'research.artifact_roles');
  }
  checkComplete(rules, path);
  return rules;
};

const checkComplete = ({ issueRequired, research }: AuthoringRules, path: string): void => {
  const { symbolicRepository, artifactRoles } = research;
  if (issueRequired.length === 0 || symbolicRepository === '' || artifactRoles.length === 0) {
    throw new Error(`${path}: incomplete rules`);
  }
  const types = new Set<string>();
  for (const { type, fields } of issueRequired) {
    // Types are compared exactly: a second "a" is refused, but "A" beside "a" counts as another
    // type.
    if (type === '' || fields.length === 0 || types.has(type)) {
      throw new Error(`${path}: issue_required entry ${goJsonQuote(type)} is empty or repeated`);
    }
    types.add(type);
  }
};
