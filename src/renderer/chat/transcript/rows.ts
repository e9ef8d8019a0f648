/*
 * Builds the rows of a transcript as DOM elements, and the short texts that callers put into
 * notices. The makers of rows attach nothing to the page: the caller appends what it gets, and no
 * state is kept between calls. The result of a run goes from its totals through runResultLine into
 * lineRow, where readableError has the last word on what is shown. The reason of a task that
 * failed is shortened by plainReason before taskLine sets it into its sentence.
 */
import type { DoneReason, ShownImage } from '../../../shared/messages/run-events.ts';
import type { TaskLine } from '../../../shared/messages/views.ts';
import { pictureAddress, type StoredPicture } from '../../../shared/stored-pictures.ts';
import { asTyped } from '../../../shared/workflow/prompt.ts';
import { makeElement } from '../../dom/elements.ts';
import { iconElement } from '../../dom/icons.ts';
import { logoMark } from '../../dom/logo.ts';
import { imageAttachTexts, imageDataUrl, imageKinds } from '../../images/texts.ts';
import { firstLineCut, shortCount } from '../status/formats.ts';
import { readableError } from './error-text.ts';
import { promptBubble } from './long-prompt.ts';

export type RunTotals = { turns: number; input: number; output: number };

/**
 * The bubble is returned beside its row because StreamedText appends the row once and then redraws
 * only the bubble as text comes in.
 */
export function answerRow(): { row: HTMLElement; bubble: HTMLElement } {
  const row = makeElement('div', 'msg-row assistant');
  row.role = 'group';
  row.ariaLabel = '답';
  const bubble = makeElement('div', 'msg assistant');
  row.append(logoMark(20, 'oru-mark who', true), bubble);
  return { row, bubble };
}

export function userRow(text: string): HTMLElement {
  const row = makeElement('div', 'msg-row user');
  row.role = 'group';
  row.ariaLabel = '내 메시지';
  row.append(iconElement('person', 20, 'icon who'), promptBubble(asTyped(text)));
  return row;
}

/**
 * Only the reason 'error' is styled as an error; a run stopped by its turn limit keeps the plain
 * look.
 */
export function resultRow(reason: string, totals: RunTotals, extra: string | null): HTMLElement {
  const className = reason === 'error' ? 'msg result error' : 'msg result';
  return lineRow(className, runResultLine(reason, totals, extra));
}

/** A line of its own. Of an error it shows what a person reads, and the whole when pointed at. */
export function lineRow(className: string, text: string): HTMLElement {
  const shown = readableError(text);
  const row = makeElement('div', className, shown);
  if (shown !== text) row.title = text;
  return row;
}

/**
 * Some outcomes come under two spellings and share a label. A reason without an entry is shown as
 * it stands.
 */
const resultLabels: { [reason: string]: string } = {
  success: '완료',
  cancelled: '중지됨',
  interrupted: '중지됨',
  error_max_turns: '턴 한도',
  max_turns: '턴 한도',
  error: '오류',
};

/** Turns and tokens that nobody has counted are left out. */
export function runResultLine(
  reason: string,
  { turns, input, output }: RunTotals,
  extra: string | null,
): string {
  // A count of 0 becomes false and is filtered out, so the slash appears only between two counts.
  // With both at 0, tokens is empty and its part of the line drops out too.
  const counts = [input > 0 && `입력 ${shortCount(input)}`, output > 0 && `출력 ${shortCount(output)}`];
  const tokens = counts.filter(Boolean).join(' / ');
  return [resultLabels[reason] ?? reason, turns > 0 && `${turns}턴`, tokens && `${tokens} 토큰`, extra]
    .filter(Boolean)
    .join(' · ');
}

