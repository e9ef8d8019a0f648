import type { ViewItem } from '../../../shared/messages/views.ts';
import { makeElement } from '../../dom/elements.ts';
import { imageRow, resultRow, taskLine, taskResultsNote } from './rows.ts';
import { finishShellCard, startShellCard } from './shell-card.ts';
import type { Transcript } from './transcript.ts';

type Drawn = {
  [K in ViewItem['kind']]: (transcript: Transcript, item: Extract<ViewItem, { kind: K }>) => void;
};

const drawItem: Drawn = {
  user: (transcript, { text }) => transcript.user(text),
  answer: (transcript, { text }) => transcript.wholeAnswer(text),
  thinking: (transcript, { text }) => transcript.wholeThinking(text),
  tool: (transcript, item) => {
    transcript.startTool(item);
    transcript.finishTool(item.id, item);
  },
  result: (transcript, item) => transcript.append(resultRow(item.subtype, item, item.error)),
  compacted: transcript => transcript.notice('이전 대화를 요약했습니다'),
  images: (transcript, { images, shown }) => transcript.append(imageRow(images, shown)),
  task: (transcript, { line }) => {
    const { text, failed } = taskLine(line);
    transcript.notice(text, failed ? 'notice task-failed' : 'notice task');
  },
  notified: (transcript, { ids }) => transcript.notice(taskResultsNote(ids), 'notice task'),
  // Goals are not drawn yet, but what was asked for them is part of the conversation.
  goal: () => {},
  goalPrompt: (transcript, { text }) => transcript.notice(text, 'notice goal'),
  lsp: (transcript, { rows }) => {
    for (const row of rows) transcript.notice(row, 'notice lsp');
  },
  attached: (transcript, { row }) => transcript.append(makeElement('div', 'msg attached', row)),
  shell: (transcript, { command, output }) => {
    const id = `shell-saved-${transcript.list.childElementCount}`;
    startShellCard(transcript, id, command);
    finishShellCard(transcript, id, output);
  },
};

/** Draws one stored row of a conversation; a kind this page does not know draws nothing. */
export function replayViewItem(transcript: Transcript, item: ViewItem): void {
  const draw = drawItem[item.kind] as ((transcript: Transcript, item: ViewItem) => void) | undefined;
  draw?.(transcript, item);
}
