import { isRecord } from '../../../shared/checks.ts';
import type { ViewItem } from '../../../shared/messages/views.ts';
import { makeElement } from '../../dom/elements.ts';
import { goalLineText, goalPromptNotice } from '../../goals/goal-texts.ts';
import { compactionNote, imageRow, resultRow, taskLine, taskResultsNote } from './rows.ts';
import { finishShellCard, startShellCard } from './tools/shell-card.ts';
import { isQuietTool } from './tools/tool-rules.ts';
import type { Transcript } from './transcript.ts';

type Drawn = {
  [K in ViewItem['kind']]: (transcript: Transcript, item: Extract<ViewItem, { kind: K }>) => void;
};

const compactedText = '이전 대화를 요약했습니다';
const unsentText = '↳ 보내지 않은 메시지입니다. 에이전트는 읽지 않았습니다.';

const drawItem: Drawn = {
  user: (transcript, { text }) => transcript.user(text),
  unsent: transcript => transcript.notice(unsentText, 'notice unsent'),
  answer: (transcript, { text }) => transcript.wholeAnswer(text),
  thinking: (transcript, { text }) => transcript.wholeThinking(text),
  tool: (transcript, item) => {
    transcript.startTool(item);
    transcript.finishTool(item.id, item);
  },
  result: (transcript, item) => transcript.append(resultRow(item.subtype, item, item.error)),
  compacted: (transcript, { summary }) => {
    if (summary) transcript.summary(compactedText, summary);
    else transcript.notice(compactionNote(summary === undefined ? 1 : 2));
  },
  images: (transcript, { images, shown }) => transcript.append(imageRow(images, shown)),
  task: (transcript, { line }) => {
    const { text, failed } = taskLine(line);
    transcript.notice(text, failed ? 'notice task-failed' : 'notice task');
  },
  notified: (transcript, { ids }) => transcript.notice(taskResultsNote(ids), 'notice task'),
  goal: (transcript, { line }) => {
    const told = isRecord(line) ? goalLineText(line) : null;
    if (told) transcript.notice(told.text, told.failed ? 'notice goal-failed' : 'notice goal');
  },
  goalPrompt: (transcript, { text }) => transcript.notice(goalPromptNotice(text) ?? text, 'notice goal'),
  lsp: (transcript, { rows }) => {
    for (const row of rows) transcript.notice(row, 'notice lsp');
  },
  attached: (transcript, { row }) => transcript.append(makeElement('div', 'msg attached', row)),
  shell: (transcript, { command, output }) => {
    startShellCard(transcript, 'shell-saved', command);
    finishShellCard(transcript, 'shell-saved', output);
  },
};

const partItems = 12;
const mostItems = 500;
const firstMs = 60;
/** Short enough to leave the frame time for being painted. */
const sliceMs = { least: 3, most: 6 };

/** Draws a stored conversation: its end at once, and while it is shown what lies before, in the page's idle time. */
export function replayItems(transcript: Transcript, items: ViewItem[]): void {
  let end = items.length;
  const draw = (ms: number) => {
    const until = performance.now() + ms;
    while (end > 0 && performance.now() < until) {
      const part = items.slice(partStart(items, end), end);
      transcript.drawBefore(() => {
        for (const item of part) replayViewItem(transcript, item);
      });
      end -= part.length;
    }
    return end > 0;
  };
  if (!draw(firstMs)) return;
  inIdleTimeOf(transcript.list, left => draw(Math.min(Math.max(left, sliceMs.least), sliceMs.most)));
}

/**
 * Quiet calls that follow each other form one group, and a result stands with its answer: a part begins with something
 * else, unless there is no end of them.
 */
function partStart(items: ViewItem[], end: number): number {
  let start = Math.max(0, end - partItems);
  while (start > 0 && end - start < mostItems && belongsToLast(items[start]!)) start -= 1;
  return start;
}

const belongsToLast = (item: ViewItem): boolean =>
  ['thinking', 'result'].includes(item.kind) ||
  (item.kind === 'tool' && isQuietTool(item.name) && !item.isError);

/** Takes one step after the other while the element is to be seen, until there is none left. */
function inIdleTimeOf(element: Element, step: (msLeft: number) => boolean): void {
  let asked = 0;
  const ask = () => {
    cancelIdleCallback(asked);
    asked = requestIdleCallback(work, { timeout: 200 });
  };
  const work = (deadline: IdleDeadline) => {
    const left = deadline.timeRemaining();
    // With the frame that lays it out: a step of the wheel between the two would jump by all that is new.
    requestAnimationFrame(() => {
      if (step(left)) ask();
      else seen.disconnect();
    });
  };
  const seen = new IntersectionObserver(entries => {
    if (entries.at(-1)!.isIntersecting) ask();
    else cancelIdleCallback(asked);
  });
  seen.observe(element);
}

/** Draws one stored row of a conversation; a kind this page does not know draws nothing. */
function replayViewItem(transcript: Transcript, item: ViewItem): void {
  const draw = drawItem[item.kind] as ((transcript: Transcript, item: ViewItem) => void) | undefined;
  draw?.(transcript, item);
}
