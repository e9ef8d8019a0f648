/*
 * Validates a contract against the JSON Schema that the pack keeps for its declared version. The
 * version selects a path, the file is read, parsed and compiled, and the compiled schema then
 * judges the value. A version that is missing or unknown fails the contract, while a schema that
 * cannot be read or used blocks the check. Schema violations are reported together, unlike the
 * other early returns, which carry a single finding.
 */
import { messageOf } from '../../../../shared/errors.ts';
import { parseStrictJson } from '../json/parse.ts';
import { pyText } from '../json/python.ts';
import { JsonObject, type JsonValue } from '../json/value.ts';
import { blockedResult, type CheckResult, failedResult, passedResult } from '../results.ts';
import { UnsupportedSchemaKeywordError } from '../schema/errors.ts';
import { findingPathText } from '../schema/findings.ts';
import { type CompiledSchema, compileSchema } from '../schema/index.ts';
import { contractFinding, moreSchemaFindings } from './findings.ts';
import type { ContractSources } from './sources.ts';

const validator = 'issue-schema';

/** The contract against the pack's JSON Schema of the version that it declares. */
export const checkIssueSchema = (sources: ContractSources, value: JsonValue): CheckResult => {
  // A contract that is no object and one with a null version end in the same finding, as neither
  // tells which schema to use.
  const version = value instanceof JsonObject ? value.value('schema_version') : null;
  if (version === null) return failedResult(validator, contractFinding('missing_declared_schema_version'));
  // The map of the sources decides which versions are known, not the list in the issue-contract
  // check. With the paths in contractPackPaths, 1.1.0 is unknown here although that check has
  // rules for it.
  const path = typeof version === 'string' ? sources.schemas.get(version) : undefined;
  if (path === undefined) {
    return failedResult(validator, contractFinding(`unknown_declared_schema_version:${pyText(version)}`));
  }
  const bytes = sources.read(path);
  // The contract did name a known version, so an unreadable file blocks the check instead of
  // failing the contract.
  if (!bytes) return blockedResult(validator, contractFinding('missing_schema_file', path));
  let schema: JsonValue;
  try {
    schema = parseStrictJson(bytes);
  } catch (error) {
    return blockedResult(validator, contractFinding('malformed_schema', `${path}: ${messageOf(error)}`));
  }
  let compiled: CompiledSchema;
  try {
    compiled = compileSchema(schema);
  } catch (error) {
    // An unsupported keyword gets its own code, with the keyword in it and the place in the
    // detail. Other compile errors share invalid_schema.
    if (!(error instanceof UnsupportedSchemaKeywordError)) {
      return blockedResult(validator, contractFinding('invalid_schema', `${path}: ${messageOf(error)}`));
    }
    const code = `unsupported_schema_keyword:${error.keyword}`;
    return blockedResult(validator, contractFinding(code, `${path} ${error.path} ${error.detail}`));
  }
  return judge(compiled, value);
};

const judge = (schema: CompiledSchema, value: JsonValue): CheckResult => {
  // The violated keyword becomes part of the code, so a missing property under the keyword
  // required appears as schema:required.
  const findings = schema.validate(value).map(finding => ({
    code: `schema:${finding.keyword}`,
    path: findingPathText(finding),
    message: finding.message,
  }));
  if (findings.length === 0) return passedResult(validator);
  return failedResult(validator, ...findings, ...moreSchemaFindings(findings));
};
