import type { DiffPreview } from '../../../../shared/diff-preview.ts';
import { calledPath } from '../../../../shared/tool-acts.ts';
import { elapsedText } from '../times.ts';

const shell = { key: 'shell', text: (n: number) => `셸 명령 ${n}개 실행` };
const search = { key: 'search', text: (n: number) => `패턴 ${n}개 검색` };

/** Tools whose finished cards fold into a group, and how a group counts them. */
const quietToolKinds = new Map([
  ['Bash', shell],
  ['PowerShell', shell],
  ['Read', { key: 'read', text: (n: number) => `파일 ${n}개 읽음` }],
  ['Grep', search],
  ['Glob', search],
  ['WebFetch', { key: 'fetch', text: (n: number) => `페이지 ${n}개 가져옴` }],
  ['WebSearch', { key: 'web', text: (n: number) => `웹 검색 ${n}번` }],
]);

const readingTools = new Set(['Read', 'Grep', 'Glob']);
const peekLines = 3;
const headLines = 6;
const headChars = 200;

/** How the grouping rules see one row of the transcript. An `aside` is what is said or shown beside the calls. */
export type TranscriptEntry =
  | { kind: 'tool'; name: string; done: boolean; failed: boolean }
  | { kind: 'thinking' | 'approval' | 'aside' | 'other' };

export type LiveToolState = {
  name: string;
  arg: string;
  /** Finished, well or badly. */
  done: boolean;
  startedAt: number | null;
  /** The user has yet to say whether it may run. */
  asked?: boolean;
  tail: string[];
  desc?: string;
  cmd?: string;
};

/** What a call is about, behind the tool's name: the summaries of some tools begin with that name themselves. */
export const callSubject = (name: string, summary: string): string =>
  summary.startsWith(`${name} `) ? summary.slice(name.length + 1) : summary;

/** What a call is about is the file that it reads or writes. */
export const isAboutFile = (tool: string, subject: string): boolean =>
  subject !== '' && calledPath(tool, { file_path: subject }) === subject;

export const isQuietTool = (name: string): boolean => quietToolKinds.has(name);

export function quietToolSummary(names: string[]): string {
  const counts = new Map<typeof shell, number>();
  for (const name of names) {
    const kind = quietToolKinds.get(name);
    if (kind) counts.set(kind, (counts.get(kind) ?? 0) + 1);
  }
  return [...counts].map(([kind, count]) => kind.text(count)).join(', ');
}

/** The end of the group that begins at `start`; null when none does, or while it may still grow. */
export function toolGroupEnd(items: TranscriptEntry[], start: number, mayGrow: boolean): number | null {
  if (!isQuiet(items[start])) return null;
  let end: number | null = null;
  for (let at = start; at < items.length; at += 1) {
    const item = items[at]!;
    if (item.kind === 'thinking') continue;
    if (!isQuiet(item) || item.failed) break;
    if (!item.done) return null;
    end = at + 1;
  }
  return mayGrow && end === items.length ? null : end;
}

export function findToolGroups(items: TranscriptEntry[], mayGrow: boolean, from = 0): [number, number][] {
  const groups: [number, number][] = [];
  let at = from;
  while (at < items.length) {
    const end = toolGroupEnd(items, at, mayGrow);
    if (end !== null) groups.push([at, end]);
    at = end ?? at + 1;
  }
  return groups;
}

/** Where the quiet tools begin that a running run is busy with. */
export function liveToolGroupStart(items: TranscriptEntry[], lowest: number): number | null {
  const atWork = items.findIndex(item => item.kind === 'tool' && !item.done && !item.failed);
  let start: number | null = null;
  for (let at = items.length - 1; at >= lowest; at -= 1) {
    const item = items[at]!;
    if (item.kind === 'thinking' || item.kind === 'approval') continue;
    // A call at work shows its output, whatever is said behind it.
    if (item.kind === 'aside' && atWork >= lowest && atWork < at) continue;
    if (!isQuiet(item) || item.failed) break;
    start = at;
  }
  return start;
}

function isQuiet(item: TranscriptEntry | undefined): item is Extract<TranscriptEntry, { kind: 'tool' }> {
  return item?.kind === 'tool' && isQuietTool(item.name);
}

/** The line of a live group: what was done, what goes on, for how long. */
export function liveToolGroupText(states: LiveToolState[], now: number): string {
  const current = runningTool(states) ?? states.find(state => !state.done);
  const parts = [quietToolSummary(states.filter(state => state.done).map(state => state.name))];
  if (current) {
    parts.push(current.desc || [current.name, current.arg].filter(Boolean).join(' '));
    if (current.asked) parts.push('승인 대기');
    if (current.startedAt !== null) parts.push(elapsedText(Math.max(0, now - current.startedAt)));
  }
  return parts.filter(Boolean).join(' · ');
}

/** The command at work and the end of its output. */
export function runningToolLines(states: LiveToolState[]): string[] {
  const running = runningTool(states);
  if (!running) return [];
  return [...(running.desc && running.cmd ? commandHeadLines(running.cmd) : []), ...running.tail];
}

function runningTool(states: LiveToolState[]): LiveToolState | undefined {
  return states
    .filter(state => !state.done && state.startedAt !== null)
    .reduce<LiveToolState | undefined>(
      (last, state) => (last && last.startedAt! >= state.startedAt! ? last : state),
      undefined,
    );
}

export function commandHeadLines(command: string): string[] {
  const lines = command.split('\n');
  const shown = lines
    .slice(0, headLines)
    .map(line => (line.length > headChars ? `${line.slice(0, headChars)}…` : line));
  if (lines.length > headLines) shown[headLines - 1] += ' …';
  return shown.map((line, at) => (at === 0 ? '$ ' : '  ') + line);
}

export type Peek = { count: string } | { lines: string[]; more: string | null };

/** What a finished card shows of its output while it is folded. */
export function outputPeek(tool: string, failed: boolean, output: string, lines: number): Peek {
  if (readingTools.has(tool) && !failed) return { count: `✓ ${lines}줄` };
  return {
    lines: output.split('\n').slice(0, peekLines),
    more: lines > peekLines ? `… +${lines - peekLines}줄` : null,
  };
}

/** A whole file takes the place of all lines that were there. Null where there was no text. */
export const removedLines = ({ write, removed, replaces = null }: DiffPreview): number | null =>
  write ? replaces : removed;

export function diffStatText(diff: DiffPreview): string {
  const removed = removedLines(diff);
  return removed === null ? `+${diff.added}` : `+${diff.added} −${removed}`;
}

/** Where an edit begins in its file, as the first line of its result says. */
export function editedLine(text: string): number | null {
  const found = / at line (\d+)\r?$/.exec(text.split('\n', 1)[0]!);
  return found ? Number(found[1]) : null;
}

/** Details are open when exactly one holds: the page expands them all, or the user turned this one. */
export const detailsOpenState = (expanded: boolean, toggled: boolean): boolean => expanded !== toggled;
