/*
 * Checks an author's field texts against the pack's authoring rules and returns one passed, failed
 * or blocked result. The rules are parsed first, then the document, then its shape, and a problem
 * in one of these steps blocks the check. After that the sufficiency check collects codes instead
 * of stopping at the first, so an author sees the problems together. A second pass over the same
 * rules and fields adds a hint to codes for forbidden phrases.
 */
import { messageOf } from '../../../../shared/errors.ts';
import { parseStrictJson } from '../json/parse.ts';
import { pyStrip, pyTypeName } from '../json/python.ts';
import { goJsonQuote } from '../json/quote.ts';
import { isJsonScalar, JsonObject, type JsonValue } from '../json/value.ts';
import { blockedResult, type CheckResult, failedResult, passedResult } from '../results.ts';
import { type AuthoringRules, parseAuthoringRules } from './authoring-rules.ts';
import { contractFinding } from './findings.ts';
import type { ContractSources } from './sources.ts';

const validator = 'issue-authoring';

/** The author's texts, by the names of their fields, against the pack's authoring rules. */
export const checkIssueAuthoring = (sources: ContractSources, document: Uint8Array): CheckResult => {
  const blocked = (code: string, detail?: string) => blockedResult(validator, contractFinding(code, detail));
  let rules: AuthoringRules;
  try {
    // Parsed before the document is touched, so with unusable rules the result is
    // rules_unavailable even if the document is malformed too.
    rules = parseAuthoringRules(sources, sources.authoringRules);
  } catch (error) {
    return blocked('rules_unavailable', messageOf(error));
  }
  let value: JsonValue;
  try {
    value = parseStrictJson(document);
  } catch (error) {
    const message = messageOf(error);
    // The comparison is with the exact message text, so a reworded decoding error would be
    // reported as a JSONDecodeError instead.
    if (message === 'invalid UTF-8') return blocked('unreadable_document:UnicodeDecodeError');
    return blocked('unreadable_document:JSONDecodeError', message);
  }
  // A top level that is no object gives null here, which the next test rejects with the same code
  // as fields that are no object.
  const fields = value instanceof JsonObject ? value.value('fields') : null;
  if (!(value instanceof JsonObject) || !(fields instanceof JsonObject)) {
    return blocked('malformed_document:issue_document_must_carry_issue_type_and_fields');
  }
  // Only the presence of the key is tested. An explicit null passes as a scalar and is then looked
  // up like another type.
  if (!value.has('issue_type')) return blocked('malformed_document:missing_issue_type');
  const type = value.value('issue_type');
  // Lists and objects stop here; the scalars that pass can be compared with === in the lookup of
  // the type's rule.
  if (!isJsonScalar(type)) return blocked(`malformed_document:unhashable type: '${pyTypeName(type)}'`);

  const codes = checkFieldSufficiency(rules, type, fields);
  if (codes.length === 0) return passedResult(validator);
  const findings = codes.map(code => contractFinding(code, forbiddenPatternHint(rules, fields, code)));
  return failedResult(validator, ...findings);
};

/** The codes of everything that is missing, empty of meaning, or said twice. */
export const checkFieldSufficiency = (
  rules: AuthoringRules,
  issueType: JsonValue,
  fields: JsonObject,
): string[] => {
  // The match is strict, so a number or a differently cased text finds no entry. Without an entry
  // there is no list of required fields, and the unknown type is the one code returned.
  const required = rules.issueRequired.find(({ type }) => type === issueType);
  if (!required) return ['unknown_issue_type'];
  /** The text without the space around it; empty for whatever is no text. */
  const textOf = (name: string): string => {
    const value = fields.value(name);
    return typeof value === 'string' ? pyStrip(value) : '';
  };
  const codes: string[] = [];
  for (const name of required.fields) {
    const value = fields.value(name);
    // Null and blank text count as missing, for example "  " strips to "". Values of other kinds,
    // such as a number or an empty list, are not reported by this loop.
    if (value === null || (typeof value === 'string' && textOf(name) === '')) codes.push(`missing:${name}`);
  }
  for (const { field, literals } of rules.forbiddenPatterns) {
    // Gives one code for each pattern entry that matches, however many of its literals occur. The
    // code names the field but not the phrase, which is why forbiddenPatternHint searches again.
    if (firstLiteral(literals, fields.value(field)) !== undefined) {
      codes.push(`sufficiency_forbidden_pattern:${field}`);
    }
  }
  for (const { field, dependsOn } of rules.crossFieldDuplicates) {
    const text = textOf(field);
    // Two empty fields would otherwise be equal and count as duplicates, on top of being reported
    // as missing where they are required.
    if (text === '') continue;
    for (const name of dependsOn) {
      // Both sides are stripped, so "same text " and "same text" are duplicates. A field that
      // equals two of its dependsOn fields yields two codes.
      if (textOf(name) === text) codes.push(`cross_field_duplicate:${field}:${name}`);
    }
  }
  if (issueType === 'research') codes.push(...checkResearch(rules.research, fields));
  return codes;
};

const checkResearch = (research: AuthoringRules['research'], fields: JsonObject): string[] => {
  // Tells whether a field holds real text that fails the given test. Absent, blank and non-text
  // values are not wrong here, since the required fields are judged elsewhere. Stripping serves
  // only the blank test: the predicate gets the text as written, so " /a" does not start with a
  // slash.
  const breaks = (name: string, isWrong: (text: string) => boolean): boolean => {
    const value = fields.value(name);
    return typeof value === 'string' && pyStrip(value) !== '' && isWrong(value);
  };
  const codes: string[] = [];
  if (breaks('artifact_repository', text => text !== research.symbolicRepository)) {
    codes.push('research_artifact_repository_unresolved');
  }
  if (breaks('exact_relative_path_filename', text => text.startsWith('/') || text.endsWith('/'))) {
    codes.push('research_exact_relative_path_filename_invalid');
  }
  if (breaks('artifact_role', text => !research.artifactRoles.includes(text))) {
    codes.push('research_artifact_role_invalid');
  }
  return codes;
};

/**
 * A plain, case-sensitive substring search. The order of the list decides which literal is named
 * when several occur.
 */
const firstLiteral = (literals: readonly string[], value: JsonValue): string | undefined =>
  typeof value === 'string' ? literals.find(literal => value.includes(literal)) : undefined;

/** For the code of a forbidden phrase: which one it was. For any other code nothing. */
export const forbiddenPatternHint = (rules: AuthoringRules, fields: JsonObject, code: string): string => {
  // The s flag lets the dot match line breaks, so a field name that contains one is still captured
  // whole.
  const [, field] = /^sufficiency_forbidden_pattern:(.*)$/s.exec(code) ?? [];
  if (field === undefined) return '';
  for (const pattern of rules.forbiddenPatterns) {
    const literal = pattern.field === field ? firstLiteral(pattern.literals, fields.value(field)) : undefined;
    // Passes over patterns for other fields and those that do not match, so a later pattern for
    // the same field can still supply the phrase.
    if (literal === undefined) continue;
    return `${goJsonQuote(literal)} 포함 — 이 필드에는 이 문구를 쓰지 않는다(빼거나 더 구체적인 말로 바꾼다)`;
  }
  return '';
};
