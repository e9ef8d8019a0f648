/*
 * Pins the exact violation codes, their order and the texts users read. The event cases start from
 * one valid edit, "ready" to "planned", and state only what differs from it, so a verdict can be
 * traced to that difference. Both Issue bodies are built as marked JSON contracts and handed to
 * `evaluateIssueEvent`, whose verdicts are sorted into failed, blocked because the input cannot be
 * judged, and passed. The later cases call the record checks, the timestamp reader and the message
 * lookup directly, with no event between.
 */
import { describe, expect, it } from 'vitest';
import { evaluateIssueEvent } from './events.ts';
import { violationMessage } from './messages.ts';
import { type LifecycleRecord, lifecycleRecord } from './records.ts';
import { isIsoTimestamp } from './timestamp.ts';
import { checkLifecycleRecord, checkTransaction } from './transactions.ts';

const start = '<!-- agent-workflow-contract:v1:start';
const end = 'agent-workflow-contract:v1:end -->';
/**
 * The given metadata is spread last, so a case can replace the default revision or status, even
 * with null or a value of the wrong type.
 */
const bodyWith = (workflow: object, metadata: object = {}) => {
  const contract_metadata = { semantic_revision: 'r2', status: 'effective', ...metadata };
  return `# Issue\n\n${start}\n${JSON.stringify({ workflow, contract_metadata })}\n${end}\n`;
};

type Change = {
  /**
   * The word "absent" is a signal to `judge`: it leaves `state` out of the previous contract
   * altogether, and the expected prior state is then None.
   */
  from?: unknown;
  /**
   * An explicit null gets through, because the default "planned" stands in only for undefined;
   * that is how the cases write a contract with a null state.
   */
  to?: unknown;
  /** Members of the contract's `contract_metadata`. */
  metadata?: object;
  /** Instead of the new body. */
  body?: string;
  previousBody?: string;
  /**
   * The default labels hold one owner in two spellings, agent::AB12 and agent::ab12, and the
   * unchanged edit passes, so owners that differ only in case must count as one.
   */
  labels?: string[];
  updatedAt?: string;
  action?: '' | 'closed';
  actor?: string;
};

/** An edit from "ready" to "planned" that breaks no rule, with the given changes. */
const judge = ({ from = 'ready', to = 'planned', metadata, ...event }: Change) =>
  evaluateIssueEvent({
    action: '',
    iid: 7,
    labels: ['bug', 'agent::AB12', 'agent::ab12'],
    updatedAt: '2024-05-01T12:34:56.789Z',
    body: bodyWith({ state: to, owner: 'agent::AB12' }, metadata),
    previousBody: bodyWith(from === 'absent' ? {} : { state: from }),
    actor: 'oru:agent::AB12',
    ...event,
  });

/**
 * The previous body still says "ready" here, yet a close with "cancelled" has to pass: a close is
 * judged by the state in the new body, not by the move towards it.
 */
const close = (state: string, change: Change = {}) => judge({ to: state, action: 'closed', ...change });
/**
 * Both parts are unknown so that cases can pass malformed ones. The disposition matters as much as
 * the binding: "preserve" lets even an unknown binding pass.
 */
const stale = (binding: unknown, disposition: unknown = 'stale') => ({
  metadata: { stale_bindings: [{ binding, disposition }] },
});

