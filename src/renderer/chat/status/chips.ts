/*
 * Builds the list of chips from one flat snapshot of a session, without touching the page.
 * Sandbox, context and token chips are there for every snapshot; cost, run, tasks, goal, persona
 * and dispatch follow only when there is something to tell. Each chip carries its text, its help
 * and, where a click leads somewhere, the name of the window to open.
 */
import type { PermissionMode } from '../../../shared/messages/fields.ts';
import type { CompactionPlan } from '../../../shared/messages/run-events.ts';
import { tokenCost } from '../../../shared/token-cost.ts';
import type { IconName } from '../../dom/icons.ts';
import { autoCompactText, isNearAutoCompact } from './auto-compact.ts';
import { contextUseText, formatCost, formatNumber, formatRunTime, formatTokens } from './formats.ts';
import { permissionModeHelp, sandboxLine } from './modes.ts';

export type StatusInput = {
  mode: PermissionMode;
  /**
   * Null means that nothing keeps the sandbox from working; a text is the reason why it is off.
   */
  sandboxProblem: string | null;
  /**
   * Compared with the compaction point and shown against the window; the session's input and
   * output are counted apart from it.
   */
  contextTokens: number;
  contextWindow: number | null;
  compact: CompactionPlan | null;
  input: number;
  output: number;
  /**
   * Already contained in the input, not added to it: it only makes that part of the input cheaper.
   */
  cacheRead?: number | undefined;
  /** The cost the model's own program reported. */
  reported: number | null;
  /** Dollars for a million tokens. */
  pricing: { in: number; out: number } | null;
  /** Only while a run goes on. */
  run: { turn: number; maxTurns: number | null; elapsed: number } | null;
  /** Background tasks at work. */
  tasks: number;
  /**
   * The finished text of the chip; null or an empty text leaves the chip out.
   */
  goal: string | null;
  persona: string;
  dispatch: DispatchChip | null;
};

/** One that opens a window is a button. */
export type StatusChip = {
  text: string;
  help: string;
  icon?: IconName;
  opens?: 'context' | 'goalWindow' | 'inbox' | 'dispatchSessions';
  className?: string;
};

/**
 * The icon is missing here because statusChips adds the plane itself; the other four must be
 * given.
 */
export type DispatchChip = Required<Pick<StatusChip, 'text' | 'help' | 'opens' | 'className'>>;

const openable = '. 누르면 자세히 봅니다';

/** The chips under the prompt box, in their order. */
export function statusChips(status: StatusInput): StatusChip[] {
  // The order matters beyond looks: renderStatusLine matches chips to elements by position, so a
  // chip put in front makes it rework those behind.
  const chips = [sandboxChip(status), contextChip(status), tokenChip(status)];
  const cost = costChip(status);
  if (cost) chips.push(cost);
  if (status.run) chips.push(...runChips(status.run));
  if (status.tasks > 0) {
    const help = '이 세션에서 돌고 있는 백그라운드 하위 에이전트 작업. 실행 현황 칸에서 멈출 수 있습니다';
    chips.push({ text: `작업 ${status.tasks}개`, help });
  }
  if (status.goal) {
    const help = '이 세션의 목표. 누르면 목표 창이 열립니다';
    chips.push({ text: status.goal, help, icon: 'target', opens: 'goalWindow' });
  }
  if (status.persona) {
    chips.push({
      text: `persona ${status.persona}`,
      help: '이 세션의 페르소나(역할). /persona로 바꿉니다',
    });
  }
  if (status.dispatch) chips.push({ ...status.dispatch, icon: 'plane' });
  return chips;
}

function sandboxChip({ mode, sandboxProblem }: StatusInput): StatusChip {
  const { on, text } = sandboxLine(mode, sandboxProblem);
  return {
    text: on ? 'sandbox on · 프로세스만' : 'sandbox off',
    help: `${permissionModeHelp(mode)}\nsandbox: ${text}`,
  };
}

/**
 * Without a limit, null or 0, the turn stands alone: "turn 2" instead of "turn 2/30".
 */
function runChips({ turn, maxTurns, elapsed }: NonNullable<StatusInput['run']>): StatusChip[] {
  return [
    maxTurns
      ? { text: `turn ${turn}/${maxTurns}`, help: '이번 실행의 모델 호출 수 / 질문당 턴 상한(maxTurns)' }
      : { text: `turn ${turn}`, help: '이번 실행의 모델 호출 수' },
    { text: `run ${formatRunTime(elapsed)}`, help: '이번 실행 시간' },
  ];
}

function contextChip({ contextTokens, contextWindow, compact }: StatusInput): StatusChip {
  // A session without a plan gets neither this warning nor the sentence on automatic compaction in
  // the help.
  const soon = isNearAutoCompact(compact, contextWindow, contextTokens) ? ' · compact soon' : '';
  const size = contextWindow
    ? '지금 대화의 크기(추정)와 모델의 컨텍스트 크기'
    : '지금 대화의 크기(추정). 모델의 컨텍스트 크기는 모릅니다';
  const plan = compact ? `. 자동 압축: ${autoCompactText(compact, contextWindow)}` : '';
  return {
    text: `ctx ${contextUseText(contextTokens, contextWindow)}${soon}`,
    help: size + plan + openable,
    icon: 'gauge',
    opens: 'context',
  };
}

function tokenChip({ input, output }: StatusInput): StatusChip {
  return {
    text: `↑${formatTokens(input)} ↓${formatTokens(output)}`,
    help: `이 세션에서 쓴 토큰: 보낸 것(입력) ${formatNumber(input)}, 받은 것(출력) ${formatNumber(output)}${openable}`,
    icon: 'updown',
    opens: 'context',
  };
}

/**
 * A reported cost wins over one worked out from prices, even when it is 0, and is marked with ≈.
 * Without either there is no chip. What is left in "used" hands input, output and cacheRead to
 * tokenCost.
 */
function costChip({ reported, pricing, ...used }: StatusInput): StatusChip | null {
  if (reported !== null) {
    return {
      text: `≈${formatCost(reported)}`,
      help: `claude CLI가 알려 준 이 세션의 추정 비용. API 정가 기준이라 구독으로 쓰면 실제 청구액이 아닙니다${openable}`,
      opens: 'context',
    };
  }
  if (!pricing) return null;
  return {
    text: formatCost(tokenCost(pricing, used)),
    help: `이 세션의 예상 비용 (입력 $${pricing.in}, 출력 $${pricing.out} / 100만 토큰)${openable}`,
    opens: 'context',
  };
}

/**
 * The slash is part of the test, so a name that merely begins with the same letters, such as
 * "claude-cli2", does not count.
 */
export const isClaudeCliModel = (model: string): boolean =>
  model === 'claude-cli' || model.startsWith('claude-cli/');
