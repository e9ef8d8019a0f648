/*
 * Moves stretches of quiet tool cards into folding groups and keeps the text of the live one
 * current. Each pass through regroup takes the last group apart if it may still change, reads the
 * rows from there on as entries, gets ranges from the tool rules and builds the groups anew. The
 * DOM is the only memory between passes, so groupQuietTools takes note of focus and selection
 * before the move and puts them back after it. refreshLiveToolGroup also works alone, without
 * moving a card.
 */
import { makeElement } from '../../../dom/elements.ts';
import { isFinished, type ToolCard } from './tool-card.ts';
import {
  findToolGroups,
  isQuietTool,
  type LiveToolState,
  liveToolGroupStart,
  liveToolGroupText,
  quietToolSummary,
  runningToolLines,
  type TranscriptEntry,
} from './tool-rules.ts';

const groupTitle = '눌러서 펼치거나 접기 (Ctrl+O: 모두 펼치기)';

export type GroupOptions = {
  running: boolean;
  /** Called for each new group, so that it opens or stays folded like all other details. */
  dress(group: HTMLDetailsElement): void;
  /** Whether the user has turned this group: the browser tells of it a moment after the click. */
  turned(group: HTMLDetailsElement): boolean;
  /** The last output lines of a card that still runs. */
  tail(card: ToolCard): string[];
};

/**
 * Folds stretches of quiet tools into groups. Only the last group can still grow, so all before it
 * is left alone.
 */
export function groupQuietTools(list: HTMLElement, options: GroupOptions): void {
  const focused = document.activeElement;
  const restoreMarked = markedText();
  regroup(list, options);
  restoreMarked();
  // An element that is moved loses the focus; that of a group itself passes to the one in its place.
  if (!(focused instanceof HTMLElement) || document.activeElement === focused) return;
  const summaries = list.querySelectorAll<HTMLElement>('.tool-group > summary');
  // The summary of a group taken apart has left the document, so the last group's summary gets the
  // focus instead.
  const again = focused.isConnected ? focused : [...summaries].at(-1);
  again?.focus({ preventScroll: true });
}

/** What is marked in an element that is moved would be marked no longer. */
function markedText(): () => void {
  const selection = document.getSelection()!;
  // The selection object is live, so its ends are copied before the rows move.
  const { anchorNode, anchorOffset, focusNode, focusOffset, isCollapsed } = selection;
  return () => {
    if (isCollapsed || !anchorNode?.isConnected || !focusNode?.isConnected) return;
    if (selection.anchorNode === anchorNode && selection.focusNode === focusNode) return;
    selection.setBaseAndExtent(anchorNode, anchorOffset, focusNode, focusOffset);
  };
}

function regroup(list: HTMLElement, options: GroupOptions): void {
  // This comes before the children are read, since it puts the rows of the last group back into
  // the list.
  const reopened = reopenLastGroup(list, options.turned);
  const nodes = ([...list.children] as HTMLElement[]).slice(reopened.from);
  const entries = nodes.map(readEntry);
  const liveStart = options.running ? liveToolGroupStart(entries, 0) : null;

  const build = (start: number, end: number, live: boolean) => {
    const group = buildGroup(nodes.slice(start, end), live);
    if (!group) return;
    // The first row carries the user's choice over to the new group. The mark is set before dress,
    // which may read it to open or fold the group.
    if (nodes[start] === reopened.first && reopened.toggled) group.dataset.toggled = '1';
    options.dress(group);
    if (live) refreshLiveToolGroup(group, options.tail);
  };
  // With a finished Read, a failed one and another finished one in a running list, the live
  // stretch starts at 2; only the first two entries are searched, which gives the settled group 0
  // to 1.
  const settled = liveStart === null ? entries : entries.slice(0, liveStart);
  for (const [start, end] of findToolGroups(settled, options.running && liveStart === null)) {
    build(start, end, false);
  }
  if (liveStart !== null) build(liveStart, nodes.length, true);
}

