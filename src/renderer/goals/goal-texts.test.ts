/*
 * Pins the exact wording for goals: the status text with its chip, the rows of the dialog, and the
 * notices made from the engine's lines.
 */
import { expect, test } from 'vitest';
import type { GoalView } from '../../shared/messages/views.ts';
import { goalChipText, goalLineText, goalStatusRows } from './goal-texts.ts';

type Changes = Partial<NonNullable<GoalView['record']>>;

/**
 * An active goal with 7 turns and no limit on turns or time; `changes` come last and win. The
 * blocker kind is set throughout, yet may show only when the status is `blocked`.
 */
function goal(changes: Changes, pending: GoalView['pending'] = null): GoalView {
  const record = {
    id: 'g',
    revision: 1,
    objective: 'all tests pass',
    status: 'active',
    cause: 'set',
    turnCount: 7,
    tokensUsed: 1_200_000,
    tokenBudget: 30_000_000,
    turnBudget: 0,
    noProgressTurns: 0,
    lastReason: '',
    windDown: false,
    activeTimeMs: 3_723_000,
    activeTimeBudgetMs: 0,
    updatedAt: '',
    ...changes,
  };
  return { record, pending, blockerKind: 'external' };
}

// 3,723,000 ms are 1h 2m 3s, and the chip drops the seconds. 59,999 ms are rounded down to 59s.
// For `blocked` the cause reads the same as the status, so it is not repeated in brackets.
test.each<[Changes, string, string | null]>([
  [{}, '진행 중', 'goal 1h02m'],
  [{ activeTimeMs: 59_999, cause: 'replace' }, '진행 중', 'goal 59s'],
  [{ cause: 'token_budget', windDown: true }, '진행 중 (토큰 예산을 다 씀), 인계 턴', 'goal 1h02m'],
  [{ status: 'paused', cause: 'awaiting_user' }, '멈춤 (사용자 답 대기)', 'goal waiting'],
  [{ status: 'paused', cause: 'pause' }, '멈춤 (사용자가 멈춤)', 'goal paused'],
  [{ status: 'complete', cause: 'met' }, '달성 (검증됨)', null],
  [{ status: 'blocked', cause: 'blocked' }, '막힘, external', null],
])('a goal that is %j reads "%s"', (changes, state, chip) => {
  const view = goal(changes);
  expect(goalStatusRows(view)[0]!.value).toBe(state);
  expect(goalChipText(view)).toBe(chip);
});

test('the rows say what was used of each budget, and what waits for the judge', () => {
  const rows = (view: GoalView) =>
    Object.fromEntries(goalStatusRows(view).map(row => [row.label, row.value]));
  // `toEqual` also proves what is absent: no row for zero idle turns, for an empty reason, or for
  // a pending `set`, which no judge has to decide.
  expect(rows(goal({}, { kind: 'set', objective: 'another' }))).toEqual({
    상태: '진행 중',
    목표: 'all tests pass',
    턴: '7 (상한 없음)',
    토큰: '1.2M / 30M',
    '활성 시간': '1h2m3s (상한 없음)',
  });
  const late = goal({ turnBudget: 40, noProgressTurns: 2 }, { kind: 'blocked', objective: '' });
  // The `checkpoint: ` prefix must not hide the known error; its 120 seconds move into the
  // sentence and the original stays behind it.
  const slow = goal({ lastReason: 'checkpoint: goal: verifier timed out after 120s' });
  expect(rows(slow)).toMatchObject({
    '마지막 검증':
      '검증 모델이 120초 안에 답하지 않았습니다 (checkpoint: goal: verifier timed out after 120s)',
  });
  expect(rows(late)).toMatchObject({ 턴: '7 / 40', '도구 없는 턴': '2 / 3', '검증 대기': '막힘 제안' });
});

// In the second line the two line breaks become one blank, so `a` and the blank take 2 of the 160
// characters and 158 emoji remain. Each emoji is two UTF-16 units: a cut by string length would
// keep fewer. The unknown decision reads as "not yet".
test.each([
  [{ action: 'verdict', decision: 'waiting', reason: '' }, '검증: 사용자 답 대기', false],
  [
    { action: 'verdict', decision: 'unheard of', reason: `a\n\n${'😀'.repeat(200)}` },
    `검증: 아직 아님 — a ${'😀'.repeat(158)}…`,
    false,
  ],
  [
    { action: 'pause', cause: 'awaiting_user' },
    '목표를 멈췄습니다: 사용자 답 대기 — 답을 보내면 다시 이어 갑니다',
    false,
  ],
  [{ action: 'pause', cause: 'interrupt' }, '목표를 멈췄습니다: 실행을 멈춤', false],
  [
    { action: 'pause', cause: 'verifier_failed', last_reason: 'timed out' },
    '목표를 멈췄습니다: 검증하지 못함 (timed out)',
    true,
  ],
  [
    {
      action: 'pause',
      cause: 'verifier_failed',
      last_reason: 'goal: verifier: verifier answer was not valid JSON',
    },
    '목표를 멈췄습니다: 검증하지 못함 (검증 모델의 답을 알아볼 수 없습니다 (goal: verifier: verifier answer was not valid JSON))',
    true,
  ],
  [{ action: 'checkpoint', claims: [1, 2] }, '목표 증거를 요약했습니다 (2개)', false],
])('a line %j is told as "%s"', (line, text, failed) => {
  expect(goalLineText(line)).toEqual({ text, failed });
});
