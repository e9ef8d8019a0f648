/*
 * Checks a contract's classification against the taxonomy and then its title against the
 * classification. The taxonomy's own lists are tested first, since the later lookups need them.
 * Type, primary component, component list, quality attributes and rule id follow, each throwing at
 * the first breach. The title comes last because it is compared with a type and a primary
 * component that must already be valid.
 */
import { compareCodePoints } from '../../../../../shared/text/code-points.ts';
import { equalityKey, jsonEqual } from '../../json/equality.ts';
import { pyText } from '../../json/python.ts';
import { goJsonQuote } from '../../json/quote.ts';
import { JsonObject, type JsonValue } from '../../json/value.ts';
import type { IssueTaxonomy } from '../taxonomy.ts';
import { allowedHint, ContractRuleError, isFilledList, type JudgedContract, rule } from './rule.ts';

/**
 * Turns the error code that the taxonomy returns in place of a set into a thrown rule error, so
 * callers can count on a set.
 */
const idsOf = (taxonomy: IssueTaxonomy, list: string): ReadonlySet<string> => {
  const ids = taxonomy.ids(list);
  if (typeof ids === 'string') throw new ContractRuleError(ids);
  return ids;
};

/** The distinct entries that are no ids: first the texts, then everything else. */
const unlisted = (entries: readonly JsonValue[], ids: ReadonlySet<string>): string[] => {
  const texts = new Set<string>();
  const others = new Map<string, string>();
  for (const entry of entries) {
    if (typeof entry !== 'string') {
      // Values that are no strings can never be ids. They are kept once per equality key, because
      // two equal objects would be distinct entries in a Set.
      const key = equalityKey(entry);
      if (!others.has(key)) others.set(key, pyText(entry));
    } else if (!ids.has(entry)) texts.add(entry);
  }
  return [...[...texts].sort(compareCodePoints), ...[...others.values()].sort(compareCodePoints)];
};

const checkListed = (entries: readonly JsonValue[], ids: ReadonlySet<string>, code: string): void => {
  // All unknown entries go into one code: with ids a and b, the entries z, a, c, z give the code
  // followed by :c,z.
  const unknown = unlisted(entries, ids);
  if (unknown.length > 0) throw new ContractRuleError(`${code}:${unknown.join()}`, allowedHint(ids));
};

export const checkClassification = ({ contract, taxonomy, types }: JudgedContract): void => {
  rule((taxonomy.values('components') ?? []).length > 0, 'invalid_taxonomy:components');
  // Unlike components, this list may be empty; only its absence breaks the rule.
  rule(taxonomy.values('quality_attributes') !== null, 'invalid_taxonomy:quality_attributes');
  const componentIds = idsOf(taxonomy, 'components');
  const attributeIds = idsOf(taxonomy, 'quality_attributes');

  const classification = contract.value('classification');
  rule(classification instanceof JsonObject, 'invalid_classification');
  const type = classification.value('type');
  const activeType = typeof type === 'string' ? types.byId.get(type) : undefined;
  // The hint lists the active ids in sorted order, so the message does not depend on the order in
  // the taxonomy.
  if (!activeType) {
    throw new ContractRuleError(`unknown_type:${pyText(type)}`, allowedHint([...types.byId.keys()].sort()));
  }

  const primary = classification.value('primary_component');
  // Wrapped in a list to share the check below. Once it passes, primary is known to be a string
  // from the taxonomy.
  checkListed([primary], componentIds, 'unknown_component');
  const components = classification.value('components');
  rule(isFilledList(components), 'components_required');
  // Compares the number of distinct equality keys with the length: a, b, a has 2 keys for 3
  // entries and is rejected.
  rule(new Set(components.map(equalityKey)).size === components.length, 'duplicate_component');
  checkListed(components, componentIds, 'unknown_component');
  // The list is known to be non-empty here, which is what makes the index 0 assertion hold.
  rule(jsonEqual(components[0]!, primary), 'primary_component_must_be_first');

  const attributes = classification.get('quality_attributes');
  // An absent key is allowed, but a present one has to be a list; null is rejected.
  if (attributes !== undefined) {
    rule(Array.isArray(attributes), 'invalid_quality_attributes');
    checkListed(attributes, attributeIds, 'unknown_quality_attribute');
  }
  const ruleId = activeType.value('rule_id');
  rule(jsonEqual(classification.value('rule_id'), ruleId), `type_rule_mismatch:${pyText(ruleId)}`);
  checkTitle(contract.value('title'), types.prefixToType, pyText(type), pyText(primary));
};

const checkTitle = (
  title: JsonValue,
  prefixToType: ReadonlyMap<string, string>,
  type: string,
  primary: string,
): void => {
  rule(typeof title === 'string', 'invalid_title');
  // "[Fix] api-core: text" gives the prefix Fix and the component api-core. Upper case in the
  // component, a missing space after the bracket or a line break in the title leaves both
  // undefined.
  const [, prefix, component] = /^\[([^\]]+)\] ([a-z0-9][a-z0-9-]*): [^\n]+$/.exec(title) ?? [];
  rule(prefix !== undefined && component !== undefined, 'invalid_title_format');
  rule(prefixToType.has(prefix), `unknown_title_prefix:${prefix}`);
  // Runs after the test for a known prefix, so an unknown prefix and one that belongs to another
  // type get different codes.
  rule(prefixToType.get(prefix) === type, 'title_type_mismatch');
  const found = `제목 component ${goJsonQuote(component)}, primary_component ${goJsonQuote(primary)}`;
  rule(
    component === primary,
    'title_component_mismatch',
    `${found}: 제목을 "[${prefix}] ${primary}: …"로 쓴다`,
  );
};
