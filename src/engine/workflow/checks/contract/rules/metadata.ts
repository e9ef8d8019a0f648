/*
 * Checks the lineage metadata of a contract revision: its number and predecessor, status, kind,
 * sources, stale bindings and content digest. The steps run in a fixed order and the first breach
 * throws. Each stale binding is validated on its own and then sorted into a category by words in
 * its text, through a function that is exported for other callers too. That function reports an
 * unclear binding in its return value, and the check here turns it into an error.
 */
import { pyStrip } from '../../json/python.ts';
import { JsonObject, type JsonValue } from '../../json/value.ts';
import { allowedHint, isFilledList, isFilledText, type JudgedContract, rule } from './rule.ts';

/**
 * Keys that may not occur in the metadata at all; the check looks at their presence, so a null
 * value is refused too.
 */
const authorityFields = ['owner', 'change_targets', 'f3', 'human_change_authorization'];

const revisionKinds = [
  'baseline',
  'amendment',
  'rebaseline',
  'reopen',
  'split',
  'consolidation',
  'migration',
];
const revisionKindHint =
  `${allowedHint(revisionKinds)} — 새 Issue(r1)는 "baseline", ` +
  '게시된 Issue를 고치거나 완료 정리(workflow.state done)하는 다음 개정은 "amendment"';

/**
 * The dispositions that make something stale. They are listed apart because a binding with one of
 * them must also name a recognisable category.
 */
const activeDispositions = ['stale', 'reauthorize', 'blocked'];
const dispositions = [...activeDispositions, 'preserve', 'revalidate', 'not-applicable'];

const isOneOf = (list: readonly string[], value: JsonValue): boolean =>
  typeof value === 'string' && list.includes(value);

/**
 * Accepts r1 and r12, but not r0, r01 or R1. Without leading zeros each revision has a single
 * spelling, so the comparison with 'r1' is enough to find the first.
 */
const isRevision = (value: JsonValue): boolean => typeof value === 'string' && /^r[1-9][0-9]*$/.test(value);

/** Where this revision comes from and what it makes stale: from 1.2.0 on. */
export const checkMetadata = ({ contract }: JudgedContract): void => {
  const metadata = contract.value('contract_metadata');
  rule(metadata instanceof JsonObject, 'contract_metadata_required');
  rule(!authorityFields.some(field => metadata.has(field)), 'authority_fields_forbidden_in_lineage');

  const revision = metadata.value('semantic_revision');
  const predecessor = metadata.value('predecessor_revision');
  rule(isRevision(revision), 'invalid_semantic_revision');
  rule(isOneOf(['candidate', 'effective'], metadata.value('status')), 'invalid_contract_status');
  rule(predecessor === null || isRevision(predecessor), 'invalid_predecessor_revision');
  // Ties number and predecessor together: r1 with a null predecessor passes, r2 with null fails,
  // and so does r1 with a predecessor.
  if (revision === 'r1') rule(predecessor === null, 'r1_requires_null_predecessor');
  else rule(predecessor !== null, 'later_revision_requires_predecessor');
  rule(isOneOf(revisionKinds, metadata.value('revision_kind')), 'invalid_revision_kind', revisionKindHint);
  const provenance = metadata.value('source_provenance');
  rule(isFilledList(provenance) && provenance.every(isFilledText), 'invalid_source_provenance');

  // An absent key means no stale bindings. A key that is present must hold a list, so an explicit
  // null fails.
  const staleBindings = metadata.has('stale_bindings') ? metadata.value('stale_bindings') : [];
  rule(Array.isArray(staleBindings), 'invalid_stale_bindings');
  staleBindings.forEach(checkStaleBinding);

  // Has to be the literal false; leaving the key out or writing null is not enough.
  rule(
    metadata.value('execution_authority_inherited') === false,
    'execution_authority_inherited_must_be_false',
  );
  const content = metadata.value('content_binding');
  // Takes the prefix sha256: and exactly 64 lower-case hex digits; upper-case digits are refused.
  // Null is also allowed, as a contract without a binding.
  const isDigest = typeof content === 'string' && /^sha256:[0-9a-f]{64}$/.test(content);
  rule(content === null || isDigest, 'invalid_content_binding');
};

const checkStaleBinding = (entry: JsonValue): void => {
  rule(entry instanceof JsonObject, 'invalid_stale_binding_entry');
  const binding = entry.value('binding');
  const disposition = entry.value('disposition');
  rule(isFilledText(binding), 'invalid_stale_binding_name');
  rule(isOneOf(dispositions, disposition), 'invalid_stale_binding_disposition');
  rule(isFilledText(entry.value('basis')), 'invalid_stale_binding_basis');
  // Comes after the checks of text and disposition, because the category is derived from both.
  rule(staleBindingCategory(disposition, binding).ok, 'unknown_stale_binding_category');
};

/**
 * The empty text stands for no category: either the binding is not active or no known word was
 * found.
 */
export type StaleCategory = '' | 'contract' | 'authorization' | 'evidence';

/**
 * Tried from top to bottom, and the first word found decides. "F3 contract" is therefore contract,
 * not authorization, and reordering the rows would change results.
 */
const categoryWords: readonly (readonly [word: string, category: StaleCategory])[] = [
  ['contract', 'contract'],
  ['f3', 'authorization'],
  ['authorization', 'authorization'],
  ['evidence', 'evidence'],
  ['verification', 'evidence'],
];

/** What a binding makes stale, told by a word in its text. Not ok: it makes something stale, but not said what. */
export const staleBindingCategory = (
  disposition: JsonValue,
  binding: string,
): { category: StaleCategory; active: boolean; ok: boolean } => {
  // Preserve, revalidate and not-applicable need no category, so the text is not examined and ok
  // is true.
  if (!isOneOf(activeDispositions, disposition)) return { category: '', active: false, ok: true };
  const text = pyStrip(binding).toLowerCase();
  // "Verification run" is lower-cased, contains verification and becomes evidence. "Old notes"
  // contains none of the words, so the category stays empty and ok is false.
  const category = categoryWords.find(([word]) => text.includes(word))?.[1] ?? '';
  return { category, active: true, ok: category !== '' };
};
