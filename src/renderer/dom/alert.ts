import { closeButton, openDialog } from './dialog.ts';
import { isWriting, makeElement } from './elements.ts';

/** Tells the user something short. An alert that is open already gets the new text. */
export function showAlert(text: string): void {
  const body = makeElement('p', 'app-alert-text', text);
  const dialog = openDialog({ id: 'app-alert', body: [body], buttons: [closeButton('확인', 'apart')] });
  // Whoever writes on means the box behind it. Here a blank would press the button, and half a text be sent.
  dialog.onkeydown = event => {
    if (isWriting(event)) dialog.close();
  };
  // Only from within a text that is too long do the arrow keys move it.
  const { scrollHeight, clientHeight } = body.parentElement!;
  if (scrollHeight > clientHeight) body.tabIndex = 0;
}
