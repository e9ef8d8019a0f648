import { requireElement } from './elements.ts';

/**
 * True while the user writes, also a first syllable, or is in a terminal, a menu or a dialog. What comes by itself
 * then leaves the focus where it is: the rest of a sentence must not become the answer to something else.
 */
export function isUserBusy(): boolean {
  const at = document.activeElement;
  if (!at) return false;
  if (at.closest('.xterm, [role=menu], dialog')) return true;
  return at instanceof HTMLTextAreaElement ? at.value !== '' : at.matches('input, select');
}

/** Gives the focus to the prompt box when what had it is gone. */
export function catchFocus(): void {
  if (document.activeElement === document.body) requireElement('prompt').focus();
}

const nameOf = (control: Element | null) => control?.textContent || control?.getAttribute('value');

/** Puts new content in the place of the old. A control that had the focus hands it to the one of the same name. */
export function redraw(element: HTMLElement, ...content: Node[]): void {
  const focused = element.contains(document.activeElement) ? nameOf(document.activeElement) : null;
  element.replaceChildren(...content);
  if (!focused) return;
  const controls = element.querySelectorAll<HTMLElement>('button, input');
  [...controls].find(control => nameOf(control) === focused)?.focus();
}
