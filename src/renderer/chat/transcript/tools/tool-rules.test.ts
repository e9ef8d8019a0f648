/*
 * Checks the rules for times, groups and peeks as plain functions, without a DOM. Rows of letters
 * stand for transcripts: entries turns them into the objects that the grouping reads, and each row
 * of the table goes through the search for settled groups, for groups that may still grow and for
 * the live start.
 */
import { expect, test } from 'vitest';
import { elapsedText, thinkingLabel, toolTimeText } from '../times.ts';
import {
  callSubject,
  commandHeadLines,
  editedLine,
  findToolGroups,
  liveToolGroupStart,
  liveToolGroupText,
  outputPeek,
  quietToolSummary,
  runningToolLines,
  type TranscriptEntry,
} from './tool-rules.ts';

test('times', () => {
  // Tenths are cut, not rounded: 59,999 ms stays below a minute as 59.9.
  expect([0, 59_999, 61_000, 3_725_000].map(elapsedText)).toEqual([
    '0.0초',
    '59.9초',
    '1분 1초',
    '1시간 2분 5초',
  ]);
  expect([undefined, Number.NaN, 99, 100].map(toolTimeText)).toEqual([null, null, null, '0.1초']);
  expect([null, 0.9, 59, 120, 121, 3_660].map(seconds => thinkingLabel(seconds))).toEqual([
    '생각 과정',
    '생각 과정',
    '생각 과정 · 59초',
    '생각 과정 · 2분',
    '생각 과정 · 2분 1초',
    '생각 과정 · 1시간 1분',
  ]);
});

/**
 * R: a finished Read, r: one still running, f: a failed one, E: an Edit, t: thinking, a: an approval, n: a notice,
 * x: an answer.
 */
function entries(row: string): TranscriptEntry[] {
  const tool = (name: string, done = true, failed = false) => ({ kind: 'tool' as const, name, done, failed });
  const kinds: { [letter: string]: TranscriptEntry } = {
    R: tool('Read'),
    r: tool('Read', false),
    f: tool('Read', false, true),
    E: tool('Edit'),
    t: { kind: 'thinking' },
    a: { kind: 'approval' },
    n: { kind: 'aside' },
    x: { kind: 'other' },
  };
  return [...row].map(letter => kinds[letter]!);
}

// Ranges leave their end out. In RfR the failed call closes the first group at 1; the last Read
// makes 2 to 3, or nothing while it may grow. A notice is passed over only behind a call at work:
// rnRn is live from 0, Rnr from 2.
test.each<[string, [number, number][], [number, number][], number | null]>([
  // row, groups after a run, groups while they may still grow, start of the live stretch
  ['RRRxE', [[0, 3]], [[0, 3]], null],
  ['RtRtx', [[0, 3]], [[0, 3]], null],
  [
    'RfR',
    [
      [0, 1],
      [2, 3],
    ],
    [[0, 1]],
    2,
  ],
  ['xRRr', [], [], 1],
  [
    'RaR',
    [
      [0, 1],
      [2, 3],
    ],
    [[0, 1]],
    0,
  ],
  ['tRt', [[1, 2]], [[1, 2]], 1],
  ['Rrnn', [], [], 0],
  ['rnRn', [[2, 3]], [[2, 3]], 0],
  ['Rnr', [[0, 1]], [[0, 1]], 2],
  ['Rn', [[0, 1]], [[0, 1]], null],
])('groups of %s', (row, settled, growing, live) => {
  expect(findToolGroups(entries(row), false)).toEqual(settled);
  expect(findToolGroups(entries(row), true)).toEqual(growing);
  expect(liveToolGroupStart(entries(row), 0)).toBe(live);
});

test('a live group tells what is done, what goes on and what it prints', () => {
  const read = { name: 'Read', arg: 'a.ts', done: true, startedAt: 1000, tail: [] };
  const shell = {
    name: 'Bash',
    arg: 'make',
    done: false,
    startedAt: 5000,
    tail: ['ok'],
    desc: '짓는 중',
    cmd: 'make\nmake test',
  };
  // Edit is no quiet tool and is not counted, while Glob and Grep share one count.
  expect(quietToolSummary(['Read', 'Edit', 'Read', 'Glob', 'WebSearch', 'Grep'])).toBe(
    '파일 2개 읽음, 패턴 2개 검색, 웹 검색 1번',
  );
  // The clock shows 8200 less 5000, which is 3200 ms or 3.2 seconds.
  expect(liveToolGroupText([read, shell], 8200)).toBe('파일 1개 읽음 · 짓는 중 · 3.2초');
  expect(liveToolGroupText([{ ...read, done: false, startedAt: null }], 0)).toBe('Read a.ts');
  expect(runningToolLines([read, shell])).toEqual(['$ make', '  make test', 'ok']);
  // Of eight lines six are kept, and the sixth carries the dots.
  expect(commandHeadLines('1\n2\n3\n4\n5\n6\n7\n8').at(-1)).toBe('  6 …');
});

test('what a finished card shows of its output', () => {
  expect(outputPeek('Read', false, 'x', 120)).toEqual({ count: '✓ 120줄' });
  // A failed Read shows text instead of its count; 120 lines less the 3 shown leaves 117.
  expect(outputPeek('Read', true, 'a\nb\nc\nd', 120)).toEqual({ lines: ['a', 'b', 'c'], more: '… +117줄' });
  expect(outputPeek('Bash', false, 'a', 1)).toEqual({ lines: ['a'], more: null });
  expect(editedLine('edited a.ts at line 41\r\nmore')).toBe(41);
  expect(editedLine('edited a.ts\nat line 41')).toBeNull();
});

test('a call names its tool once', () => {
  // The name is cut only with a space behind it, so Readme.md stays whole.
  expect(callSubject('WorkflowMR', 'WorkflowMR merge !1')).toBe('merge !1');
  expect(callSubject('Read', 'Readme.md')).toBe('Readme.md');
});