/** What is said of a run that ended before it had a result. */
export function runEndText(reason: DoneReason, error: string | null): string {
  // Any reason but these three gives an empty string. An empty error counts like null here.
  if (reason === 'interrupted') return '중단했습니다';
  if (reason === 'max_turns') return `최대 턴 수에 도달해 멈췄습니다${error ? `: ${error}` : ''}`;
  return reason === 'error' ? `오류: ${error || '알 수 없는 오류'}` : '';
}

export function imageRow(images: (ShownImage | StoredPicture)[], shown: boolean): HTMLElement {
  const row = makeElement('div', shown ? 'msg-images shown' : 'msg-images');
  for (const image of images) {
    const picture = makeElement('img');
    // An image that carries its own data becomes a data URL; a stored one has only an address to
    // load from.
    if ('data' in image) picture.src = imageDataUrl(image);
    else showStored(picture, image);
    picture.alt = shown ? '모델에 보여 준 이미지' : '첨부한 이미지';
    row.append(picture);
  }
  const text = imageAttachTexts[shown ? 'shown' : 'attached'](imageKinds(images));
  row.append(makeElement('div', 'msg-images-line', text));
  return row;
}

/** It comes once it is near the view, and its place is as large before as after. */
function showStored(picture: HTMLImageElement, stored: StoredPicture): void {
  const { width, height } = stored;
  // Without both sizes there is no ratio to reserve room with. 800 by 400 gives '800px' and '2'.
  if (width && height) {
    picture.style.setProperty('--wide', `${width}px`);
    picture.style.setProperty('--ratio', `${width / height}`);
  }
  // Set before src, or the browser could begin to load at once.
  picture.loading = 'lazy';
  picture.src = pictureAddress(stored);
}

/** `later`: no run is at work that would take the result at once. */
export function taskLine({ type, task }: TaskLine, later = false): { text: string; failed: boolean } {
  const who = `${task.task_id}${task.subagent ? ` (${task.subagent})` : ''}`;
  const about = task.description ? ` — ${firstLineCut(task.description, 80)}` : '';
  if (type === 'task_started') return { text: `↗ 백그라운드 작업 ${who}${about}`, failed: false };
  // Whatever is not 'completed' counts as failed, and only 'cancelled' gets a word of its own.
  const failed = task.status !== 'completed';
  const end = failed ? (task.status === 'cancelled' ? '취소됨' : '실패') : '완료';
  // This may come out empty, as for a bare 'cancelled'; the sentences below then leave out its
  // colon or brackets.
  const why = failed ? firstLineCut(plainReason(task.reason), 120) : '';
  const mark = failed ? '✗' : '✓';
  if (!later) return { text: `${mark} 작업 ${who} ${end}${why && `: ${why}`}${about}`, failed };
  const what = firstLineCut(task.description || who, 80);
  const then = '에이전트는 다음 메시지를 받을 때 결과도 받습니다';
  return { text: `${mark} 백그라운드 작업 ${end}: ${what}${why && ` (${why})`} — ${then}`, failed };
}

/**
 * The partial result is cut off before the last pattern runs, since that one must match up to the
 * end: 'finished with error (no network); partial result: abc' becomes 'finished with error (no
 * network)', then 'no network'. A bare 'finished with error' becomes empty.
 */
const plainReason = (reason = ''): string =>
  reason
    .replace(/^cancelled(?:; partial result: )?/, '')
    .replace(/^(finished with .+?); partial result: .*/s, '$1')
    .replace(/^finished with error_max_turns.*/, '턴 한도에 닿아 멈췄습니다')
    .replace(/^finished with error(?: \((.*)\))?$/s, '$1')
    .trim();

export const taskResultsNote = (ids: string[]): string =>
  `↳ 끝난 작업의 결과를 모델에 전했습니다: ${ids.join(', ')}`;

/**
 * Replay passes 1 for a stored compaction without a summary and 2 for one whose summary is empty.
 */
export const compactionNote = (stage: 1 | 2): string =>
  stage === 1 ? '오래된 도구 결과를 비워 대화를 줄였습니다' : '대화를 요약해 줄였습니다';
