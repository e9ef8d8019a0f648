/*
 * Builds the element for one tool call and changes it in place as the call goes on. toolCard makes
 * it in its running state, noteVerdict and setAsked rewrite the state text while permission is
 * settled, and finishCard adds the outcome, the time and the output. What the grouping needs later
 * is kept as marks in the card's dataset, not in variables here. finishCard may run once per card,
 * since it appends the time, peek and output without looking for earlier ones.
 */
import type { RunEvent } from '../../../../shared/messages/run-events.ts';
import { lineCount } from '../../../../shared/text/tool-output.ts';
import { makeElement } from '../../../dom/elements.ts';
import { showPath } from '../../../dom/paths.ts';
import { toolTimeText } from '../times.ts';
import { diffCount, numberDiff, renderDiff } from './diff-block.ts';
import { plainResult } from './plain-results.ts';
import { askedReason, callEnd } from './plain-words.ts';
import { callSubject, editedLine, isAboutFile, outputPeek } from './tool-rules.ts';

export type ToolStart = Omit<Extract<RunEvent, { kind: 'tool_start' }>, 'kind'>;
/**
 * Without a line count, as when a run ends before its calls do, renderPeek counts the lines of the
 * preview.
 */
export type ToolEnd = Omit<Extract<RunEvent, { kind: 'tool_end' }>, 'kind' | 'id' | 'lines'> & {
  lines?: number;
};

/** One tool call in the transcript. Its state stands in its data marks, where the grouping reads it. */
export type ToolCard = HTMLDetailsElement;

export function subjectElement(className: string, tool: string, subject: string): HTMLElement {
  if (!isAboutFile(tool, subject)) return makeElement('span', className, subject);
  const element = makeElement('span', `${className} path`);
  showPath(element, subject);
  return element;
}

export function toolCard({ name, summary, diff, desc, cmd }: ToolStart): ToolCard {
  const card = makeElement('details', 'tool');
  card.dataset.tool = name;
  // A live group reads both marks back, so they are written together, and cmd is an empty string
  // where no command came.
  if (desc) Object.assign(card.dataset, { desc, cmd: cmd ?? '' });
  const head = makeElement('summary');
  head.append(
    makeElement('span', 'name', name),
    subjectElement('arg', name, diff?.path ?? callSubject(name, summary)),
  );
  if (diff) head.append(diffCount(diff));
  head.append(makeElement('span', 'state', '실행 중'));
  if (diff) {
    const block = renderDiff(diff);
    if (diff.write) numberDiff(block, 1);
    head.append(block);
  }
  card.append(head);
  return card;
}

export function finishCard(card: ToolCard, end: ToolEnd): void {
  const { isError, exitCode = null, ms } = end;
  // With an exit code the output is left to plainResult; callEnd is asked only about errors that
  // have none.
  const told = isError && exitCode === null ? callEnd(end.preview) : null;
  const preview = told?.text ?? plainResult(card.dataset.tool!, end.preview, isError);
  const head = card.querySelector('summary')!;
  // Who refuses or stops a call has made no mistake, nor has anybody else.
  card.classList.toggle('error', told?.failed ?? isError);
  // The failed mark follows isError alone: a call that loses the error class because callEnd does
  // not count it as failed still stays out of the groups.
  card.dataset[isError ? 'failed' : 'done'] = '1';
  setState(card, exitCode !== null ? `종료 코드 ${exitCode}` : (told?.state ?? (isError ? '오류' : '완료')));
  const took = toolTimeText(ms);
  if (took) card.querySelector('.state')!.after(makeElement('span', 'took', took));

  const diff = card.querySelector<HTMLElement>('.diff');
  // After a success the diff stands in for the peek; a failed edit keeps its diff and gets the
  // peek below it.
  if (diff && !isError) {
    diff.classList.remove('dim');
    const line = card.dataset.tool === 'Edit' ? editedLine(end.preview) : null;
    if (line !== null) numberDiff(diff, line);
  } else if (preview) {
    head.append(renderPeek(card.dataset.tool!, { ...end, preview }));
  }
  if (!preview) return;
  card.classList.add('fold');
  const output = makeElement('pre', 'output', preview);
  // What the model has read.
  if (told) output.title = end.preview;
  card.append(output);
}

function renderPeek(tool: string, { isError, preview, lines }: ToolEnd): HTMLElement {
  const peek = makeElement('div', 'peek');
  const shown = outputPeek(tool, isError, preview, lines ?? lineCount(preview));
  if ('count' in shown) {
    peek.append(makeElement('span', 'peek-count', shown.count));
    return peek;
  }
  const text = shown.lines.join('\n');
  if (text) peek.append(makeElement('div', 'peek-lines', text));
  if (shown.more) peek.append(makeElement('div', 'peek-more', shown.more));
  return peek;
}

const verdicts = {
  allowed: { state: '실행 중', note: 'auto 허용: ' },
  ask: { state: '승인 대기', note: 'auto가 판단하지 못해 묻습니다: ' },
  blocked: { state: '차단', note: 'auto 차단: ' },
};

/** What the classifier of the auto mode says of a call; null while it is thinking. */
export function noteVerdict(card: ToolCard, verdict: Extract<RunEvent, { kind: 'auto' }>['verdict']): void {
  let note = card.querySelector<HTMLElement>('.auto-note');
  if (!note) {
    note = makeElement('span', 'auto-note');
    const head = card.querySelector('summary')!;
    // The note goes in front of the diff or peek; with neither, insertBefore gets null and puts it
    // last.
    head.insertBefore(note, head.querySelector('.diff, .peek'));
  }
  const known = verdict && verdicts[verdict.kind];
  setState(card, known ? known.state : 'auto 판단 중');
  note.textContent = known ? known.note + askedReason(verdict.reason) : '';
  note.classList.toggle('blocked', verdict?.kind === 'blocked');
}

/** Marks a call that waits for the user's answer to a question: until it comes, the question shows the change. */
export function setAsked(card: ToolCard, requestId: string | null): void {
  // The mark holds the request's id, by which the transcript finds the card again when the answer
  // comes.
  if (requestId === null) delete card.dataset.asked;
  else card.dataset.asked = requestId;
  setState(card, requestId === null ? '실행 중' : '승인 대기');
}

function setState(card: ToolCard, text: string): void {
  card.querySelector('.state')!.textContent = text;
}

export const isFinished = (card: ToolCard): boolean => 'done' in card.dataset || 'failed' in card.dataset;
