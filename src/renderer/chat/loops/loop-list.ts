/*
 * Lists a session's loops as a dialog of buttons and draws it again after each click. The rows
 * come from a callback that is asked anew on every draw, so a stopped loop is gone from the next
 * list, and the dialog closes once none is left.
 */
import { moveWithArrows } from '../../dom/arrows.ts';
import { closeButton, openDialog } from '../../dom/dialog.ts';
import { makeButton, makeElement } from '../../dom/elements.ts';

const id = 'loop-dialog';

/** The loops of a session, each of which ends with a click. */
export function showLoopList(
  rows: () => { n: number; text: string }[],
  stop: (which: number | 'all') => void,
): void {
  const draw = (focus: number) => {
    const lines = rows();
    const dialog = document.querySelector<HTMLDialogElement>(`#${id}`);
    if (lines.length === 0) {
      dialog?.close();
      return;
    }
    const list = makeElement('div', 'action-list');
    const row = (text: string, which: number | 'all', at: number) =>
      makeButton('', text, () => {
        stop(which);
        draw(at);
      });
    list.append(...lines.map(({ n, text }, at) => row(text, n, at)));
    if (lines.length > 1) list.append(row('모두 중지', 'all', lines.length));
    moveWithArrows(list, 'button', { round: true });
    openDialog({
      id,
      title: '루프',
      body: [makeElement('p', 'muted', 'Enter 또는 클릭: 그 루프 중지 · ↑/↓ 이동 · Esc 닫기'), list],
      buttons: [closeButton('닫기', 'apart')],
    });
    // The row count shrinks after a stop: of two loops, stopping the second asks for index 1, but
    // one button remains, so index 0 takes the focus.
    const buttons = list.querySelectorAll<HTMLElement>('button');
    buttons[Math.min(focus, buttons.length - 1)]?.focus();
  };
  draw(0);
}