describe('what an event must keep to', () => {
  // Some rules add up and others end the judgement. A block from "done" gives two codes, one for
  // its source and one for the recorded prior state, while leaving "done" for "review" gives only
  // `reopen_required:done`, although the evidence is stale too.
  it.each<[string, Change, string[]]>([
    ['no owner label', { labels: [] }, ['exactly_one_agent_owner_required']],
    ['two owners', { labels: ['agent::AB12', 'agent::CD34'] }, ['exactly_one_agent_owner_required']],
    ['another owner', { labels: ['agent::CD34'] }, ['issue_contract_owner_mismatch']],
    ['a candidate', { metadata: { status: 'candidate' } }, ['current_contract_not_effective']],
    ['a stale contract', stale('the Contract'), ['current_contract_not_effective']],
    ['no state', { to: null }, ['missing_current_workflow_state']],
    ['no revision', { metadata: { semantic_revision: 2 } }, ['missing_effective_contract_revision']],
    ['a binding of no kind', stale(' Tests\t'), ['unknown_stale_binding_category:tests']],
    ['a blank binding', stale(' '), ['unknown_stale_binding_category:<missing>']],
    [
      'a binding that is no object',
      { metadata: { stale_bindings: ['evidence'] } },
      ['unknown_stale_binding_category:<malformed>'],
    ],
    [
      'everything wrong at once',
      { labels: [], to: null, metadata: { status: '', semantic_revision: null, stale_bindings: [1] } },
      [
        'exactly_one_agent_owner_required',
        'unknown_stale_binding_category:<malformed>',
        'current_contract_not_effective',
        'missing_current_workflow_state',
        'missing_effective_contract_revision',
      ],
    ],
    ['a state nobody knows', { to: 'ended' }, ['unknown_state:ended']],
    ['no state before', { from: 'absent' }, ['unknown_state:None']],
    [
      'an ended Issue, also with stale evidence',
      { from: 'done', to: 'review', ...stale('evidence') },
      ['reopen_required:done'],
    ],
    ['a step left out', { from: 'draft', to: 'ready' }, ['unsupported_transition:draft->ready']],
    [
      'work on stale evidence',
      { from: 'planned', to: 'in-progress', ...stale('verification') },
      ['stale_evidence'],
    ],
    [
      'work without a fresh approval',
      { from: 'planned', to: 'in-progress', ...stale('Change Authorization', 'reauthorize') },
      ['stale_change_authorization'],
    ],
    ['an end on stale evidence', { from: 'approval', to: 'done', ...stale('evidence') }, ['stale_evidence']],
    [
      'a block of an ended Issue',
      { from: 'done', to: 'blocked' },
      ['invalid_block_source:done', 'missing_or_invalid_recorded_prior_state'],
    ],
    ['a block at no time', { to: 'blocked', updatedAt: '' }, ['missing_timestamp']],
    [
      'a block on a day that never was',
      { to: 'blocked', updatedAt: '2024-02-30T00:00:00Z' },
      ['invalid_timestamp'],
    ],
    ['nobody who acts', { actor: '' }, ['missing_actor']],
    [
      'a close before the end',
      { to: 'review', action: 'closed', ...stale('evidence') },
      ['close_requires_terminal_canonical_state', 'stale_evidence'],
    ],
  ])('%s', (_, change, violations) => {
    // `toMatchObject` ignores fields that are not named, but an array must match in length and
    // order, so an extra or moved violation fails the case.
    expect(judge(change)).toMatchObject({ status: 'failed', violations });
  });

  // Input that cannot be read outranks broken rules: with no owner label and bindings that are no
  // list, only the fault of the list is reported.
  it.each<[string, Change, string]>([
    ['no contract', { body: 'text' }, 'missing_issue_contract_marker'],
    ['no contract before', { previousBody: 'text' }, 'missing_issue_contract_marker'],
    ['two contracts', { body: bodyWith({}) + bodyWith({}) }, 'duplicate_contract_marker'],
    ['a broken contract', { body: `${start}\n{x}\n${end}` }, 'malformed_json'],
    [
      'bindings that are no list, whoever owns it',
      { labels: [], metadata: { stale_bindings: null } },
      'stale_bindings_not_a_list',
    ],
    ['a disposition that is a list', stale('evidence', []), 'unhashable_stale_binding_disposition'],
    ['a state that is an object', { from: {} }, 'unhashable_workflow_state'],
  ])('cannot be judged with %s', (_, change, violation) => {
    expect(judge(change)).toMatchObject({ status: 'blocked', transaction: '', violations: [violation] });
  });

  // These verdicts are computed while the table is built, so an exception in `judge` breaks the
  // collection of the suite instead of failing one case.
  it.each<[string, ReturnType<typeof judge>, object]>([
    ['a step', judge({}), { transaction: 'state-transition', contractRevision: 'r2', record: null }],
    ['a review without a fresh approval', judge({ from: 'in-progress', to: 'review', ...stale('f3') }), {}],
    ['a binding that is still good', judge(stale('whatever', 'preserve')), {}],
    ['an unchanged state', judge({ to: 'ready' }), { transaction: '', note: 'workflow_state_unchanged' }],
    ['a close', close('cancelled'), { transaction: 'close', record: null }],
    [
      'a block, with its record',
      judge({ from: 'triage', to: 'blocked' }),
      { transaction: 'block', record: { issueId: '#7', blockedPriorState: 'triage', newState: 'blocked' } },
    ],
  ])('lets %s pass', (_, verdict, facts) => {
    expect(verdict).toMatchObject({ status: 'passed', violations: [], ...facts });
  });
});

