/*
 * Judges an initialization record by fixed rules and, on request, against the project folder it
 * describes. The three functions build on one another: the rule check throws at the first broken
 * rule, the text check parses JSON, runs the rules and then the folder check and turns their
 * failures into a result, and the outermost adds the schema's findings to that result. The record
 * goes to the schema and the rules as the same serialized text.
 */
import { isRecord, type PlainRecord } from '../../../../shared/checks.ts';
import { messageOf } from '../../../../shared/errors.ts';
import { recordIn } from '../../../../shared/loose-json.ts';
import { parseStrictJson } from '../../checks/json/parse.ts';
import type { JsonValue } from '../../checks/json/value.ts';
import { type CheckFinding, type CheckResult, failedResult, passedResult } from '../../checks/results.ts';
import { findingPathText } from '../../checks/schema/findings.ts';
import type { CompiledSchema } from '../../checks/schema/index.ts';
import { initModes } from './record.ts';
import { InitializationRecordError, isPresent } from './record-rules.ts';
import { checkTargetTree, type TreeRules } from './target-tree.ts';

const blocks = ['target', 'template', 'selection', 'copy', 'bootstrap'] as const;
const isOneOf = (value: unknown, ...allowed: unknown[]) => allowed.includes(value);

/** Fails with the first rule that the record breaks. */
export function validateInitializationRecord(record: PlainRecord): void {
  // Throws at once, so the order of the calls below decides which code a record with several
  // faults gets.
  const require = (holds: boolean, code: string) => {
    if (!holds) throw new InitializationRecordError(code);
  };
  require(record.record_type === 'target-project-initialization', 'record_type_invalid');
  require(record.version === '1.0.0', 'version_invalid');
  require(isOneOf(record.mode, ...initModes), 'mode_invalid');
  for (const block of blocks) {
    // A block that isPresent does not count as present passes here; the rules on its fields come
    // afterwards.
    require(isRecord(record[block]) || !isPresent(record[block]), `${block}_object_required`);
  }
  // The names must stand in the order of `blocks`. The cast hides a mix-up from the type checker,
  // so reordering one side alone would test the wrong block.
  const [target, template, selection, copy, bootstrap] = blocks.map(block => recordIn(record, block)) as [
    PlainRecord,
    PlainRecord,
    PlainRecord,
    PlainRecord,
    PlainRecord,
  ];
  require(isPresent(target.repository_identity) &&
    isPresent(target.initial_revision), 'target_identity_invalid');
  require(isPresent(template.template_id) &&
    isPresent(template.revision) &&
    template.qualification_state === 'passed', 'template_binding_invalid');
  require(isOneOf(selection.platform, 'github', 'gitlab') &&
    isOneOf(selection.execution_variant, 'T1', 'T2', 'T3'), 'selection_invalid');
  require(Array.isArray(selection.consumers), 'consumers_invalid');
  // All three answers must be given: false is a valid choice, while a missing flag fails.
  const flags = [selection.runtime, selection.development, selection.tools];
  require(flags.every(flag => typeof flag === 'boolean'), 'selection_boolean_invalid');
  require(isPresent(record.authorization) &&
    isPresent(record.rollback_revision), 'authorization_or_rollback_missing');

  // Compared with false itself, so a record that leaves one of these three out fails as well.
  require(copy.template_git_metadata_copied === false, 'template_git_copy_forbidden');
  require(copy.destructive_delete === false, 'destructive_delete_forbidden');
  require(copy.unexpected_overwrite === false, 'unexpected_overwrite_forbidden');
  // The mode fixes both copy fields. With 'copy-into-existing-target' performed must be true and
  // strategy 'copy-template-tree'; in another mode they must be false and 'already-materialized'.
  // The error code tells which of the two pairs was expected.
  const copies = record.mode === 'copy-into-existing-target';
  require(copy.performed === copies &&
    copy.strategy === (copies ? 'copy-template-tree' : 'already-materialized'), copies
    ? 'copy_mode_semantics_invalid'
    : 'derived_mode_semantics_invalid');
  require(record.operational_qualification === 'not-run', 'operational_qualification_conflation');
  require(record.release === 'not-run' && record.deployment === 'not-run', 'release_deployment_conflation');

  require(isOneOf(bootstrap.execution, 'not-run', 'complete'), 'bootstrap_execution_invalid');
  const complete = bootstrap.execution === 'complete';
  // Both flags must equal `complete`. Execution 'complete' with one flag false gives
  // 'bootstrap_complete_binding_required'; 'not-run' with one flag true gives
  // 'prebootstrap_binding_forbidden'.
  require(bootstrap.project_binding_present === complete &&
    bootstrap.resolved_lock_present === complete, complete
    ? 'bootstrap_complete_binding_required'
    : 'prebootstrap_binding_forbidden');
  // Holds in one direction: a record whose bootstrap has not run may have another state.
  require(!complete || record.state === 'bootstrap-complete', 'bootstrap_complete_state_required');
}

/**
 * Without a folder the record is judged by itself and no file is looked at.
 */
export async function checkInitializationRecordText(
  text: string,
  folder?: string,
  rules?: TreeRules,
): Promise<{ state: 'passed' } | { state: 'validation_failed'; error: string }> {
  const failed = (error: unknown) => ({ state: 'validation_failed', error: messageOf(error) }) as const;
  let record: unknown;
  try {
    record = JSON.parse(text);
  } catch (error) {
    return failed(error);
  }
  if (!isRecord(record)) return failed('record_object_required');
  try {
    validateInitializationRecord(record);
    // Runs after the rules, so the flags it compares with the files on disk are known to be real
    // booleans.
    if (folder !== undefined) await checkTargetTree(record, folder, rules);
    return { state: 'passed' };
  } catch (error) {
    // Other errors say nothing about the record, so they go to the caller instead of becoming a
    // verdict.
    if (error instanceof InitializationRecordError) return failed(error);
    throw error;
  }
}

/** The record by the pack's schema and by the rules, and the project's files with it. */
export async function preBootstrapValidation(
  validator: string,
  schema: CompiledSchema,
  record: unknown,
  folder: string,
  rules?: TreeRules,
): Promise<CheckResult> {
  const text = JSON.stringify(record);
  let value: JsonValue;
  try {
    value = parseStrictJson(text);
  } catch (error) {
    return failedResult(validator, { code: 'record_unreadable', message: messageOf(error) });
  }
  // Schema faults do not end the check; the rules still run and can add one finding after them.
  const findings: CheckFinding[] = schema.validate(value).map(fault => ({
    code: `schema:${fault.keyword}`,
    message: `${findingPathText(fault)}: ${fault.message}`,
  }));
  const checked = await checkInitializationRecordText(text, folder, rules);
  if (checked.state !== 'passed') findings.push({ code: checked.state, message: checked.error });
  return findings.length > 0 ? failedResult(validator, ...findings) : passedResult(validator);
}
