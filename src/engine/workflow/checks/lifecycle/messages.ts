/*
 * Turns violation codes into the Korean texts that users read. A violation is split at its first
 * colon into a code and a detail; the code picks the text and the detail is put after it. An
 * unsupported transition takes a path of its own, which looks up the moves allowed from the old
 * state and so keeps its advice in step with the transition table.
 */
import { allowedNextStates } from './states.ts';

/** What users read for each code. Codes that only a fault of the caller can cause have no row. */
export const lifecycleMessages: ReadonlyMap<string, string> = new Map([
  ['exactly_one_agent_owner_required', 'Issue의 agent:: owner 라벨이 정확히 하나여야 한다'],
  ['issue_contract_owner_mismatch', 'Issue의 owner 라벨이 계약 owner와 다르다'],
  [
    'current_contract_not_effective',
    '계약 contract_metadata.status가 effective가 아니다(또는 contract가 stale) — 게시된 Issue를 고칠 때는 새 revision 계약(semantic_revision을 올리고 predecessor_revision=현재 revision)의 status를 "effective"로 쓰고, stale_bindings에 contract가 있으면 뺀다',
  ],
  ['missing_current_workflow_state', '계약에 workflow.state가 없다'],
  ['missing_effective_contract_revision', '계약에 semantic_revision이 없다'],
  ['unknown_stale_binding_category', 'stale_bindings의 binding을 분류할 수 없다'],
  ['unknown_state', '알 수 없는 workflow 상태'],
  ['reopen_required', '끝난 상태에서는 reopen이 필요하다'],
  ['unsupported_transition', '규칙에 없는 상태 전이'],
  [
    'stale_contract',
    '계약 revision이 GitLab의 현재 계약과 이어지지 않는다(같은 revision이거나 predecessor_revision이 현재 revision이어야 한다)',
  ],
  ['stale_evidence', 'evidence가 stale이다'],
  ['stale_change_authorization', '변경 승인이 stale이다'],
  ['invalid_block_source', '그 상태에서는 blocked로 갈 수 없다'],
  ['missing_or_invalid_recorded_prior_state', 'block 전 상태 기록이 없거나 잘못됐다'],
  ['missing_timestamp', 'Issue 시각(updated_at)이 없다'],
  ['invalid_timestamp', 'Issue 시각(updated_at)을 읽을 수 없다'],
  [
    'create_requires_initial_draft_state',
    '새 Issue의 workflow.state는 draft여야 한다 — 계약 workflow.state를 "draft"로 둔다',
  ],
  [
    'same_revision_content_mutation_requires_semantic_revision_bump',
    '같은 semantic_revision으로는 workflow.state·blocked_reason 밖을 바꿀 수 없다(revision을 올리고 predecessor_revision을 현재 revision으로)',
  ],
  ['post_write_candidate_digest_mismatch', '다시 읽은 계약 digest가 쓴 계약과 다르다'],
  ['post_write_contract_semantic_identity_mismatch', '다시 읽은 계약이 쓴 계약과 다르다'],
  ['missing_issue_contract_marker', '본문에 계약 marker가 없다'],
  ['duplicate_contract_marker', '본문에 계약 marker가 여럿이다'],
  ['malformed_json', '계약 marker 안이 JSON이 아니다'],
  ['issue_contract_must_be_object', '계약이 JSON 객체가 아니다'],
]);

/**
 * Begins with a full stop because it is glued to the end of a sentence that is already complete.
 */
const doneAdvice =
  '. 일이 진행될 때마다 workflow.state를 한 단계씩 바꿔 게시한다(draft→triage→ready→planned→in-progress→review→verification→approval→done). 한 번에 done으로 정리하는 completion-reconciliation은 이 앱에 없다';

/** The text for "from->to": what is allowed instead, and how an Issue gets to "done". */
export const unsupportedTransitionText = (detail: string): string => {
  // The assertion holds only as long as the map above keeps this row; without it the text would
  // begin with "undefined".
  const text = lifecycleMessages.get('unsupported_transition')!;
  if (detail === '') return text;
  // Splitting at the whole arrow keeps hyphenated states intact: "in-progress->done" gives
  // "in-progress" and "done". Without an arrow, `to` is empty and the advice on "done" stays out.
  const [from = '', to = ''] = detail.split('->');
  const allowed = allowedNextStates(from);
  // A state without listed moves, such as "blocked" or an unknown one, gets no list at all rather
  // than an empty one.
  const instead = allowed.length > 0 ? ` — ${from}에서는 ${allowed.join('·')}(으)로만 간다` : '';
  return `${text}: ${detail}${instead}${to === 'done' ? doneAdvice : ''}`;
};

export const violationMessage = (violation: string): string => {
  // Only the first colon separates, so a detail may hold colons itself: "a:b:c" gives the code "a"
  // and the detail "b:c".
  const colon = violation.indexOf(':');
  const code = colon < 0 ? violation : violation.slice(0, colon);
  const detail = colon < 0 ? '' : violation.slice(colon + 1);
  if (code === 'unsupported_transition') return unsupportedTransitionText(detail);
  const message = lifecycleMessages.get(code);
  // Without a row the whole violation is shown, detail included, so nothing is lost.
  if (message === undefined) return violation;
  return detail === '' ? message : `${message}: ${detail}`;
};
