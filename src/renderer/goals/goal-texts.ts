/*
 * Turns what the engine tells of a goal into the words the page shows. A goal's record becomes the
 * rows of the dialog and the short chip, a logged line becomes a notice, and a prompt written by
 * the engine becomes a sentence in its place. They draw on shared label tables, and a status or
 * cause without a label is shown as it came. No state is kept between calls.
 */
import type { PlainRecord } from '../../shared/checks.ts';
import type { GoalView } from '../../shared/messages/views.ts';
import { codePointLength, firstCodePoints } from '../../shared/text/code-points.ts';
import { formatTokens } from '../chat/status/formats.ts';
import type { Fact } from '../dom/fact-list.ts';

/**
 * `undefined` in the type makes the callers provide for a key that has no label.
 */
type Labels = { [key: string]: string | undefined };

const statuses: Labels = {
  active: '진행 중',
  paused: '멈춤',
  complete: '달성',
  impossible: '이룰 수 없음',
  blocked: '막힘',
};

const causes: Labels = {
  turn_budget: '턴 예산을 다 씀',
  token_budget: '토큰 예산을 다 씀',
  active_time_budget: '시간 예산을 다 씀',
  no_progress: '도구 작업 없이 3턴',
  verifier_failed: '검증하지 못함',
  interrupt: '실행을 멈춤',
  pause: '사용자가 멈춤',
  checkpoint_stalled: '증거 요약이 3번 실패함',
  unavailable: '모델 서비스가 답하지 않음',
  awaiting_user: '사용자 답 대기',
  met: '검증됨',
  impossible: '이룰 수 없음',
  blocked: '막힘',
  set: '설정',
  replace: '설정',
  resume: '다시 시작',
  clear: '지움',
};

const decisions: Labels = {
  met: '달성',
  impossible: '이룰 수 없음',
  waiting: '사용자 답 대기',
};

const goalCauseText = (cause: string): string => causes[cause] ?? cause;

/** What is said of a goal in the conversation. One that failed wants to be noticed. */
export type GoalNotice = { text: string; failed: boolean };

const note = (text: string): GoalNotice => ({ text, failed: false });
const failure = (text: string): GoalNotice => ({ text, failed: true });

/**
 * One writer for each `action`. `field` reads strings only; the whole line is passed as well for
 * values of another type, such as the `claims` array.
 */
const lines: {
  [action: string]: ((field: (key: string) => string, line: PlainRecord) => GoalNotice) | undefined;
} = {
  set: field => note(`목표를 정했습니다: ${field('objective')}`),
  approve: () => note('제안된 목표를 승인했습니다'),
  reject: () => note('제안된 목표를 거절했습니다'),
  proposal: field => note(`모델이 목표를 제안했습니다: ${field('objective')}`),
  verdict: field => {
    // White space is joined before the cut, so that the limit counts what is really shown, on one
    // line.
    const reason = cut(field('reason').replace(/\s+/g, ' ').trim(), 160);
    // An unknown decision reads as "not yet", and an empty reason leaves out the dash too.
    const text = `검증: ${decisions[field('decision')] ?? '아직 아님'}${reason && ` — ${reason}`}`;
    return { text, failed: field('decision') === 'impossible' };
  },
  complete: () => note('목표를 달성했습니다 (검증됨)'),
  impossible: () => failure('목표를 이룰 수 없어 끝냈습니다'),
  pause: field => pauseNotice(field('cause'), field('last_reason')),
  resume: () => note('목표를 다시 시작했습니다'),
  clear: () => note('목표를 지웠습니다'),
  wind_down: field => failure(`예산을 다 써서 인계 요약을 한 번 받습니다: ${goalCauseText(field('cause'))}`),
  stop: field => failure(`목표를 멈췄습니다: ${goalCauseText(field('cause'))}`),
  terminal_proposal: field =>
    note(
      field('status') === 'complete'
        ? '모델이 목표 완료를 제안했습니다. 검증기가 판단합니다'
        : '모델이 목표 막힘을 제안했습니다. 검증기가 판단합니다',
    ),
  blocked: field => failure(`목표가 막혔습니다 (${field('blocker_kind')})`),
  checkpoint: (_, { claims }) =>
    note(`목표 증거를 요약했습니다 (${Array.isArray(claims) ? claims.length : 0}개)`),
};

