/*
 * Fills a row element with the current look of one session: state mark, title, unread count,
 * folder with badges, time and, where allowed, a close button. The row itself is kept and only its
 * content replaced, so listeners set on it by its owner stay in force. Nothing is remembered here,
 * and each call describes the row completely.
 */
import type { SessionSummary } from '../../shared/messages/views.ts';
import { makeButton, makeElement } from '../dom/elements.ts';
import { folderName, relativeTime, sessionBadges, sessionStateTip } from './rules.ts';

export type RowState = { selected: boolean; running: boolean; waiting: boolean; unread: number };

/** Draws a session into its row, which stays the same element: who is at it stays there. */
export function drawRow(
  row: HTMLElement,
  session: SessionSummary,
  state: RowState,
  close: (id: string) => void,
): void {
  const { id, title, cwd, open, updatedAt } = session;
  // Overwrites the whole class list, so marks of the last drawing vanish; the selected class has
  // to be set after it.
  row.className = `session-row option ${open ? 'open' : 'closed'}`;
  row.classList.toggle('selected', state.selected);
  row.role = 'option';
  row.ariaSelected = String(state.selected);
  row.title = cwd;

  const name = makeElement('span', 'session-title', title || '새 세션');
  // Where it is cut off, it can be read in full.
  name.title = `${name.textContent}\n${cwd}`;
  // The text stays empty for a closed session or a count of 0, and an empty one is left out of the
  // row below.
  const unread = makeElement('span', 'session-unread', open && state.unread > 0 ? String(state.unread) : '');
  unread.title = `받은 요청 ${state.unread}건`;
  const about = makeElement('span', 'session-about');
  const marks = sessionBadges(session).map(({ kind, text }) => {
    const mark = makeElement('span', `session-mark ${kind}`, text);
    mark.title = text;
    return mark;
  });
  about.append(makeElement('span', 'session-folder', folderName(cwd)), ...marks);
  row.replaceChildren(
    stateMark(open, state),
    name,
    ...(unread.textContent ? [unread] : []),
    about,
    makeElement('span', 'session-time', relativeTime(updatedAt, Date.now())),
  );
  // A running session gets no close button, in line with its menu.
  if (open && !state.running) row.append(closeButton(() => close(id)));
}

function stateMark(open: boolean, { running, waiting }: RowState): HTMLElement {
  const mark = makeElement('span', `session-state ${open ? 'open' : 'closed'}`);
  mark.role = 'img';
  mark.ariaLabel = !open ? '닫힘' : waiting ? '승인 대기' : '열림';
  mark.title = sessionStateTip(open, running, waiting);
  // Waiting hides running here, in the same order as in the tip.
  const state = waiting ? 'waiting high' : running ? 'running working' : '';
  if (open) mark.append(makeElement('span', `session-dot dot ${state}`));
  return mark;
}

/** What is done with it never reaches the row. */
function closeButton(close: () => void): HTMLElement {
  const button = makeButton('session-close', '×', close);
  button.tabIndex = -1;
  button.title = '세션 닫기';
  button.ariaLabel = '세션 닫기';
  // Otherwise a click on the button would also select the row, and Enter would reach the row's key
  // handler, which prevents the default and with it the button's own click.
  for (const type of ['click', 'dblclick', 'keydown'] as const) {
    button.addEventListener(type, event => event.stopPropagation());
  }
  return button;
}
