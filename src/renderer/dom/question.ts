import { closeButton, openDialog } from './dialog.ts';
import { makeButton } from './elements.ts';

export type Question = {
  id: string;
  title: string;
  body: Node[];
  /** What the button says that does it. */
  button: string;
};

/** Asks before something that cannot be taken back by a click. */
export function askFirst({ id, title, body, button }: Question, confirmed: () => void): void {
  const dialog = openDialog({
    id,
    title,
    body,
    buttons: [
      closeButton('취소', 'apart'),
      makeButton('danger', button, () => {
        dialog.close();
        confirmed();
      }),
    ],
  });
}