/**
 * Waiting for the user's answer has a sentence of its own and is no failure.
 */
function pauseNotice(cause: string, reason: string): GoalNotice {
  if (cause === 'awaiting_user')
    return note('목표를 멈췄습니다: 사용자 답 대기 — 답을 보내면 다시 이어 갑니다');
  // Only a failed verification tells its reason. The raw text is cut first, so the explanation
  // that `judgeReason` puts before it stays whole.
  const why = cause === 'verifier_failed' && reason ? ` (${judgeReason(firstCodePoints(reason, 200))})` : '';
  // Nothing is wrong when the user has stopped it.
  return {
    text: `목표를 멈췄습니다: ${goalCauseText(cause)}${why}`,
    failed: cause !== 'pause' && cause !== 'interrupt',
  };
}

/** What has become of a goal, by the line that the engine writes of it; null for what is not worth a word. */
export function goalLineText(line: PlainRecord): GoalNotice | null {
  // A value that is missing or no string becomes empty, so no text ever says "undefined".
  const field = (key: string) => (typeof line[key] === 'string' ? (line[key] as string) : '');
  const action = field('action');
  // `hasOwn` keeps an action named like an inherited method, `toString` for one, from being taken
  // for a writer.
  return Object.hasOwn(lines, action) ? lines[action]!(field, line) : null;
}

/** What is shown in place of a prompt that the engine writes for a goal; null for any other. */
export function goalPromptNotice(prompt: string): string | null {
  if (prompt.startsWith('A Goal is now active.')) return '목표 자율 실행을 시작합니다';
  if (prompt.startsWith('Continue working on the active Goal.')) {
    // `m` finds the line anywhere in the prompt and `.` ends with it, so nothing of the lines
    // after it is shown.
    const feedback = /^Verifier feedback: (.*)$/m.exec(prompt)?.[1];
    const said = feedback ? ` — ${firstCodePoints(feedback, 200)}` : '';
    return `목표를 아직 이루지 못해 자율로 계속합니다${said}`;
  }
  if (prompt.startsWith('The autonomous budget for this Goal is exhausted.'))
    return '예산을 다 써서 인계 요약을 요청합니다';
  return null;
}

/** What the engine says of a judge that was of no use. It stands behind what a person reads of it. */
const judgeErrors: [said: RegExp, read: string][] = [
  [/^(?:checkpoint: )?goal: no verifier provider$/, '설정의 goal.verifierModel에 적힌 모델이 없습니다'],
  [/^(?:checkpoint: )?goal: verifier: .*/s, '검증 모델의 답을 알아볼 수 없습니다'],
  [/^(?:checkpoint: )?goal: verifier timed out after (\d+)s$/, '검증 모델이 $1초 안에 답하지 않았습니다'],
  [/^(?:checkpoint: )?goal: verifier stream ended early$/, '검증 모델의 답이 도중에 끊겼습니다'],
  [/^(?:checkpoint: )?goal: verifier stream: .*/s, '검증 모델에게서 답을 받지 못했습니다'],
];

/**
 * `$1` takes over the seconds and `$&` keeps the engine's own words in brackets. The patterns are
 * bound to the start, which a first match has replaced, so no second one applies. An unknown
 * reason comes back unchanged.
 */
const judgeReason = (reason: string): string =>
  judgeErrors.reduce((text, [said, read]) => text.replace(said, `${read} ($&)`), reason);

