/*
 * Judges a parsed contract by the pack's taxonomy and by rules that depend on its declared
 * version. The taxonomy is loaded first, then required keys and versions are checked, and the rule
 * groups run on one shared judged object. Rules signal failure by throwing, so a result names the
 * first broken rule. The entry point turns a broken rule into a failed result and a lack in the
 * pack into a blocked one.
 */
import { messageOf } from '../../../../shared/errors.ts';
import { compareCodePoints } from '../../../../shared/text/code-points.ts';
import { jsonEqual } from '../json/equality.ts';
import { JsonObject, type JsonValue } from '../json/value.ts';
import { blockedResult, type CheckResult, failedResult, passedResult } from '../results.ts';
import { contractFinding } from './findings.ts';
import { checkClassification } from './rules/classification.ts';
import { checkMetadata } from './rules/metadata.ts';
import { checkPlanning } from './rules/planning.ts';
import { checkRelationsAndDecisions } from './rules/relations.ts';
import { ContractPackError, ContractRuleError, rule } from './rules/rule.ts';
import { type ContractSources, readPackJsonObject } from './sources.ts';
import { IssueTaxonomy } from './taxonomy.ts';

const validator = 'issue-contract';

const alwaysRequired = [
  'schema_version',
  'issue_id',
  'title',
  'classification',
  'planning',
  'scope',
  'acceptance_criteria',
  'workflow',
  'evidence',
  'governance',
];

/** The versions in their order, with the keys that each has added. */
const addedKeys = new Map([
  ['1.0.0', []],
  ['1.1.0', ['template_profile', 'relations']],
  ['1.2.0', ['contract_metadata']],
  ['1.3.0', []],
]);
/**
 * A Map keeps insertion order, so a position in this array is the age of a version. A new version
 * belongs at the end of addedKeys.
 */
const versions = [...addedKeys.keys()];

const requireKeys = (contract: JsonObject, keys: readonly string[]): void => {
  // Collects the absent keys and sorts them, so one code names them all in a stable order: without
  // title and scope it is missing_required:scope,title.
  const absent = keys.filter(key => !contract.has(key)).sort(compareCodePoints);
  rule(absent.length === 0, `missing_required:${absent.join()}`);
};

/** Ends at the first broken rule, by throwing it. */
const checkRules = (contract: JsonObject, taxonomy: IssueTaxonomy, sessionAgent: string | null): void => {
  requireKeys(contract, alwaysRequired);
  // Yields the known text itself or undefined, so a schema_version that is no string is
  // unsupported as well.
  const version = versions.find(known => known === contract.value('schema_version'));
  rule(version !== undefined, 'unsupported_schema_version');
  // Compares positions, not texts; a text comparison would put 1.10.0 before 1.2.0.
  const isAtLeast = (other: string) => versions.indexOf(version) >= versions.indexOf(other);
  // The additions accumulate: 1.2.0 needs template_profile and relations from 1.1.0 as well as its
  // own contract_metadata.
  for (const [since, keys] of addedKeys) if (isAtLeast(since)) requireKeys(contract, keys);

  const taxonomyVersion = contract.value('taxonomy_version');
  // A null taxonomy_version claims nothing and passes; another value has to equal the taxonomy's
  // version.
  const sameTaxonomy = taxonomyVersion === null || jsonEqual(taxonomyVersion, taxonomy.version());
  rule(sameTaxonomy, 'taxonomy_version_mismatch');
  const types = taxonomy.activeIssueTypes();
  // A string in place of the types is an error code, passed on as a broken rule.
  if (typeof types === 'string') throw new ContractRuleError(types);

  const judged = { contract, version, taxonomy, types, sessionAgent };
  // The order matters: the relation rules cast classification, governance and the criteria without
  // testing them, relying on these two calls to have rejected wrong shapes.
  checkClassification(judged);
  checkPlanning(judged);
  if (isAtLeast('1.1.0')) checkRelationsAndDecisions(judged);
  if (isAtLeast('1.2.0')) checkMetadata(judged);
};

/** The contract against the pack's taxonomy and the rules of meaning that no schema can express. */
export const checkIssueContract = (
  sources: ContractSources,
  value: JsonValue,
  sessionAgent: string | null,
): CheckResult => {
  let taxonomy: IssueTaxonomy;
  try {
    taxonomy = new IssueTaxonomy(readPackJsonObject(sources, sources.taxonomy));
  } catch (error) {
    // Blocked rather than failed, because without a taxonomy nothing can be said about the
    // contract.
    return blockedResult(validator, contractFinding('taxonomy_unavailable', messageOf(error)));
  }
  if (!(value instanceof JsonObject)) {
    return failedResult(validator, contractFinding('contract_must_be_object'));
  }
  try {
    checkRules(value, taxonomy, sessionAgent);
    return passedResult(validator);
  } catch (error) {
    if (error instanceof ContractRuleError) {
      return failedResult(validator, contractFinding(error.code, error.hint));
    }
    // Errors of other kinds are no verdict on the contract or the pack, so they go on to the
    // caller.
    if (!(error instanceof ContractPackError)) throw error;
    return blockedResult(validator, contractFinding(error.code, error.detail));
  }
};
