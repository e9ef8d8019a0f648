import { closeButton, openDialog } from './dialog.ts';
import { makeElement } from './elements.ts';

/** Tells the user something short. An alert that is open already gets the new text. */
export function showAlert(text: string): void {
  openDialog({
    id: 'app-alert',
    body: [makeElement('p', 'app-alert-text', text)],
    buttons: [closeButton('확인', 'apart')],
  });
}