it('misses every common field of a record', () => {
  // "draft" is a known and active state, so neither the state check nor the block rule adds a
  // code, and just the empty fields show.
  const empty: LifecycleRecord = lifecycleRecord({ transaction: 'block', priorState: 'draft' });
  const missing = [
    'missing_issue_id',
    'missing_actor',
    'missing_basis',
    'missing_effective_contract_reference',
  ];
  expect(checkTransaction(empty)).toEqual(missing);
  // The record check repeats the common codes first and then adds its own two: the timestamp is
  // empty, and `blockedPriorState` is still null.
  expect(checkLifecycleRecord(empty)).toEqual([
    ...missing,
    'missing_timestamp',
    'missing_or_invalid_recorded_prior_state',
  ]);
});

it('knows real times', () => {
  // Covers a leap day in a year divisible by 400, a comma before the fraction, and an offset
  // without a colon. The last one passes with 99 offset seconds because the pattern does not
  // capture them, so no range is applied.
  const real = [
    '2024-05-01T12:34:56.789Z',
    '2024-05-01',
    '2024-05-01 12:34',
    '2024-05-01T12+0900',
    '2000-02-29T23:59:59,123456-23:59:99',
  ];
  // Z is read as +00:00, so "2024-05-01Z" fails for having an offset without an hour. The others
  // break a calendar or clock range, leave out a colon, have seven fraction digits, or end in a
  // line break, which `$` does not skip here.
  const none = [
    '2024-05-01Z',
    '2024-02-30',
    '1900-02-29',
    '0000-01-01',
    '2024-05-01T24:00',
    '2024-05-01T12:34:60',
    '2024-05-01T1234',
    '2024-05-01T12:34:56.1234567',
    '2024-05-01T12:00+24:00',
    '2024-05-01\n',
  ];
  // Filtering the joined list checks both directions at once: a real time that is refused and a
  // false one that is accepted both change the result.
  expect([...real, ...none].filter(isIsoTimestamp)).toEqual(real);
});

// A code without a row comes back unchanged. "constructor:x" guards the lookup against names that
// a plain object would inherit.
it.each([
  ['unknown_state:None', '알 수 없는 workflow 상태: None'],
  ['stale_evidence', 'evidence가 stale이다'],
  ['unhashable_workflow_state', 'unhashable_workflow_state'],
  ['constructor:x', 'constructor:x'],
  [
    'unsupported_transition:draft->ready',
    '규칙에 없는 상태 전이: draft->ready — draft에서는 triage·blocked·cancelled(으)로만 간다',
  ],
  ['unsupported_transition', '규칙에 없는 상태 전이'],
])('says what %s means', (violation, message) => {
  expect(violationMessage(violation)).toBe(message);
});

it('tells how an Issue gets to its end', () => {
  // "blocked" has no listed moves, so the advice on reaching "done" follows the detail directly,
  // with no list of allowed states between them.
  expect(violationMessage('unsupported_transition:blocked->done')).toMatch(
    /^규칙에 없는 상태 전이: blocked->done\. 일이 진행될 때마다 .*한 단계씩 .*이 앱에 없다$/,
  );
});
