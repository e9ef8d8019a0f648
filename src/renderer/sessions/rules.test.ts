/*
 * Holds the rules of the session list against a fixed clock: how a time is grouped and worded, how
 * sessions are ordered, and what their state permits. Rows start out closed and unused, so a case
 * names just the fields it is about.
 */
import { expect, test } from 'vitest';
import type { SessionSummary } from '../../shared/messages/views.ts';
import {
  deleteRefusal,
  folderName,
  groupSessionsByDate,
  relativeTime,
  sessionBadges,
  sessionDateGroup,
  sessionMenuItems,
  splitOpenSessions,
} from './rules.ts';

/**
 * One minute past local midnight, so that a change two minutes ago already belongs to yesterday.
 * The groups go by calendar days, while the wording goes by the time elapsed.
 */
const now = new Date(2025, 5, 15, 0, 1).getTime();
const ago = (seconds: number) => new Date(now - seconds * 1000).toISOString();
const day = 86_400;

// The last row lies a day in the future, as with a clock that runs ahead, and still counts as just
// now.
test.each([
  [30, 'today', '방금'],
  [120, 'yesterday', '2분 전'],
  [61 * 60, 'yesterday', '1시간 전'],
  [6 * day, 'week', '6일 전'],
  [8 * day, 'month', '2025-06-07'],
  [31 * day, 'older', '2025-05-15'],
  [-day, 'today', '방금'],
])('a session changed %d seconds ago belongs to %s and reads %s', (seconds, group, text) => {
  expect(sessionDateGroup(ago(seconds), now)).toBe(group);
  expect(relativeTime(ago(seconds), now)).toBe(text);
});

function row(id: string, changes: Partial<SessionSummary> = {}): SessionSummary {
  const closed = { forkedFrom: null, inUse: false, open: false, openOrder: null };
  return { id, title: id, cwd: '/', updatedAt: ago(0), ...closed, ...changes };
}

test('the open sessions in their order, the others by day and the newest first', () => {
  // `late` is open without a place in the order and comes after those that have one; a date that
  // cannot be read sinks to the end of the oldest group.
  const rows = [
    row('late', { open: true }),
    row('second', { open: true, openOrder: 1 }),
    row('first', { open: true, openOrder: 0 }),
    row('unreadable', { updatedAt: 'never' }),
    row('old', { updatedAt: ago(50 * day) }),
    row('a', { updatedAt: ago(20) }),
    row('b', { updatedAt: ago(10) }),
  ];
  const { open, recent } = splitOpenSessions(rows);
  expect(open.map(session => session.id)).toEqual(['first', 'second', 'late']);
  expect(
    groupSessionsByDate(recent, now).map(group => [group.label, ...group.items.map(item => item.id)]),
  ).toEqual([
    ['오늘', 'b', 'a'],
    ['이전', 'old', 'unreadable'],
  ]);
});

test('what can be done with a session', () => {
  const copy = row('copy', { forkedFrom: '0123456789', inUse: true });
  expect(sessionBadges(copy).map(badge => badge.text)).toEqual([
    '01234567의 복사본',
    '다른 oru-windows에서 사용 중',
  ]);
  expect(sessionBadges(row('short', { compactedFrom: 'long' }))).toMatchObject([{ text: '압축한 대화' }]);
  const actions = (changes: Partial<SessionSummary>, running = false) =>
    sessionMenuItems(row('x', changes), running).map(item => item.action);
  expect(actions({})).toEqual(['open', 'fork', 'delete']);
  expect(actions({ inUse: true })).toEqual(['fork', 'delete']);
  expect(actions({ open: true })).toEqual(['fork', 'close', 'delete']);
  expect(actions({ open: true }, true)).toEqual([]);
  // The copy is also in use elsewhere, so this shows that running is named first.
  expect(deleteRefusal(copy, true)).toContain('실행 중');
  expect(deleteRefusal(copy, false)).toContain('oru-windows');
  // A separator at the end is ignored, but a bare root keeps its own name.
  expect(['C:\\Work\\shop\\', '/', '/a/b'].map(folderName)).toEqual(['shop', '/', 'b']);
});