function reopenLastGroup(
  list: HTMLElement,
  turned: GroupOptions['turned'],
): { from: number; first: Element | null; toggled: boolean } {
  const nodes = [...list.children];
  const at = nodes.findLastIndex(node => node.classList.contains('tool-group'));
  if (at < 0) return { from: 0, first: null, toggled: false };
  const group = nodes[at] as HTMLDetailsElement;
  const after = nodes.slice(at + 1) as HTMLElement[];
  // A settled group with an answer or a notice behind it is left as it is; with only calls,
  // thinking or approvals there, it is taken apart again.
  const mayGrow =
    group.classList.contains('live') ||
    after.every(node => !['aside', 'other'].includes(readEntry(node).kind));
  if (!mayGrow) return { from: at + 1, first: null, toggled: false };
  const inside = [...group.querySelector('.tool-group-body')!.children];
  const toggled = turned(group);
  // The rows take the group's place, so with a group at index 1 its first row is now at index 1
  // too, and reading starts there.
  group.replaceWith(...inside);
  return { from: at, first: inside[0] ?? null, toggled };
}

function readEntry(node: HTMLElement): TranscriptEntry {
  if (node.matches('.tool') && !node.dataset.user) {
    const { tool = '', done, failed } = node.dataset;
    return { kind: 'tool', name: tool, done: !!done, failed: !!failed };
  }
  if (node.matches('.thinking')) return { kind: 'thinking' };
  if (node.matches('.approval')) return { kind: 'approval' };
  return { kind: node.matches('.msg, .msg-images') ? 'aside' : 'other' };
}

function buildGroup(nodes: HTMLElement[], live: boolean): HTMLDetailsElement | null {
  // Approvals and notices inside the range stay in the list, behind the group.
  const inside = nodes.filter(node => ['tool', 'thinking'].includes(readEntry(node).kind));
  if (inside.length === 0) return null;
  const group = makeElement('details', live ? 'tool-group fold live' : 'tool-group fold');
  const head = makeElement('summary');
  head.title = groupTitle;
  const names = inside.flatMap(node => (isToolCard(node) ? [node.dataset.tool!] : []));
  const text = makeElement('span', live ? 'live-text' : 'group-text', live ? '' : quietToolSummary(names));
  head.append(makeElement('span', 'gear', '⚙'), text);
  const body = makeElement('div', 'tool-group-body');
  group.append(head, body);
  // The group must be placed before its rows move in: afterwards the first row would be inside the
  // group and could no longer mark the spot.
  inside[0]!.before(group);
  body.append(...inside);
  return group;
}

const isToolCard = (node: Element): node is ToolCard =>
  node instanceof HTMLDetailsElement && node.matches('.tool') && isQuietTool(node.dataset.tool ?? '');

/** Tells what a live group is busy with, and shows the end of its output. */
export function refreshLiveToolGroup(group: HTMLElement, tail: GroupOptions['tail']): void {
  const cards = [...group.querySelector('.tool-group-body')!.children].filter(isToolCard);
  const states = cards.map(card => readLiveState(card, tail(card)));
  const text = group.querySelector('.live-text')!;
  const line = liveToolGroupText(states, Date.now());
  // Setting the text replaces its node and would drop a selection in it, so an unchanged line is
  // left alone.
  if (text.textContent !== line) text.textContent = line;

  const lines = runningToolLines(states);
  let shown = group.querySelector('.live-tail');
  if (lines.length === 0) {
    shown?.remove();
    return;
  }
  if (!shown) {
    shown = makeElement('div', 'live-tail');
    group.querySelector('summary')!.append(shown);
  }
  shown.replaceChildren(...lines.map(row => makeElement('div', '', row)));
}

function readLiveState(card: ToolCard, tail: string[]): LiveToolState {
  // A card without a started mark gives null, and then the group shows no clock and no output
  // lines for it.
  const { tool = '', desc, cmd, started, asked } = card.dataset;
  return {
    name: tool,
    arg: card.querySelector('.arg')?.textContent ?? '',
    done: isFinished(card),
    startedAt: started ? Number(started) : null,
    asked: !!asked,
    tail,
    ...(desc ? { desc, cmd: cmd ?? '' } : {}),
  };
}
