/*
 * Shows one level of the menu at a time as a list of buttons, where null stands for the top. A row
 * that leads to a level draws that level; any other closes the dialog and hands its choice to the
 * caller.
 */
import {
  type WorkflowMenuItem,
  type WorkflowMenuPick,
  workflowMenuChoice,
  workflowMenuRows,
} from '../../shared/workflow/menu.ts';
import { workflowMenuTexts } from '../../shared/workflow/texts.ts';
import { moveWithArrows } from '../dom/arrows.ts';
import { closeButton, openDialog } from '../dom/dialog.ts';
import { makeButton, makeElement } from '../dom/elements.ts';

/** Leads through the words of /workflow, level by level. */
export function openWorkflowMenu(picked: (pick: WorkflowMenuPick) => void): void {
  const { title, hint, back } = workflowMenuTexts;
  const choose = (item: WorkflowMenuItem) => {
    const choice = workflowMenuChoice(item);
    if (choice.kind === 'level') {
      draw(choice.path);
      return;
    }
    // Closed first, so that the caller can open or focus something else.
    dialog?.close();
    picked(choice);
  };
  const draw = (level: string | null) => {
    const list = makeElement('div', 'action-list');
    for (const item of workflowMenuRows(level)) {
      // The button shows the last word only: a path of 'a b' begins with 'b'.
      const word = item.path.split(' ').at(-1);
      list.append(makeButton('', `${word} — ${item.label}`, () => choose(item)));
    }
    if (level !== null) list.append(makeButton('', back, () => draw(null)));
    moveWithArrows(list, 'button', { round: true });
    dialog = openDialog({
      id: 'workflow-menu',
      title: level === null ? title : `${title} · ${level}`,
      body: [makeElement('p', 'muted', hint), list],
      buttons: [closeButton('닫기', 'apart')],
    });
    list.querySelector('button')?.focus();
  };
  // Must stand before the first draw(), which assigns it.
  let dialog: HTMLDialogElement | null = null;
  draw(null);
}
