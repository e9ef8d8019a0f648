import { makeButton, makeElement } from './elements.ts';
import { catchFocus } from './focus.ts';
import { closeMenu } from './menu.ts';

export type DialogContent = {
  /** The element's id. A dialog that is open already gets the new content. */
  id: string;
  /** Without one the text itself is the dialog's name. */
  title?: string;
  /** For several sections, tables and lists to choose from. */
  large?: boolean;
  /** Scrolls between the heading and the buttons. */
  body: (Node | string)[];
  /** From left to right. One with the class "apart" goes to the far end, with all after it. */
  buttons: HTMLButtonElement[];
};

const fields = 'section :is(input, select, textarea):enabled';

/**
 * Calls back as soon as the dialog has closed. The browser's own `close` event comes a moment later, when the dialog may
 * be open again or another one in its place.
 */
export function whenClosed(dialog: HTMLDialogElement, closed: () => void): void {
  const observer = new MutationObserver(() => {
    if (dialog.open) return;
    observer.disconnect();
    closed();
  });
  observer.observe(dialog, { attributeFilter: ['open'] });
}

/**
 * Puts a dialog above the window for as long as it is open. The focus stays in it and goes back where it was when it
 * closes.
 */
export function showDialog(dialog: HTMLDialogElement): void {
  closeMenu();
  dialog.addEventListener('keydown', keepWithin);
  dialog.addEventListener('keydown', pressOnce);
  document.body.append(dialog);
  dialog.showModal();
  whenClosed(dialog, () => {
    const focused = document.activeElement;
    dialog.remove();
    // The caret has gone with the text that was clicked last. Only a field that gets the focus anew has it back.
    if (focused instanceof HTMLElement && focused.matches('input, textarea')) {
      focused.blur();
      focused.focus({ preventScroll: true });
    }
    catchFocus();
  });
}

/**
 * Asks or shows something that the user must deal with first. The focus begins at the first field, else at the button
 * that changes nothing.
 */
export function openDialog({ id, title, large = false, body, buttons }: DialogContent): HTMLDialogElement {
  closeMenu();
  const open = document.querySelector<HTMLDialogElement>(`#${id}[open]`);
  const dialog = open ?? makeElement('dialog');
  const section = makeElement('section');
  section.append(...body);
  const heading = title ? makeElement('h2', '', title) : null;
  const name = heading ?? section;
  name.id = `${id}-name`;
  dialog.id = id;
  dialog.setAttribute('aria-labelledby', name.id);
  dialog.classList.toggle('large', large);
  const line = makeElement('div', 'line');
  line.append(...buttons);
  line.addEventListener('keydown', event => scrollFromButtons(event, section));
  const hadFocus = dialog.contains(document.activeElement);
  dialog.replaceChildren(...(heading ? [heading] : []), section, line);

  if (!open) showDialog(dialog);
  if (!open || hadFocus) dialog.querySelector<HTMLElement>(`${fields}, .closes`)?.focus();
  return dialog;
}

/** The button that changes nothing. */
export function closeButton(text = '닫기', className = ''): HTMLButtonElement {
  const button = makeButton(`plain closes ${className}`, text, () => button.closest('dialog')?.close());
  return button;
}

/** A key held down too long would go on to press what takes the place of a button, one after the other. */
function pressOnce(event: KeyboardEvent) {
  if (event.repeat && event.key === 'Enter' && event.target instanceof HTMLButtonElement)
    event.preventDefault();
}

/** A text without controls is no stop for the keyboard: it is read on from the buttons below it. */
function scrollFromButtons(event: KeyboardEvent, text: HTMLElement) {
  const page = text.clientHeight * 0.9;
  const steps = new Map([
    ['ArrowDown', 40],
    ['ArrowUp', -40],
    ['PageDown', page],
    ['PageUp', -page],
  ]);
  const top = steps.get(event.key);
  if (top === undefined) return;
  event.preventDefault();
  text.scrollBy({ top });
}

/** The Tab key would lead out of the last control into the window around the page. */
function keepWithin(event: KeyboardEvent) {
  if (event.key !== 'Tab') return;
  const dialog = event.currentTarget as HTMLElement;
  const stops = [
    ...dialog.querySelectorAll<HTMLElement>('a[href], button, input, select, textarea, summary, [tabindex]'),
  ].filter(stop => stop.tabIndex >= 0 && !stop.matches(':disabled') && stop.checkVisibility());
  const [from, to] = event.shiftKey ? [stops[0], stops.at(-1)] : [stops.at(-1), stops[0]];
  if (document.activeElement !== from) return;
  event.preventDefault();
  to?.focus();
}
