/*
 * Turns a compaction plan and a context window into a warning flag and into the text that names
 * the point and the reason for it. The point itself comes from the shared module, so the text only
 * has to find out which rule produced it.
 */
import {
  activeAutoCompactPoint,
  assumedWindow,
  autoCompactPoint,
  compactShare,
  compactTokenSource,
} from '../../../shared/compaction-point.ts';
import type { CompactionPlan } from '../../../shared/messages/run-events.ts';
import { formatInt } from './formats.ts';

export function isNearAutoCompact(plan: CompactionPlan | null, window: number | null, used: number): boolean {
  const point = plan && activeAutoCompactPoint(plan, window);
  // The warning starts at nine tenths of the point: for 170,000 tokens that is 153,000. Without a
  // plan or an active point it stays off.
  return !!point && used >= Math.floor((point * 9) / 10);
}

export function tokenCountLabel(tokens: number): string {
  // Whole multiples of 1024 become short, so 8192 is "8K"; 200,000 is no multiple and stays
  // "200,000".
  return tokens > 0 && tokens % 1024 === 0 ? `${tokens / 1024}K` : formatInt(tokens);
}

export function autoCompactText(plan: CompactionPlan, contextWindow: number | null): string {
  if (!plan.enabled) return '꺼짐 (autoCompact.enabled = false). 수동 압축은 됩니다';
  if (plan.stopped)
    return '이 세션은 연속 3번 실패해 꺼졌습니다. 세션을 다시 열면 켜집니다. 수동 압축은 됩니다';
  const point = autoCompactPoint(plan, contextWindow);
  return `${formatInt(point)} 토큰에서 (${compactReason(plan, contextWindow, point)})`;
}

function compactReason(plan: CompactionPlan, contextWindow: number | null, point: number): string {
  const own = compactTokenSource(plan);
  // A token count of the plan's own is named only if the point really equals it; otherwise the
  // share of the window decided.
  if (own && Math.floor(own.tokens) === point) return own.source;
  const share = `${Math.round(compactShare(plan.threshold) * 100)}%`;
  if (!contextWindow) return `모르는 컨텍스트 크기를 ${tokenCountLabel(assumedWindow)}로 보고 ${share}`;
  return `컨텍스트의 ${share}, autoCompact.threshold`;
}
