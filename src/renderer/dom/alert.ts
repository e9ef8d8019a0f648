import { closeButton, openDialog } from './dialog.ts';
import { makeElement } from './elements.ts';

/** Tells the user something short. An alert that is open already gets the new text. */
export function showAlert(text: string): void {
  const body = makeElement('p', 'app-alert-text', text);
  openDialog({ id: 'app-alert', body: [body], buttons: [closeButton('확인', 'apart')] });
  // Only from within a text that is too long do the arrow keys move it.
  const { scrollHeight, clientHeight } = body.parentElement!;
  if (scrollHeight > clientHeight) body.tabIndex = 0;
}
