import type { ApprovalAnswer } from '../../../../shared/messages/fields.ts';
import type { RunEvent } from '../../../../shared/messages/run-events.ts';
import { makeButton, makeElement } from '../../../dom/elements.ts';
import { iconElement } from '../../../dom/icons.ts';
import { firstLineCut } from '../../status/formats.ts';
import { approvalDetailText, foldBlanks, rowsBeyond } from './approval-detail.ts';
import { appendRest, diffCount, renderDiff } from './diff-block.ts';
import { askedReason } from './plain-words.ts';
import { subjectElement } from './tool-card.ts';
import { callSubject } from './tool-rules.ts';

export type ApprovalRequest = Omit<Extract<RunEvent, { kind: 'approval' }>, 'kind'>;

const scrollKeys: { [key: string]: number } = { ArrowDown: 2, ArrowUp: -2, PageDown: 14, PageUp: -14 };

const answered: { [A in ApprovalAnswer]: string } = {
  once: '허용함',
  session: '이 세션 동안 허용함',
  // For how long, the next line says: the rule may not be saved.
  'always-project': '허용함',
  'always-user': '허용함',
  deny: '거절함',
};

let described = 0;

/** The question whether a tool may run, with its answers. */
export function approvalCard(
  request: ApprovalRequest,
  answer: (answer: ApprovalAnswer) => void,
): HTMLElement {
  const { tool, summary, diff, detail, reason, grantable, grantLabel, persistRule, onlyHere } = request;
  const card = makeElement('section', 'approval');
  card.tabIndex = -1;
  card.dataset.tool = tool;
  card.ariaLabel = `${tool} 실행을 허용할까요?`;

  const head = makeElement('div', 'approval-head');
  head.append(
    iconElement('shieldCheck', 16),
    makeElement('span', 'approval-question', `${tool} 실행을 허용할까요?`),
    ' ',
    subjectElement('approval-subject', tool, diff?.path ?? callSubject(tool, summary)),
  );
  if (diff) head.append(diffCount(diff));
  const body = diff ? renderDiff(diff, false) : makeElement('pre', 'approval-detail');
  if (!diff) {
    const pieces = foldBlanks(approvalDetailText(tool, detail));
    body.append(...pieces.map(({ text, folded }) => (folded ? makeElement('span', 'blanks', text) : text)));
  }
  if (diff) appendRest(body, () => rowsBeyond(diff, tool, detail));
  // Tab leads straight to the answers, so the arrow keys scroll what is asked about.
  body.tabIndex = -1;
  card.addEventListener('keydown', event => {
    const lines = scrollKeys[event.key];
    if (!lines || body.scrollHeight <= body.clientHeight) return;
    event.preventDefault();
    body.scrollBy(0, lines * 20);
  });
  // It is only heard by its name when it takes the focus.
  described += 1;
  head.querySelector('.approval-subject')!.id = `approval-${described}-subject`;
  body.id = `approval-${described}-detail`;
  card.setAttribute('aria-describedby', `approval-${described}-subject approval-${described}-detail`);
  card.append(head, body, linesBelow(body, diff?.more ?? 0));
  if (reason) card.append(makeElement('div', 'approval-reason', askedReason(reason)));

  const buttons = makeElement('div', 'buttons');
  buttons.append(makeButton('primary', '한 번 허용', () => answer('once')));
  if (grantable) {
    const label = grantLabel ?? tool;
    const text = `이 세션 동안 허용 (${firstLineCut(label, 120)})`;
    const session = makeButton('plain', text, () => answer('session'));
    session.title = label;
    buttons.append(session);
  }
  const deny = makeButton('plain deny', '거절', () => answer('deny'));
  deny.title = 'Esc';
  buttons.append(deny);
  card.append(buttons);
  if (grantable && persistRule) card.append(alwaysRow(persistRule, answer, onlyHere));
  return card;
}

/** Says how much of it lies below its lower edge, with the lines that are folded at its end. */
function linesBelow(body: HTMLElement, folded: number): HTMLElement {
  const note = makeElement('div', 'approval-below');
  note.hidden = true;
  const measure = () => {
    const { scrollHeight, clientHeight, scrollTop } = body;
    const { lineHeight, paddingBottom } = getComputedStyle(body);
    const hidden = scrollHeight - clientHeight - scrollTop - Number.parseFloat(paddingBottom);
    // A line of which a hair is missing can be read.
    const rows = Math.max(0, Math.ceil(hidden / Number.parseFloat(lineHeight) - 0.2));
    // The row that stands for the folded ones is no line itself.
    const lines = body.querySelector('.diff-rest:not([open])') ? Math.max(0, rows - 1) + folded : rows;
    // It keeps its place at the end of the text: the answers below it must not move.
    note.hidden = scrollHeight <= clientHeight;
    note.textContent = lines > 0 ? `↓ 아래로 ${lines}줄 더 있습니다` : '';
  };
  body.addEventListener('scroll', measure);
  body.addEventListener('toggle', () => requestAnimationFrame(measure), true);
  new ResizeObserver(measure).observe(body);
  return note;
}

function alwaysRow(rule: string, answer: (answer: ApprovalAnswer) => void, onlyHere = false): HTMLElement {
  const row = makeElement('div', 'buttons always');
  const label = makeElement('span', 'always-rule', `항상 허용: ${rule}`);
  label.title = rule;
  const project = makeButton('quiet', '이 프로젝트에서', () => answer('always-project'));
  project.title = '세션 폴더의 .oru\\config.local.json에 저장합니다';
  const user = makeButton('quiet', '모든 프로젝트에서', () => answer('always-user'));
  user.title = '앱의 settings.json에 저장합니다';
  row.append(label, project, ...(onlyHere ? [] : [user]));
  return row;
}

/** The card keeps its place, but only says what was asked about and what the user answered. */
export function closeApproval(card: HTMLElement, answer?: ApprovalAnswer, isRemote = false): void {
  const said = answer ? (isRemote ? '원격 기기에서 ' : '') + answered[answer] : '답 없이 닫힘';
  card.classList.add('closed');
  card.removeAttribute('tabindex');
  card.ariaLabel = `${card.dataset.tool} ${said}`;
  card.querySelector('.approval-question')!.textContent = card.dataset.tool!;
  card.firstElementChild!.append(makeElement('span', 'approval-answer', said));
  for (const button of card.querySelectorAll('button')) button.disabled = true;
}