export function goalStatusRows({ record, pending, blockerKind }: GoalView): Fact[] {
  if (!record) return [];
  const { objective, turnCount, turnBudget, tokensUsed, tokenBudget, noProgressTurns, lastReason } = record;
  // A pending `set` is a proposal to the user, not something for the judge.
  const waits = pending && pending.kind !== 'set';
  // A budget of 0 arrives as false and means no limit: 7 turns read `7 / 40` with a budget of 40,
  // else `7 (상한 없음)`.
  const budget = (used: string, most: string | false) => (most ? `${used} / ${most}` : `${used} (상한 없음)`);
  const rows: [label: string, value: string | false | null][] = [
    ['상태', goalStatusText(record, blockerKind)],
    ['목표', objective],
    ['턴', budget(String(turnCount), turnBudget > 0 && String(turnBudget))],
    ['토큰', budget(formatTokens(tokensUsed), tokenBudget > 0 && formatTokens(tokenBudget))],
    [
      '활성 시간',
      budget(
        activeTime(record.activeTimeMs),
        record.activeTimeBudgetMs > 0 && activeTime(record.activeTimeBudgetMs),
      ),
    ],
    ['도구 없는 턴', noProgressTurns > 0 && `${noProgressTurns} / 3`],
    ['마지막 검증', judgeReason(firstCodePoints(lastReason, 300))],
    ['검증 대기', waits && (pending.kind === 'complete' ? '완료 제안' : '막힘 제안')],
  ];
  // Drops the rows whose value is false, null or empty. A count of 0 turns stays, because it is
  // already text here.
  return rows.flatMap(([label, value]) => (value ? [{ label, value }] : []));
}

/**
 * Puts status, cause, wind-down and blocker together: `paused` with `pause` gives `멈춤 (사용자가 멈춤)`,
 * and `blocked` by `external` gives `막힘, external`.
 */
export function goalStatusText(
  { status, cause, windDown }: NonNullable<GoalView['record']>,
  blockerKind = '',
): string {
  const label = statuses[status] ?? status;
  const why = goalCauseText(cause);
  // Some ends are called the same as what has caused them.
  const told = cause === 'set' || cause === 'replace' || why === label ? '' : ` (${why})`;
  const blocker = status === 'blocked' && blockerKind ? `, ${blockerKind}` : '';
  return `${label}${told}${windDown ? ', 인계 턴' : ''}${blocker}`;
}

/** The goal in a word or two; null when there is none to work on. `extraMs` have passed since it was told. */
export function goalChipText(view: GoalView | null, extraMs = 0): string | null {
  const record = view?.record;
  // Only an active goal's clock runs on, so the extra time is added here alone.
  if (record?.status === 'active') return `goal ${shortDuration(record.activeTimeMs + extraMs)}`;
  // Also true without a view or a record, which gives null as well.
  if (record?.status !== 'paused') return null;
  return record.cause === 'awaiting_user' ? 'goal waiting' : 'goal paused';
}

/**
 * Counts code points, so no emoji is cut in half. The ellipsis comes on top of the limit.
 */
const cut = (text: string, limit: number) =>
  codePointLength(text) > limit ? `${firstCodePoints(text, limit)}…` : text;

function split(ms: number) {
  // Rounded down, and never below zero should the time be negative.
  const seconds = Math.max(0, Math.floor(ms / 1000));
  // Hours do not wrap into days: 90,000,000 ms are 25 hours.
  return { hours: Math.floor(seconds / 3600), minutes: Math.floor(seconds / 60) % 60, seconds: seconds % 60 };
}

/**
 * From one hour on all three parts are written, zeros too: 3,600,000 ms give `1h0m0s`.
 */
function activeTime(ms: number): string {
  const { hours, minutes, seconds } = split(ms);
  if (hours > 0) return `${hours}h${minutes}m${seconds}s`;
  return minutes > 0 ? `${minutes}m${seconds}s` : `${seconds}s`;
}

/**
 * Coarser, for the chip: seconds show only below one minute, and minutes after an hour take two
 * digits, as in `1h02m`.
 */
function shortDuration(ms: number): string {
  const { hours, minutes, seconds } = split(ms);
  if (hours > 0) return `${hours}h${String(minutes).padStart(2, '0')}m`;
  return minutes > 0 ? `${minutes}m` : `${seconds}s`;
}
