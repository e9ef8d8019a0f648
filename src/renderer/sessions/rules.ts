/*
 * Turns session summaries and a given time into what the session list shows: date groups, the open
 * ones in their order, badges, menu entries, time texts and refusals. Nothing here is stored or
 * changed; the current time comes in as an argument, so the same input gives the same group. The
 * table of day limits drives both the choice of a group and the order in which groups appear.
 */
import type { SessionSummary } from '../../shared/messages/views.ts';
import { localDate } from '../../shared/text/local-date.ts';

/**
 * Searched from the top, and the first limit that fits wins, so the limits must rise and the
 * open-ended one must stay last.
 */
const groups = [
  { id: 'today', label: '오늘', lastDay: 0 },
  { id: 'yesterday', label: '어제', lastDay: 1 },
  { id: 'week', label: '지난 7일', lastDay: 7 },
  { id: 'month', label: '지난 30일', lastDay: 30 },
  { id: 'older', label: '이전', lastDay: Number.POSITIVE_INFINITY },
] as const;

export type DateGroup = (typeof groups)[number]['id'];
export type SessionGroup = { id: DateGroup; label: string; items: SessionSummary[] };

const foldedByDefault: DateGroup[] = ['month', 'older'];

export function sessionDateGroup(updatedAt: string, now: number): DateGroup {
  // Both times go back to local midnight first, so calendar days count, not hours: 23:50 seen at
  // 00:10 is one day ago and lands in 'yesterday'.
  const midnight = (time: number) => new Date(time).setHours(0, 0, 0, 0);
  // Rounded, because a day of the clock change has 23 or 25 hours.
  const days = Math.round((midnight(now) - midnight(Date.parse(updatedAt))) / 86_400_000);
  // A time in the future gives a negative count and falls into 'today'. An unreadable date gives
  // NaN, which fits no limit, hence the fallback.
  return groups.find(group => days <= group.lastDay)?.id ?? 'older';
}

/** The sessions by day, the newest first; groups without sessions are left out. */
export function groupSessionsByDate(sessions: SessionSummary[], now: number): SessionGroup[] {
  // An unreadable date counts as 0 and sorts last; NaN would leave the order undefined.
  const time = (session: SessionSummary) => Date.parse(session.updatedAt) || 0;
  const sorted = sessions.toSorted((a, b) => time(b) - time(a));
  return groups
    .map(({ id, label }) => ({
      id,
      label,
      items: sorted.filter(session => sessionDateGroup(session.updatedAt, now) === id),
    }))
    .filter(group => group.items.length > 0);
}

/**
 * Only null brings the defaults: an empty saved list means that nothing is folded. The fresh Set
 * can be changed without touching the default list.
 */
export const foldedGroupIds = (saved: string[] | null): Set<string> => new Set(saved ?? foldedByDefault);

export const groupHeaderText = (label: string, folded: boolean, count: number): string =>
  folded ? `▸ ${label} ${count}` : `▾ ${label}`;

export function splitOpenSessions(sessions: SessionSummary[]) {
  // Two sessions without an order give Infinity - Infinity, which is NaN; the || 0 below makes
  // that a tie, and the stable sort keeps their order.
  const order = (session: SessionSummary) => session.openOrder ?? Number.POSITIVE_INFINITY;
  return {
    open: sessions.filter(session => session.open).toSorted((a, b) => order(a) - order(b) || 0),
    recent: sessions.filter(session => !session.open),
  };
}

export type SessionBadge = { kind: 'fork' | 'compacted' | 'in-use'; text: string };

export function sessionBadges({ forkedFrom, compactedFrom, inUse }: SessionSummary): SessionBadge[] {
  const badges: SessionBadge[] = [];
  if (forkedFrom) badges.push({ kind: 'fork', text: `${forkedFrom.slice(0, 8)}의 복사본` });
  if (compactedFrom) badges.push({ kind: 'compacted', text: '압축한 대화' });
  if (inUse) badges.push({ kind: 'in-use', text: '다른 oru-windows에서 사용 중' });
  return badges;
}

export function deleteRefusal(session: SessionSummary, running: boolean): string | null {
  if (running) return '실행 중에는 세션을 지울 수 없습니다.';
  return session.inUse ? '다른 oru-windows가 쓰고 있는 세션은 지울 수 없습니다.' : null;
}

/**
 * Empty parts are skipped, so C:\work\app\ gives app. A path of separators alone comes back whole.
 */
export const folderName = (path: string): string => path.split(/[\\/]/).findLast(Boolean) ?? path;

export function relativeTime(updatedAt: string, now: number): string {
  const time = Date.parse(updatedAt);
  if (Number.isNaN(time)) return '';
  // Clamped at 0, so a clock that runs slightly behind still reads as just now.
  const seconds = Math.max(0, Math.floor((now - time) / 1000));
  if (seconds < 60) return '방금';
  if (seconds < 3600) return `${Math.floor(seconds / 60)}분 전`;
  if (seconds < 86_400) return `${Math.floor(seconds / 3600)}시간 전`;
  if (seconds < 7 * 86_400) return `${Math.floor(seconds / 86_400)}일 전`;
  return localDate(new Date(time));
}

export function sessionStateTip(open: boolean, running: boolean, waiting: boolean): string {
  if (!open) return '닫힘: 열어야 요청을 받습니다';
  // Waiting is tested before running, since a session can be both and the user has to act on the
  // first.
  if (waiting) return '열림: 승인을 기다립니다. 이 세션을 열어 답하세요';
  if (running) return '열림: 실행 중입니다. 다른 세션에서 요청을 받을 수 있습니다';
  return '열림: 다른 세션에서 요청을 받을 수 있습니다';
}

export type SessionAction = 'open' | 'fork' | 'close' | 'delete';

export function sessionMenuItems(
  session: SessionSummary,
  running: boolean,
): { action: SessionAction; text: string }[] {
  const items: { action: SessionAction; text: string }[] = [];
  // Opening is the one entry offered during a run, so a running session that is already open gets
  // an empty menu.
  if (!session.open && !session.inUse) items.push({ action: 'open', text: '세션 열기' });
  if (running) return items;
  items.push({ action: 'fork', text: '복사해 이어 가기' });
  if (session.open) items.push({ action: 'close', text: '세션 닫기' });
  items.push({ action: 'delete', text: '세션 지우기…' });
  return items;
}
